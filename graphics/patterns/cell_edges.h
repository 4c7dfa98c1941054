// Anti-aliases the edges of cells at the gaps between tiles on whole pixels. If an anti-aliased
// clip ended a cell within a pixel, its coverage would count twice: once for the clip, and once for
// the edge of an object that fills the cell. The gap would look too wide. So such cells are drawn
// up to whole pixels, and then cut: no pixel shows more of its tile than the cell covers.
#pragma once

#include "olm_memory.h"
#include "pixel_format.h"
#include "run.h"
#include "tile_grid.h"

namespace olm {

class CellEdges {
 public:
  CellEdges(const PixelTiles& tiles, const RectF& cell, const Rect32& area);

  // The clip for drawing a cell that is cut later: `cell`, enlarged to whole pixels where it has a
  // gap beside it. `tile` has the pixels of its tile.
  static RectF Uncut(const RectF& cell, const Rect32& tile);

  // The pixels of the area that a cell covers in part.
  const Run& SoftPixels() const { return *softPixels_; }
  // Whether any of the soft pixels is painted. Each pixel begins with its alpha, or with its shape
  // and then its alpha.
  bool ShowIn(const PixelRows& pixels) const;
  // Limits the soft pixels to what the cell covers. `shapes` has at least the soft pixels of the
  // same drawing, which begin with their shapes.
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
