// The "kj_rearrangedprogram" of a font: its components, and the way from its codes to their glyphs.
// The font drops it when a component goes.
#pragma once

#include <array>
#include <memory>
#include <optional>

#include "cmap_file.h"
#include "rearranged_components.h"

namespace kerjet {

class RearrangedProgram final : public RearrangedComponents {
 public:
  // Null when a component or the CMap is missing, or the font's file can't be read.
  static Ref<DictVal> Make(KJFontDict& font);

  std::span<const RearrangedComponent> Components() const override { return components_; }
  KJFontDict* FirstFont() const override { return components_.front().font; }
  const KJEncoding* FirstEncoding() const override { return encoding_.get(); }
  Decoded MapCode(CodeBytes text, bool vertical, KJFontDict& font) override;

  // The CMap of the font's codes; null when they all have one byte. With an identity CMap the codes
  // are Unicode values.
  CMapObj* UsedCMap() const { return cmap_; }
  // The codes that the font's file moves to other components; null for a composed font.
  const CMapTrees* Ranges() const { return ranges_.get(); }

  CodeBytes FirstCode(CodeBytes text) const;            // of up to four bytes
  uint32_t GlyphOfCode(CodeBytes code, bool vertical);  // 0 when no component has one

 private:
  // How a component reads the codes that are sent to it.
  struct Reader {
    std::shared_ptr<const KJEncoding> encoding;
    std::array<bool, 2> lacksDecoder = {};  // horizontal, vertical
    std::optional<HashMap<Atom, uint32_t>> glyphsByName = {};
  };

  RearrangedProgram() = default;
  bool ChooseEncodings(KJFontDict& font);
  bool ReadFile(const FontRecord& record);

  // These give a glyph id of the component; 0 when it has none.
  uint32_t GlyphOfTarget(const RangeValue& target, bool vertical);
  uint32_t GlyphByName(size_t component, Atom name);
  uint32_t GlyphByCode(size_t component, CodeBytes code, bool vertical);

  Vector<RearrangedComponent> components_;  // never empty
  Vector<Reader> readers_;                  // one for each component
  std::shared_ptr<const KJEncoding> encoding_;
  CMapObj* cmap_ = nullptr;
  std::unique_ptr<CMapTrees> ranges_;
};

}  // namespace kerjet
