// Puts slanted tiles together without seams. Such tiles share the pixels at their edges: if two
// that cover a half each were painted one over the other, a quarter of the page would shine
// through. So each tile is drawn by itself. Pixels that lie wholly in a tile are copied; the others
// are the mean of samples (see tile_edges.h). Each sample lies wholly in a tile or outside. Where
// tiles overlap, their samples are painted one over the other.
#pragma once

#include <array>

#include "olm_memory.h"
#include "pixel_format.h"
#include "pixel_planes.h"
#include "tile_edges.h"
#include "tile_grid.h"

namespace olm {

class TileLayers {
 public:
  // `result` is transparent at first. Its pixels, and those of the layers, begin with their alpha, or with
  // their shape and then their alpha. If it is repeated, only what one step shows counts.
  TileLayers(const PixelRows& result, const TileGrid& grid, bool isRepeated, TileEdges& edges);

  struct Tile {
    double i, j;
  };
  // Puts a tile over those before it. `layer` was drawn for tile `shown`, which looks the same but for a part
  // of a pixel: its pixels are moved.
  void Add(Tile tile, const PixelRows& layer, Tile shown);
  void Finish();  // after the last

 private:
  static constexpr int kSide = TileEdges::kSide, kSamples = kSide * kSide;  // of a pixel
  static constexpr uint32_t kAllSamples = (1u << kSamples) - 1;
  // The shape, the alpha and the premultiplied colour of a pixel or a part of it.
  using Values = std::array<float, 2 + kMaxComponents>;
  // The same, summed over the samples of a pixel, in levels from 0 to 255. Colours are multiplied
  // by the levels of alpha.
  using Sums = std::array<uint32_t, 2 + kMaxComponents>;
  struct SharedPixel {
    uint8_t* pixel;
    Sums sums;  // unless tiles overlap: then each sample is in `samples_`
  };

  uint8_t* At(const PixelRows& rows, int x, int y) const {
    return rows.Row(y) + (x - rows.bounds.left) * bytes_;
  }
  Values Read(const uint8_t* pixel) const;
  void AddTo(Sums& sums, const uint8_t* sample) const;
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
  int32_t& SharedAt(int x, int y) {
    const Rect16& bounds = result_.bounds;
    return sharedAt_[static_cast<size_t>((y - bounds.top) * (bounds.right - bounds.left) +
                                         (x - bounds.left))];
  }
  bool IsEmptyAt(const PixelRows& layer, int x, int y) const;
  void Share(int x, int y, const TileGrid::Place& place, uint32_t samples);
  void PaintWhole(int x, int y, const uint8_t* from);
  void FillUnseen();

  PixelRows result_;
  const TileGrid& grid_;
  TileEdges& edges_;
  const bool isRepeated_;
  const int bytes_, colors_;  // of a pixel, and where its colours begin
  const TileGrid::Place perColumn_, perRow_, size_;
  const bool mayOverlap_;
  const TileGrid::Place reach_;              // from the centre of a pixel to its farthest corner
  float across_[kSamples], down_[kSamples];  // from a pixel's centre to its samples, in steps
  TileEdges::Point inEdges_[kSamples];       // the same, in the samples of `edges_`
  Vector<Columns> seen_;                     // of each row of the result
  Vector<int32_t> sharedAt_;                 // for each pixel its place in `shared_`, or -1
  Vector<SharedPixel> shared_;
  Vector<std::array<Values, kSamples>> samples_;  // of each, where tiles overlap
};

}  // namespace olm
