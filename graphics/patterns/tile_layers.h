// Tiles that lie aslant share the pixels at their edges. Drawn one over the other, two that each cover a
// half would leave a quarter of the page to be seen between them. So each tile is drawn by itself, without
// a clip, and they are put together by how much of a pixel each has: side by side as far as there is room,
// and only the rest over one another.
#pragma once

#include "pixel_format.h"
#include "tile_grid.h"

namespace olm {

class TileLayers {
 public:
  // `result` is transparent at first. Its pixels, and those of the layers, begin with their alpha, or with
  // their shape and then their alpha.
  TileLayers(const PixelRows& result, const TileGrid& grid) : result_(result), grid_(grid) {}

  // What tile (i, j) shows, over those before it. `filled` has the same pixels for a cell that is filled
  // all over, by which shapes that end with the cell are known.
  void Add(double i, double j, const PixelRows& layer, const PixelRows& filled) const;

 private:
  double ShareOf(double i, double j, int x, int y) const;

  PixelRows result_;
  const TileGrid& grid_;
};

}  // namespace olm
