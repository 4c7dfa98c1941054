// 16.16 fixed point, and exact conversions from floating point to integers.
//
// Two families differ in rounding and range: never mix them. DevFixed... are the device's, rounding
// down and clamped to +-16383; Fixed... and FloatToFixed are the client's, rounding half away from
// zero within +-32767.
#pragma once

#include <smmintrin.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

namespace olm {

using Fixed = int32_t;
inline constexpr Fixed kFixedOne = 0x10000;

// The limits of device coordinates. Only a coordinate that was clamped has exactly these values.
inline constexpr Fixed kDevFixedMax = 0x3FFF0000;
inline constexpr Fixed kDevFixedMin = -kDevFixedMax;

struct FixedPoint {
  Fixed x = 0, y = 0;
  bool operator==(const FixedPoint&) const = default;
};

// Rounds down, wraps.
inline Fixed DevFixedMul(Fixed a, Fixed b) { return static_cast<Fixed>(int64_t{a} * b >> 16); }
// Truncates, saturates; by 0: the largest value.
inline Fixed DevFixedDiv(Fixed a, Fixed b) {
  constexpr int64_t kMost = 0x7FFFFFFF;
  if (b == 0) return kMost;
  // Exact: the quotient is further from the next integer than a double can err.
  const double quotient = static_cast<double>(int64_t{a} * kFixedOne) / b;
  if (quotient >= 0x80000000u) return kMost;
  return quotient <= -static_cast<double>(0x80000000u) ? -kMost - 1 : static_cast<Fixed>(quotient);
}
Fixed DevFixedSqrt(Fixed x);  // of x <= 0: x
// False when a coordinate was clamped. NaN counts as negative.
inline bool DevFloatToFixedPoint(double x, double y, FixedPoint& point) {
  // Clamps and converts both coordinates at once, without branches: every point of a path comes
  // here.
  const __m128d place = {x, y}, farthest = _mm_set1_pd(kDevFixedMax / kFixedOne);
  const __m128d held = _mm_min_pd(_mm_max_pd(place, -farthest), farthest);
  const __m128i fixed = _mm_cvttpd_epi32(_mm_floor_pd(held * static_cast<double>(kFixedOne) + 0.5));
  _mm_storel_epi64(reinterpret_cast<__m128i*>(&point), fixed);
  return _mm_movemask_pd(_mm_cmpeq_pd(place, held)) == 3;
}

Fixed FloatToFixed(float x);

// Roundings that saturate; NaN counts as negative.
inline int32_t FloorToInt(double x) {
  constexpr double kLeast = std::numeric_limits<int32_t>::min();
  constexpr double kMost = std::numeric_limits<int32_t>::max();
  if (!(x >= kLeast)) return std::numeric_limits<int32_t>::min();
  return static_cast<int32_t>(std::min(std::floor(x), kMost));
}
int32_t CeilToInt(double x);
int32_t RoundToInt(double x);  // floor(x + 0.5)
// A value of 0..1 as a byte: floor(255 x + 0.5), held within 0..255.
inline uint8_t UnitToByte(float x) {
  const float held = std::min(x > 0 ? x : 0.0f, 1.0f);
  return static_cast<uint8_t>(static_cast<int>(255.0 * static_cast<double>(held) + 0.5));
}

}  // namespace olm
