// Where the tiles of a pattern lie on the device: tile (i, j) is tile (0, 0) moved by i steps
// across and j steps down.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "matrix.h"

namespace olm {

class TileGrid {
 public:
  using Area = Rect<double>;  // its bounds count as inside

  // `steps` are in pattern space. A pattern whose tiles would lie closer than pixels is enlarged
  // until they don't: that keeps its tone, and bounds the work for a pixel.
  TileGrid(const FloatMatrix& toDevice, FloatPoint steps);

  const FloatMatrix& ToDevice() const { return toDevice_; }  // of tile (0, 0)
  // The device area of one step by one step; 0 under a singular matrix, which leaves no tiles.
  double StepArea() const { return std::abs(determinant_); }
  // Rows of tiles are horizontal and columns vertical.
  bool IsUpright() const { return acrossY_ == 0 && downX_ == 0; }

  // Of an upright grid.
  double ColumnStep() const { return std::abs(acrossX_); }
  double RowStep() const { return std::abs(downY_); }

  // A slanted tile may miss an area although its bounding box meets it. This tests the two
  // separating axes that the tile's own sides give.
  class Culler {
   public:
    Culler(const TileGrid& grid, const RectF& cell, const Rect16& area);
    bool Misses(double dx, double dy) const;  // for the tile with this offset

   private:
    struct Axis {
      double x, y;         // a normal of one side
      double least, most;  // the offsets along it at which a tile meets the area
    } axes_[2];
  };

  // An upper bound of the tiles, and rows of tiles, that ForEachIn meets.
  double CountIn(const Area& offsets) const;

  // Calls visit(dx, dy) for each tile whose offset from tile (0, 0) lies in the area, row by row.
  template <typename Visit>
  void ForEachIn(const Area& offsets, Visit visit) const {
    const Range rows = RowsIn(offsets);
    for (double j = rows.first; j <= rows.last; ++j) {
      const double x = j * downX_, y = j * downY_;
      const Range inX = Multiples(acrossX_, offsets.left - x, offsets.right - x);
      const Range inY = Multiples(acrossY_, offsets.top - y, offsets.bottom - y);
      const double last = std::min(inX.last, inY.last);
      for (double i = std::max(inX.first, inY.first); i <= last; ++i)
        visit(x + i * acrossX_, y + i * acrossY_);
    }
  }

  // Of an upright grid: visit(offset) for each column, or row, whose offset lies in [from, to].
  template <typename Visit>
  void ForEachColumn(double from, double to, Visit visit) const {
    ForMultiples(acrossX_, from, to, visit);
  }
  template <typename Visit>
  void ForEachRow(double from, double to, Visit visit) const {
    ForMultiples(downY_, from, to, visit);
  }

 private:
  struct Range {
    double first, last;  // whole numbers
  };
  static constexpr double kFarthest = 0x1p50;  // indices stay where adding 1 still counts

  // The n for which n step lies in [from, to].
  static Range Multiples(double step, double from, double to) {
    if (step == 0) return from <= 0 && to >= 0 ? Range{-kFarthest, kFarthest} : Range{0, -1};
    if (step < 0) std::swap(from, to);
    return {std::max(std::ceil(from / step), -kFarthest),
            std::min(std::floor(to / step), kFarthest)};
  }
  template <typename Visit>
  static void ForMultiples(double step, double from, double to, Visit visit) {
    const Range range = Multiples(step, from, to);
    for (double n = range.first; n <= range.last; ++n) visit(n * step);
  }
  Range RowsIn(const Area& offsets) const;
  void SetSteps(FloatPoint steps);

  FloatMatrix toDevice_;
  double acrossX_, acrossY_, downX_, downY_, determinant_;
};

}  // namespace olm
