// Samples of a tile along its edges. Anti-aliased objects cover the pixels there in part, so a
// black box would shine through the edge of a white one that covers it. To avoid this, the cell is
// drawn once more, without anti-aliasing, upright and at several times its size. Each pixel of that
// drawing is a sample, which an object covers wholly or not at all. Thin lines are as wide there as
// where they are anti-aliased.
#pragma once

#include <functional>

#include "matrix.h"
#include "olm_memory.h"
#include "pixel_format.h"
#include "tile_grid.h"

namespace olm {

class TileEdges {
 public:
  static constexpr int kSide = 4;  // samples along a pixel

  // `draw(toSamples, area)` draws the cell there, when it is first needed. The pixels stay valid as long as
  // the edges.
  using DrawProc = std::function<PixelRows(const FloatMatrix& toSamples, const Rect16& area)>;
  TileEdges(const TileGrid& grid, const RectF& cell, DrawProc draw);

  // A point of the tile, in samples from its corner. `place`: the same in steps.
  struct Point {
    float x, y;
  };
  Point PointAt(const TileGrid::Place& place) const {
    return {static_cast<float>(place.across * samplesPerStep_.across),
            static_cast<float>(place.down * samplesPerStep_.down)};
  }
  // The whole cell, or a strip along an edge.
  struct Part {
    PixelRows pixels;
    Point first, last;  // of them

    // The sample nearest to a point, which may lie outside, or be NaN.
    const uint8_t* At(const Point& point) const {
      return pixels.Pixel(static_cast<int>(std::max(first.x, std::min(last.x, point.x))),
                          static_cast<int>(std::max(first.y, std::min(last.y, point.y))));
    }
  };
  // The part that has the samples of a pixel, which lies on an edge or no more than half a pixel beside it.
  const Part& Around(const Point& center) {
    Part& part = parts_[NumberOfPart(center)];
    if (!part.pixels.base) Draw(part);
    return part;
  }

 private:
  static constexpr int kDeep = 3 * kSide;  // the width of a strip, in samples

  size_t NumberOfPart(const Point& center) const {
    if (parts_.size() == 1 || center.y < kDeep / 2) return 0;
    if (center.y > height_ - kDeep / 2) return 1;
    return center.x < width_ / 2 ? 2 : 3;
  }
  void Draw(Part& part);

  DrawProc draw_;
  FloatMatrix toSamples_;
  TileGrid::Place samplesPerStep_;
  float width_, height_;  // of the cell, in samples
  Vector<Part> parts_;    // along the top, the bottom, the left and the right, or one
};

}  // namespace olm
