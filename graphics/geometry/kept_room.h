// When memory goes back that calls keep for the following ones.
#pragma once

#include <algorithm>
#include <cstddef>

namespace olm {

// Once several calls in a row need far less than the largest one before. After each large one would be
// too soon: where they come by turns with small ones, they would take it anew every time.
class KeptRoom {
 public:
  // After a call that worked on so many points: true when the room is to go.
  bool IsFarTooLarge(size_t points) {
    constexpr size_t kNeverTooLarge = 1 << 12, kFarLess = 8;
    constexpr int kCalls = 16;
    if (most_ <= std::max(points * kFarLess, kNeverTooLarge)) {
      most_ = std::max(most_, points);
      callsInRow_ = 0;
      return false;
    }
    if (++callsInRow_ < kCalls) return false;
    most_ = points;
    callsInRow_ = 0;
    return true;
  }

 private:
  size_t most_ = 0;  // points, since the room was made
  int callsInRow_ = 0;
};

}  // namespace olm
