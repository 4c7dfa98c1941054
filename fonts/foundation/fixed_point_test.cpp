/*
 * Pins down rounding, saturation and the order of matrix concatenation for fixed-point numbers
 * with 16 fraction bits.
 */
#include "fixed_point.h"

#include <gtest/gtest.h>

namespace kerjet {
namespace {

TEST(FixedPoint, RoundsAndSaturates) {
  EXPECT_EQ(FixedMulSat(0x7FFF0000, 0x20000), kFixedMax);
  EXPECT_EQ(FixedMulSat(-0x7FFF0000, 0x20000), kFixedMin);
  // Both this product and the next quotient are exactly -0.5 units, yet the product gives -1 and
  // the quotient 0.
  EXPECT_EQ(FixedMulSat(-1, 0x8000), -1);
  EXPECT_EQ(FixedDivSat(-1, 0x20000), 0);
  EXPECT_EQ(FixedDivSat(kFixedOne, 0), kFixedMax);
  EXPECT_EQ(FixedDivSat(kFixedOne, -1), kFixedMin);
  // 1.999999 times 65536 is about 131071.93, so truncation and rounding differ by one.
  EXPECT_EQ(TruncateToFixed(1.999999), 131071);
  EXPECT_EQ(FloatToFixed(1.999999), 131072);
  EXPECT_EQ(FloatToFixed(-1e30), kFixedMin);
}

TEST(FixedPoint, TheSecondMatrixIsAppliedFirst) {
  constexpr Fixed k = kFixedOne;
  EXPECT_EQ(ConcatFixedMatrix2x2({0, k, -k, 0}, {2 * k, 0, 0, 3 * k}),
            (FixedMatrix{0, 2 * k, -3 * k, 0}));
  const FixedMatrix2x3 turn = {0, k, -k, 0, 10 * k, 0}, shift = {k, 0, 0, k, k, 2 * k};
  const FixedMatrix2x3 both = ConcatFixedMatrix2x3(&turn, &shift);
  // The shift moves the origin to (1, 2), and the turn makes that (10 - 2, 1).
  EXPECT_EQ((FixedPoint{both.tx, both.ty}), (FixedPoint{8 * k, k}));
}

}  // namespace
}  // namespace kerjet
