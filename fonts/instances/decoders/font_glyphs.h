// The names, CIDs and vertical forms of a font's glyphs, for decoders and translators.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "byte_trie.h"
#include "font_dict.h"
#include "font_program.h"

namespace kerjet {

// Maps Unicode values to glyphs by the glyphs' names. Where names share a value, the first glyph
// has it. A name's second value counts only where no other name has that value.
class UnicodeType1Decoder : public Allocated {
 public:
  // Null when the font has no glyph names.
  static std::unique_ptr<UnicodeType1Decoder> Of(KJFontDict& font);

  std::optional<uint16_t> FindGlyph(char16_t value) const {
    const uint16_t glyph = glyphs_.Find16(value);
    return glyph == kNoGlyph ? std::nullopt : std::optional(glyph);
  }

 private:
  static constexpr uint16_t kNoGlyph = 0xFFFF;

  ByteTrie<uint16_t> glyphs_{kNoGlyph};
};

// Subtables and OpenType features speak of glyph indices; the glyph ids of a CID-keyed CFF font are
// CIDs. In all other fonts the two are the same.
class GlyphNumbering {
 public:
  explicit GlyphNumbering(KJFontDict& font);

  uint32_t IdOf(uint32_t index) const { return program_ ? program_->GlyphOfIndex(index) : index; }
  uint32_t IndexOf(uint32_t id) const { return program_ ? program_->IndexOfGlyph(id) : id; }

 private:
  Ref<FontProgram> program_;  // null where the two are the same
};

// The font's 'vert' feature in both directions, by glyph index.
class VerticalForms {
 public:
  bool AreIn(KJFontDict& font);
  uint16_t FormOf(KJFontDict& font, uint16_t glyph);
  // The first glyph whose vertical form this is; 0 when there is none.
  uint16_t SourceOf(KJFontDict& font, uint16_t form);

 private:
  HashMap<uint16_t, uint16_t> forms_;
  std::optional<HashMap<uint16_t, uint16_t>> sources_;
};

}  // namespace kerjet
