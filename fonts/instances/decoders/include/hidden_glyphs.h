// Characters that nobody should see keep their glyphs until all features have been applied: ligatures
// ask for the joiner of an emoji sequence. Decoding only marks them, in the `spare` of their entries, and
// whatever measures or draws these entries takes them for glyphs without ink and advance. A glyph that a
// feature puts in the place of one shows.
#pragma once

#include <array>

#include "kerjet.h"

namespace kerjet {

// The marks are maps without ink, so that they outlast KJGetGlyphMaps. Each stands for some glyphs only:
// a host that puts another glyph into an entry rarely clears its `spare`.
inline constexpr std::array<KJGlyphMap, 256> kHiddenGlyphMarks{};

constexpr const KJGlyphMap* HiddenGlyphMark(uint32_t glyph) {
  return &kHiddenGlyphMarks[glyph % kHiddenGlyphMarks.size()];
}

inline bool IsHidden(const KJGlyphEntry& entry) {
  return entry.spare == HiddenGlyphMark(entry.glyph);
}

}  // namespace kerjet
