// One coordinate in an image, as it depends on the place on the device.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "rect.h"

namespace olm {

struct SampleAxis {
  double origin = 0;  // of the centre of device pixel (0, 0)
  double perColumn = 0, perRow = 0;
  int size = 1;
  bool interpolates = false;
  // Two samples are mixed only in a window of the way between them, which begins at `windowStart`.
  // There the weight rises `sharpness` times as steeply.
  float windowStart = 0, sharpness = 1;

  double RowStart(int y) const { return origin + y * perRow; }
  double At(int x, int y) const { return RowStart(y) + x * perColumn; }
  bool Holds(int x, int y) const { return (At(x, y) >= 0) & (At(x, y) < size); }
};

// Whether the image lies on the device pixel by pixel, so that (x, y) shows its pixel
// (x + dx, y + dy), and covers all of `band`.
inline bool IsTranslation(const SampleAxis& columns, const SampleAxis& rows, const Rect16& band,
                          int& dx, int& dy) {
  const auto holds = [&](int x, int y) { return columns.Holds(x, y) && rows.Holds(x, y); };
  if (columns.perColumn != 1 || columns.perRow != 0 || rows.perColumn != 0 || rows.perRow != 1 ||
      columns.interpolates || rows.interpolates || !holds(band.left, band.top) ||
      !holds(band.right - 1, band.bottom - 1))
    return false;
  dx = static_cast<int>(columns.At(band.left, 0)) - band.left;
  dy = static_cast<int>(rows.At(0, band.top)) - band.top;
  return true;
}

// Narrows the columns from `first` to `end` of a row to those whose centre the axis holds.
inline void NarrowToHeld(const SampleAxis& axis, int y, int& first, int& end) {
  if (first >= end || (axis.Holds(first, y) && axis.Holds(end - 1, y))) return;
  if (axis.perColumn != 0) {
    // A column more on either side than rounding can take away.
    const double columns = 1 / axis.perColumn, start = -axis.RowStart(y) * columns,
                 behind = start + axis.size * columns;
    const double least = std::min(start, behind) - 1, most = std::max(start, behind) + 2;
    if (least > first) first = least < end ? static_cast<int>(least) : end;
    if (most < end) end = most > first ? static_cast<int>(most) : first;
  }
  while (first < end && !axis.Holds(first, y)) ++first;
  while (first < end && !axis.Holds(end - 1, y)) --end;
}

// Positions along a straight line, with 32 bits of fraction.
struct SampleLine {
  static constexpr int kFractionBits = 32;
  int64_t x, y, dx, dy;
};

// The line of `count` pixels of a row from (x, y) on, which must lie in the image. False for fewer
// than two, and when the steps, as they are rounded, would lead outside it.
inline bool FindLine(const SampleAxis& columns, const SampleAxis& rows, int y, int x, int count,
                     SampleLine& line) {
  if (count < 2) return false;
  constexpr double kOne = int64_t{1} << SampleLine::kFractionBits;
  const auto find = [&](const SampleAxis& axis, int64_t& start, int64_t& step) {
    if (!(std::abs(axis.perColumn) < axis.size)) return false;
    start = static_cast<int64_t>(axis.At(x, y) * kOne);
    step = static_cast<int64_t>(axis.perColumn * kOne);
    const int64_t last = (start + (count - 1) * step) >> SampleLine::kFractionBits;
    return last >= 0 && last < axis.size;
  };
  return find(columns, line.x, line.dx) && find(rows, line.y, line.dy);
}

// The position at column x of a row, in fixed point and clamped to the image.
class SamplePositions {
 public:
  static constexpr int kFractionBits = 15;
  static constexpr int kWeightBits = 11, kWeightOne = 1 << kWeightBits;

  SamplePositions(const SampleAxis& axis, int y)
      : start_((axis.RowStart(y) - (axis.interpolates ? 0.5 : 0)) * kOne),
        step_(axis.perColumn * kOne),
        limit_(axis.interpolates ? (axis.size - 1) * kOne : axis.size * kOne - 1),
        windowStart_(axis.windowStart * kOne),
        gain_(axis.interpolates ? axis.sharpness * kWeightOne / kOne : 0) {}

  int32_t At(int x) const {
    const double position = start_ + x * step_;
    const double atLeast = position > 0 ? position : 0;  // also for NaN
    return static_cast<int32_t>(atLeast < limit_ ? atLeast : limit_);
  }
  // The weight of the sample after the one at a position.
  int32_t Weight(int32_t position) const {
    const float weight = (static_cast<float>(position & (kOne - 1)) - windowStart_) * gain_;
    const float atLeast = weight > 0 ? weight : 0;
    return static_cast<int32_t>(atLeast < kWeightOne - 1 ? atLeast : kWeightOne - 1);
  }

 private:
  static constexpr int kOne = 1 << kFractionBits;
  double start_, step_, limit_;
  float windowStart_, gain_;
};

// Finds the nearest sample of each column from x on; for InWideVectors.
inline void LocateNearest(const SampleAxis& axis, int y, int x, int count,
                          int32_t* __restrict samples) {
  const SamplePositions positions(axis, y);
  for (int i = 0; i < count; ++i)
    samples[i] = positions.At(x + i) >> SamplePositions::kFractionBits;
}

}  // namespace olm
