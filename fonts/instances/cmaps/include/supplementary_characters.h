// The characters beyond U+FFFF of a font. Codes are of 16 bits everywhere else in the engine; these
// stand in UTF-16 text as surrogate pairs.
#pragma once

#include <cstdint>
#include <optional>

#include "byte_view.h"
#include "cmap_subtable.h"
#include "code.h"
#include "engine_memory.h"

namespace kerjet {

constexpr bool IsHighSurrogate(char16_t unit) { return unit >> 10 == 0xD800 >> 10; }
constexpr bool IsLowSurrogate(char16_t unit) { return unit >> 10 == 0xDC00 >> 10; }
constexpr char32_t CharacterOfPair(char16_t high, char16_t low) {
  return 0x10000 + ((high & 0x3FF) << 10 | (low & 0x3FF));
}

class SupplementaryCharacters {
 public:
  SupplementaryCharacters() = default;  // none
  // From the first subtable of kLongUnicodeFormat.
  explicit SupplementaryCharacters(platform::ByteView cmapTable);

  // 0 when the font lacks the character.
  uint16_t GlyphOf(char32_t character) const;
  // The first character that has the glyph, or 0.
  char32_t CharacterOf(uint16_t glyph);

 private:
  Vector<CharacterGroup> groups_;
  std::optional<HashMap<uint16_t, char32_t>> charactersOfGlyphs_;
};

}  // namespace kerjet
