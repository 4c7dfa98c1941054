// Where the tiles of a pattern lie on the device: tile (i, j) is tile (0, 0) moved by i steps
// across and j steps down.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "matrix.h"

namespace olm {

class TileGrid {
 public:
  using Area = Rect<double>;                   // its bounds count as inside
  static constexpr double kFarthest = 0x1p50;  // indices stay where adding 1 still counts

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

  // Where the tiles around tile (0, 0) lie from it, on whole pixels.
  struct Offset {
    int x, y;
  };
  std::array<Offset, 8> Neighbours() const;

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

// Whether tiles are put on whole pixels: where shapes may cover pixels in part.
bool UsesPixelTiles(const TileGrid& grid, uint32_t portOptions);

// Upright tiles that begin and end on whole pixels: each is stretched, by less than a pixel, from where
// it begins to where the next does. So no seam shows between tiles that are filled to their edges, and
// each has the ink of its cell, however small it is.
class PixelTiles {
 public:
  static constexpr double kFarthest = 0x1p29;  // in pixels
  struct Stretch {
    double start, end;
  };
  // The columns of tiles, or the rows.
  struct Axis {
    double origin, step;  // where a tile begins, before it is rounded, and the next
    int least;            // the size of the smaller tiles, in pixels
    bool hasTwoSizes;     // the others have one pixel more
    int before, after;    // pixels that the cell reaches beyond its step
    bool isReversed;      // tiles count up to the left, or upwards

    // The step of tile 0, and the cell around it.
    Axis(Stretch first, Stretch cell, bool isReversed);
    int SizeOfBoth() const { return hasTwoSizes ? 2 * least + 1 : least; }

    // Calls visit(start, end) for each tile whose step meets [from, to).
    template <typename Visit>
    void ForEachIn(int from, int to, Visit visit) const {
      double i = std::floor((from - origin) / step) - 1;
      if (!(std::abs(i) < TileGrid::kFarthest)) return;  // there is no telling tiles apart
      for (int start = Place(i), end; start < to; start = end) {
        end = Place(++i);
        if (start < end && end > from) visit(start, end);
      }
    }

    // The same, each tile after those that it covers where they overlap.
    template <typename Visit>
    void ForEachAsDrawn(int from, int to, Visit visit) const {
      if (!isReversed) return ForEachIn(from, to, visit);
      double i = std::ceil((to - origin) / step) + 1;
      if (!(std::abs(i) < TileGrid::kFarthest)) return;
      for (int end = Place(i), start; end > from; end = start) {
        start = Place(--i);
        if (start < end && start < to) visit(start, end);
      }
    }

   private:
    int Place(double i) const {
      return static_cast<int>(
          std::clamp(std::floor(origin + i * step + 0.5), -kFarthest, kFarthest));
    }
  };

  // Of a grid that is upright. The steps begin in a corner of the cell.
  PixelTiles(const TileGrid& grid, const RectF& cell, FloatPoint steps);

  const Axis& Columns() const { return columns_; }
  const Axis& Rows() const { return rows_; }
  // To the device, for the tile that takes these pixels.
  FloatMatrix MatrixOf(int left, int right, int top, int bottom) const;
  // A cell on the device ends on whole pixels where it all but does: a rounding error beyond them would
  // paint a part of the next tile's pixels.
  static RectF WithoutSlivers(const RectF& cell);

 private:
  FloatMatrix toDevice_;
  Axis columns_, rows_;
};

}  // namespace olm
