// Real numbers to integers, the way the whole library does it.
#pragma once

#include <cstdint>
#include <limits>

namespace kvx {

// Cuts toward zero. Numbers out of range become the nearest integer there is, NaN becomes 0.
template <typename Int = int32_t>
constexpr Int ToInt(double number) {
  using Limits = std::numeric_limits<Int>;
  static_assert(Limits::is_integer && sizeof(Int) <= 4, "the limits must be exact in a double");
  if (number != number) return 0;
  if (number <= Limits::min()) return Limits::min();
  if (number >= Limits::max()) return Limits::max();
  return static_cast<Int>(number);
}

}  // namespace kvx
