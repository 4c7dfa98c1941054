#include "tile_grid.h"

namespace olm {

TileGrid::TileGrid(const FloatMatrix& toDevice, FloatPoint steps) : toDevice_(toDevice) {
  constexpr double kLeastDistance = 0.5;  // in pixels, between two columns or rows of tiles
  SetSteps(steps);
  if (determinant_ == 0) return;
  const double columnsApart = StepArea() / std::sqrt(downX_ * downX_ + downY_ * downY_);
  const double rowsApart = StepArea() / std::sqrt(acrossX_ * acrossX_ + acrossY_ * acrossY_);
  if (columnsApart >= kLeastDistance && rowsApart >= kLeastDistance) return;
  toDevice_.Scale(static_cast<float>(std::max(kLeastDistance / columnsApart, 1.0)),
                  static_cast<float>(std::max(kLeastDistance / rowsApart, 1.0)));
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

TileGrid::Culler::Culler(const TileGrid& grid, const RectF& cell, const Rect16& area) {
  const FloatMatrix& m = grid.ToDevice();
  const auto along = [](double x, double y, const Area& rect) {
    const auto [lowX, highX] = std::minmax({x * rect.left, x * rect.right});
    const auto [lowY, highY] = std::minmax({y * rect.top, y * rect.bottom});
    return std::pair(lowX + lowY, highX + highY);
  };
  // With a margin, since a shape paints every pixel that it touches.
  const Area reach{area.left - 1.0, area.top - 1.0, area.right + 1.0, area.bottom + 1.0};
  const auto axis = [&](double x, double y) {
    const auto [areaLow, areaHigh] = along(x, y, reach);
    const auto [low, high] = along(x * m.a + y * m.b, x * m.c + y * m.d, RectCast<double>(cell));
    const double origin = x * m.tx + y * m.ty;
    return Axis{x, y, areaLow - origin - high, areaHigh - origin - low};
  };
  axes_[0] = axis(-m.b, m.a);
  axes_[1] = axis(-m.d, m.c);
}

bool TileGrid::Culler::Misses(double dx, double dy) const {
  return std::ranges::any_of(axes_, [&](const Axis& axis) {
    const double offset = axis.x * dx + axis.y * dy;
    return offset < axis.least || offset > axis.most;
  });
}

}  // namespace olm
