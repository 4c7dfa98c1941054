// The arithmetic of calculator operators on single numbers. They compute in doubles.
#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>

#include "olm_function.h"

namespace olm {

inline constexpr double kRadiansPerDegree = std::numbers::pi / 180;

// Prepares a number for a rounding operator, which then truncates it. Numbers within a millionth of
// an integer count as that integer.
inline double BeforeTruncation(int32_t code, double x) {
  constexpr double kAlmostOne = 0.999999;
  if (code == OLMOpCeiling) return x < 0 ? x : x + kAlmostOne;
  if (code == OLMOpRound) x += 0.5;
  return (code == OLMOpRound || code == OLMOpFloor) && x < 0 ? x - kAlmostOne : x;
}

inline double SineOf(double degrees) { return std::sin(degrees * kRadiansPerDegree); }
inline double CosineOf(double degrees) { return std::cos(degrees * kRadiansPerDegree); }
// The angle of a quotient, from 0 to 360 degrees.
inline double AngleOf(double numerator, double denominator) {
  const double degrees = std::atan2(numerator, denominator) / kRadiansPerDegree;
  return degrees < 0 ? degrees + 360 : degrees;
}

}  // namespace olm
