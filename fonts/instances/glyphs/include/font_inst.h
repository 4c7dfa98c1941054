// The handle by which hosts, and rooms of the engine, ask about single glyphs: a font with a
// matrix, a design vector, an encoding and a direction. It measures with the font's default
// instance, so nothing is hinted. Its operations throw like those of FontInstanceCache.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "font_instance_cache.h"
#include "linked_list.h"

namespace kerjet {

class KJFontInst final : public EngineObject {
 public:
  // The pointers may be null; what they point to is copied.
  KJFontInst(KJFontDict& font, const FixedMatrix* matrix, const Fixed* design,
             const KJEncoding* encoding = nullptr, Direction direction = Direction::Horizontal);
  KJFontInst(const KJFontInst&) = delete;
  ~KJFontInst() override;

  // Throws StatusError (BadFont) once the font is deleted or unusable.
  KJFontDict& Font() const;

  // The glyph of the first code of a text that isn't empty, and the code's length.
  uint32_t GlyphID(std::span<const uint8_t> text, size_t* used = nullptr);
  GlyphMetrics Metrics(uint32_t glyph);
  FixedBox Bounds(uint32_t glyph);

  bool HasKerning() const;
  FixedPoint Kern(uint32_t left, uint32_t right) const;

  static void ForgetFont(const KJFontDict& font) noexcept;  // in all handles

  ListLinks<KJFontInst> listLinks;

 private:
  FontInstanceCache& Instance();

  KJFontDict* font_;
  FixedMatrix matrix_;
  std::optional<DesignVector> design_;
  std::shared_ptr<const KJEncoding> encoding_;
  Direction direction_;
  Locked<FontInstanceCache> instance_;
};

}  // namespace kerjet
