/*
 * Checks strokes and dashes in two forms, as the text of the points that come out and as the
 * pixels that are painted. Lines builds a path under a matrix; Outline and Dashed write its points
 * down, while Stroked and PixelsOfStroke paint into a RunBuffer and read a part of it back. Many
 * tests draw the same thing in two ways, under two clips, at two places or with and without
 * dashes, and compare the results, so that no picture needs to be stored. Random tests start from
 * fixed seeds, and most name the round in which they fail.
 */
#include "stroke.h"

#include <gmock/gmock.h>

#include <array>
#include <limits>
#include <random>

#include "dasher.h"
#include "kept_room.h"
#include "run_pixels.h"

namespace olm {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

// The first point becomes the move, so the list can't be empty. A list of one point gives a path
// that a test continues with curves. Points are in the user space of `matrix`.
DevicePath Lines(std::initializer_list<FloatPoint> points, const FloatMatrix& matrix = {}) {
  DevicePath path{TransformMatrix(matrix)};
  path.MoveTo(points.begin()->x, points.begin()->y);
  for (const FloatPoint& p : std::span(points.begin(), points.size()).subspan(1))
    path.LineTo(p.x, p.y);
  return path;
}

std::string Stroked(const StrokeParams& stroke, const DevicePath& path, int width, int height,
                    const StrokeOptions& options = {}) {
  ScanScratch scratch;
  RunBuffer run;
  stroke.StrokeToRun(run, path, kWholeRange, scratch, options);
  return PictureOf(*run.get(), width, height);
}

// `clip` limits what is painted and `part` what is read back. Keeping them apart lets a test paint
// under a wide clip and a narrow one and compare the pixels that both should show.
std::vector<uint8_t> PixelsOfStroke(const StrokeParams& stroke, const DevicePath& path,
                                    const Rect16& clip, const Rect16& part,
                                    const StrokeOptions& options) {
  ScanScratch scratch;
  RunBuffer run;
  stroke.StrokeToRun(run, path, clip, scratch, options);
  return PixelsOf(*run.get(), part);
}

// The result has 60 rows of 60 pixels, so tests find the pixel at x, y under 60 * y + x.
std::vector<uint8_t> PixelsOfStroke(const StrokeParams& stroke, const DevicePath& path,
                                    bool antiAlias) {
  return PixelsOfStroke(stroke, path, kWholeRange, {0, 0, 60, 60}, {.antiAlias = antiAlias});
}

struct Text : OLMFloatPathPointStream {
  void PutPoint(const PathPoint& p) override {
    // Coordinates are rounded to hundredths and lose their trailing zeros: 2.7 is first "2.700000"
    // and then "2.7", while 10 shrinks to "10." and loses the point as well. Without this the
    // expected texts would depend on the last bits of floats.
    const auto number = [](float v) {
      std::string digits = std::to_string(std::round(v * 100) / 100);
      digits.erase(digits.find_last_not_of('0') + 1);
      return digits.back() == '.' ? digits.substr(0, digits.size() - 1) : digits;
    };
    // The letter comes from the numeric value of the PathCode, so the string must keep the order
    // of that enumeration. The space after the point lets StraightCurvesStayWhole count points by
    // counting spaces.
    text += "mlcxbi"[static_cast<int>(p.code)] + number(p.x) + ',' + number(p.y) + ' ';
  }
  std::string text;
};

std::string Outline(const StrokeParams& stroke, const DevicePath& path) {
  Text text;
  stroke.StrokePathToSink(path, kWholeRange, text, {});
  return text.text;
}

TEST(StrokeParams, AreBroughtIntoRange) {
  StrokeParams stroke;
  // The width goes from its default of 1 to 0, which is a change. Setting 0 again is none, nor is
  // cap 7 below: it falls back to Butt, which is set already.
  EXPECT_TRUE(stroke.SetLineWidth(-3));
  EXPECT_EQ(stroke.lineWidth, 0);
  EXPECT_FALSE(stroke.SetLineWidth(0));
  EXPECT_TRUE(stroke.SetMiterLimit(0.5f));
  EXPECT_EQ(stroke.miterLimit, 1);
  EXPECT_FALSE(stroke.SetLineCap(7));
  const float three[] = {1, 2, 3};
  EXPECT_TRUE(stroke.SetLineDash(0, three));
  EXPECT_THAT(stroke.dashes, testing::ElementsAre(1, 2, 3, 1, 2, 3));
  // The stored list is handed to its own setter. It equals itself and the phase is the same, so
  // the setter returns before it touches the list.
  EXPECT_FALSE(stroke.SetLineDash(0, stroke.dashes));
  EXPECT_TRUE(stroke.SetLineDash(0, {{1, -2}}));
  EXPECT_TRUE(stroke.dashes.empty());
}

TEST(Stroke, Outlines) {
  StrokeParams stroke;
  stroke.SetStrokeAdjust(false);
  stroke.SetLineWidth(2);
  const DevicePath line = Lines({{10, 10}, {20, 10}});
  // Half the width is 1, so the sides lie at y = 11 and y = 9. With butt caps the outline ends
  // exactly at x = 10 and x = 20.
  EXPECT_EQ(Outline(stroke, line), "m10,11 l20,11 l20,9 l10,9 ");
  stroke.SetLineCap(2);
  // The square caps come as shapes of their own that reach half the width beyond the ends, to x =
  // 9 and x = 21. They share the edges at 10 and 20 with the line's own shape.
  EXPECT_EQ(Outline(stroke, line),
            "m10,11 l20,11 l20,9 l10,9 m10,9 l9,9 l9,11 l10,11 m20,11 l21,11 l21,9 l20,9 ");
  stroke.SetLineCap(0);
  const DevicePath corner = Lines({{0, 0}, {10, 0}, {10, 10}});
  EXPECT_EQ(Outline(stroke, corner), "m0,1 l9,1 l9,10 l11,10 l11,-1 l0,-1 ");
  // A right angle has a miter 1.414 times as long as the line is wide. The default limit of 10
  // allows it, which gives the point 11,-1 above; 1.2 doesn't, and the corner is cut from 11,0 to
  // 10,-1.
  stroke.SetMiterLimit(1.2f);
  EXPECT_EQ(Outline(stroke, corner), "m0,1 l9,1 l9,10 l11,10 l11,0 l10,-1 l0,-1 ");
  // With sides of 30, 40 and 50 the inscribed circle has the radius 10. Moving the sides by 1
  // scales the triangle to 9/10 inwards, with legs of 27 and 36, and to 11/10 outwards, with legs
  // of 33 and 44. Hence the whole numbers below: 28 = 1 + 27, 37 = 1 + 36, 32 = 33 - 1 and 43 = 44
  // - 1.
  DevicePath triangle = Lines({{0, 0}, {30, 0}, {0, 40}});
  triangle.ClosePath();
  stroke.SetMiterLimit(10);
  DevicePath ring(triangle, DevicePath::Share::Nothing);
  stroke.StrokePathInPlace(ring, {});
  Text sides;
  ring.IteratePoints(sides);
  // The two rings run in opposite directions, so that under the nonzero rule the inside of the
  // triangle stays empty. The point before each x repeats the start of its ring.
  EXPECT_EQ(sides.text, "m1,1 l28,1 l1,37 l1,1 x1,1 m-1,-1 l-1,43 l32,-1 l-1,-1 x-1,-1 ");
  // Pieces are painted one by one: alone the outer side would fill the triangle.
  EXPECT_EQ(Outline(stroke, triangle),
            "m0,1 l28,1 l1,37 l1,1 l30,1 l30,-1 l-1,-1 l-1,43 l32,-1 l0,-1 ");

  // Of an adjusted line the limit goes by the width that is drawn.
  stroke.SetStrokeAdjust(true);
  stroke.SetLineWidth(2.4f);
  // Just above the 1.414 that a right angle needs, so the miter has to stay. A bevel would show as
  // a point at 11,0, as it did above.
  stroke.SetMiterLimit(1.42f);
  EXPECT_THAT(Outline(stroke, corner), testing::Not(testing::HasSubstr("l11,0 ")));
  stroke.SetStrokeAdjust(false);

  // A pen stretches with the matrix, however small that is.
  stroke.SetLineWidth(1);
  // The matrix doubles x alone: the line moves from x = 5 to 10, and half the width, 0.5, becomes
  // 1 pixel to either side.
  EXPECT_EQ(Outline(stroke, Lines({{5, 0}, {5, 9}}, {2, 0, 0, 1, 0, 0})), "m9,0 l9,9 l11,9 l11,0 ");
  // Scaled by a millionth the width is 2 pixels again and 1e7 becomes 10, so the text must equal
  // that of the very first line.
  stroke.SetLineWidth(2e6f);
  EXPECT_EQ(Outline(stroke, Lines({{1e7f, 1e7f}, {2e7f, 1e7f}}, {1e-6f, 0, 0, 1e-6f, 0, 0})),
            "m10,11 l20,11 l20,9 l10,9 ");
}

// Segments begin or end outside of the band, in corners that move their sides by a rounding error.
TEST(Stroke, ABandShowsThePixelsOfTheWhole) {
  // Both clips are read back in the rows 13 to 26 only. The wider one also paints what lies above
  // and below, which must not change a single level of coverage within the band.
  const Rect16 whole{0, 0, 53, 41}, band{0, 13, 53, 27};
  std::mt19937 random(1);
  // From -12 to 62.875 in steps of an eighth: some points fall outside the page on each of its
  // four sides.
  const auto coordinate = [&] { return static_cast<float>(random() % 600) / 8 - 12; };
  const auto point = [&] {
    const float x = coordinate();
    return FloatPoint{x, coordinate()};
  };
  for (int round = 0; round < 2000; ++round) {
    StrokeParams stroke;
    stroke.SetLineWidth(static_cast<float>(random() % 64) / 8);
    stroke.SetLineJoin(static_cast<int32_t>(random() % 3));
    stroke.SetLineCap(static_cast<int32_t>(random() % 3));
    stroke.SetStrokeAdjust(random() % 2);
    DevicePath path = Lines({point()});
    for (int i = 2 + static_cast<int>(random() % 4); i > 0; --i) {
      const FloatPoint to = point(), a = point(), b = point();
      if (random() % 3)
        path.LineTo(to.x, to.y);
      else
        path.CurveTo(a, b, to);
    }
    if (random() % 2) path.ClosePath();
    const auto pixelsOf = [&](const Rect16& clip) {
      return PixelsOfStroke(stroke, path, clip, band, {.antiAlias = true});
    };
    EXPECT_EQ(pixelsOf(whole), pixelsOf(band)) << round;
  }
}

// With stroke adjustment a line covers as many pixels as it is wide, wherever it lies.
TEST(Stroke, AdjustedWidths) {
  for (const float scale : {1.0f, 2.0f}) {
    for (const int width : {1, 2, 3, 4}) {
      // Lengths are divided by the scale and the matrix multiplies them again, so both scales put
      // the same line on the device. The line moves across one pixel in eighths; with hard edges
      // an unadjusted line of width 1 would touch two pixels at most of these places.
      for (float x = 10; x < 11; x += 0.125f) {
        StrokeParams stroke;
        stroke.SetLineWidth(static_cast<float>(width) / scale);
        const float at = x / scale, from = 2 / scale, to = 9 / scale;
        const FloatMatrix matrix{scale, 0, 0, scale, 0, 0};
        ScanScratch scratch;
        RunBuffer run;
        stroke.StrokeToRun(run, Lines({{at, from}, {at, to}}, matrix), kWholeRange, scratch, {});
        // A single row crosses the upright line between its ends at 2 and 9, so the number of full
        // pixels in it is the thickness. The second check does the same with a column.
        EXPECT_EQ(std::ranges::count(PixelsOf(*run.get(), {0, 5, 20, 6}), 255), width)
            << "at x " << x << " scale " << scale;
        stroke.StrokeToRun(run, Lines({{from, at}, {to, at}}, matrix), kWholeRange, scratch, {});
        EXPECT_EQ(std::ranges::count(PixelsOf(*run.get(), {5, 0, 6, 20}), 255), width)
            << "at y " << x << " scale " << scale;
      }
    }
  }
}

// The bars of a chart in units of its own: so many months, so many sales.
TEST(Stroke, AdjustedWidthsUnderUnevenScales) {
  for (const bool antiAlias : {false, true}) {
    // Across the line a unit is 60 pixels long, so 0.02625 is 1.575 pixels wide. Hard edges round
    // that to 2; with antialiasing widths go in quarters, and 6.3 quarters become 6, or 1.5
    // pixels. The other widths are 6, 48 and 51 pixels.
    for (const float width : {0.02625f, 0.1f, 0.8f, 0.85f}) {
      for (float month = 1; month < 4; month += 1.0f / 16) {
        // The second matrix swaps the axes, which turns the upright line into a level one. Both
        // stretch by 60 across the line and by a half along it.
        for (const FloatMatrix& matrix :
             {FloatMatrix{60, 0, 0, 0.5f, 0, 0}, {0, 60, 0.5f, 0, 0, 0}}) {
          StrokeParams stroke;
          stroke.SetLineWidth(width);
          ScanScratch scratch;
          RunBuffer run;
          stroke.StrokeToRun(run, Lines({{month, 10}, {month, 200}}, matrix), kWholeRange, scratch,
                             {.antiAlias = antiAlias});
          // The line runs from 5 to 100 on the device, so a strip at 50 crosses it. Its coverages
          // add up to the thickness, wherever the edges lie within their pixels.
          const Rect16 across = matrix.a != 0 ? Rect16{0, 50, 300, 51} : Rect16{50, 0, 51, 300};
          int sum = 0;
          for (const uint8_t coverage : PixelsOf(*run.get(), across)) sum += coverage;
          const float unit = antiAlias ? 0.25f : 1;
          EXPECT_NEAR(sum / 255.0, std::round(60 * width / unit) * unit, 0.02)
              << "at month " << month << " antiAlias " << antiAlias;
        }
      }
    }
  }
}

// This matrix squeezes along the diagonal: lines there are short, and as thick as ever.
TEST(Stroke, ThickLinesStayThickUnderAnyMatrix) {
  // The direction 1,1 shrinks to a tenth, so the line leads only from 30,30 to 40,40. The
  // direction 1,-1 keeps its length, so the line stays 10 thick. It covers about 141 pixels, of
  // which more than 100 must be painted.
  const FloatMatrix matrix{0.55f, -0.45f, -0.45f, 0.55f, 30, 30};
  StrokeParams stroke;
  stroke.SetLineWidth(10);
  const std::vector<uint8_t> pixels =
      PixelsOfStroke(stroke, Lines({{0, 0}, {100, 100}}, matrix), false);
  EXPECT_GT(std::ranges::count(pixels, 255), 100);
}

// The computed cosine of a quarter turn isn't quite 0.
TEST(Stroke, LinesOnTurnedPagesAreAsThick) {
  StrokeParams stroke;
  for (const float cosine : {6.123234e-17f, -4.371139e-8f}) {
    for (const float width : {0.35f, 0.7f, 1.4f, 3.0f}) {
      stroke.SetLineWidth(width);
      for (const bool antiAlias : {false, true}) {
        // With a cosine of 0 the frame is exactly upright, which makes it the reference. The tiny
        // cosines slant its sides by far less than a pixel, and yet they must not send the widths
        // down another way.
        const auto pixels = [&](float c) {
          DevicePath frame =
              Lines({{3, 4}, {20, 4}, {20, 30.25f}, {3, 30.25f}}, {c, 1, -1, c, 40, 0});
          frame.ClosePath();
          return PixelsOfStroke(stroke, frame, antiAlias);
        };
        EXPECT_EQ(pixels(cosine), pixels(0)) << cosine << ", " << width << ", " << antiAlias;
      }
    }
  }
}

// Shearing must not make adjusted lines wider.
TEST(Stroke, AdjustedWidthsUnderShear) {
  StrokeParams stroke;
  stroke.SetLineWidth(2);
  // The line leads from 50,50 to 59,59, and half the width moves its sides by 1.6 and 1.9 pixels.
  // The stroke therefore reaches from about 48 to 61 and has some two pixels to spare in the
  // rectangle below.
  const FloatMatrix matrix{0.9f, 0.9f, -1.6f, -1.9f, 50, 50};
  ScanScratch scratch;
  RunBuffer run;
  stroke.StrokeToRun(run, Lines({{0, 0}, {10, 0}}, matrix), kWholeRange, scratch, {});
  Rect16 near;  // a unit on either side of the line
  // Cutting the bounds to a rectangle leaves them as they are only when they lie within it, so
  // equality means that nothing sticks out.
  IntersectRect(run.get()->bounds, {46, 46, 63, 63}, near);
  EXPECT_EQ(run.get()->bounds, near);
}

// Nothing is left of a width that is little more than a pixel: a pen without a width.
TEST(Stroke, AdjustedToNothing) {
  for (const float dash : {0.0f, 2.0f}) {
    for (const int style : {0, 1, 2}) {
      StrokeParams stroke;
      // The width is a little above what IsThin takes for a hairline: 1.3² + 1.3² = 3.38 exceeds
      // 2.81. The line therefore has to pass through the stroker.
      stroke.SetLineWidth(1.3f);
      stroke.SetLineCap(style);
      stroke.SetLineJoin(style);
      // With a gap of 0 the line counts as solid and the dasher is left out; with a gap of 2 the
      // dasher feeds the stroker.
      stroke.SetLineDash(0, {{2, dash}});
      DevicePath path = Lines({{10, 10}, {20, 10}, {20, 20}});
      path.CurveTo({20, 30}, {30, 30}, {30, 20});
      ScanScratch scratch;
      RunBuffer run;
      stroke.StrokeToRun(run, path, kWholeRange, scratch, {});
      Rect16 near;
      // The lowest point of the curve is at y = 27.5, so the last row that it touches is 27. The
      // rectangle leaves one pixel more on the left and one on the right.
      IntersectRect(run.get()->bounds, {9, 10, 32, 28}, near);
      EXPECT_EQ(run.get()->bounds, near) << dash << ' ' << style;
    }
  }
}

TEST(Stroke, Pictures) {
  StrokeParams stroke;
  stroke.SetStrokeAdjust(false);
  stroke.SetLineWidth(2);
  DevicePath square = Lines({{2, 2}, {8, 2}, {8, 6}, {2, 6}});
  square.ClosePath();
  // The sides reach 1 pixel inwards and outwards: the outer edge runs from 1,1 to 9,7 and the
  // inner one from 3,3 to 7,5, which leaves 4 by 2 pixels free.
  EXPECT_EQ(Stroked(stroke, square, 10, 8),
            "..........\n"
            ".########.\n"
            ".########.\n"
            ".##....##.\n"
            ".##....##.\n"
            ".########.\n"
            ".########.\n"
            "..........\n");
  // A width of 0 is a hairline that paints the pixels it passes through. The line lies in the
  // middle of pixels, so it is one pixel thick everywhere.
  stroke.SetLineWidth(0);
  EXPECT_EQ(Stroked(stroke, Lines({{1.5f, 1.5f}, {6.5f, 1.5f}, {6.5f, 4.5f}}), 8, 6),
            "........\n"
            ".######.\n"
            "......#.\n"
            "......#.\n"
            "......#.\n"
            "........\n");
  stroke.SetLineCap(1);
  stroke.SetLineWidth(4);
  // A line without length still has round caps, which make a dot of radius 2 around 4,3. A row of
  // the picture has 8 characters and a line break, so the text from 18 on is row 2, just above the
  // center.
  EXPECT_EQ(Stroked(stroke, Lines({{4, 3}, {4, 3}}), 8, 6, {.antiAlias = true}).substr(18, 9),
            "..####..\n");
}

// The stroke of any path covers all points within half a line width of the path, and no others.
TEST(Stroke, RandomPathsAreCoveredOnBothSides) {
  std::mt19937 random(3);
  for (int round = 0; round < 100; ++round) {
    // On a coarse grid lines run back on themselves and curves have cusps.
    const auto coordinate = [&, step = round % 4 < 2 ? 10.0f : 0.01f] {
      return 10 + static_cast<float>(random() % static_cast<unsigned>(40 / step + 1)) * step;
    };
    StrokeParams stroke;
    stroke.SetStrokeAdjust(false);
    stroke.SetLineJoin(1);
    stroke.SetLineCap(1);
    // Half the width is between 1 and 6.9. It is kept as a double because the distances below are
    // measured against it.
    const double half = 1 + random() % 60 / 10.0;
    stroke.SetLineWidth(static_cast<float>(2 * half));
    const float side = round % 3 ? 1.0f : -1.0f;  // also under a matrix that flips
    DevicePath path(TransformMatrix({1, 0, 0, side, 0, side < 0 ? 60.0f : 0}));
    std::vector<Point> trace;
    // Where the matrix flips, y becomes 60 - y here and the matrix turns it back. The trace can
    // therefore hold the drawn points themselves, in device space.
    const auto user = [&](FloatPoint p) { return FloatPoint{p.x, side < 0 ? 60 - p.y : p.y}; };
    FloatPoint at{coordinate(), coordinate()};
    path.MoveTo(user(at).x, user(at).y);
    trace.push_back(at);
    for (int i = 1 + static_cast<int>(random() % 5); i > 0; --i) {
      const FloatPoint a{coordinate(), coordinate()}, b{coordinate(), coordinate()};
      const FloatPoint to{coordinate(), coordinate()};
      const bool isLine = random() % 2;
      // A line is written as a curve whose control points lie on its ends. It covers the same
      // points, so lines and curves share the loop that traces them.
      const Cubic curve = isLine ? Cubic{at, at, to, to} : Cubic{at, a, b, to};
      if (isLine)
        path.LineTo(user(to).x, user(to).y);
      else
        path.CurveTo(user(a), user(b), user(to));
      for (int t = 1; t <= 200; ++t) trace.push_back(curve.At(t / 200.0));
      at = to;
    }
    if (round % 2) {
      path.ClosePath();
      // Closing adds a straight side from the last point to the first, which the trace has to
      // follow, too.
      const Point from = trace.back(), way = trace.front() - from;
      for (int t = 1; t <= 200; ++t) trace.push_back(from + way * (t / 200.0));
    }

    ScanScratch scratch;
    RunBuffer run;
    stroke.StrokeToRun(run, path, kWholeRange, scratch, {.antiAlias = true});
    const std::vector<uint8_t> pixels = PixelsOf(*run.get(), {0, 0, 60, 60});
    for (int i = 0; i < 3600; ++i) {
      const Point center(i % 60 + 0.5, i / 60 + 0.5);
      double distance = 1e9;
      for (const Point& p : trace) distance = std::min(distance, Length(p - center));
      // Pixels near the edge may be partly covered, and the trace consists of single points. Only
      // clear cases are judged: with half a width of 5, centers nearer than 3.8 must be full and
      // those beyond 6.2 empty.
      if (std::abs(distance - half) < 1.2) continue;
      ASSERT_EQ(pixels[i], distance < half ? 255 : 0)
          << "round " << round << " at " << center.x << ',' << center.y;
    }

    // A clip leaves out the pixels outside it, and no others.
    constexpr Rect16 kClip{24, 25, 33, 36};
    const std::vector<uint8_t> inside = PixelsOf(*run.get(), kClip);
    stroke.StrokeToRun(run, path, kClip, scratch, {.antiAlias = true});
    const std::vector<uint8_t> clipped = PixelsOf(*run.get(), kClip);
    for (size_t i = 0; i < inside.size(); ++i) ASSERT_NEAR(inside[i], clipped[i], 17) << round;
  }
}

// Rounding errors decide on which side the turn lies.
TEST(Stroke, LinesThatRunBackEndRound) {
  StrokeParams stroke;
  stroke.SetStrokeAdjust(false);
  stroke.SetLineWidth(12);
  stroke.SetLineJoin(1);
  for (int i = 0; i < 20; ++i) {
    const float end = 30 + 0.3f * static_cast<float>(i);
    ScanScratch scratch;
    RunBuffer run;
    // The third point lies halfway back on the first line, so the path turns by 180 degrees at
    // 30,end. There a round join has to make a half circle of radius 6.
    stroke.StrokeToRun(run, Lines({{10, 10}, {30, end}, {20, (10 + end) / 2}}), kWholeRange,
                       scratch, {});
    // The pixel's center is 2.5 to the right of the turn and at most 2.5 below it. That is at most
    // 3.6 away and well within the half circle, but beyond a flat end.
    const auto beyond = static_cast<int16_t>(end + 2);
    EXPECT_EQ(PixelsOf(*run.get(), {32, beyond, 33, int16_t(beyond + 1)})[0], 255) << i;
  }
  // A curve that runs back ends round, too. This one reaches down to 77.9.
  DevicePath curve = Lines({{60, 40}});
  curve.CurveTo({60, 80}, {60, 100}, {60, 40});
  ScanScratch scratch;
  RunBuffer run;
  stroke.StrokeToRun(run, curve, kWholeRange, scratch, {});
  // The center of the pixel is at y = 82.5, which is 4.6 below the turn. That is within half the
  // width, 6, if the end is round.
  EXPECT_EQ(PixelsOf(*run.get(), {60, 82, 61, 83})[0], 255);
}

// The sides of a curve's parts are made of few points, between which they must not stray, and the parts must meet.
TEST(Stroke, CurvesKeepTheirWidthInSharpTurns) {
  StrokeParams stroke;
  stroke.SetStrokeAdjust(false);
  stroke.SetLineJoin(1);
  constexpr struct {
    float width;
    FloatPoint from, a, b, to;
  } kCurves[] = {
      {4, {50, 43}, {54, 31}, {50, 51}, {32, 11}},
      {4, {51, 53}, {10, 14}, {35, 21}, {20, 19}},
      // a cusp, but for rounding errors
      {4, {20.1f, 20.3f}, {40.7f, 50.1f}, {21.2f, 50.9f}, {39.6f, 19.5f}},
      // a bend tighter than half the width
      {25, {41, 24}, {24, 43}, {17, 5}, {56, 23}},
      // a straight line whose second control point lies a rounding error beside its end
      {12, {10, 10}, {40, 40}, {50.1f, 50.100002f}, {50.1f, 50.1f}},
  };
  for (const auto& [width, from, a, b, to] : kCurves) {
    stroke.SetLineWidth(width);
    // The reference is the same curve drawn as 1000 short lines with round joins. The pixels are
    // compared one by one and may differ by 80 of 255 levels, which leaves room for edges but not
    // for a missing or a stray pixel.
    DevicePath curve = Lines({from}), chords = Lines({from});
    curve.CurveTo(a, b, to);
    for (int i = 1; i <= 1000; ++i) {
      const Point p = Cubic{from, a, b, to}.At(i / 1000.0);
      chords.LineTo(static_cast<float>(p.x), static_cast<float>(p.y));
    }
    const std::vector<uint8_t> pixels = PixelsOfStroke(stroke, curve, true);
    EXPECT_THAT(pixels,
                testing::Pointwise(testing::FloatNear(80), PixelsOfStroke(stroke, chords, true)));
  }
}

// Nothing overflows, hangs or leaves its memory, whatever clients send.
TEST(Stroke, TakesAnyCoordinates) {
  std::mt19937 random(5);
  // Besides ordinary numbers the list has both zeros, values beyond 16 bits, some whose squares
  // overflow a float, NaN and both infinities. `value` picks by a remainder of 16, so the list
  // must keep 16 entries.
  const float values[] = {0,      -0.0f, 0.25f, 100,   -100,  16383, -16383,    16384,
                          -20000, 32767, 1e5f,  -1e9f, 1e30f, NAN,   kInfinity, -kInfinity};
  const auto value = [&] { return values[random() % 16]; };
  const auto point = [&] { return FloatPoint{value(), value()}; };
  ScanScratch scratch;
  for (int round = 0; round < 100; ++round) {
    // In about a quarter of the rounds the vertical scale is drawn from the list as well, so the
    // matrix may be singular or not finite.
    DevicePath path(TransformMatrix({1, 0, 0, random() % 4 ? 1 : value(), 0, 0}));
    path.MoveTo(value(), value());
    for (int i = static_cast<int>(random() % 6); i >= 0; --i) {
      if (random() % 3)
        path.LineTo(value(), value());
      else
        path.CurveTo(point(), point(), point());
      if (random() % 8 == 0) path.ClosePath();
      if (random() % 8 == 0) path.MoveTo(value(), value());
    }
    StrokeParams stroke;
    stroke.SetLineWidth(value());
    stroke.SetMiterLimit(value());
    stroke.SetLineJoin(static_cast<int32_t>(random() % 3));
    stroke.SetLineCap(static_cast<int32_t>(random() % 3));
    stroke.SetStrokeAdjust(random() % 2);
    // The first dash is long, which keeps patterns over ordinary lengths short. A gap that is
    // negative or NaN empties the list, and one of 0 makes the line solid, so those rounds stroke
    // without dashes.
    if (random() % 2) stroke.SetLineDash(value(), {{2000, value()}});
    const Rect16 clip = random() % 2 ? Rect16{-5, -5, 300, 200} : kWholeRange;
    const bool antiAlias = random() % 2;
    RunBuffer run;
    run.SetFromPath(path, static_cast<FillRule>(random() % 3), clip, scratch, antiAlias);
    // What is painted isn't checked, only that the bounds aren't reversed. The test also counts on
    // each round coming to an end.
    EXPECT_LE(run.get()->bounds.left, run.get()->bounds.right);
    stroke.StrokeToRun(run, path, clip, scratch, {.antiAlias = antiAlias});
    EXPECT_LE(run.get()->bounds.top, run.get()->bounds.bottom);
  }
}

// Rounding errors bend straight curves to and fro, which is no reason to cut them.
TEST(Stroke, StraightCurvesStayWhole) {
  std::mt19937 random(2);
  const auto coordinate = [&] { return static_cast<float>(random() % 100000) / 100; };
  StrokeParams stroke;
  stroke.SetLineWidth(9);
  for (int i = 0; i < 500; ++i) {
    const FloatPoint from{coordinate(), coordinate()}, to{coordinate(), coordinate()};
    const auto at = [&](float t) {
      return FloatPoint{from.x + (to.x - from.x) * t, from.y + (to.y - from.y) * t};
    };
    DevicePath path{TransformMatrix()};
    path.MoveTo(from.x, from.y);
    // The control points lie at a third and two thirds of the way, rounded to floats. In exact
    // numbers the curve would be a straight line passed at constant speed.
    path.CurveTo(at(1 / 3.0f), at(2 / 3.0f), to);
    const std::string outline = Outline(stroke, path);
    // Each point of the text ends with a space, so this allows 11 points for both sides and the
    // ends of the line. A curve cut into many pieces would need more.
    ASSERT_LT(std::ranges::count(outline, ' '), 12) << outline;
  }
}

// Files round coordinates, so that a frame's last point may lie a little beside its first.
TEST(Stroke, FramesKeepTheirCorners) {
  for (int halfPixels = 3; halfPixels < 20; ++halfPixels) {
    for (const bool antiAlias : {false, true}) {
      for (const bool adjust : {false, true}) {
        StrokeParams stroke;
        stroke.SetLineWidth(static_cast<float>(halfPixels) / 2);
        stroke.SetStrokeAdjust(adjust);
        const auto pixelsOf = [&](float dx, float dy) {
          // The fifth point is the first again, but for dx and dy. Closing then adds a side of
          // about 0.004 at most. Taken for a real side it would turn the corner into two joins and
          // could cost the miter.
          DevicePath frame = Lines({{20, 20}, {40, 20}, {40, 40}, {20, 40}, {20 + dx, 20 + dy}});
          frame.ClosePath();
          return PixelsOfStroke(stroke, frame, antiAlias);
        };
        const std::vector<uint8_t> exact = pixelsOf(0, 0);
        // With 7 half pixels the line is 3.5 wide and reaches from 20 to 18.25 on the outside. The
        // pixel is then 20 - 1 = 19, on the diagonal of the corner, and it loses coverage when the
        // miter is missing.
        const int corner = 20 - halfPixels / 4;  // a pixel that the stroke covers
        for (const float beside : {-0.003f, 0.0f, 0.001f, 0.003f}) {
          for (const auto& [dx, dy] : {std::pair(beside, 0.003f), {0.0f, beside}, {beside, 0.0f}}) {
            const std::vector<uint8_t> rounded = pixelsOf(dx, dy);
            EXPECT_EQ(rounded[60 * corner + corner], exact[60 * corner + corner])
                << halfPixels / 2.0 << ' ' << antiAlias << adjust << ' ' << dx << ',' << dy;
          }
        }
      }
    }
  }
}

// Also where files repeat the first point, or the last of an open line: such a step has no direction.
TEST(Stroke, PointsBesideOthersChangeNothing) {
  for (const bool isClosed : {false, true}) {
    for (const int32_t join : {0, 1, 2}) {
      StrokeParams stroke;
      stroke.SetLineWidth(7);
      stroke.SetLineJoin(join);
      // One extra point follows the corner numbered `repeated`; -1 matches none and gives the
      // reference. After corner 0 the tiny step comes first in the path, and after corner 3 it is
      // the last of an open line or lies before the closing side.
      const auto pixelsOf = [&](int repeated, float dx, float dy) {
        const FloatPoint corners[] = {{15, 15}, {45, 15}, {45, 45}, {15, 45}};
        DevicePath path{TransformMatrix()};
        for (int i = 0; i < 4; ++i) {
          const FloatPoint& p = corners[i];
          i == 0 ? path.MoveTo(p.x, p.y) : path.LineTo(p.x, p.y);
          if (i == repeated) path.LineTo(p.x + dx, p.y + dy);
        }
        if (isClosed) path.ClosePath();
        return PixelsOfStroke(stroke, path, true);
      };
      const std::vector<uint8_t> exact = pixelsOf(-1, 0, 0);
      for (int repeated = 0; repeated < 4; ++repeated) {
        for (const auto& [dx, dy] : {std::pair(0.003f, 0.0f), {-0.003f, 0.003f}, {0.0f, -0.003f}}) {
          const std::vector<uint8_t> pixels = pixelsOf(repeated, dx, dy);
          // Edges may move a little, so a pixel may be off by half its coverage. A join or cap
          // turned in the direction of the tiny step would change whole pixels.
          for (size_t i = 0; i < pixels.size(); ++i)
            ASSERT_NEAR(pixels[i], exact[i], 128) << isClosed << join << repeated << ' ' << i;
        }
      }
    }
  }
}

// As when something is measured far more often than there are pixels, or hardly moves at first.
TEST(Stroke, DenselyMeasuredLinesBeginAtTheirStart) {
  for (const float step : {0.0005f, 0.004f, 0.015f}) {
    for (const float width : {0.5f, 1.0f, 6.0f}) {
      for (const int32_t join : {0, 1, 2}) {
        StrokeParams stroke;
        stroke.SetLineWidth(width);
        stroke.SetLineJoin(join);
        DevicePath dense = Lines({{10, 30}});
        // The first of these points equals the start, a step without any length. With steps of
        // 0.0005 about 40000 points follow before x = 30, and one long line ends the path. All of
        // it must look like a line of two points.
        for (float x = 10; x < 30; x += step) dense.LineTo(x, 30);
        dense.LineTo(50, 30);
        EXPECT_EQ(PixelsOfStroke(stroke, dense, true),
                  PixelsOfStroke(stroke, Lines({{10, 30}, {50, 30}}), true))
            << step << ' ' << width << ' ' << join;
      }
    }
  }
}

TEST(Stroke, ThickLinesAroundTinyCirclesAreRound) {
  for (const float radius : {0.5f, 0.8f, 1.2f, 1.7f}) {
    StrokeParams stroke;
    stroke.SetLineWidth(8);
    stroke.SetStrokeAdjust(false);
    // With this factor four cubic curves come very close to a circle. The matrix moves its center
    // to 30,30, the middle of the pixels that are read.
    const float k = radius * 0.5522847f;
    DevicePath circle{TransformMatrix({1, 0, 0, 1, 30, 30})};
    circle.MoveTo(radius, 0);
    circle.CurveTo({radius, k}, {k, radius}, {0, radius});
    circle.CurveTo({-k, radius}, {-radius, k}, {-radius, 0});
    circle.CurveTo({-radius, -k}, {-k, -radius}, {0, -radius});
    circle.CurveTo({k, -radius}, {radius, -k}, {radius, 0});
    circle.ClosePath();
    const std::vector<uint8_t> pixels = PixelsOfStroke(stroke, circle, true);
    for (int i = 0; i < 60 * 60; ++i) {
      const double distance = std::hypot(i % 60 - 29.5, i / 60 - 29.5);
      const uint8_t pixel = pixels[static_cast<size_t>(i)];
      // The radius is smaller than half the width, 4, so the stroke has no hole. For a radius of
      // 0.5 it is a disk of 4.5: pixels nearer than 3.5 to the center must be full, and those
      // farther than 5.5 empty.
      EXPECT_TRUE(pixel == 255 || distance >= radius + 4 - 1) << radius;
      EXPECT_TRUE(pixel == 0 || distance <= radius + 4 + 1) << radius;
    }
  }
}

// The slants of such bevels pass through the corners of pixels.
TEST(Stroke, AdjustedBevelsLookAlikeWhereverTheyLie) {
  StrokeParams stroke;
  stroke.SetStrokeAdjust(true);
  stroke.SetLineJoin(2);
  for (const float width : {5.0f, 6.5f}) {
    stroke.SetLineWidth(width);
    // The box and the part that is read move together by whole pixels, so the picture should be
    // the same at any place.
    const auto pixelsAt = [&](int16_t left, int16_t top) {
      const auto x = static_cast<float>(left), y = static_cast<float>(top);
      DevicePath box =
          Lines({{x + 10, y + 7}, {x + 31, y + 7}, {x + 31, y + 20}, {x + 10, y + 20}});
      box.ClosePath();
      ScanScratch scratch;
      RunBuffer run;
      stroke.StrokeToRun(run, box, kWholeRange, scratch, {});
      return PixelsOf(*run.get(),
                      {left, top, static_cast<int16_t>(left + 40), static_cast<int16_t>(top + 30)});
    };
    // At 16319 floats are 1/1024 apart, near 20 only 1/524288. Edges that pass through the corners
    // of pixels could therefore fall to either side there.
    for (const auto& [left, top] : {std::pair<int16_t, int16_t>{700, -50}, {-900, 333}, {0, 16319}})
      EXPECT_EQ(pixelsAt(left, top), pixelsAt(0, 0)) << width << ' ' << left << ' ' << top;
  }
}

// How far away a hairline is cut depends on the page.
TEST(Stroke, HairlinesFromFarAwayLieInTheSamePixels) {
  const auto pixelsAt = [](int16_t place) {
    const auto start = static_cast<float>(place);
    // The matrix moves the start by `place`, but beside 3e9 such a shift is hardly more than a
    // rounding error. With the default width of 1 the line is thin, so GetShape hands out the path
    // itself.
    const DevicePath line = Lines({{16, 51}, {7, -3e9f}}, {1, 0, 0, 1, start, start});
    const Rect16 page = {place, place, static_cast<int16_t>(place + 60),
                         static_cast<int16_t>(place + 60)};
    return PixelsOfStroke(StrokeParams(), line, page, page, {});
  };
  EXPECT_EQ(pixelsAt(-16383), pixelsAt(0));
}

// Whether a sharp corner has a miter may depend on the last bits of its points.
TEST(Stroke, LooksAlikeWhereverThePageLies) {
  std::mt19937 random(1);
  const auto below = [&](unsigned n) { return static_cast<float>(random() % n); };
  for (int i = 0; i < 100; ++i) {
    StrokeParams stroke;
    stroke.SetLineWidth(1 + below(30) / 4);
    stroke.SetMiterLimit(8);
    stroke.SetLineJoin(i % 3);
    if (i % 2) stroke.SetLineDash(0.2f, std::array{5.25f, 1.6f});
    std::vector<FloatPoint> points;
    // The points advance by a quarter pixel in x while y jumps by up to 19.9. The lines run
    // steeply up and down and so meet in sharp corners.
    for (int k = 0; k < 200; ++k)
      points.push_back({5 + static_cast<float>(k) / 4, 20 + below(200) / 10});
    const auto pixelsAt = [&](int x, int y) {
      DevicePath path{TransformMatrix({1, 0, 0, 1, static_cast<float>(x), static_cast<float>(y)})};
      path.MoveTo(points[0].x, points[0].y);
      // Where k is a multiple of 4, as at 4 and 16, a curve takes three points; elsewhere a line
      // takes one and two are skipped. The condition keeps k + 2 within the list.
      for (size_t k = 1; k + 2 < points.size(); k += 3) {
        if (k % 4)
          path.LineTo(points[k].x, points[k].y);
        else
          path.CurveTo(points[k], points[k + 1], points[k + 2]);
      }
      // The page moves along with the path and serves as clip and as the part that is read. Odd
      // rounds have dashes, and every fifth has hard edges.
      const Rect16 page = RectCast<int16_t>(Rect32{x, y, x + 60, y + 60});
      return PixelsOfStroke(stroke, path, page, page, {.antiAlias = i % 5 > 0});
    };
    const std::vector<uint8_t> pixels = pixelsAt(0, 0);
    for (const auto& [x, y] : {std::pair(-37, 700), {16300, -16383}, {-16383, 16300}})
      ASSERT_EQ(pixelsAt(x, y), pixels) << i << ", at " << x << ", " << y;
  }
}

// ---- Dashes ----

// A dash that begins or ends just beside a corner goes round it.
TEST(Dash, CornersAreWhole) {
  for (const float width : {4.0f, 5.0f, 7.0f}) {
    for (const float beside : {0.002f, 0.003f, 0.01f, 0.5f}) {
      StrokeParams stroke;
      stroke.SetLineWidth(width);
      const DevicePath angle = Lines({{10, 40}, {10, 10}, {40, 10}});
      // The pixel just inside the outer edge of the corner: for a width of 5 the edge is at 7.5
      // and the pixel in row 8. The index below adds 1 to stay clear of the very tip.
      const int corner = 10 - static_cast<int>(width) / 2;
      // The corner comes after a length of 30. The second dash begins at 30 - `beside`, just
      // before it, and with the pattern below the first dash ends just as little behind it. Both
      // must fill the corner, even if only 0.002 of the dash lies on the other side.
      stroke.SetLineDash(0, std::array{15.0f, 15 - beside, 100.0f, 100.0f});
      EXPECT_EQ(PixelsOfStroke(stroke, angle, true)[60 * corner + corner + 1], 255) << beside;
      stroke.SetLineDash(0, std::array{30 + beside, 100.0f});
      EXPECT_EQ(PixelsOfStroke(stroke, angle, true)[60 * corner + corner + 1], 255) << beside;
    }
  }
}

// At the limits of a page, coordinates have rounding errors as large as these.
TEST(Dash, EndsOnACornerWhateverTheRounding) {
  StrokeParams stroke;
  stroke.SetLineWidth(5);
  for (const float stretch : {1.0f, 5.0f}) {
    // Dividing x by the stretch puts the same angle on the device both times. In user space, where
    // dashes are measured, the second side is then five times shorter.
    const DevicePath angle = Lines({{10 / stretch, 40}, {10 / stretch, 10}, {40 / stretch, 10}},
                                   {stretch, 0, 0, 1, 0, 0});
    const auto pixels = [&](std::array<float, 4> dashes) {
      stroke.SetLineDash(0, dashes);
      return PixelsOfStroke(stroke, angle, true);
    };
    // A thousandth before or behind the corner counts as the corner itself, whereas the test above
    // lets two thousandths lead round it. The first pattern ends a dash at the corner, the second
    // begins one there.
    for (const float beside : {-0.001f, 0.001f}) {
      EXPECT_EQ(pixels({30 + beside, 100, 1, 1}), pixels({30, 100, 1, 1})) << stretch << beside;
      EXPECT_EQ(pixels({15, 15 + beside, 8.1f, 100}), pixels({15, 15, 8.1f, 100}))
          << stretch << beside;
    }
  }
}

TEST(Dash, SquareCapsCloseOnlyTheGapsBetween) {
  StrokeParams stroke;
  stroke.SetLineWidth(6);
  stroke.SetLineCap(2);
  stroke.SetStrokeAdjust(false);
  // The line leads from 10 to 43 and the caps add 3. Without a phase the first dash begins at 10
  // and the last is cut at 43, which makes 7 to 46. With phase 5 the path starts in a gap: the
  // dashes fill 15 to 40, which makes 12 to 43. The gaps of 5 between are closed by two caps,
  // together 6 long.
  for (const auto& [phase, from, to] : {std::tuple(0.0f, 7, 46), {5.0f, 12, 43}}) {
    stroke.SetLineDash(phase, std::array{5.0f, 5.0f});
    for (const bool isCurve : {false, true}) {
      DevicePath path = Lines({{10, 20}});
      if (isCurve)
        path.CurveTo({20, 20.4f}, {33, 20.4f}, {43, 20});
      else
        path.LineTo(43, 20);
      const std::vector<uint8_t> pixels = PixelsOfStroke(stroke, path, false);
      for (int x = 0; x < 60; ++x) {
        if (isCurve && (x == from - 1 || x == to)) continue;  // its caps are a little slanted
        EXPECT_EQ(pixels[60 * 20 + x], x >= from && x < to ? 255 : 0) << x;
      }
    }
  }
}

// The first dash begins with the line, whose end may touch one more pixel unless it lies in the middle of one.
TEST(Dash, HardEdgedDashesAndGapsHaveTheirPixels) {
  for (const float scale : {1.0f, 203 / 72.0f, 8.0f}) {
    for (const float width : {0.0f, 1.0f, 3.0f}) {
      for (const auto& [on, off] : {std::pair(1, 1), {2, 2}, {3, 1}, {1, 4}}) {
        for (const float from : {8.0f, 8.3f, 8.5f}) {
          for (const bool isUpright : {false, true}) {
            for (const bool runsBack : {false, true}) {
              // At 8.5 the line begins in the middle of a pixel, and the row must start with the
              // pattern. Elsewhere the first 5 pixels are skipped, and the rest may begin at any
              // place of the pattern.
              const bool isCentered = from == 8.5f;
              StrokeParams stroke;
              stroke.SetLineWidth(width / scale);
              stroke.SetLineDash(
                  0, std::array{static_cast<float>(on) / scale, static_cast<float>(off) / scale});
              FloatPoint a{from / scale, 20.5f / scale}, b{(from + 44) / scale, 20.5f / scale};
              if (runsBack) std::swap(a, b);
              if (isUpright) a = {a.y, a.x}, b = {b.y, b.x};
              const std::vector<uint8_t> pixels =
                  PixelsOfStroke(stroke, Lines({a, b}, {scale, 0, 0, scale, 0, 0}), false);
              std::string row;
              for (size_t i = isCentered ? 0 : 5; i < 40; ++i) {
                // A line that runs back starts at 52 and is read from there downwards, so that its
                // dashes come in the order in which they were laid.
                const size_t at = runsBack ? 52 - i : 8 + i;
                row += pixels[isUpright ? 60 * at + 20 : 60 * 20 + at] ? '#' : '.';
              }
              std::string period(static_cast<size_t>(on), '#'), wanted;
              // For 3 on and 1 off this gives "###." over and over. With 50 characters or more it
              // holds a row of 35 from any starting place within the longest period, 5.
              period.append(static_cast<size_t>(off), '.');
              while (wanted.size() < 50) wanted += period;
              const size_t place = wanted.find(row);
              EXPECT_TRUE(isCentered ? place == 0 : place != std::string::npos)
                  << row << ' ' << scale << ' ' << width << ' ' << from << isUpright << runsBack;
            }
          }
        }
      }
    }
  }
}

// Runs the dasher alone, so the text holds the bare dashes. Where a subpath starts within a dash
// that ends before it does, that dash is held back and comes last in the expected texts.
std::string Dashed(std::initializer_list<float> pattern, float phase, const DevicePath& path,
                   const RectF& visible = {-1e9f, -1e9f, 1e9f, 1e9f}) {
  Text text;
  FloatDasher dasher;
  dasher.Begin({pattern.begin(), pattern.size()}, phase, path.InverseMatrix().Get(), visible, text);
  path.IteratePoints(dasher);
  dasher.End();
  return text.text;
}

// A chart whose other axis has other units.
TEST(Dash, DotsStayWhereTheOtherDirectionIsSqueezed) {
  for (const float squeeze : {1.0f, 0.2f, 0.1f, 0.01f}) {
    const DevicePath line = Lines({{0, 0}, {30, 0}}, {1, 0, 0, squeeze, 0, 0});
    // The pattern repeats after 14, so the dashes are 0 to 6, 9 to 11, 14 to 20, 23 to 25 and 28
    // to 30. The squeeze works across the line and must not make the pattern seem too fine.
    EXPECT_EQ(Dashed({6, 3, 2, 3}, 0, line),
              "m9,0 l11,0 m14,0 l20,0 m23,0 l25,0 m28,0 l30,0 m0,0 l6,0 ")
        << squeeze;
  }
}

TEST(Dash, Phases) {
  const DevicePath line = Lines({{0, 0}, {12, 0}});
  EXPECT_EQ(Dashed({3, 2}, 0, line), "m5,0 l8,0 m10,0 l12,0 m0,0 l3,0 ");
  // The period is 5. Phase 4 lies in the gap with 1 left, so the first dash begins at 1. Phases -1
  // and 5004 are the same place: -1 + 5 = 4 and 5004 = 1000 * 5 + 4.
  const std::string four = "m1,0 l4,0 m6,0 l9,0 m11,0 l12,0 ";
  EXPECT_EQ(Dashed({3, 2}, 4, line), four);
  EXPECT_EQ(Dashed({3, 2}, -1, line), four);
  EXPECT_EQ(Dashed({3, 2}, 5004, line), four);
}

// The last dash begins a hundredth of a pixel before the end of a parabola.
TEST(Dash, CurvesAreMeasuredExactly) {
  // The points make x = 100t and y = 100t², whose length is known exactly, about 147.89. A third
  // of it, less a hair, is the period, so dashes begin at 0, 49.29, 98.59 and 147.88. A length
  // measured 0.01 too short would lose the fourth.
  const double length = 100 * (std::sqrt(5) / 2 + std::asinh(2) / 4);
  const auto period = static_cast<float>((length - 0.01) / 3);
  DevicePath path = Lines({{0, 0}});
  path.CurveTo({100 / 3.0f, 0}, {200 / 3.0f, 100 / 3.0f}, {100, 100});
  EXPECT_EQ(std::ranges::count(Dashed({10, period - 10}, 0, path), 'm'), 4);
}

// Some dashes end on the border of two pixels, but for rounding errors that change with the place.
TEST(Dash, LookAlikeWhereverTheyLie) {
  StrokeParams stroke;
  stroke.SetLineWidth(5.25f);
  stroke.SetLineDash(0, {{8 + 23 / 36.0f, 2}});
  const auto pixelsAt = [&](int16_t left) {
    const auto x = static_cast<float>(left);
    // The path and the part that is read move by the same whole number. Only the rounding of
    // coordinates differs between the places, and it must not show in any pixel.
    return PixelsOfStroke(stroke, Lines({{x + 51, 5}, {x + 97, 5}, {x + 97, 11}, {x + 8, 11}}),
                          kWholeRange, {left, 0, static_cast<int16_t>(left + 100), 16},
                          {.antiAlias = true});
  };
  for (const int16_t left : {100, 333, 700, -900}) EXPECT_EQ(pixelsAt(left), pixelsAt(0)) << left;
}

// The segment that leads back from far away has no length that floats could tell.
TEST(Dash, LookAlikeWhereTheyComeFromFarAway) {
  StrokeParams stroke;
  stroke.SetLineWidth(3);
  stroke.SetLineDash(1, {{6.25f, 4}});
  // Floats near 3e9 are 256 apart, so the far point stays where it is while the rest moves with
  // `left`. The length of the way back thus changes from place to place, and dashes counted from
  // its start would move on the page.
  for (const float far : {-3e9f, 1e30f, NAN}) {
    for (const bool isCurve : {false, true}) {
      const auto pixelsAt = [&](int16_t left) {
        const auto x = static_cast<float>(left);
        DevicePath path{TransformMatrix()};
        path.MoveTo(x + 20, 3);
        path.LineTo(far, 8);
        if (isCurve)
          path.CurveTo({x + 9, 37}, {x + 18, 28}, {x + 40, 13});
        else
          path.LineTo(x + 40, 13);
        path.LineTo(x + 70, 30);
        return PixelsOfStroke(stroke, path, kWholeRange,
                              {left, 0, static_cast<int16_t>(left + 100), 40}, {.antiAlias = true});
      };
      for (const int16_t left : {100, 333, -900})
        EXPECT_EQ(pixelsAt(left), pixelsAt(0)) << far << ' ' << isCurve << ' ' << left;
    }
  }
}

// The outline of a curve's dash depends a little on where it ends, also when that is hidden.
TEST(Dash, OfCurvesShowTheSameUnderAnyClip) {
  std::mt19937 random(1);
  const auto place = [&] { return static_cast<float>(random() % 480) / 8; };
  for (int i = 0; i < 60; ++i) {
    StrokeParams stroke;
    stroke.SetLineWidth(2 + place() / 8);
    stroke.SetLineDash(0.8f, std::array{2 + place() / 9, 1.2f});
    DevicePath path{TransformMatrix()};
    path.MoveTo(place(), place());
    for (int k = 0; k < 3; ++k) {
      // In odd rounds the second curve is drawn towards x = 1e6, so that much of it lies far
      // outside the smaller clips and its hidden dashes may be left out.
      const FloatPoint control = {i % 2 && k == 1 ? 1e6f : place(), place()};
      path.CurveTo(control, {place(), place()}, {place(), place()});
    }
    const auto pixelsWithin = [&](const Rect16& clip) {
      return PixelsOfStroke(stroke, path, clip, {0, 0, 20, 30}, {.antiAlias = true});
    };
    // This clip is the very part that is read back. The wider ones show more dashes around it, but
    // none of its pixels may change.
    const std::vector<uint8_t> pixels = pixelsWithin({0, 0, 20, 30});
    for (const Rect16& clip : {Rect16{0, 0, 60, 60}, kWholeRange})
      ASSERT_EQ(pixelsWithin(clip), pixels) << i << ", up to " << clip.right;
  }
}

// Dashes whose caps close the gap between them are joined to one, which begins at the same place
// with and without a clip.
TEST(Dash, JoinedDashesShowTheSameUnderAnyClip) {
  StrokeParams stroke;
  stroke.SetLineWidth(7);
  stroke.SetLineCap(2);
  stroke.SetMiterLimit(1);
  // Each cap reaches 3.5 beyond its dash, so a gap of 2 disappears. HiddenGap gives a little more
  // than 7 here, which lets the dasher join such dashes.
  stroke.SetLineDash(0, std::array{2.6666667f, 2.0f});
  DevicePath path{TransformMatrix()};
  path.MoveTo(56.5f, 62);
  path.CurveTo({33, 32}, {36, 15}, {14.625f, 3.75f});
  path.CurveTo({14, 32.625f}, {2, 45}, {3, 34});
  const Rect16 part{0, 30, 20, 64};
  const auto pixelsWithin = [&](const Rect16& clip) {
    return PixelsOfStroke(stroke, path, clip, part, {.antiAlias = true});
  };
  EXPECT_EQ(pixelsWithin(part), pixelsWithin({0, 0, 64, 64}));
}

// Where the clip cuts a line, a gap may lead over the corner behind it, or a dash may end or begin there.
TEST(Dash, OfLinesShowTheSameUnderAnyClip) {
  const struct {
    float width;
    int cap;
    std::array<float, 2> dash;
    float phase;
    std::initializer_list<FloatPoint> corners;
    Rect16 part;
  } cases[] = {
      {2,
       2,
       {4.263889f, 1.4f},
       0.2f,
       {{5, 61.125f}, {60.875f, -2.5f}, {22, 6.5f}},
       {20, 32, 64, 64}},
      {3.5f,
       2,
       {1.2142857f, 2.8f},
       7.7f,
       {{5.125f, -5}, {16.875f, 53.25f}, {37, 49}},
       {7, 0, 64, 17}},
      {1, 1, {6.8f, 1.4f}, 4.7f, {{18, -9}, {13.75f, 51.75f}}, {0, 44, 30, 64}},
  };
  // The phases 0.2 and 4.7 start the first and third path within a dash. In the second, 7.7 less
  // the period of 4.01 is 3.69, which lies in the gap. `part` is both the narrow clip and what is
  // compared.
  for (const auto& c : cases) {
    StrokeParams stroke;
    stroke.SetLineWidth(c.width);
    stroke.SetLineCap(c.cap);
    stroke.SetLineDash(c.phase, c.dash);
    const DevicePath path = Lines(c.corners);
    const auto pixelsWithin = [&](const Rect16& clip) {
      return PixelsOfStroke(stroke, path, clip, c.part, {.antiAlias = true});
    };
    EXPECT_EQ(pixelsWithin(c.part), pixelsWithin({0, 0, 64, 64})) << &c - cases;
  }
}

TEST(Dash, FinePatternsAreMadeCoarser) {
  const FloatMatrix tenth{0.1f, 0, 0, 0.1f, 0, 0};
  const DevicePath line = Lines({{0, 0}, {40, 0}}, tenth);
  // Ten units make a pixel. The gap of 1 is a tenth of a pixel and is filled, so the first dash
  // takes 1 + 1 + 20 = 22 units; the gap of 5 stays, and the next dash begins at 27.
  EXPECT_EQ(Dashed({1, 1, 20, 5}, 0, line), "m2.7,0 l4,0 m0,0 l2.2,0 ");
  // The dash of 2 units grows to 5, half a pixel, at the cost of the gap. The second dash still
  // begins at 32, so the period is kept.
  EXPECT_EQ(Dashed({2, 30}, 0, line), "m3.2,0 l3.7,0 m0,0 l0.5,0 ");
}

TEST(Dash, ClosedPathsHaveNoSeam) {
  DevicePath square = Lines({{0, 0}, {10, 0}, {10, 10}, {0, 10}});
  square.ClosePath();
  // The path is 40 long and starts with the last 3 units of a dash. Dashes follow at 11 to 17 and
  // 25 to 31, the latter round the corner 0,10. The one that begins at 39 meets the start at 40
  // and is joined with the held piece, so it comes out as a single dash from 0,1 to 3,0.
  EXPECT_EQ(Dashed({6, 8}, 3, square), "m10,1 l10,7 m5,10 l0,10 l0,9 m0,1 l0,0 l3,0 ");
  // A dash of 100 covers the whole square. The path comes out closed, so that its first corner
  // gets a join instead of two caps.
  EXPECT_EQ(Dashed({100, 8}, 0, square), "m0,0 l10,0 l10,10 l0,10 l0,0 x0,0 ");
  DevicePath curve{TransformMatrix()};
  curve.MoveTo(0, 0);
  curve.CurveTo({10, 0}, {20, 0}, {30, 0});
  // The curve is straight and evenly passed, so a dash of 15 of its 30 units is its first half,
  // with the points 5, 10 and 15.
  EXPECT_EQ(Dashed({15, 100}, 0, curve), "m0,0 c5,0 c10,0 c15,0 ");
}

// How many sixteenths of a pixel are covered, from its character in PictureOf.
int LevelOf(char pixel) { return pixel == '.' ? 0 : pixel == '#' ? 16 : pixel - 'a'; }

// Compares lines and curves whose gaps can't be seen with the same without dashes.
TEST(Dash, HiddenGapsLeaveWideLinesWhole) {
  std::mt19937 random(8);
  const auto coordinate = [&] { return static_cast<float>(random() % 400); };
  for (int round = 0; round < 40; ++round) {
    StrokeParams stroke;
    stroke.SetLineWidth(5 + coordinate() / 8);
    stroke.SetLineCap(1);
    stroke.SetLineJoin(1);
    std::array<FloatPoint, 5> p;  // drawn one by one: compilers order arguments differently
    for (FloatPoint& point : p) point = {coordinate(), coordinate()};
    const bool isCurved = round & 2;
    DevicePath path = isCurved ? Lines({p[0], p[1]}) : Lines({p[0], p[1], p[2], p[3], p[4]});
    if (isCurved) path.CurveTo(p[2], p[3], p[4]);
    if (round & 1) path.ClosePath();
    const std::string solid = Stroked(stroke, path, 400, 400, {.antiAlias = true});
    // For the narrowest line, 5 wide, the gap between round caps may be about 0.47 before it can
    // be seen. The gap of 0.001 is far below that, so the dashes should merge.
    stroke.SetLineDash(0, std::array{1 + coordinate() / 100, 0.001f});
    const std::string dashed = Stroked(stroke, path, 400, 400, {.antiAlias = true});
    // A curve that is cut at other places may have its edge a fraction of a pixel beside.
    int differ = 0, farthest = 0;
    // Counts the pixels that differ and keeps the largest difference in sixteenths. Lines may
    // differ in 5 pixels of the picture, curves in 400, and none by more than half its coverage.
    for (size_t i = 0; i < solid.size(); ++i) {
      differ += solid[i] != dashed[i];
      farthest = std::max(farthest, std::abs(LevelOf(solid[i]) - LevelOf(dashed[i])));
    }
    EXPECT_LE(differ, isCurved ? 400 : 5) << round;
    EXPECT_LE(farthest, 8) << round;
  }
}

TEST(Dash, WhatNobodySeesTakesNoTime) {
  const RectF visible{0, 0, 100, 100};
  // The line would have 200 million dashes, of which the text may show only a few. The pattern
  // must still be in step: 50 is 500000050 from the start, a multiple of 5, so a dash begins
  // there.
  const std::string text = Dashed({3, 2}, 0, Lines({{-5e8f, 50}, {5e8f, 50}}), visible);
  EXPECT_LT(text.size(), 600u);
  EXPECT_THAT(text, testing::HasSubstr("m50,50 l53,50 "));
  for (const float huge : {1e30f, kInfinity}) {
    EXPECT_EQ(Dashed({huge, huge}, 0, Lines({{0, 0}, {12, 0}})), "m0,0 l12,0 ");
    EXPECT_LT(Dashed({3, 2}, huge, Lines({{0, 0}, {huge, huge}}), visible).size(), 1500u);
  }

  // Squeezed to nothing in one direction a pattern can't be told from a line.
  DevicePath curve{TransformMatrix({1, 0, 0, 1e-9f, 0, 0})};
  curve.MoveTo(0, 0);
  curve.CurveTo({10, 1e10f}, {20, 0}, {30, 1e10f});
  // Only a short text is accepted, which a pattern laid out dash by dash along user lengths near
  // 1e10 would far exceed.
  EXPECT_LT(Dashed({3, 2}, 0, curve).size(), 100u);
  // Its points' rounding errors are no length either.
  DevicePath flat{TransformMatrix({1, 0, 0, 1e-20f, 0, 5.1f})};
  flat.MoveTo(0, 0);
  flat.CurveTo({10, 20}, {40, 20}, {50, 0});
  EXPECT_LT(Dashed({3, 2}, 0, flat).size(), 1000u);
  Text endless;
  FloatDasher dasher;
  // An infinite entry in the inverse matrix leaves user lengths without a finite value. The dasher
  // isn't ended here: what counts is that it takes the points and puts out little.
  dasher.Begin({{3, 2}}, 0, {kInfinity, 0, 0, 1, 0, 0}, visible, endless);
  Lines({{0, 0}, {50, 50}}).IteratePoints(dasher);
  EXPECT_LT(endless.text.size(), 100u);
}

// As when somebody has zoomed in so far that the window shows a tiny piece of a line.
TEST(Stroke, LinesAreAsWideHoweverLongTheyAre) {
  constexpr Rect16 kWindow{0, 0, 300, 300};
  constexpr float kSlope = 0.37f;
  StrokeParams stroke;
  stroke.SetLineWidth(2);
  stroke.SetStrokeAdjust(false);
  ScanScratch scratch;
  const auto inkOf = [&](float half, bool isCurve) {
    DevicePath path{TransformMatrix()};
    // The line passes through the middle of the window with a slope of 0.37, and `half` only moves
    // its ends farther out. What the window shows is the same for all values used here.
    const FloatPoint from{150 - half, 150 - half * kSlope}, to{150 + half, 150 + half * kSlope};
    path.MoveTo(from.x, from.y);
    if (isCurve)
      path.CurveTo({150 - half / 3, 150 - half / 3 * kSlope},
                   {150 + half / 3, 150 + half / 3 * kSlope}, to);
    else
      path.LineTo(to.x, to.y);
    RunBuffer run;
    stroke.StrokeToRun(run, path, kWindow, scratch, {.antiAlias = true}, Columns::Clipped);
    double ink = 0;
    for (const uint8_t coverage : PixelsOf(*run.get(), kWindow)) ink += coverage / 255.0;
    return ink;
  };
  // A half length of 200 already crosses the window. The ink is about 300 * 1.066 * 2 = 640
  // pixels, and the other lengths may be off by a fiftieth, some 13.
  const double expected = inkOf(200, false);
  for (const float half : {4e3f, 5e3f, 5e4f, 1e6f, 1e8f, 1e12f, 1e30f})
    EXPECT_NEAR(inkOf(half, false), expected, expected / 50) << half;
  for (const float half : {5e3f, 5e4f, 1e6f, 1e8f})
    EXPECT_NEAR(inkOf(half, true), expected, expected / 50) << half;
}

// The memory that a huge path took is kept while others need as much, and through a few small ones
// between them.
TEST(KeptRoom, GoesBackWhenItIsLongTooLarge) {
  KeptRoom room;
  // Returns the number of the first call, counted from 1, that finds the room far too large, or 0
  // when none does.
  const auto calls = [&](int count, size_t points) {
    int first = 0;
    for (int i = 1; i <= count; ++i)
      if (room.IsFarTooLarge(points) && first == 0) first = i;
    return first;
  };
  EXPECT_EQ(calls(50, 1000), 0);
  EXPECT_EQ(calls(50, 4), 0) << "not worth it";
  EXPECT_EQ(calls(1, 300000), 0);
  // Ten small paths between large ones aren't enough to give the memory back.
  for (int i = 0; i < 20; ++i) {
    EXPECT_EQ(calls(10, 4), 0);
    EXPECT_EQ(calls(1, 100000), 0);
  }
  // The sixteenth small path in a row is the first for which the room counts as far too large.
  EXPECT_EQ(calls(50, 4), 16);
  EXPECT_EQ(calls(50, 1000), 0);
}

}  // namespace
}  // namespace olm
