// Format 12, with numbers of 32 bits but for the first two:
//
//   12, 0, length, language, count, then for each group: first character, last character, first glyph
#include "supplementary_characters.h"

#include <algorithm>

#include "cmap_subtable.h"

namespace kerjet {
namespace {

constexpr char32_t kFirst = 0x10000, kLast = 0x10FFFF;

}  // namespace

SupplementaryCharacters::SupplementaryCharacters(platform::ByteView cmapTable) {
  constexpr int kFormat = 12, kWindowsUnicodeFull = 10;
  constexpr size_t kCount = 12, kGroups = 16, kGroupSize = 12;

  const platform::ByteView subtable = FindCmapSubtable(cmapTable, [](const CmapRecord& record) {
    const CmapIds ids = record.Ids();
    return record.format == kFormat &&
           (ids.platform == CmapIds::kUnicodePlatform || ids.IsWindows(kWindowsUnicodeFull));
  });
  const size_t count = subtable.Has(kCount, 4) ? subtable.U32(kCount) : 0;
  char32_t next = kFirst;
  for (size_t i = 0, at = kGroups; i < count && subtable.Has(at, kGroupSize);
       ++i, at += kGroupSize) {
    const char32_t start = subtable.U32(at), last = std::min<char32_t>(subtable.U32(at + 4), kLast);
    const char32_t first = std::max(start, next);
    if (first > last) continue;
    groups_.push_back({first, last, subtable.U32(at + 8) + (first - start)});
    next = last + 1;
  }
}

uint16_t SupplementaryCharacters::GlyphOf(char32_t character) const {
  const auto group = std::ranges::lower_bound(groups_, character, {}, &Group::last);
  if (group == groups_.end() || character < group->first) return 0;
  const uint32_t glyph = group->glyph + (character - group->first);
  return glyph <= UINT16_MAX ? glyph : 0;
}

char32_t SupplementaryCharacters::CharacterOf(uint16_t glyph) {
  if (!charactersOfGlyphs_) {
    HashMap<uint16_t, char32_t> characters;
    for (const Group& group : groups_)
      for (char32_t character = group.first; character <= group.last; ++character)
        characters.emplace(GlyphOf(character), character);
    characters.erase(0);
    charactersOfGlyphs_ = std::move(characters);
  }
  const auto found = charactersOfGlyphs_->find(glyph);
  return found == charactersOfGlyphs_->end() ? 0 : found->second;
}

}  // namespace kerjet
