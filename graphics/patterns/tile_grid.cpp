#include "tile_grid.h"

#include "olm.h"

namespace olm {
namespace {

constexpr double kFarthestOffset = 0x10000;  // beyond any device

}  // namespace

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

// Negative steps lead to the same tiles. Where these overlap, the later one in pattern space covers
// the earlier.
void TileGrid::SetSteps(FloatPoint steps) {
  const float across = std::abs(steps.x), down = std::abs(steps.y);
  acrossX_ = across * toDevice_.a;
  acrossY_ = across * toDevice_.b;
  downX_ = down * toDevice_.c;
  downY_ = down * toDevice_.d;
  if (acrossX_ == 0 && downY_ == 0) {  // a quarter turn
    std::swap(acrossX_, downX_);
    std::swap(acrossY_, downY_);
  }
  // A singular matrix stays one when its numbers are rounded.
  constexpr double kRoundingError = 0x1p-20;
  const double one = acrossX_ * downY_, other = acrossY_ * downX_;
  determinant_ = one - other;
  if (!(std::abs(determinant_) > kRoundingError * (std::abs(one) + std::abs(other))) ||
      !std::isfinite(determinant_))
    determinant_ = 0;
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

std::array<TileGrid::Offset, 8> TileGrid::Neighbours() const {
  std::array<Offset, 8> offsets;
  size_t next = 0;
  const auto rounded = [](double value) {
    return static_cast<int>(std::clamp(std::round(value), -kFarthestOffset, kFarthestOffset));
  };
  for (int j = -1; j <= 1; ++j)
    for (int i = -1; i <= 1; ++i)
      if (i || j)
        offsets[next++] = {rounded(i * acrossX_ + j * downX_), rounded(i * acrossY_ + j * downY_)};
  return offsets;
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

// ---- On whole pixels ----

bool UsesPixelTiles(const TileGrid& grid, uint32_t portOptions) {
  return portOptions & OLMOptionAntiAliasPaths && grid.IsUpright() && grid.StepArea() != 0;
}

namespace {

constexpr double kSliver = 0x1p-6;  // of a pixel, that a cell may reach beyond its step unseen

// Where a rectangle lies on one axis of the device, which an upright matrix leads to.
PixelTiles::Stretch Mapped(double perX, double perY, double offset, const Rect<double>& rect) {
  const auto [lowX, highX] = std::minmax({perX * rect.left, perX * rect.right});
  const auto [lowY, highY] = std::minmax({perY * rect.top, perY * rect.bottom});
  return {offset + lowX + lowY, offset + highX + highY};
}

Rect<double> StepIn(const RectF& cell, FloatPoint steps) {
  return {cell.left, cell.top, double{cell.left} + std::abs(steps.x),
          double{cell.top} + std::abs(steps.y)};
}

}  // namespace

RectF PixelTiles::WithoutSlivers(const RectF& cell) {
  const auto edge = [](float place) {
    const float whole = std::round(place);
    return std::abs(place - whole) <= 2 * kSliver ? whole : place;
  };
  const RectF rest{edge(cell.left), edge(cell.top), edge(cell.right), edge(cell.bottom)};
  return rest.IsEmpty() ? cell : rest;
}

PixelTiles::Axis::Axis(Stretch first, Stretch cell, bool isReversed)
    : origin(first.start), step(first.end - first.start), isReversed(isReversed) {
  // What is so near to a whole number of pixels doesn't get away from it on any device.
  constexpr double kRoundingError = 0x1p-17;
  if (const double whole = std::round(step); std::abs(step - whole) <= step * kRoundingError)
    step = whole;
  // None also for what is no number, as of a cell without end.
  const auto pixelsOf = [](double size) {
    return size > 0 ? static_cast<int>(std::min(size, kFarthest)) : 0;
  };
  least = pixelsOf(step);
  hasTwoSizes = step != least;
  // What reaches beyond the step is stretched with the tile.
  const double most = hasTwoSizes ? (least + 1.0) / step : 1;
  before = pixelsOf(std::ceil((first.start - cell.start) * most - kSliver));
  after = pixelsOf(std::ceil((cell.end - first.end) * most - kSliver));
}

PixelTiles::PixelTiles(const TileGrid& grid, const RectF& cell, FloatPoint steps)
    : toDevice_(grid.ToDevice()),
      columns_(Mapped(toDevice_.a, toDevice_.c, toDevice_.tx, StepIn(cell, steps)),
               Mapped(toDevice_.a, toDevice_.c, toDevice_.tx, RectCast<double>(cell)),
               toDevice_.a + toDevice_.c < 0),
      rows_(Mapped(toDevice_.b, toDevice_.d, toDevice_.ty, StepIn(cell, steps)),
            Mapped(toDevice_.b, toDevice_.d, toDevice_.ty, RectCast<double>(cell)),
            toDevice_.b + toDevice_.d < 0) {}

FloatMatrix PixelTiles::MatrixOf(int left, int right, int top, int bottom) const {
  const FloatMatrix& m = toDevice_;
  const double x = (right - left) / columns_.step, y = (bottom - top) / rows_.step;
  const auto scaled = [](float value, double factor) { return static_cast<float>(value * factor); };
  return {scaled(m.a, x),
          scaled(m.b, y),
          scaled(m.c, x),
          scaled(m.d, y),
          static_cast<float>(left + (m.tx - columns_.origin) * x),
          static_cast<float>(top + (m.ty - rows_.origin) * y)};
}

}  // namespace olm
