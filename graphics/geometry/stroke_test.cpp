/*
 * Checks strokes and dashes in two ways: as text, with a letter and a point for each path record,
 * and as pictures of the scanned pixels. Lines builds most of the paths; Outline and Dashed return
 * the records that come out, Stroked the pixels. Text is compared literally, so the order of
 * pieces and points counts, not just the shape that they make.
 */
#include "stroke.h"

#include <gmock/gmock.h>

#include <limits>

#include "dasher.h"
#include "run_pixels.h"

namespace olm {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

DevicePath Lines(std::initializer_list<FloatPoint> points, const FloatMatrix& matrix = {}) {
  DevicePath path{TransformMatrix(matrix)};
  // The first point is read without a check, so the list must not be empty.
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

struct Text : OLMFloatPathPointStream {
  void PutPoint(const PathPoint& p) override {
    const auto number = [](float v) {
      // 2.7 comes as 2.700000 and loses its zeros; 8 comes as 8.000000 and loses its point as
      // well.
      std::string digits = std::to_string(std::round(v * 100) / 100);
      digits.erase(digits.find_last_not_of('0') + 1);
      return digits.back() == '.' ? digits.substr(0, digits.size() - 1) : digits;
    };
    // The letter is picked by the value of the code, so the string has to follow the order of
    // PathCode.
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
  // The setter tells whether the value changed: -3 is stored as 0, and setting 0 after that
  // changes nothing.
  EXPECT_TRUE(stroke.SetLineWidth(-3));
  EXPECT_EQ(stroke.lineWidth, 0);
  EXPECT_FALSE(stroke.SetLineWidth(0));
  EXPECT_TRUE(stroke.SetMiterLimit(0.5f));
  EXPECT_EQ(stroke.miterLimit, 1);
  EXPECT_FALSE(stroke.SetLineCap(7));
  const float three[] = {1, 2, 3};
  // Three lengths are doubled to six, so that dashes and gaps come in pairs.
  EXPECT_TRUE(stroke.SetLineDash(0, three));
  EXPECT_THAT(stroke.dashes, testing::ElementsAre(1, 2, 3, 1, 2, 3));
  EXPECT_FALSE(stroke.SetLineDash(0, stroke.dashes));
  EXPECT_TRUE(stroke.SetLineDash(0, {{1, -2}}));
  EXPECT_TRUE(stroke.dashes.empty());
}

TEST(Stroke, PiecesOfAnOutline) {
  StrokeParams stroke;
  stroke.SetStrokeAdjust(false);
  stroke.SetLineWidth(2);
  const DevicePath line = Lines({{10, 10}, {20, 10}});
  EXPECT_EQ(Outline(stroke, line), "m10,11 l20,11 l20,9 l10,9 ");
  stroke.SetLineCap(2);
  EXPECT_EQ(Outline(stroke, line),
            "m10,11 l20,11 l20,9 l10,9 m10,9 l9,9 l9,11 l10,11 m20,11 l21,11 l21,9 l20,9 ");
  stroke.SetLineCap(0);
  const DevicePath corner = Lines({{0, 0}, {10, 0}, {10, 10}});
  // Half the width is 1, so the outer sides meet the corner's axes at 11,0 and 10,-1, and the tip
  // is at 11,-1.
  EXPECT_THAT(Outline(stroke, corner), testing::HasSubstr("m11,0 l11,-1 l10,-1 l10,0 "));
  // The tip is 1.41 half widths away from the corner, more than the limit of 1.2, so a triangle
  // without it remains.
  stroke.SetMiterLimit(1.2f);
  EXPECT_THAT(Outline(stroke, corner), testing::HasSubstr("m10,0 l11,0 l10,-1 "));

  // A pen stretches with the matrix, however small that is.
  stroke.SetLineWidth(1);
  EXPECT_EQ(Outline(stroke, Lines({{5, 0}, {5, 9}}, {2, 0, 0, 1, 0, 0})), "m9,0 l9,9 l11,9 l11,0 ");
  stroke.SetLineWidth(2e6f);
  EXPECT_EQ(Outline(stroke, Lines({{1e7f, 1e7f}, {2e7f, 1e7f}}, {1e-6f, 0, 0, 1e-6f, 0, 0})),
            "m10,11 l20,11 l20,9 l10,9 ");
}

// With stroke adjustment a line covers as many pixels as it is wide, wherever it lies.
TEST(Stroke, AdjustedWidths) {
  for (const float scale : {1.0f, 2.0f}) {
    for (const int width : {1, 2, 3, 4}) {
      // Steps of an eighth go once through a pixel, so that sides on its boundaries and between
      // them are both met.
      for (float x = 10; x < 11; x += 0.125f) {
        StrokeParams stroke;
        stroke.SetLineWidth(static_cast<float>(width) / scale);
        const float at = x / scale, from = 2 / scale, to = 9 / scale;
        const FloatMatrix matrix{scale, 0, 0, scale, 0, 0};
        ScanScratch scratch;
        RunBuffer run;
        stroke.StrokeToRun(run, Lines({{at, from}, {at, to}}, matrix), kWholeRange, scratch, {});
        EXPECT_EQ(std::ranges::count(PixelsOf(*run.get(), {0, 5, 20, 6}), 255), width)
            << "at x " << x << " scale " << scale;
        stroke.StrokeToRun(run, Lines({{from, at}, {to, at}}, matrix), kWholeRange, scratch, {});
        EXPECT_EQ(std::ranges::count(PixelsOf(*run.get(), {5, 0, 6, 20}), 255), width)
            << "at y " << x << " scale " << scale;
      }
    }
  }
}

TEST(Stroke, Pictures) {
  StrokeParams stroke;
  stroke.SetStrokeAdjust(false);
  stroke.SetLineWidth(2);
  DevicePath square = Lines({{2, 2}, {8, 2}, {8, 6}, {2, 6}});
  square.ClosePath();
  EXPECT_EQ(Stroked(stroke, square, 10, 8),
            "..........\n"
            ".########.\n"
            ".########.\n"
            ".##....##.\n"
            ".##....##.\n"
            ".########.\n"
            ".########.\n"
            "..........\n");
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
  // A line without length leaves a round dot. Rows have 9 characters with their line break, so the
  // third begins at 18.
  EXPECT_EQ(Stroked(stroke, Lines({{4, 3}, {4, 3}}), 8, 6, {.antiAlias = true}).substr(18, 9),
            "..####..\n");
}

// ---- Dashes ----

std::string Dashed(std::initializer_list<float> pattern, float phase, const DevicePath& path,
                   const RectF& visible = {-1e9f, -1e9f, 1e9f, 1e9f}) {
  Text text;
  FloatDasher dasher;
  dasher.Begin({pattern.begin(), pattern.size()}, phase, path.InverseMatrix().Get(), visible, text);
  path.IteratePoints(dasher);
  dasher.End();
  return text.text;
}

TEST(Dash, Phases) {
  const DevicePath line = Lines({{0, 0}, {12, 0}});
  // The dash at the start comes last; in a closed path it can then go on from the dash before it.
  EXPECT_EQ(Dashed({3, 2}, 0, line), "m5,0 l8,0 m10,0 l12,0 m0,0 l3,0 ");
  // A phase of 4 in a pattern of 5 leaves 1 of the gap, so the first dash runs from 1 to 4. -1 and
  // 5004 come to the same phase.
  const std::string four = "m1,0 l4,0 m6,0 l9,0 m11,0 l12,0 ";
  EXPECT_EQ(Dashed({3, 2}, 4, line), four);
  EXPECT_EQ(Dashed({3, 2}, -1, line), four);
  EXPECT_EQ(Dashed({3, 2}, 5004, line), four);
}

TEST(Dash, FinePatternsAreMadeCoarser) {
  const FloatMatrix tenth{0.1f, 0, 0, 0.1f, 0, 0};
  const DevicePath line = Lines({{0, 0}, {40, 0}}, tenth);
  // In device space lengths are a tenth: the gap of 0.1 is swallowed, the dash runs to 2.2, and
  // the period stays 2.7.
  EXPECT_EQ(Dashed({1, 1, 20, 5}, 0, line), "m2.7,0 l4,0 m0,0 l2.2,0 ");
  // The dash of 0.2 grows to 0.5 at the cost of the gap, and the period stays 3.2.
  EXPECT_EQ(Dashed({2, 30}, 0, line), "m3.2,0 l3.7,0 m0,0 l0.5,0 ");
}

TEST(Dash, ClosedPathsHaveNoSeam) {
  DevicePath square = Lines({{0, 0}, {10, 0}, {10, 10}, {0, 10}});
  square.ClosePath();
  // The way round is 40. Dashes begin at 11, 25 and 39, and the last goes on past the start to 3.
  EXPECT_EQ(Dashed({6, 8}, 3, square), "m10,1 l10,7 m5,10 l0,10 l0,9 m0,1 l0,0 l3,0 ");
  EXPECT_EQ(Dashed({100, 8}, 0, square), "m0,0 l10,0 l10,10 l0,10 l0,0 x0,0 ");
  DevicePath curve{TransformMatrix()};
  curve.MoveTo(0, 0);
  curve.CurveTo({10, 0}, {20, 0}, {30, 0});
  // The curve is an evenly divided straight line of 30, so a dash of 15 is its first half, with
  // control points at 5 and 10.
  EXPECT_EQ(Dashed({15, 100}, 0, curve), "m0,0 c5,0 c10,0 c15,0 ");
}

TEST(Dash, WhatNobodySeesTakesNoTime) {
  const RectF visible{0, 0, 100, 100};
  const std::string text = Dashed({3, 2}, 0, Lines({{-5e8f, 50}, {5e8f, 50}}), visible);
  EXPECT_LT(text.size(), 600u);
  // This place is 500000050 behind the start, a multiple of 5, so a dash begins here in spite of
  // those skipped.
  EXPECT_THAT(text, testing::HasSubstr("m50,50 l53,50 "));
  for (const float huge : {1e30f, kInfinity}) {
    EXPECT_EQ(Dashed({huge, huge}, 0, Lines({{0, 0}, {12, 0}})), "m0,0 l12,0 ");
    EXPECT_LT(Dashed({3, 2}, huge, Lines({{0, 0}, {huge, huge}}), visible).size(), 1500u);
  }
}

}  // namespace
}  // namespace olm
