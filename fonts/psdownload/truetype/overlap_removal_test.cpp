/*
 * Checks the removal of overlaps in two ways: by counting the contours and lines that are left of
 * a few squares, and by drawing pairs of letters before and after and comparing the pixels. The
 * helpers build outlines in fixed point and turn them into PostScript paths. RemoveOverlaps
 * changes the outline in place, so whatever needs the original has to read it first. The second
 * test runs Ghostscript and reads an installed font.
 */
#include "overlap_removal.h"

#include <algorithm>

#include "glyph_scaler.h"
#include "test_printer.h"

namespace kerjet {
namespace {

using enum OutlinePoint::Kind;

GlyphOutline Squares(std::initializer_list<std::array<int, 3>> squares) {
  GlyphOutline outline;
  for (auto [x, y, size] : squares) {
    for (int i = 0; i < 4; ++i) {
      outline.push_back({(x + (i == 1 || i == 2) * size) * kFixedOne,
                         (y + i / 2 * size) * kFixedOne, i == 0 ? Move : Line});
    }
  }
  return outline;
}

// Adds the mirror image at x, which runs the other way round.
GlyphOutline Mirrored(GlyphOutline outline, int x) {
  // Walks a copy, because push_back may move the very points that the loop is reading.
  for (OutlinePoint point : GlyphOutline(outline))
    outline.push_back({2 * x * kFixedOne - point.x, point.y, point.kind});
  return outline;
}

TEST(OverlapRemoval, MergesSquares) {
  // Two squares that overlap at a corner have a union of 8 corners, and the merged contour spells
  // out its closing line, hence 8 lines; an input square has only 3. The small square inside the
  // large one crosses no edge, so both stay as they were, with 2 * 3 lines.
  const std::tuple<GlyphOutline, bool, int, int> cases[] = {
      {Squares({{0, 0, 100}, {50, 50, 100}}), true, 1, 8},
      {Squares({{0, 0, 100}, {0, 0, 100}}), true, 1, 4},
      {Squares({{0, 0, 100}, {100, 0, 100}}), true, 1, 4},
      {Mirrored(Squares({{0, 0, 100}}), 100), true, 1, 4},
      {Squares({{0, 0, 100}, {20, 20, 10}}), false, 2, 6}};
  for (auto [outline, changed, contours, lines] : cases) {
    EXPECT_EQ(RemoveOverlaps(outline), changed);
    EXPECT_EQ(std::ranges::count(outline, Move, &OutlinePoint::kind), contours);
    EXPECT_EQ(std::ranges::count(outline, Line, &OutlinePoint::kind), lines);
  }
}

std::string PathText(const GlyphOutline& outline) {
  std::string text = "newpath ";
  int controls = 0;
  for (const OutlinePoint& point : outline) {
    if (point.kind == Close) continue;
    text += FormatText("%s%s", FormatFixed(point.x, 0), FormatFixed(point.y, 0));
    text += point.kind == Move   ? "moveto\n"
            : point.kind == Line ? "lineto\n"
            : ++controls % 3     ? ""
                                 : "curveto\n";
  }
  return text;
}

// Pairs of letters laid over each other: once merged, the even-odd rule fills the same area.
TEST(OverlapRemoval, KeepsTheFilledArea) {
  const std::string file = ReadFontFile("/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf");
  GlyphScaler scaler(platform::ByteView(file), 0);
  GlyphJob job;
  job.matrix.a = job.matrix.d = 1000 * kFixedOne;
  std::string before, after;
  int merged = 0;
  for (uint32_t i = 0; i < 25; ++i) {
    GlyphOutline outline, second;
    job.glyph = 36 + i;
    scaler.GetGlyphJobOutline(job, outline);
    job.glyph = 68 + i;
    scaler.GetGlyphJobOutline(job, second);
    outline.insert(outline.end(), second.begin(), second.end());
    // initmatrix drops the shift and scale of the pair before; pair 7 goes to 400 245.
    const std::string place(
        FormatText("initmatrix %d %d translate .2 -.2 scale ", i % 5 * 200, i / 5 * 200 + 45));
    before += place + PathText(outline) + "fill\n";
    const bool done = RemoveOverlaps(outline);
    merged += done;
    // An outline that wasn't changed still needs the nonzero rule.
    after += place + PathText(outline) + (done ? "eofill\n" : "fill\n");
  }
  EXPECT_GE(merged, 24);
  const std::string command =
      "gs -q -dBATCH -dNOPAUSE -sDEVICE=pgmraw -dGraphicsAlphaBits=4 -r72 -g1000x1000 "
      "-sOutputFile=-";
  const std::string a = RunOn(command, before + "showpage"), b = RunOn(command, after + "showpage");
  ASSERT_EQ(a.size(), b.size());
  int different = 0;
  // Without the casts a 255 would be -1 where char is signed.
  for (size_t i = 0; i < a.size(); ++i) different += std::abs(uint8_t(a[i]) - uint8_t(b[i])) > 160;
  EXPECT_LT(different, 20);
}

}  // namespace
}  // namespace kerjet
