/*
 * Sets up an upright drawing of the cell at several samples per pixel, and splits it into parts
 * that are drawn only when Around first asks for them. The constructor fixes the scale and the
 * areas of the parts; Draw then fills in one part's pixels.
 */
#include "tile_edges.h"

namespace olm {

TileEdges::TileEdges(const TileGrid& grid, const RectF& cell, DrawProc draw)
    : draw_(std::move(draw)) {
  constexpr double kMostSamples = 0x3FFF;  // along a side of a larger cell they lie farther apart
  constexpr int kSmallCell = 128;          // in samples: it is drawn whole
  const TileGrid::Place& size = grid.CellSteps();
  const auto samplesFor = [&](double cellSteps, const TileGrid::Vector2& otherSide) {
    // The area of a step divided by its other side is its width at right angles to that side, so
    // slanted cells count right, too. A cell 10 pixels wide gets 40 samples.
    const double pixels = cellSteps * grid.StepArea() / std::hypot(otherSide.x, otherSide.y);
    return static_cast<int>(std::clamp(std::ceil(pixels * kSide), 1.0, kMostSamples));
  };
  const int width = samplesFor(size.across, grid.Down());
  const int height = samplesFor(size.down, grid.Across());
  // The samples span the cell, not the step: 40 samples for 0.8 steps make 50 per step.
  samplesPerStep_ = {width / size.across, height / size.down};
  width_ = static_cast<float>(width);
  height_ = static_cast<float>(height);

  const double x = width / (double{cell.right} - cell.left),
               y = height / (double{cell.bottom} - cell.top);
  toSamples_ = {static_cast<float>(x),
                0,
                0,
                static_cast<float>(y),
                static_cast<float>(-x * cell.left),
                static_cast<float>(-y * cell.top)};
  const auto add = [&](int left, int top, int right, int bottom) {
    parts_.push_back({{},
                      {static_cast<float>(left), static_cast<float>(top)},
                      {static_cast<float>(right - 1), static_cast<float>(bottom - 1)}});
  };
  if (std::max(width, height) <= kSmallCell || std::min(width, height) <= 2 * kDeep) {
    add(0, 0, width, height);
    return;
  }
  // NumberOfPart relies on this order. Each strip runs the full length of its side, so corners lie
  // in two of them.
  add(0, 0, width, kDeep);
  add(0, height - kDeep, width, height);
  add(0, 0, kDeep, height);
  add(width - kDeep, 0, width, height);
}

void TileEdges::Draw(Part& part) {
  const auto& [first, last] = std::tie(part.first, part.last);
  // `last` is itself a sample, as At clamps to it, hence the 1 added for the area's open end.
  part.pixels =
      draw_(toSamples_, ToRect16({static_cast<int>(first.x), static_cast<int>(first.y),
                                  static_cast<int>(last.x) + 1, static_cast<int>(last.y) + 1}));
}

}  // namespace olm
