/*
 * Finds the glyphs of characters from U+10000 to U+10FFFF in the groups of a font's long Unicode
 * subtable, and inverts those groups at the first reverse look-up.
 */
#include "supplementary_characters.h"

#include <algorithm>

namespace kerjet {
SupplementaryCharacters::SupplementaryCharacters(platform::ByteView cmapTable)
    : groups_(ReadCharacterGroups(
          FindCmapSubtable(cmapTable,
                           [](const CmapRecord& record) { return record.IsLongUnicode(); }),
          0x10000, 0x10FFFF)) {}

uint16_t SupplementaryCharacters::GlyphOf(char32_t character) const {
  // The groups must be sorted by `last`; this finds the first one that ends at or after the
  // character.
  const auto group = std::ranges::lower_bound(groups_, character, {}, &CharacterGroup::last);
  if (group == groups_.end() || character < group->first) return 0;
  const uint32_t glyph = group->glyph + (character - group->first);
  return glyph <= UINT16_MAX ? glyph : 0;
}

char32_t SupplementaryCharacters::CharacterOf(uint16_t glyph) {
  if (!charactersOfGlyphs_) {
    HashMap<uint16_t, char32_t> characters;
    for (const CharacterGroup& group : groups_)
      for (char32_t character = group.first; character <= group.last; ++character)
        characters.emplace(GlyphOf(character), character);
    // GlyphOf gave 0 for glyphs beyond 16 bits. For other glyphs, emplace kept the first character
    // entered.
    characters.erase(0);
    charactersOfGlyphs_ = std::move(characters);
  }
  const auto found = charactersOfGlyphs_->find(glyph);
  return found == charactersOfGlyphs_->end() ? 0 : found->second;
}

}  // namespace kerjet
