// A number of a charstring or a DICT, with its value in each master of the font.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "fixed_point.h"

namespace kerjet {

// The charstring converters are compiled twice: with one lane for ordinary fonts, and with
// kMaxMasters. Lanes beyond the font's masters repeat the first, so that no operation needs to know
// their number. Sums wrap, as in a printer.
template <size_t kLanes>
struct MasterValues {
  MasterValues() = default;
  MasterValues(Fixed same) { lanes.fill(same); }

  bool IsBlended() const { return *this != MasterValues(lanes[0]); }
  int32_t Integer() const { return lanes[0] >> 16; }

  Fixed& operator[](size_t master) { return lanes[master]; }
  Fixed operator[](size_t master) const { return lanes[master]; }

  friend MasterValues operator+(MasterValues a, const MasterValues& b) { return a += b; }
  friend MasterValues operator-(MasterValues a, const MasterValues& b) {
    for (size_t i = 0; i < kLanes; ++i) a[i] = static_cast<Fixed>(int64_t{a[i]} - b[i]);
    return a;
  }
  MasterValues operator-() const { return MasterValues(0) - *this; }
  MasterValues& operator+=(const MasterValues& other) {
    for (size_t i = 0; i < kLanes; ++i) lanes[i] = FixedAdd(lanes[i], other[i]);
    return *this;
  }
  friend auto operator<=>(const MasterValues&, const MasterValues&) = default;

  std::array<Fixed, kLanes> lanes;
};

// Resolves a blend on an operand stack. At `operands` lie `count` values of the first master, then
// for each of them the other masters' differences; the first `count` become the results.
template <size_t kLanes>
void ResolveBlend(MasterValues<kLanes>* operands, size_t count, size_t masters) {
  const MasterValues<kLanes>* difference = operands + count;
  for (size_t i = 0; i < count; ++i) {
    for (size_t master = 1; master < std::min(masters, kLanes); ++master) {
      operands[i][master] = FixedAdd(operands[i][0], (*difference++)[0]);
    }
  }
}

template <size_t kLanes>
struct MasterPoint {
  MasterValues<kLanes> x = 0;
  MasterValues<kLanes> y = 0;

  friend MasterPoint operator+(const MasterPoint& a, const MasterPoint& b) {
    return {a.x + b.x, a.y + b.y};
  }
  friend MasterPoint operator-(const MasterPoint& a, const MasterPoint& b) {
    return {a.x - b.x, a.y - b.y};
  }
  bool operator==(const MasterPoint&) const = default;
};

}  // namespace kerjet
