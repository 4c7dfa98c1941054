// Where the tiles of a pattern lie on the device: tile (i, j) is tile (0, 0) moved by i steps across and
// j steps down. Where tiles overlap, the later one in this order covers the earlier: rows in pattern
// space go down, and each from left to right.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "matrix.h"
#include "run.h"

namespace olm {

class TileGrid {
 public:
  using Area = Rect<double>;                   // its bounds count as inside
  static constexpr double kFarthest = 0x1p50;  // indices stay where adding 1 still counts
  // A centre that lies on the border of two tiles belongs to the second, however it was rounded.
  static constexpr double kTieBreak = 1e-4;  // in pixels, as for the samples of images

  // `cell` and `steps` are in pattern space; negative steps lead to the same tiles. A pattern whose tiles
  // would lie closer than pixels is enlarged until they don't: that keeps its tone, and bounds the work
  // for a pixel.
  TileGrid(const FloatMatrix& toDevice, const RectF& cell, FloatPoint steps);

  const FloatMatrix& ToDevice() const { return toDevice_; }  // of tile (0, 0)
  // The device area of one step by one step; 0 under a singular matrix, which leaves no tiles.
  double StepArea() const { return std::abs(determinant_); }
  // Tiles lie in rows and columns of the device.
  bool IsUpright() const { return IsTurnedByQuarter() || (across_.y == 0 && down_.x == 0); }
  bool IsTurnedByQuarter() const { return across_.x == 0 && down_.y == 0; }

  struct Vector2 {
    double x, y;
  };
  Vector2 Across() const { return across_; }  // on the device
  Vector2 Down() const { return down_; }
  Vector2 Corner() const { return corner_; }  // of the cell, where the first step begins
  Vector2 OffsetOf(double i, double j) const {
    return {i * across_.x + j * down_.x, i * across_.y + j * down_.y};
  }
  FloatMatrix MatrixOf(double i, double j) const;  // to the device, for this tile

  // A point of the device, in steps from the corner. Step (i, j) has those from (i, j) on, up to the next,
  // and the cell of tile (i, j) reaches as far as it has steps: 1 where tiles meet.
  struct Place {
    double across, down;
  };
  Place PlaceOf(double x, double y) const;
  Place PerColumn() const { return {down_.y / determinant_, -across_.y / determinant_}; }
  Place PerRow() const { return {-down_.x / determinant_, across_.x / determinant_}; }
  const Place& CellSteps() const { return cellSteps_; }
  bool HasGaps() const { return cellSteps_.across < 1 || cellSteps_.down < 1; }

  // A gap or an overlap that is narrower than a pixel, while the rest of a step isn't. It shows in
  // the pixels whose centre lies in it, and not on its border.
  struct NarrowPart {
    double steps;  // its width; 0 if there is none
    bool isGap;
  };
  // `pixels`: the size of a step.
  static NarrowPart NarrowPartOf(double cellSteps, double pixels);

  // The pixels of a tile without anti-aliasing: those whose centre lies in it, so that tiles that meet
  // share none. A narrow cell between gaps has all that it touches, and doesn't vanish.
  RunRef PixelsOf(double i, double j, const Rect16& area) const;

  // An upper bound of the tiles, and rows of tiles, that ForEachIn meets.
  double CountIn(const Rect16& area) const;

  // Calls visit(i, j) for each tile whose cell touches the area, in order.
  template <typename Visit>
  void ForEachIn(const Rect16& area, Visit visit) const {
    const Area offsets = OffsetsFor(area);
    const Culler culler(*this, area);
    const Range rows = RowsIn(offsets);
    for (double j = rows.first; j <= rows.last; ++j) {
      const Range inX =
          Multiples(across_.x, offsets.left - j * down_.x, offsets.right - j * down_.x);
      const Range inY =
          Multiples(across_.y, offsets.top - j * down_.y, offsets.bottom - j * down_.y);
      const double last = std::min(inX.last, inY.last);
      for (double i = std::max(inX.first, inY.first); i <= last; ++i)
        if (!culler.Misses(OffsetOf(i, j))) visit(i, j);
    }
  }

 private:
  struct Range {
    double first, last;  // whole numbers
  };
  // A slanted tile may miss an area although its bounding box meets it. This tests the two
  // separating axes that the tile's own sides give.
  class Culler {
   public:
    Culler(const TileGrid& grid, const Rect16& area);
    bool Misses(const Vector2& offset) const;

   private:
    struct Axis {
      double x, y;         // a normal of one side
      double least, most;  // the offsets along it at which a tile meets the area
    } axes_[2];
  };

  // The n for which n step lies in [from, to].
  static Range Multiples(double step, double from, double to) {
    if (step == 0) return from <= 0 && to >= 0 ? Range{-kFarthest, kFarthest} : Range{0, -1};
    if (step < 0) std::swap(from, to);
    return {std::max(std::ceil(from / step), -kFarthest),
            std::min(std::floor(to / step), kFarthest)};
  }
  Place TieBreaks() const;  // in steps
  Area OffsetsFor(const Rect16& area) const;
  Range RowsIn(const Area& offsets) const;
  void SetSteps(FloatPoint steps);

  FloatMatrix toDevice_;
  RectF cell_;
  Place cellSteps_;
  Vector2 across_, down_, corner_;
  double determinant_;
};

// Whether tiles are stretched to whole pixels: in upright grids, when paths are anti-aliased.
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

  // `grid` must be upright. The steps begin in a corner of the cell.
  PixelTiles(const TileGrid& grid, const RectF& cell, FloatPoint steps);

  const Axis& Columns() const { return columns_; }
  const Axis& Rows() const { return rows_; }
  bool AreTurnedByQuarter() const { return toDevice_.a == 0 && toDevice_.d == 0; }
  // The matrix to the device for the tile that takes these pixels.
  FloatMatrix MatrixOf(const Rect32& pixels) const;
  // The place of a cell on the device, for the tile that takes these pixels. Edges that nearly lie
  // on whole pixels are snapped to them: beyond, a rounding error would paint pixels of the next
  // tile.
  RectF CellOn(const Rect32& pixels, const RectF& cell) const;

 private:
  FloatMatrix toDevice_;
  Axis columns_, rows_;
};

}  // namespace olm
