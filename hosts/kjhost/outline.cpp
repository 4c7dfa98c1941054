// kjhost outline FONT ID...: "glyph ID", then its segments: M x y, L x y, C x1 y1 x2 y2 x3 y3, Z
#include <charconv>
#include <iostream>
#include <memory>

#include "glyph_runs.h"
#include "line_layout.h"
#include "verbs.h"

namespace kjhost {
namespace {

// The whole text has to be a decimal number below the glyph count, so "12a", "-1" and an empty
// text are refused.
KJGlyphEntry GlyphOfArgument(const std::string& text, KJFontDict* font) {
  KJGlyphEntry entry{};
  const char* last = text.data() + text.size();
  const auto [end, error] = std::from_chars(text.data(), last, entry.glyph);
  if (error != std::errc() || end != last || entry.glyph >= uint32_t(GlyphCountOf(font)))
    throw Failure(NameOf(font) + " has no glyph " + text);
  return entry;
}

// With no numbers the line is the letter alone, as for Z.
void PrintSegment(char letter, std::span<const KJFixed> numbers) {
  std::cout << letter;
  for (KJFixed number : numbers) std::cout << ' ' << Length(FromFixed(number));
  std::cout << '\n';
}

}  // namespace

void Outline(const FontHost& host, Arguments arguments) {
  if (arguments.size() < 2) throw Failure("outline takes a font and glyph ids");
  KJFontDict* font = host.FindFontOrSubstitute(arguments[0]);
  std::vector<KJGlyphEntry> glyphs;
  for (const std::string& id : arguments.subspan(1)) glyphs.push_back(GlyphOfArgument(id, font));

  // Scales an em to 1000 units and turns the sign of y, which runs downwards in the engine.
  const KJMatrix yUp = {ToFixed(kUnitsPerEm), 0, 0, ToFixed(-kUnitsPerEm)};
  // The deleter frees the iterator on every way out, including the Failures below.
  const std::unique_ptr<KJOutlineIter, decltype(&KJDeleteOutlineIter)> iterator(
      KJCreateOutlineIter(font, &yUp, nullptr, glyphs.data(), int32_t(glyphs.size()), 0),
      KJDeleteOutlineIter);
  if (!iterator) throw Failure(NameOf(font) + " has no outlines");

  // Follows the iterator through the list: a glyph's start prints its id, its end moves on to the
  // next.
  auto glyph = glyphs.begin();
  // A move or a line uses the first two numbers, a curve all six.
  KJFixed p[6];
  while (const int32_t segment =
             KJNextOutlineSegment(iterator.get(), p, p + 1, p + 2, p + 3, p + 4, p + 5)) {
    if (segment == KJSegmentGlyphStart) std::cout << "glyph " << glyph->glyph << '\n';
    if (segment == KJSegmentMove) PrintSegment('M', {p, 2});
    if (segment == KJSegmentLine) PrintSegment('L', {p, 2});
    if (segment == KJSegmentCurve) PrintSegment('C', p);
    if (segment == KJSegmentClose) PrintSegment('Z', {});
    if (segment == KJSegmentGlyphEnd) ++glyph;
  }
  // If the segments stop early, some glyph had no end and `glyph` falls short of the list's end.
  // What was read until then is already printed.
  if (glyph != glyphs.end()) throw Failure("can't read the outlines of " + NameOf(font));
  CheckGlyphs(font, glyphs, "draw", IsDrawn);
}

}  // namespace kjhost
