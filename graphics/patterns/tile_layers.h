// Tiles that lie aslant share the pixels at their edges. Drawn one over the other, two that each cover a
// half would leave a quarter of the page to be seen between them. So each tile is drawn by itself, and
// they are put together by samples: each of a shared pixel's lies in a tile or beside it, and has the tiles
// that it lies in one over the other.
#pragma once

#include <array>

#include "olm_memory.h"
#include "pixel_format.h"
#include "pixel_planes.h"
#include "tile_grid.h"

namespace olm {

class TileLayers {
 public:
  // `result` is transparent at first. Its pixels, and those of the layers, begin with their alpha, or with
  // their shape and then their alpha. If it is repeated, only what one step shows counts.
  // `hasOneObject`: in the cell nothing lies over another thing.
  TileLayers(const PixelRows& result, const TileGrid& grid, bool isRepeated, bool hasOneObject);

  // `layer` shows tile (i, j), clipped to its cell. Along the edge, and beside it, its pixels get what the
  // tile would show if it went on there.
  void Widen(double i, double j, const PixelRows& layer) const;
  // Puts tile (i, j) over those before it: a widened layer, moved by whole pixels.
  void Add(double i, double j, const PixelRows& layer, int dx, int dy);
  void Finish();  // after the last

 private:
  static constexpr int kSide = 4, kSamples = kSide * kSide;  // of a pixel
  static constexpr uint32_t kAllSamples = (1u << kSamples) - 1;
  // Of a part of a pixel: its shape, its alpha, and its colour multiplied by that.
  using Values = std::array<float, 2 + kMaxComponents>;
  struct SharedPixel {
    uint8_t* pixel;
    Values mean;  // of its samples
  };

  uint8_t* At(const PixelRows& rows, int x, int y) const {
    return rows.Row(y) + (x - rows.bounds.left) * bytes_;
  }
  Values Read(const uint8_t* pixel) const;
  void Write(const Values& values, uint8_t* pixel) const;
  uint32_t SamplesIn(const TileGrid::Place& place) const;
  // The columns of a row, from `first` to `end`, in which pixels lie within the tile's cell, or no more
  // than so many pixels beside it. `place`: of the centre of column 0, in steps from the tile's corner.
  struct Columns {
    int first, end;
  };
  Columns Within(const TileGrid::Place& place, Columns row) const;
  Columns Near(const TileGrid::Place& place, const TileGrid::Place& size, double pixels,
               Columns row) const;
  struct Pixel {
    int x, y;
  };
  Pixel Inwards(const TileGrid::Place& place) const;
  Values Continued(Pixel pixel, TileGrid::Place place, const PixelRows& layer) const;
  int32_t& SharedAt(int x, int y) {
    const Rect16& bounds = result_.bounds;
    return sharedAt_[static_cast<size_t>((y - bounds.top) * (bounds.right - bounds.left) +
                                         (x - bounds.left))];
  }
  void Share(int x, int y, const uint8_t* from, uint32_t samples);
  void PaintWhole(int x, int y, const uint8_t* from);
  void FillUnseen();

  PixelRows result_;
  const TileGrid& grid_;
  const bool isRepeated_, hasOneObject_;
  const int bytes_, colors_;  // of a pixel, and where its colours begin
  const TileGrid::Place perColumn_, perRow_, size_;
  const bool mayOverlap_;
  const TileGrid::Place reach_;  // from the centre of a pixel to its farthest corner
  // From the cell's first side on either axis, one pixel long.
  const TileGrid::Vector2 inwardsAcross_, inwardsDown_;
  float across_[kSamples], down_[kSamples];  // from a pixel's centre to its samples, in steps
  Vector<Columns> seen_;                     // of each row of the result
  Vector<int32_t> sharedAt_;                 // for each pixel its place in `shared_`, or -1
  Vector<SharedPixel> shared_;
  Vector<std::array<Values, kSamples>> samples_;  // of each, where tiles overlap
};

}  // namespace olm
