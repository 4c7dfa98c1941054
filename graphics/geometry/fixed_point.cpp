#include "fixed_point.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>

namespace olm {

// Finds the root bit by bit. The cross terms lose what lies below the last bit, so that the roots
// of the smallest numbers come out too large.
Fixed DevFixedSqrt(Fixed x) {
  if (x <= 0) return x;
  const int leadingZeros = std::countl_zero(static_cast<uint32_t>(x));
  const int half = (leadingZeros - 18) >> 1;
  uint32_t root = 0x80000000u >> (half + 17);
  uint32_t square = 0x80000000u >> (((leadingZeros + 2) & ~1) - 1);
  int64_t rest = int64_t{x} - square;
  if (rest == 0) return static_cast<Fixed>(root);
  uint32_t bit = root >> 1;
  for (int shift = half + 2; shift <= 16; ++shift) {
    square >>= 2;
    const int64_t cross = shift <= 0 ? int64_t{root} << -shift : int64_t{root} >> shift;
    if (rest >= cross + square) {
      rest -= cross + square;
      root += bit;
    }
    bit >>= 1;
  }
  return static_cast<Fixed>(root);
}

Fixed FloatToFixed(float x) {
  constexpr double kFarthest = 32767.0 * 65536;
  const double scaled = static_cast<double>(x) * 65536 + (x >= 0 ? 0.5 : -0.5);
  if (!(scaled > -kFarthest)) return -static_cast<Fixed>(kFarthest);
  return static_cast<Fixed>(std::min(scaled, kFarthest));
}

int32_t CeilToInt(double x) { return FloorToInt(std::ceil(x)); }
int32_t RoundToInt(double x) { return FloorToInt(x + 0.5); }

}  // namespace olm
