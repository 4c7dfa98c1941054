// Picks the same columns out of many rows of stored pixels, four pixels at a time. Each pair of
// them comes from one vector of the row, by a byte shuffle that is worked out once.
#pragma once

#include <cstdint>
#include <span>

#include "olm_memory.h"

namespace olm {

class ColumnShuffle {
 public:
  ColumnShuffle() = default;  // serves no columns
  // `columns` lie in rows of `width` pixels, of `bytes` each.
  ColumnShuffle(std::span<const int32_t> columns, int width, int bytes);

  // How many of the first columns Read serves. None for pixels of other than 3 or 4 bytes, and
  // fewer where neighbours lie too far apart.
  int Count() const { return static_cast<int>(steps_.size()) * kPixels; }
  // Reads nothing outside the row. It may spoil the bytes of later columns at `to`, but none
  // beyond.
  void Read(const uint8_t* row, uint8_t* to) const;

 private:
  static constexpr int kPixels = 4, kVectorBytes = 16;
  struct Step {
    uint8_t places[2][kVectorBytes];  // in each of the two vectors
    int32_t offsets[2];               // of the vectors in the row
  };

  Vector<Step> steps_;
  int bytes_ = 0;
};

}  // namespace olm
