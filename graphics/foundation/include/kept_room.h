// Decides when to free scratch memory that is kept between calls.
#pragma once

#include <algorithm>
#include <cstddef>

namespace olm {

// The memory is to be freed once several calls in a row have needed far less than the largest one before. Freeing it
// after every large call would be too early: where large and small calls alternate, each large one would allocate it
// again.
class KeptRoom {
 public:
  // To be asked after each call, with the number of points that it worked on. True when the memory
  // is to be freed.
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
