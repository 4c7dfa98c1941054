// Money in doubles. 19.99 is no binary fraction, so that 59.97 - 3 * 19.99 would leave a trace of rounding
// where nothing is owed. Results that are reckoned from amounts lose it as they arise.
#pragma once

#include <cfloat>
#include <cmath>

namespace krv {

// How far rounding can have moved a result whose operands are doubles next to decimal numbers, and its multiple
// in ToShortDecimal. `size` is the sum of the operands' absolute values, or twice that of a product or quotient.
constexpr double GetAmountError(double size) { return size * 1.5 * DBL_EPSILON; }

// The decimal number with the fewest digits of two, four, six or eight behind the point that lies within `error` of
// the result, which itself is returned where there is none: 1 / 3 keeps all its digits.
inline double ToShortDecimal(double result, double error) {
  constexpr double kLimit = 0x1p51;      // beyond it, doubles have no room for a rounded fraction
  constexpr double kRounder = 0x1.8p52;  // whose neighbours are whole numbers: quicker than a call
  constexpr double kScales[] = {1e2, 1e4, 1e6, 1e8};
  for (const double scale : kScales) {
    const double scaled = result * scale;
    if (!(std::abs(scaled) < kLimit)) break;
    const double whole = (scaled + kRounder) - kRounder;
    if (std::abs(scaled - whole) <= error * scale)
      return whole / scale + 0;  // no minus before a zero
  }
  return result;
}

}  // namespace krv
