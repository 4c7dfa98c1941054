// Gaps between tiles on whole pixels. Where a cell ends within a pixel, a soft clip and the soft edge of an object
// that fills the cell would both count, and the gap look wider than it is. So such cells are drawn as far as the
// pixels that they touch, and then cut: no pixel shows more of its tile than the cell covers.
#pragma once

#include "olm_memory.h"
#include "pixel_format.h"
#include "run.h"
#include "tile_grid.h"

namespace olm {

class CellEdges {
 public:
  CellEdges(const PixelTiles& tiles, const RectF& cell, const Rect32& area);

  // What the cell of a tile with those pixels is clipped to, until it is cut. `cell`: where it lies.
  static RectF Uncut(const RectF& cell, const Rect32& tile);

  // Those of the area that a cell covers in part.
  const Run& SoftPixels() const { return *softPixels_; }
  // Whether any of them is painted. Each pixel begins with its alpha, or with its shape and then its alpha.
  bool ShowIn(const PixelRows& pixels) const;
  // `shapes` has at least the soft pixels of the same drawing, which begin with their shapes.
  void Cut(const PixelRows& pixels, const PixelRows& shapes) const;

 private:
  // How much is covered of each column, or row, from `first` on. `cellOn(start, end)`: from where to where the
  // cell reaches whose tile has those pixels.
  template <typename CellOn>
  static Vector<float> CoveredAlong(const PixelTiles::Axis& axis, int first, int end,
                                    CellOn cellOn);
  template <typename Visit>
  void ForSoftPixels(Visit visit) const;

  Rect16 area_;
  Vector<float> columns_, rows_;
  RunRef softPixels_;
};

}  // namespace olm
