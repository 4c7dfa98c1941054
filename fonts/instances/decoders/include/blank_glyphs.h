// Marks for glyphs that are drawn without ink. An invisible character keeps its glyph until all
// OpenType features have been applied, since the ligature of an emoji sequence needs the joiner. A
// space that the font lacks has the glyph of the usual space, but a width of its own. Decoding
// marks both in the `spare` of their entries; measuring and drawing treat marked entries as blank.
// A glyph that a feature substitutes for a marked one is drawn.
#pragma once

#include <array>

#include "blank_characters.h"
#include "kerjet.h"

namespace kerjet {

// The marks point to glyph maps without ink, so that they survive KJGetGlyphMaps. Each mark is
// valid for some glyph ids only, because a host that puts another glyph into an entry rarely clears
// its `spare`.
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
