/*
 * Checks the runs that RunBuffer makes from paths, boxes and masks. The Fill tests mostly build a
 * path, fill it through Filled and compare the result as a text picture, as coverage bytes or by
 * its bounds. What they expect is written out, or comes from a second drawing that has to look the
 * same, such as a reversed, enlarged, repeated or shifted one, or from the winding count in
 * Winding and Distance. The random generators have fixed seeds, so a round that fails can be
 * repeated.
 */
#include "run_buffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <random>

#include "run_pixels.h"

namespace olm {
namespace {

// Leaves the path open after the last point. Fills join the ends by themselves, while an outline
// shows the gap. A single point gives a move without a segment.
DevicePath Polygon(std::initializer_list<FloatPoint> points) {
  DevicePath path{TransformMatrix()};
  bool first = true;
  for (const FloatPoint& p : points) {
    if (std::exchange(first, false))
      path.MoveTo(p.x, p.y);
    else
      path.LineTo(p.x, p.y);
  }
  return path;
}

// Holds the buffer beside the run, so a reference from Get is good only as long as this object.
// With a temporary that is until the end of the full expression, which suffices for passing it
// straight to PictureOf or PixelsOf.
struct Filled {
  Filled(const DevicePath& path, FillRule rule = FillRule::NonZero, bool antiAlias = false,
         const Rect16& clip = kWholeRange) {
    ScanScratch scratch;
    buffer.SetFromPath(path, rule, clip, scratch, antiAlias);
  }
  const Run& Get() const { return *buffer.get(); }
  RunBuffer buffer;
};

TEST(Fill, RectanglesCoverEveryPixelTheyTouch) {
  const struct {
    DevicePath path;
    Rect16 bounds;
  } cases[] = {
      {Polygon({{0, 0}, {10, 0}, {10, 10}, {0, 10}}), {0, 0, 10, 10}},
      {Polygon({{0.5f, 0.5f}, {10.5f, 0.5f}, {10.5f, 10.5f}, {0.5f, 10.5f}}), {0, 0, 11, 11}},
      {Polygon({{2.5f, 3}, {7.5f, 3}}), {2, 3, 8, 4}},
      {Polygon({{4, 4}, {4, 4}}), {4, 4, 5, 5}},
      {Polygon({{0, 0}, {5, 0}, {10, 0}, {10, 10}, {5, 10}, {0, 10}, {0, 5}}), {0, 0, 10, 10}},
      {Polygon({{4, 4}}), {-32767, -32767, -32767, -32767}},
      {Polygon({{-1e6f, 2}, {1e6f, 2}, {1e6f, 4}, {-1e6f, 4}}), {-16384, 2, 16383, 4}},
  };
  // The half-pixel box from 0.5 to 10.5 touches pixels 0 to 10 and so ends at 11. A line or a
  // point still covers the pixels it lies in, a lone move gives an empty run, which counts as a
  // rectangle too, and coordinates of a million are cut to the range that the scan can hold.
  for (const auto& c : cases) {
    const Filled filled(c.path);
    EXPECT_TRUE(filled.Get().IsRect());
    EXPECT_EQ(filled.Get().bounds, c.bounds);
  }
  // The clip from 2 to 5 cuts the rows only; columns 0 to 10 remain. The second check scales a box
  // of 2 by 3 and moves it by 0.5, so its right side at 6.5 rounds up to 7.
  EXPECT_EQ(Filled(cases[0].path, FillRule::NonZero, false, {2, 2, 5, 5}).Get().bounds,
            (Rect16{0, 2, 10, 5}));
  EXPECT_EQ(RunBuffer(RectF{0, 0, 2, 2}, {3, 0, 0, 3, 0.5f, 0}).get()->bounds,
            (Rect16{0, 0, 7, 6}));
}

TEST(Fill, WholePixelsAreThoseOfTheScan) {
  std::mt19937 random(1);
  // In eighths and a little beside, so that all kinds of borders come up.
  const auto place = [&] {
    // The small addition is less than 1/65536, the step of a 16.16 number, so it tests how values
    // just beside a border are converted.
    return static_cast<float>(random() % 200) / 8 + (random() % 4 ? 0 : 1e-5f) - 9;
  };
  int found = 0;
  for (int round = 0; round < 4000; ++round) {
    const FloatPoint a{place(), place()}, b{place(), place()};
    const bool antiAlias = round % 4 == 0;
    Rect16 pixels;
    if (!FindWholePixels(a, b, antiAlias, pixels)) continue;
    ++found;
    DevicePath box{TransformMatrix()};
    box.AddPoint(a.x, a.y, PathCode::Move);
    // Goes round by way of a.x and b.y, so the box is proper whichever of the two corners lies
    // further left or higher up.
    for (const FloatPoint& corner : {FloatPoint{a.x, b.y}, b, FloatPoint{b.x, a.y}})
      box.AddPoint(corner.x, corner.y, PathCode::Line);
    const Filled filled(box, FillRule::NonZero, antiAlias);
    ASSERT_TRUE(filled.Get().IsRect());
    ASSERT_EQ(filled.Get().bounds, pixels) << a.x << " " << a.y << " " << b.x << " " << b.y;
  }
  // Three rounds in four are without antialiasing, 3000 in all, and these fail only when both
  // corners share an x or a y. The floor keeps the test from passing by skipping its rounds.
  EXPECT_GT(found, 2900);
}

TEST(Fill, ATouchedRowAddsNothingToTheOneAbove) {
  EXPECT_EQ(PictureOf(Filled(Polygon({{0, 0}, {8, 0}, {4, 4}})).Get(), 9, 6),
            "########.\n"
            ".######..\n"
            "..####...\n"
            "...##....\n"
            ".........\n"
            ".........\n");
  // A tip that the row above doesn't cover stays.
  EXPECT_EQ(PictureOf(Filled(Polygon({{0, 0}, {2, 0}, {8, 2}, {1, 1}})).Get(), 9, 4),
            "#####....\n"
            ".#######.\n"
            "........#\n"
            ".........\n");
  // Nor does a lower edge of which only a part is covered above.
  DevicePath boxes = Polygon({{1, 0}, {7, 0}, {7, 2}, {1, 2}});
  // Under the even-odd rule columns 1 and 2 lie in both boxes and are out in rows 0 and 1. The
  // first box's lower edge at y 2 therefore has filled pixels above it only from column 3 on.
  boxes.MoveTo(0, 0);
  boxes.LineTo(3, 0);
  boxes.LineTo(3, 4);
  boxes.LineTo(0, 4);
  EXPECT_EQ(PictureOf(Filled(boxes, FillRule::EvenOdd).Get(), 9, 4),
            "#..####..\n"
            "#..####..\n"
            "###......\n"
            "###......\n");
}

// Two boxes that share their right, lower and left edges, under either rule.
TEST(Fill, EdgesThatShapesHaveInCommonCoverNothing) {
  // Right and bottom are exclusive, as in the bounds of a run.
  const auto isIn = [](const Rect16& r, int x, int y) {
    return x >= r.left && x < r.right && y >= r.top && y < r.bottom;
  };
  for (const Rect16& inner : {Rect16{4, 2, 8, 5}, Rect16{3, 4, 6, 6}, Rect16{1, 2, 5, 5}}) {
    DevicePath path = Polygon({{1, 1}, {8, 1}, {8, 6}, {1, 6}});
    path.MoveTo(inner.left, inner.top);  // the other way round
    path.LineTo(inner.left, inner.bottom);
    path.LineTo(inner.right, inner.bottom);
    path.LineTo(inner.right, inner.top);
    std::string expected;
    for (int y = 0; y < 8; ++y) {
      for (int x = 0; x < 10; ++x)
        expected += isIn({1, 1, 8, 6}, x, y) && !isIn(inner, x, y) ? '#' : '.';
      expected += '\n';
    }
    // The inner box runs against the outer one, so the winding inside it is 1 - 1 = 0. Non-zero
    // then leaves the same hole as even-odd, and one expected picture serves both rules.
    for (const FillRule rule : {FillRule::EvenOdd, FillRule::NonZero})
      for (const bool antiAlias : {false, true})
        EXPECT_EQ(PictureOf(Filled(path, rule, antiAlias).Get(), 10, 8), expected);
  }
}

// A wheel of slanted triangles around a point, in one path: whatever their order and direction, no line
// shows between them.
TEST(Fill, TrianglesThatShareTheirEdgesCoverWhatTheirOutlineDoes) {
  constexpr int kSpokes = 13, kSide = 40;
  // Wrapping the spoke makes the last triangle end on exactly the floats that the first one starts
  // with; computing the angle of a full turn could give a slightly different point and open a gap.
  const auto rim = [](int spoke) {
    const double angle = spoke % kSpokes * 6.283185307179586 / kSpokes;
    return FloatPoint{static_cast<float>(20.3 + 18 * std::cos(angle)),
                      static_cast<float>(19.6 + 17 * std::sin(angle))};
  };
  DevicePath outline{TransformMatrix()}, wheel{TransformMatrix()};
  for (int spoke = 0; spoke < kSpokes; ++spoke) {
    const FloatPoint corner = rim(spoke);
    spoke ? outline.LineTo(corner.x, corner.y) : outline.MoveTo(corner.x, corner.y);
    // 5 and 13 have no common divisor, so each triangle is drawn once, but in the order 0, 5, 10,
    // 2 and so on. Odd spokes swap a and b below, which reverses their direction.
    const int at = spoke * 5 % kSpokes;
    const FloatPoint a = rim(at + spoke % 2), b = rim(at + 1 - spoke % 2);
    wheel.MoveTo(a.x, a.y);
    wheel.LineTo(17.7f, 22.1f);
    wheel.LineTo(b.x, b.y);
  }
  for (const bool antiAlias : {false, true}) {
    const std::string expected =
        PictureOf(Filled(outline, FillRule::NonZero, antiAlias).Get(), kSide, kSide);
    EXPECT_EQ(PictureOf(Filled(wheel, FillRule::EvenOdd, antiAlias).Get(), kSide, kSide), expected);
  }
}

TEST(Fill, ShapesOnWholePixelsAreExact) {
  const std::vector<FloatPoint> corners{{1, 1}, {7, 1}, {7, 3}, {5, 3}, {5, 5},
                                        {8, 5}, {8, 7}, {2, 7}, {2, 4}, {1, 4}};
  for (const bool reversed : {false, true}) {
    for (size_t first = 0; first < corners.size(); ++first) {
      DevicePath path{TransformMatrix()};
      for (size_t i = 0; i < corners.size(); ++i) {
        // Both directions start at the corner numbered first. Reversed from 0, the indices are 10,
        // 9, 8 and so on, and the remainder turns the 10 into 0.
        const size_t at = (reversed ? corners.size() - i : i) + first;
        const FloatPoint& p = corners[at % corners.size()];
        path.AddPoint(p.x, p.y, i ? PathCode::Line : PathCode::Move);
      }
      for (const bool antiAlias : {false, true}) {
        ASSERT_EQ(PictureOf(Filled(path, FillRule::NonZero, antiAlias).Get(), 9, 8),
                  ".........\n"
                  ".######..\n"
                  ".######..\n"
                  ".####....\n"
                  "..###....\n"
                  "..######.\n"
                  "..######.\n"
                  ".........\n")
            << "from corner " << first;
      }
    }
  }
}

// Lines along the boundary of two rows cover neither, also where the path comes from below and goes on there,
// as at the upper side of a hole whose corners are cut.
TEST(Fill, IsTheSameTheOtherWayRound) {
  std::mt19937 random(2);
  std::vector<FloatPoint> corners{{1, 4},       {2.5f, 2.5f}, {3, 2}, {7, 2},
                                  {7.5f, 2.5f}, {9, 4},       {5, 7}};
  for (int round = 0; round < 4000; ++round) {
    DevicePath ways[] = {Polygon({{0, 0}, {10, 0}, {10, 8}, {0, 8}}),
                         Polygon({{0, 0}, {10, 0}, {10, 8}, {0, 8}})};
    for (size_t i = 0; i < corners.size(); ++i) {
      // The second path takes the same corners from last to first, while the box around them keeps
      // its direction. Even-odd ignores direction, so the pictures have to match.
      for (const auto& [way, corner] : {std::pair{0, i}, {1, corners.size() - 1 - i}}) {
        const auto [x, y] = corners[corner];
        i == 0 ? ways[way].MoveTo(x, y) : ways[way].LineTo(x, y);
      }
    }
    for (const bool antiAlias : {false, true}) {
      const std::string picture =
          PictureOf(Filled(ways[0], FillRule::EvenOdd, antiAlias).Get(), 10, 8);
      ASSERT_EQ(picture, PictureOf(Filled(ways[1], FillRule::EvenOdd, antiAlias).Get(), 10, 8))
          << round;
      if (round == 0 && !antiAlias) {
        // Three rows of ten pixels and a line break make 33 characters. The hole's upper side at y
        // 2 must open row 2 from column 3 to 6 and leave row 1 whole.
        EXPECT_EQ(picture.substr(0, 33), "##########\n##########\n###....###\n");
      }
    }
    // From the second round on the hole is random, with 4 to 8 corners on half pixels.
    corners.resize(4 + random() % 5);
    for (FloatPoint& corner : corners) {
      corner.x = static_cast<float>(random() % 21) / 2;
      // About half of the corners take over the y of the one before, which yields many level
      // lines. The first corner has none before it and must get its own, or the index -1 would
      // reach outside the vector.
      if (random() % 2 || &corner == corners.data())
        corner.y = static_cast<float>(random() % 17) / 2;
      else
        corner.y = (&corner)[-1].y;
    }
  }
}

// Shapes without a width along the boundary of two columns cover the column behind it, up to where they end.
TEST(Fill, UprightLinesReachTheirEndsFromAnyPoint) {
  for (const bool antiAlias : {false, true}) {
    // Has to start in ascending order, since next_permutation stops after the last order; this way
    // all six are tried.
    std::array<float, 3> y{2, 4, 4.125f};
    do {
      const DevicePath line = Polygon({{1, y[0]}, {1, y[1]}, {1, y[2]}});
      // With antialiasing the line fills one column of quarters: all four of its quarters in rows
      // 2 and 3, but in row 4, where it ends at 4.125, just the topmost. That is why the last
      // letter differs.
      EXPECT_EQ(PictureOf(Filled(line, FillRule::NonZero, antiAlias).Get(), 2, 6),
                antiAlias ? "..\n..\n.e\n.e\n.b\n..\n" : "..\n..\n.#\n.#\n.#\n..\n")
          << y[0] << ' ' << y[1];
    } while (std::ranges::next_permutation(y).found);
  }
}

TEST(Fill, Rules) {
  DevicePath nested = Polygon({{0, 0}, {8, 0}, {8, 6}, {0, 6}});
  nested.MoveTo(2, 2);
  nested.LineTo(6, 2);
  nested.LineTo(6, 4);
  nested.LineTo(2, 4);
  // Both boxes run the same way, so the winding in the inner one is 2: non-zero fills it and the
  // whole becomes a plain rectangle, while even-odd leaves a hole.
  EXPECT_EQ(Filled(nested).Get().bounds, (Rect16{0, 0, 8, 6}));
  EXPECT_TRUE(Filled(nested).Get().IsRect());
  EXPECT_EQ(PictureOf(Filled(nested, FillRule::EvenOdd).Get(), 8, 6),
            "########\n"
            "########\n"
            "##....##\n"
            "##....##\n"
            "########\n"
            "########\n");
  // The path crosses itself and its two halves wind in opposite directions, 1 and -1. As no point
  // is surrounded twice, both rules agree.
  const DevicePath eight = Polygon({{0, 0}, {6, 0}, {0, 6}, {6, 6}});
  EXPECT_EQ(PictureOf(Filled(eight).Get(), 6, 6),
            PictureOf(Filled(eight, FillRule::EvenOdd).Get(), 6, 6));
}

TEST(Fill, OutlinesCoverOnlyTheirSegments) {
  // The way back from the last point to the first isn't drawn; a fill would have included it.
  EXPECT_EQ(
      PictureOf(Filled(Polygon({{0, 0}, {6.5f, 0.5f}, {6.5f, 4.5f}}), FillRule::Outline).Get(), 8,
                6),
      "#######.\n"
      "......#.\n"
      "......#.\n"
      "......#.\n"
      "......#.\n"
      "........\n");
}

TEST(Fill, AlmostUprightLinesStayWhole) {
  for (const float x : {15.0f, 17.0f})
    for (const FloatPoint far : {FloatPoint{x, -1e9f}, {x, 1e9f}}) {
      const Filled line(Polygon({{16, 60}, far}), FillRule::Outline);
      int covered = 0;
      // The window holds 20 rows, of which the line crosses the ten above or the ten below y 60.
      // One covered pixel in each of these makes the 10 asked for.
      for (const uint8_t pixel : PixelsOf(line.Get(), {14, 50, 18, 70})) covered += pixel > 0;
      EXPECT_GE(covered, 10) << x << ' ' << far.y;
    }
}

// Also where the slope is too large for a fixed-point number.
TEST(Fill, FlatLinesChangeTheirRowWhereTheyCrossIt) {
  const DevicePath lines[] = {Polygon({{0, 4.95f}, {8000, 5.05f}}),
                              Polygon({{8000, 5.05f}, {0, 4.95f}})};
  for (const DevicePath& line : lines) {
    for (const FillRule rule : {FillRule::NonZero, FillRule::Outline}) {
      for (const bool antiAlias : {false, true}) {
        const Filled filled(line, rule, antiAlias);
        // The line rises by 0.1 over 8000 columns and meets y 5 at column 4000. At 3990 it is
        // still in row 4, at 4010 it is in row 5. Its slope of 80000 columns per row exceeds what
        // 16.16 can hold.
        for (const auto [x, upper, lower] : {std::array{3990, 1, 0}, std::array{4010, 0, 1}}) {
          const auto left = static_cast<int16_t>(x), right = static_cast<int16_t>(x + 1);
          const std::vector<uint8_t> pixels = PixelsOf(filled.Get(), {left, 4, right, 6});
          EXPECT_EQ(pixels[0] > 0, upper) << x;
          EXPECT_EQ(pixels[1] > 0, lower) << x;
        }
      }
    }
  }
}

// Lines that lead from the boundary of a row to where floats end go down or up by less than can be told. All
// touch the row that they go to, wherever the page lies.
TEST(Fill, AlmostLevelLinesTouchTheSameRowsEverywhere) {
  for (const float far : {-1e5f, -3e9f, -3e12f, -1e30f}) {
    for (const float end : {46.0f, 2.0f}) {
      std::vector<uint8_t> expected;
      for (const int16_t moved : {0, 100, 4000}) {
        const auto x = static_cast<float>(moved);
        const DevicePath path = Polygon({{x + 31, 18}, {far, end}, {x + 31, 48 - end}});
        const Filled filled(path, FillRule::NonZero, true);
        const auto right = static_cast<int16_t>(moved + 30);
        // Rows 16 to 19 lie on both sides of the boundary at 18 where the first line starts. The
        // window moves along with the shape, so the bytes can be compared directly; the unmoved
        // shape comes first and sets what is expected.
        const std::vector<uint8_t> pixels = PixelsOf(filled.Get(), {moved, 16, right, 20});
        if (expected.empty()) expected = pixels;
        EXPECT_EQ(pixels, expected) << far << ' ' << end << ' ' << moved;
      }
    }
  }
}

// Thousands of coincident shapes look like a few.
TEST(Fill, ShapesAtopEachOtherAreLikeFewer) {
  const auto squares = [](int count) {
    DevicePath path{TransformMatrix()};
    for (int i = 0; i < count; ++i) {
      path.MoveTo(1, 1);
      path.LineTo(5, 1);
      path.LineTo(5, 900);
      path.LineTo(1, 900);
    }
    return path;
  };
  // Both counts are odd, so even-odd fills the square in either path. An even count would leave it
  // empty there and the comparison would fail.
  const DevicePath few = squares(3), many = squares(5001);
  for (const FillRule rule : {FillRule::EvenOdd, FillRule::NonZero}) {
    for (const bool antiAlias : {false, true}) {
      const Rect16 area{0, 0, 8, 902};
      EXPECT_EQ(PixelsOf(Filled(many, rule, antiAlias).Get(), area),
                PixelsOf(Filled(few, rule, antiAlias).Get(), area));
    }
  }
}

TEST(Fill, AntiAliasedRectangles) {
  const Filled whole(Polygon({{0, 0}, {10, 0}, {10, 10}, {0, 10}}), FillRule::NonZero, true);
  EXPECT_TRUE(whole.Get().IsRect());
  EXPECT_EQ(whole.Get().bounds, (Rect16{0, 0, 10, 10}));

  const Filled quarters(Polygon({{0.25f, 0.5f}, {3.25f, 0.5f}, {3.25f, 3.5f}, {0.25f, 3.5f}}),
                        FillRule::NonZero, true);
  EXPECT_EQ(quarters.Get().bounds, (Rect16{0, 0, 4, 4}));
  // Each covered quarter counts 16. The corner pixel has 3 columns by 2 rows of quarters, 6 * 16 =
  // 96; the one beside it 4 by 2, which is 128; the last in the row 1 by 2, which is 32. A full
  // pixel is 255 rather than 256, to fit a byte.
  const std::vector<uint8_t> expected{96,  128, 128, 32, 192, 255, 255, 64,
                                      192, 255, 255, 64, 96,  128, 128, 32};
  EXPECT_EQ(PixelsOf(quarters.Get(), {0, 0, 4, 4}), expected);
  EXPECT_EQ(quarters.Get().byteSize, 32u + 10 + 4 + 10 + 10);  // the middle rows are one

  // A shape shrunk to a point still covers the one quarter it lies in.
  const Filled sliver(Polygon({{1.5f, 1.5f}, {1.5f, 1.5f}}), FillRule::NonZero, true);
  EXPECT_EQ(PixelsOf(sliver.Get(), {1, 1, 2, 2}), std::vector<uint8_t>{16});
}

// Moves without a segment draw nothing wherever they lead, also when a saved state has moved on.
TEST(Fill, MovesThatDrawNothingChangeNothing) {
  const auto triangle = [](DevicePath& path) {
    for (const FloatPoint& p : {FloatPoint{1, 1}, {9, 2.5f}, {3, 8}})
      path.AddPoint(p.x, p.y, p.x == 1 ? PathCode::Move : PathCode::Line);
    path.ClosePath();
  };
  DevicePath plain{TransformMatrix()};
  triangle(plain);
  for (const float far : {9000.0f, -9000.0f, 1e6f, 1e30f}) {
    DevicePath path{TransformMatrix()};
    path.MoveTo(far, 10);
    // The triangle is added to the copy, after the far move that it took over from the path, and
    // another far move follows it. Neither may widen the bounds or change how the triangle is
    // scanned.
    DevicePath saved(path, DevicePath::Share::Buffer);
    triangle(saved);
    saved.MoveTo(10, far);
    for (const bool antiAlias : {true, false}) {
      const Filled expected(plain, FillRule::NonZero, antiAlias);
      const Filled filled(saved, FillRule::NonZero, antiAlias);
      EXPECT_EQ(PictureOf(filled.Get(), 10, 10), PictureOf(expected.Get(), 10, 10)) << far;
      EXPECT_EQ(filled.Get().bounds, expected.Get().bounds) << far;
    }
  }
}

// A pixel's coverage is the number of its quarters that the same shape covers when it is drawn four
// times as large.
TEST(Fill, CoverageCountsQuarters) {
  std::mt19937 random(9);
  for (int round = 0; round < 1500; ++round) {
    const int size = 3 << random() % 5;  // in pixels, so that there are thin and wide spans
    // Sixteenths of this size are exact as floats, also after the multiplication by 4, so both
    // paths describe the same shape without rounding.
    const auto coordinate = [&] { return static_cast<float>(random() % (16 * size)) / 16; };
    DevicePath path{TransformMatrix()}, large{TransformMatrix()};
    for (int i = 3 + static_cast<int>(random() % 9); i >= 0; --i) {
      const FloatPoint p{coordinate(), coordinate()};
      // The first point has to be a move; later ones start a new loop one time in six.
      const PathCode code = path.IsEmpty() || random() % 6 == 0 ? PathCode::Move : PathCode::Line;
      path.AddPoint(p.x, p.y, code);
      large.AddPoint(4 * p.x, 4 * p.y, code);
    }
    const auto rule = static_cast<FillRule>(round % 3);
    const int16_t side = static_cast<int16_t>(size + 1);
    const std::vector<uint8_t> pixels =
        PixelsOf(Filled(path, rule, true).Get(), {0, 0, side, side});
    const std::vector<uint8_t> quarters =
        PixelsOf(Filled(large, rule).Get(),
                 {0, 0, static_cast<int16_t>(4 * side), static_cast<int16_t>(4 * side)});
    for (int y = 0; y < side; ++y) {
      for (int x = 0; x < side; ++x) {
        int samples = 0;
        for (int i = 0; i < 16; ++i)
          samples += quarters[static_cast<size_t>((4 * y + i / 4) * 4 * side + 4 * x + i % 4)] > 0;
        ASSERT_EQ(pixels[static_cast<size_t>(y * side + x)], samples == 16 ? 255 : 16 * samples)
            << "round " << round << " at " << x << ',' << y;
      }
    }
  }
}

// A pixel is covered when any point of a fine grid in it lies inside the shape, also where flat
// edges cross.
TEST(Fill, CoversWhatIsTouched) {
  constexpr int kSize = 24, kFine = 16;
  std::mt19937 random(6);
  const auto coordinate = [&] { return static_cast<float>(random() % (100 * kSize)) / 100; };
  for (int round = 0; round < 200; ++round) {
    DevicePath path{TransformMatrix()}, large{TransformMatrix()};
    for (int i = 0; i < 10; ++i) {
      const FloatPoint p{coordinate(), coordinate()};
      const PathCode code = i % 5 ? PathCode::Line : PathCode::Move;
      path.AddPoint(p.x, p.y, code);
      large.AddPoint(kFine * p.x, kFine * p.y, code);
    }
    const auto rule = static_cast<FillRule>(round % 2);
    const std::vector<uint8_t> pixels = PixelsOf(Filled(path, rule).Get(), {0, 0, kSize, kSize});
    const std::vector<uint8_t> fine =
        PixelsOf(Filled(large, rule).Get(), {0, 0, kSize * kFine, kSize * kFine});
    for (int y = 0; y < kSize; ++y) {
      for (int x = 0; x < kSize; ++x) {
        int touched = 0;
        for (int i = 0; i < kFine * kFine; ++i)
          touched += fine[static_cast<size_t>((y * kFine + i / kFine) * kSize * kFine + x * kFine +
                                              i % kFine)] > 0;
        // The large drawing also covers cells that its edges merely touch, so an edge along a
        // pixel's border can mark one side of it, 16 cells, without entering it. Up to that many
        // are forgiven. Pixels covered in excess aren't looked for here.
        const bool isAtMostASide = touched <= kFine;
        ASSERT_TRUE(pixels[static_cast<size_t>(y * kSize + x)] || isAtMostASide)
            << round << ": " << x << ',' << y;
      }
    }
  }
}

TEST(CoverageMask, BecomesARun) {
  const std::vector<uint8_t> mask{0, 0, 0, 0, 9, 9, 200, 255, 255, 0, 7, 255};
  const Rect16 bounds{3, 5, 7, 8};
  const RunRef run = CoverageMaskToRun(mask.data(), bounds);
  EXPECT_EQ(PixelsOf(*run, bounds), mask);
  // The first row of the mask is all zero and is dropped from the bounds, so the run starts at row
  // 6 instead of 5.
  EXPECT_EQ(run->bounds, (Rect16{3, 6, 7, 8}));
  // Empty bounds have no rows, so the mask isn't read and may be null.
  EXPECT_TRUE(CoverageMaskToRun(nullptr, {})->IsEmpty());
}

// ---- Against a count of how often points are surrounded ----

using Shape = std::vector<std::vector<FloatPoint>>;

int Winding(const Shape& shape, double x, double y) {
  int winding = 0;
  for (const std::vector<FloatPoint>& loop : shape) {
    for (size_t i = 0; i < loop.size(); ++i) {
      const FloatPoint a = loop[i], b = loop[(i + 1) % loop.size()];
      // Counting a point at exactly y as above makes a corner between two edges count once, and
      // skips level edges, which would divide by zero below.
      if ((a.y <= y) == (b.y <= y)) continue;
      // Only crossings at or left of the point count, 1 for an edge that leads to larger y and -1
      // for the other way. In the middle of a square that is just the left side, so the result is
      // 1 or -1.
      if (a.x + (y - a.y) * (b.x - a.x) / (b.y - a.y) <= x) winding += a.y <= y ? 1 : -1;
    }
  }
  return winding;
}

double Distance(const Shape& shape, double x, double y) {
  double nearest = 1e9;
  for (const std::vector<FloatPoint>& loop : shape) {
    for (size_t i = 0; i < loop.size(); ++i) {
      const FloatPoint a = loop[i], b = loop[(i + 1) % loop.size()];
      const double dx = b.x - a.x, dy = b.y - a.y, length = dx * dx + dy * dy;
      // The nearest point of the segment, as a fraction of its length, held between its ends. An
      // edge without a length is treated as its starting point.
      const double t =
          length > 0 ? std::clamp(((x - a.x) * dx + (y - a.y) * dy) / length, 0.0, 1.0) : 0;
      nearest = std::min(nearest, std::hypot(a.x + t * dx - x, a.y + t * dy - y));
    }
  }
  return nearest;
}

TEST(Fill, RandomShapesAreFilledWhereTheySurround) {
  std::mt19937 random(7);
  const auto coordinate = [&](int kind) {
    const float v = static_cast<float>(random() % 4000) / 100;
    // Whole numbers, quarters or hundredths, by the kind that the round chooses, so that edges on
    // pixel borders, on quarter borders and anywhere else are all met.
    return kind == 0 ? std::floor(v) : kind == 1 ? std::floor(v * 4) / 4 : v;
  };
  constexpr Rect16 kArea{-2, -2, 44, 44};
  for (int round = 0; round < 300; ++round) {
    Shape shape(1 + random() % 3);
    DevicePath path{TransformMatrix()};
    for (std::vector<FloatPoint>& loop : shape) {
      loop.resize(3 + random() % 8);
      for (FloatPoint& p : loop) p = {coordinate(round % 3), coordinate(round % 3)};
      path.MoveTo(loop[0].x, loop[0].y);
      for (const FloatPoint& p : std::span(loop).subspan(1)) path.LineTo(p.x, p.y);
      // Closing or leaving open must make no difference to a fill; Winding joins the ends in
      // either case.
      if (random() % 2) path.ClosePath();
    }
    const FillRule rule = round % 2 ? FillRule::NonZero : FillRule::EvenOdd;
    const Rect16 clip = round % 5 ? kWholeRange : Rect16{-100, 11, 100, 29};
    for (const bool antiAlias : {false, true}) {
      const std::vector<uint8_t> coverage =
          PixelsOf(Filled(path, rule, antiAlias, clip).Get(), kArea);
      size_t i = 0;
      for (int y = kArea.top; y < kArea.bottom; ++y) {
        for (int x = kArea.left; x < kArea.right; ++x, ++i) {
          const bool clipped = y < clip.top || y >= clip.bottom;
          // Pixels near an edge may be covered in part and are skipped. A pixel's corners are
          // about 0.71 from its centre, so at 1.5 no edge reaches it and it must be full or empty.
          // Rows outside the clip are checked in any case and must be empty.
          if (!clipped && Distance(shape, x + 0.5, y + 0.5) < 1.5) continue;
          const int winding = clipped ? 0 : Winding(shape, x + 0.5, y + 0.5);
          // The remainder is compared with 0 and not with 1, because -1 % 2 is -1.
          const bool inside = rule == FillRule::NonZero ? winding != 0 : winding % 2 != 0;
          ASSERT_EQ(coverage[i], inside ? 255 : 0) << "round " << round << " at " << x << ',' << y;
        }
      }
    }
  }
}

// Over thousands of rows the rounding error of a slope adds up.
TEST(Fill, LooksAlikeWhereverItsFarPointsAreCut) {
  using Corners = std::vector<FloatPoint>;
  const auto pixelsAt = [](const Corners& points, bool isCurve, bool antiAlias, int x, int y) {
    DevicePath path{TransformMatrix({1, 0, 0, 1, static_cast<float>(x), static_cast<float>(y)})};
    path.MoveTo(points[0].x, points[0].y);
    if (isCurve)
      path.CurveTo(points[1], points[2], points[3]);
    else
      for (const FloatPoint& p : points) path.LineTo(p.x, p.y);
    // The page moves with the shape and is both the clip and the window read back, so equal
    // pictures mean that the place had no influence.
    const Rect16 page = RectCast<int16_t>(Rect32{x, y, x + 64, y + 64});
    ScanScratch scratch;
    RunBuffer run;
    run.SetFromPath(path, FillRule::NonZero, page, scratch, antiAlias);
    return PixelsOf(*run.get(), page);
  };
  for (const Corners& points : {Corners{{4.4f, 62}, {63, -40000}, {43, 19}, {9, 70}},
                                {{43, 1e6f}, {4, 41}, {2, 34}, {11, 20}},
                                {{62, -3.125f}, {12, 1e30f}, {46.25f, 6}, {48, 9}}})
    for (const bool isCurve : {false, true})
      for (const bool antiAlias : {false, true})
        for (const auto& [x, y] : {std::pair(100, -50), {-37, 201}, {700, 90}, {-16383, -16383}})
          EXPECT_EQ(pixelsAt(points, isCurve, antiAlias, x, y),
                    pixelsAt(points, isCurve, antiAlias, 0, 0))
              << points[0].x << ' ' << isCurve << antiAlias << ", at " << x << ", " << y;
}

}  // namespace
}  // namespace olm
