// Characters that nobody should see keep their glyphs until all features have been applied: ligatures
// ask for the joiner of an emoji sequence. A space that the font lacks has the glyph of the usual one, but
// a width of its own. Decoding marks both in the `spare` of their entries, and whatever measures or draws
// these entries takes them for glyphs without ink. A glyph that a feature puts in the place of one shows.
#pragma once

#include <array>

#include "blank_characters.h"
#include "kerjet.h"

namespace kerjet {

// The marks are maps without ink, so that they outlast KJGetGlyphMaps. Each stands for some glyphs only:
// a host that puts another glyph into an entry rarely clears its `spare`.
inline constexpr size_t kMarksOfBlank = 256;
inline constexpr std::array<KJGlyphMap, kBlankKinds * kMarksOfBlank> kBlankGlyphMarks{};

constexpr const KJGlyphMap* BlankGlyphMark(Blank blank, uint32_t glyph) {
  if (blank == Blank::None) return nullptr;
  return &kBlankGlyphMarks[size_t(blank) * kMarksOfBlank + glyph % kMarksOfBlank];
}

inline Blank BlankOf(const KJGlyphEntry& entry) {
  const auto offset = reinterpret_cast<uintptr_t>(entry.spare) -
                      reinterpret_cast<uintptr_t>(kBlankGlyphMarks.data());
  const size_t mark = offset / sizeof(KJGlyphMap);
  const bool isOfGlyph =
      mark < kBlankGlyphMarks.size() && mark % kMarksOfBlank == entry.glyph % kMarksOfBlank;
  return isOfGlyph ? Blank(mark / kMarksOfBlank) : Blank::None;
}

inline bool IsBlank(const KJGlyphEntry& entry) { return BlankOf(entry) != Blank::None; }

}  // namespace kerjet
