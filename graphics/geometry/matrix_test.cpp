/*
 * Checks the fixed-point, matrix and rectangle arithmetic mostly at its edges: rounding,
 * saturation, NaN, division by zero and matrices without an inverse. Results are compared exactly
 * except for square roots and a rotation, which get a tolerance. Output arguments are looked at
 * even after a call that returned false, because the functions fill them then too.
 */
#include "matrix.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace olm {
namespace {

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

TEST(FixedPoint, MultiplyDivideRoot) {
  EXPECT_EQ(DevFixedMul(-1, 1), -1);
  EXPECT_EQ(DevFixedMul(0x10000, 0x10000), 0x10000);

  // A zero divisor gives the largest value whatever the sign of the dividend, while a quotient
  // that overflows keeps its sign.
  EXPECT_EQ(DevFixedDiv(1, 0), 0x7FFFFFFF);
  EXPECT_EQ(DevFixedDiv(-1, 0), 0x7FFFFFFF);
  EXPECT_EQ(DevFixedDiv(0x40000000, 0x10000), 0x40000000);
  EXPECT_EQ(DevFixedDiv(0x7FFFFFFF, 0x8000), 0x7FFFFFFF);
  EXPECT_EQ(DevFixedDiv(-0x7FFFFFFF, 0x8000), std::numeric_limits<Fixed>::min());
  EXPECT_EQ(DevFixedDiv(-0x30000, 0x20000), -0x18000);

  for (const auto& [x, root] :
       {std::pair{0x10000, 0x10000}, {0x40000, 0x20000}, {0, 0}, {-5, -5}, {2, 0x1FF}})
    EXPECT_EQ(DevFixedSqrt(x), root) << x;
  // In 16.16 the root of x is 256 * sqrt(x). The limit keeps x + x / 7 below 2^31, so the last
  // step can't overflow.
  for (Fixed x = 0x10000; x > 0 && x < 0x70000000; x += x / 7)
    EXPECT_NEAR(DevFixedSqrt(x), 256 * std::sqrt(static_cast<double>(x)), 1.01) << x;
}

TEST(FixedPoint, FromFloat) {
  FixedPoint p;
  EXPECT_TRUE(DevFloatToFixedPoint(16383, -16383, p));
  EXPECT_EQ(p, (FixedPoint{0x3FFF0000, -0x3FFF0000}));
  // Each coordinate is clamped by itself, and NaN goes to the lower limit.
  EXPECT_FALSE(DevFloatToFixedPoint(16383.5f, kNan, p));
  EXPECT_EQ(p, (FixedPoint{kDevFixedMax, kDevFixedMin}));
  // Halves of the smallest step round up: -0.5 becomes 0 and 0.5 becomes 1.
  EXPECT_TRUE(DevFloatToFixedPoint(-0.5f / 65536, 0.5f / 65536, p));
  EXPECT_EQ(p, (FixedPoint{0, 1}));

  EXPECT_EQ(FloatToFixed(1.5f), 0x18000);
  EXPECT_EQ(FloatToFixed(-1.5f), -0x18000);
  EXPECT_EQ(FloatToFixed(0.00001f), 1);
  EXPECT_EQ(FloatToFixed(40000), 0x7FFF0000);
  EXPECT_EQ(FloatToFixed(kNan), -0x7FFF0000);

  EXPECT_EQ(FloorToInt(1e20), 0x7FFFFFFF);
  EXPECT_EQ(FloorToInt(kNan), std::numeric_limits<int32_t>::min());
  EXPECT_EQ(CeilToInt(-1.5), -1);
  EXPECT_EQ(RoundToInt(-1.5), -1);
  EXPECT_EQ(UnitToByte(0.5f), 128);
  EXPECT_EQ(UnitToByte(kNan), 0);
}

TEST(Matrix, OperationsHappenBeforeTheMatrix) {
  FloatMatrix m{2, 0, 0, 4, 6, 8};
  EXPECT_TRUE(m.Invert());
  EXPECT_EQ(m, (FloatMatrix{0.5f, 0, 0, 0.25f, -3, -2}));
  // Flat, flat but for rounding, and too small for an inverse.
  for (const FloatMatrix& singular : {FloatMatrix{1, 2, 2, 4, 0, 0},
                                      {0.1f, 0.7f, 0.3f, 2.1f, 5, 6},
                                      {1e-30f, 0, 0, 1e-30f, 1e10f, 0}}) {
    FloatMatrix same = singular;
    EXPECT_FALSE(same.Invert());
    EXPECT_EQ(same, singular);
  }

  // The point (1, 0) becomes (3, 0), then (0, 3), (5, 3) and at last (10, 6).
  FloatMatrix steps{2, 0, 0, 2, 0, 0};
  steps.Translate(5, 0);
  steps.Rotate(90);
  steps.Scale(3, 1);
  const FloatPoint p = steps.TransformPoint({1, 0});  // scaled, turned, moved, doubled
  EXPECT_NEAR(p.x, 10, 1e-5);
  EXPECT_NEAR(p.y, 6, 1e-5);

  // The two Concat functions take their arguments in opposite order: the first one scales before
  // it moves, the second one moves by 5 and then doubles that to 10.
  const FloatMatrix scale{2, 0, 0, 2, 0, 0}, move{1, 0, 0, 1, 5, 0};
  EXPECT_EQ(FloatMatrix::Concat(scale, move).tx, 5);
  EXPECT_EQ(TransformMatrix::Concat(TransformMatrix(scale), move).Get().tx, 10);
}

TEST(Matrix, EveryShapeMapsLikeTheGeneralFormula) {
  for (const FloatMatrix& m : {FloatMatrix{},
                               {1, 0, 0, 1, 0, 3},
                               {2, 0, 0, 2, 1, 0},
                               {0, 1, -1, 0, 5, 5},
                               {1, 2, 3, 4, 5, 6}}) {
    const TransformMatrix matrix(m);
    EXPECT_EQ(matrix.Proc() == nullptr, m.IsIdentity());
    FloatPoint point{7, 11}, distance{7, 11};
    matrix.Map(point);
    matrix.Map(distance, true);
    EXPECT_EQ(point, m.TransformPoint({7, 11}));
    EXPECT_EQ(distance, m.TransformDistance({7, 11}));
  }
}

TEST(Rect, ThroughAMatrix) {
  Rect16 rect;
  EXPECT_TRUE(TransformRect16Outer({0, 0, 10, 10}, {0.5f, 0, 0, 0.5f, 0, 0}, rect));
  EXPECT_EQ(rect, (Rect16{0, 0, 5, 5}));
  // The edges land on 0.25 and 10.25: outwards that is 0 to 11, to the nearest 0 to 10.
  const FloatMatrix quarter{1, 0, 0, 1, 0.25f, 0.25f};
  TransformRect16Outer({0, 0, 10, 10}, quarter, rect);
  EXPECT_EQ(rect, (Rect16{0, 0, 11, 11}));
  TransformRect16Nearest({0, 0, 10, 10}, quarter, rect);
  EXPECT_EQ(rect, (Rect16{0, 0, 10, 10}));
  EXPECT_FALSE(TransformRect16Outer({0, 0, 10, 10}, {9999, 0, 0, 1, 0, 0}, rect));
  EXPECT_EQ(rect, (Rect16{0, 0, 16383, 10}));

  // Right and bottom edges are exclusive, so rectangles that meet at x = 10 share nothing, and the
  // result is emptied.
  EXPECT_FALSE(IntersectRect(Rect16{0, 0, 10, 10}, {10, 0, 20, 10}, rect));
  EXPECT_EQ(rect, Rect16{});
}

}  // namespace
}  // namespace olm
