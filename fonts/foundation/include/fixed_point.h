// Signed 16.16 numbers and matrices of them. Each operation rounds in its own way, on purpose.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "kerjet.h"

namespace kerjet {

using Fixed = KJFixed;
using FixedPoint = KJFixedPoint;
using FixedMatrix = KJMatrix;        // a, b, c, d
using FixedMatrix2x3 = KJMatrix2x3;  // and tx, ty

inline constexpr Fixed kFixedOne = 0x10000;
inline constexpr Fixed kFixedMax = INT32_MAX;
inline constexpr Fixed kFixedMin = INT32_MIN;
inline constexpr FixedMatrix kIdentityMatrix = {kFixedOne, 0, 0, kFixedOne};
inline constexpr FixedMatrix2x3 kIdentityMatrix2x3 = {kFixedOne, 0, 0, kFixedOne, 0, 0};

constexpr Fixed SaturateFixed(int64_t value) {
  return static_cast<Fixed>(std::clamp<int64_t>(value, kFixedMin, kFixedMax));
}
constexpr Fixed IntToFixed(int32_t value) { return SaturateFixed(int64_t{value} * kFixedOne); }
constexpr double FixedToDouble(Fixed value) { return value / 65536.0; }

// Rounds towards zero and saturates; gives 0 for a NaN.
inline Fixed TruncateToFixed(double value) {
  if (std::isnan(value)) return 0;
  return static_cast<Fixed>(std::clamp<double>(value * kFixedOne, kFixedMin, kFixedMax));
}
// Rounds to the nearest number, halves away from zero; otherwise like TruncateToFixed.
inline Fixed FloatToFixed(double value) {
  return TruncateToFixed(std::round(value * kFixedOne) / kFixedOne);
}

// Wraps around on overflow, as do the positions in a long line of text.
constexpr Fixed FixedAdd(Fixed a, Fixed b) { return static_cast<Fixed>(int64_t{a} + b); }

// Rounds down.
constexpr Fixed FixedMulSat(Fixed a, Fixed b) { return SaturateFixed(int64_t{a} * b >> 16); }

// Rounds towards zero; division by zero saturates.
constexpr Fixed FixedDivSat(Fixed a, Fixed b) {
  if (b == 0) return a < 0 ? kFixedMin : kFixedMax;
  return SaturateFixed(int64_t{a} * kFixedOne / b);
}

constexpr FixedPoint FixedDTransform(FixedPoint vector, const FixedMatrix& m) {
  return {FixedAdd(FixedMulSat(m.a, vector.x), FixedMulSat(m.c, vector.y)),
          FixedAdd(FixedMulSat(m.b, vector.x), FixedMulSat(m.d, vector.y))};
}

// The largest magnitude among a, b, c and d: about the size of an em.
constexpr Fixed LargestEntry(const FixedMatrix& m) {
  return SaturateFixed(
      std::max<int64_t>(std::max({m.a, m.b, m.c, m.d}), -int64_t{std::min({m.a, m.b, m.c, m.d})}));
}

// The matrix that applies `second`, then `first`.
constexpr FixedMatrix ConcatFixedMatrix2x2(const FixedMatrix& first, const FixedMatrix& second) {
  const FixedPoint row1 = FixedDTransform({second.a, second.b}, first);
  const FixedPoint row2 = FixedDTransform({second.c, second.d}, first);
  return {row1.x, row1.y, row2.x, row2.y};
}

// The same with translations, in double precision and truncated. Null counts as the identity.
FixedMatrix2x3 ConcatFixedMatrix2x3(const FixedMatrix2x3* first, const FixedMatrix2x3* second);

}  // namespace kerjet

constexpr bool operator==(const KJFixedPoint& p, const KJFixedPoint& q) {
  return p.x == q.x && p.y == q.y;
}
// Sums of points wrap around like FixedAdd.
constexpr KJFixedPoint operator+(const KJFixedPoint& p, const KJFixedPoint& q) {
  return {kerjet::FixedAdd(p.x, q.x), kerjet::FixedAdd(p.y, q.y)};
}
constexpr KJFixedPoint operator-(const KJFixedPoint& p, const KJFixedPoint& q) {
  return {static_cast<KJFixed>(int64_t{p.x} - q.x), static_cast<KJFixed>(int64_t{p.y} - q.y)};
}
constexpr KJFixedPoint& operator+=(KJFixedPoint& p, const KJFixedPoint& q) { return p = p + q; }
constexpr KJFixedPoint& operator-=(KJFixedPoint& p, const KJFixedPoint& q) { return p = p - q; }

constexpr bool operator==(const KJMatrix& m, const KJMatrix& n) {
  return m.a == n.a && m.b == n.b && m.c == n.c && m.d == n.d;
}
