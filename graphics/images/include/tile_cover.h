// Which part of an area its tiles cover, however many there are and in whatever order they come.
#pragma once

#include "olm_memory.h"
#include "rect.h"

namespace olm {

class TileCover {
 public:
  TileCover() = default;
  explicit TileCover(const Rect32& area) : area_(area), missing_(SizeOf(area)) {}

  void Add(const Rect32& tile);
  bool IsWhole();                 // whether the tiles leave nothing out
  const Vector<Rect32>& Parts();  // what they cover, as rectangles that don't overlap

 private:
  static int64_t SizeOf(const Rect32& rect) {
    return (int64_t{rect.right} - rect.left) * (int64_t{rect.bottom} - rect.top);
  }

  Rect32 area_;
  Vector<Rect32> tiles_;  // as far as they lie in the area
  int64_t missing_ = 0;   // pixels that were not covered when the tiles were last put together
  int64_t added_ = 0;     // pixels of the tiles since, which may overlap
};

}  // namespace olm
