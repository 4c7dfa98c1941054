// Money in doubles. 19.99 is no binary fraction, so 59.97 - 3 * 19.99 would leave a rounding error, called a trace
// here, where nothing is owed. Results that are computed from amounts are rounded at once, and other doubles when
// they become amounts. Older versions have stored traces, so amounts are rounded, too, when they are read from a
// record.
#pragma once

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <concepts>
#include <cstddef>
#include <cstring>
#include <limits>

namespace krv {

// Beyond this, a double has no room for four decimals and a trace of rounding.
constexpr double kEndOfSettled = 1e11;

// The nearest number with no more than the four decimals that MONEY shows.
inline double RoundAmount(double number) {
  constexpr double kScale = 1e4, kRounder = 0x1.8p52;             // as in ToShortDecimal
  return ((number * kScale + kRounder) - kRounder) / kScale + 0;  // no minus before a zero
}

// The largest distance at which a double still stands for this amount. The rounding error of a result is in
// proportion to it. That of a difference is in proportion to its operands, which aren't known here.
inline double GetLongestTrace(double rounded) {
  constexpr double kOfDifferences = 2e-9, kOfResults = 8 * DBL_EPSILON, kMost = 4e-5;
  return std::min(kOfDifferences + kOfResults * std::abs(rounded), kMost);
}

// The amount that a double stands for. A number with more decimals, such as 1 / 3, is returned unchanged.
inline double SettleAmount(double number) {
  if (!(std::abs(number) < kEndOfSettled)) return number;
  const double amount = RoundAmount(number);
  if (amount == number) return amount;  // as nearly all are
  const double trace = GetLongestTrace(amount);
  return amount - trace <= number && number <= amount + trace ? amount : number;
}

// The first and the last double that stand for an amount.
struct TAmountTraces {
  double First, Last;
  explicit TAmountTraces(double amount) : First(amount), Last(amount) {
    if (!(std::abs(amount) < kEndOfSettled) || RoundAmount(amount) != amount) return;
    First -= GetLongestTrace(amount);
    Last += GetLongestTrace(amount);
  }
};

// Reads an amount from a field of a record.
inline double LoadAmount(const std::byte* field) {
  double number;
  std::memcpy(&number, field, sizeof number);
  return SettleAmount(number);
}

// How far rounding can have moved a result whose operands are doubles next to decimal numbers, and its multiple
// in ToShortDecimal. `size` is the sum of the operands' absolute values, or twice that of a product or quotient.
constexpr double GetAmountError(double size) { return size * 1.5 * DBL_EPSILON; }

// The decimal number with the fewest digits of two, four, six or eight behind the point that lies within `error` of
// the result, which itself is returned where there is none: 1 / 3 keeps all its digits. The decimal number is a double
// also beside an EXTENDED, as that is what such a number in a statement is.
template <std::floating_point T>
T ToShortDecimal(T result, double error) {
  constexpr double kLimit = 0x1p51;  // beyond it, doubles have no room for a rounded fraction
  // Its neighbours are whole numbers: quicker than a call.
  constexpr T kRounder = 1.5 / std::numeric_limits<T>::epsilon();
  constexpr double kScales[] = {1e2, 1e4, 1e6, 1e8};
  for (const double scale : kScales) {
    const T scaled = result * scale;
    if (!(std::abs(scaled) < kLimit)) break;
    const T whole = (scaled + kRounder) - kRounder;
    if (std::abs(scaled - whole) <= error * scale)
      return static_cast<double>(whole) / scale + 0;  // no minus before a zero
  }
  return result;
}

}  // namespace krv
