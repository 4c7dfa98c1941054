#include "tile_grid.h"

namespace olm {

TileGrid::TileGrid(const FloatMatrix& toDevice, FloatPoint steps) : toDevice_(toDevice) {
  constexpr double kLeastStep = 0.5, kLeastArea = 0.125;  // in pixels
  SetSteps(steps);
  if (determinant_ == 0) return;
  const double acrossScale = std::max(kLeastStep / std::hypot(acrossX_, acrossY_), 1.0);
  const double downScale = std::max(kLeastStep / std::hypot(downX_, downY_), 1.0);
  const double both = std::max(std::sqrt(kLeastArea / (StepArea() * acrossScale * downScale)), 1.0);
  if (acrossScale * downScale * both == 1) return;
  toDevice_.Scale(static_cast<float>(acrossScale * both), static_cast<float>(downScale * both));
  SetSteps(steps);
}

void TileGrid::SetSteps(FloatPoint steps) {
  acrossX_ = steps.x * toDevice_.a;
  acrossY_ = steps.x * toDevice_.b;
  downX_ = steps.y * toDevice_.c;
  downY_ = steps.y * toDevice_.d;
  determinant_ = acrossX_ * downY_ - acrossY_ * downX_;
  if (!std::isfinite(determinant_)) determinant_ = 0;
}

// An offset (x, y) lies in row (x, y) x across / (down x across), with x the cross product.
TileGrid::Range TileGrid::RowsIn(const Area& offsets) const {
  if (determinant_ == 0) return {0, -1};
  const auto [lowY, highY] = std::minmax({offsets.top * acrossX_, offsets.bottom * acrossX_});
  const auto [lowX, highX] = std::minmax({offsets.left * acrossY_, offsets.right * acrossY_});
  return Multiples(determinant_, lowY - highX, highY - lowX);
}

double TileGrid::CountIn(const Area& offsets) const {
  const Range rows = RowsIn(offsets);
  if (!(rows.first <= rows.last)) return 0;
  const double width = offsets.right - offsets.left, height = offsets.bottom - offsets.top;
  const double perRow = std::min(width / std::abs(acrossX_), height / std::abs(acrossY_)) + 1;
  return (rows.last - rows.first + 1) * perRow;
}

}  // namespace olm
