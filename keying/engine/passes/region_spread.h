// Carries numbers from the pixels of a region into the rest of the picture: every pixel takes what
// the nearest pixel of the region has, then the mean of a window that is the wider the farther that
// is. Distances are counted in steps along rows and columns.
#pragma once

#include <cstdint>
#include <span>

#include "pass_context.h"

namespace kvx {

class RegionSpread {
 public:
  // `distance` (one component of 16 bits) receives how far the region is from each pixel. Uses the
  // work planes 0 and 1.
  RegionSpread(const PassContext& pass, const KelImg& region, const KelImg& distance);

  // The place in a plane of the nearest pixel of the region; -1 when the region is empty.
  const int32_t* Nearest() const { return nearest_; }

  // The row of such a place. A half more keeps the product clear of the next whole number.
  int RowOf(int32_t place) const { return static_cast<int>((place + 0.5) * perWidth_); }

  // The means of planes that hold what the nearest pixels have. Pixels of the region keep theirs.
  void Smooth(std::span<int32_t* const> planes) const;

 private:
  void FindInRows(const KelImg& region);
  void FindInColumns();
  void SmoothRows(std::span<int32_t* const> planes) const;
  void SmoothColumns(std::span<int32_t* const> planes) const;

  const PassContext& pass_;
  const double perWidth_ = 1.0 / pass_.width;
  const Pixels<uint16_t> distance_;
  int32_t* const inRow_;  // the column of the nearest pixel in the same row, or -1
  int32_t* const nearest_;
};

}  // namespace kvx
