// Gaps between tiles on whole pixels. Where a cell ends within a pixel, a soft clip and the soft edge of an object
// that fills the cell would both count, and the gap look wider than it is. So such cells are drawn as far as the
// pixels that they touch, and then cut: no pixel shows more of its tile than the cell covers.
#pragma once

#include "olm_memory.h"
#include "pixel_format.h"
#include "tile_grid.h"

namespace olm {

class CellEdges {
 public:
  CellEdges(const PixelTiles& tiles, const RectF& cell, const Rect32& area);

  // What the cell of a tile with those pixels is clipped to, until it is cut. `cell`: where it lies.
  static RectF Uncut(const RectF& cell, const Rect32& tile);

  bool AreSoft() const { return !columns_.empty() || !rows_.empty(); }
  // Each pixel begins with its alpha, or with its shape and then its alpha.
  void Cut(const PixelRows& pixels) const;

 private:
  struct SoftPixel {
    int place;
    float covered;
  };
  // Along one axis of the area. `cellOn(start, end)`: from where to where the cell reaches whose tile has
  // those pixels.
  template <typename CellOn>
  static Vector<SoftPixel> SoftPixelsOf(const PixelTiles::Axis& axis, int first, int end,
                                        CellOn cellOn);

  Rect32 area_;
  Vector<SoftPixel> columns_, rows_;
};

}  // namespace olm
