#include "tile_grid.h"

#include "olm.h"
#include "run_buffer.h"

namespace olm {

TileGrid::TileGrid(const FloatMatrix& toDevice, const RectF& cell, FloatPoint steps)
    : toDevice_(toDevice), cell_(cell) {
  constexpr double kLeastDistance = 0.5;  // in pixels, between two columns or rows of tiles
  constexpr double kRoundingError = 1e-5;
  const auto inSteps = [](double size, double step) {
    const double count = size / std::abs(step), whole = std::round(count);
    return std::abs(count - whole) <= kRoundingError ? whole : count;
  };
  cellSteps_ = {inSteps(double{cell.right} - cell.left, steps.x),
                inSteps(double{cell.bottom} - cell.top, steps.y)};
  SetSteps(steps);
  if (determinant_ == 0) return;
  const double columnsApart = StepArea() / std::hypot(down_.x, down_.y);
  const double rowsApart = StepArea() / std::hypot(across_.x, across_.y);
  if (columnsApart >= kLeastDistance && rowsApart >= kLeastDistance) return;
  toDevice_.Scale(static_cast<float>(std::max(kLeastDistance / columnsApart, 1.0)),
                  static_cast<float>(std::max(kLeastDistance / rowsApart, 1.0)));
  SetSteps(steps);
}

void TileGrid::SetSteps(FloatPoint steps) {
  const FloatMatrix& m = toDevice_;
  const double across = std::abs(steps.x), down = std::abs(steps.y);
  across_ = {across * m.a, across * m.b};
  down_ = {down * m.c, down * m.d};
  corner_ = {double{m.a} * cell_.left + double{m.c} * cell_.top + m.tx,
             double{m.b} * cell_.left + double{m.d} * cell_.top + m.ty};
  // Rounding errors may give a singular matrix a tiny determinant, which counts as 0.
  constexpr double kRoundingError = 0x1p-20;
  const double one = across_.x * down_.y, other = across_.y * down_.x;
  determinant_ = one - other;
  if (!(std::abs(determinant_) > kRoundingError * (std::abs(one) + std::abs(other))) ||
      !std::isfinite(determinant_))
    determinant_ = 0;
}

FloatMatrix TileGrid::MatrixOf(double i, double j) const {
  const Vector2 offset = OffsetOf(i, j);
  FloatMatrix matrix = toDevice_;
  matrix.tx = static_cast<float>(matrix.tx + offset.x);
  matrix.ty = static_cast<float>(matrix.ty + offset.y);
  return matrix;
}

TileGrid::Place TileGrid::TieBreaks() const {
  const double perPixel = kTieBreak / StepArea();
  return {perPixel * (std::abs(down_.y) + std::abs(down_.x)),
          perPixel * (std::abs(across_.x) + std::abs(across_.y))};
}

TileGrid::Place TileGrid::PlaceOf(double x, double y) const {
  x -= corner_.x;
  y -= corner_.y;
  const Place tieBreaks = TieBreaks();
  return {(x * down_.y - y * down_.x) / determinant_ + tieBreaks.across,
          (y * across_.x - x * across_.y) / determinant_ + tieBreaks.down};
}

// The offsets of tiles at which the cell's bounding box touches the area.
TileGrid::Area TileGrid::OffsetsFor(const Rect16& area) const {
  const RectF cell = toDevice_.TransformRectBounds(cell_);
  return {double(area.left) - cell.right, double(area.top) - cell.bottom,
          double(area.right) - cell.left, double(area.bottom) - cell.top};
}

// An offset (x, y) lies in row (x, y) x across / (down x across), with x the cross product.
TileGrid::Range TileGrid::RowsIn(const Area& offsets) const {
  if (determinant_ == 0) return {0, -1};
  const auto [lowY, highY] = std::minmax({offsets.top * across_.x, offsets.bottom * across_.x});
  const auto [lowX, highX] = std::minmax({offsets.left * across_.y, offsets.right * across_.y});
  return Multiples(determinant_, lowY - highX, highY - lowX);
}

double TileGrid::CountIn(const Rect16& area) const {
  const Area offsets = OffsetsFor(area);
  const Range rows = RowsIn(offsets);
  if (!(rows.first <= rows.last)) return 0;
  const double width = offsets.right - offsets.left, height = offsets.bottom - offsets.top;
  const double perRow = std::min(width / std::abs(across_.x), height / std::abs(across_.y)) + 1;
  return (rows.last - rows.first + 1) * perRow;
}

TileGrid::Culler::Culler(const TileGrid& grid, const Rect16& area) {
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
    const auto [low, high] =
        along(x * m.a + y * m.b, x * m.c + y * m.d, RectCast<double>(grid.cell_));
    const double origin = x * m.tx + y * m.ty;
    return Axis{x, y, areaLow - origin - high, areaHigh - origin - low};
  };
  axes_[0] = axis(-m.b, m.a);
  axes_[1] = axis(-m.d, m.c);
}

bool TileGrid::Culler::Misses(const Vector2& offset) const {
  return std::ranges::any_of(axes_, [&](const Axis& axis) {
    const double along = axis.x * offset.x + axis.y * offset.y;
    return along < axis.least || along > axis.most;
  });
}

// ---- By the centres of pixels ----

namespace {

// The pixels of a row from `first` to `end` whose places along one side lie in [from, to).
struct PlaceRow {
  double start, step;  // of the centre of pixel 0, and from one to the next
  double from, to;

  bool Holds(int x) const {
    const double place = start + x * step;
    return place >= from && place < to;
  }
  void Narrow(int& first, int& end) const {
    if (step != 0) {  // a pixel more on either side than rounding can take away
      const auto [low, high] = std::minmax({(from - start) / step, (to - start) / step});
      first = static_cast<int>(std::clamp<double>(low - 1, first, end));
      end = static_cast<int>(std::clamp<double>(high + 2, first, end));
    }
    while (first < end && !Holds(first)) ++first;
    while (first < end && !Holds(end - 1)) --end;
  }
};

}  // namespace

TileGrid::NarrowPart TileGrid::NarrowPartOf(double cellSteps, double pixels) {
  // If a cell is 2.3 steps wide, the first 0.3 of each step lies in three tiles, and the rest in two.
  const double more = cellSteps - std::floor(cellSteps), rest = 1 - more;
  const bool isGap = rest < more, isNarrowCell = !isGap && cellSteps < 1;
  const double steps = std::min(more, rest);
  const bool isNarrow = steps * pixels > 2 * kTieBreak && steps * pixels < 1 &&
                        (1 - steps) * pixels >= 1 && !isNarrowCell;
  return {isNarrow ? steps : 0, isGap};
}

RunRef TileGrid::PixelsOf(double i, double j, const Rect16& area) const {
  const double width = StepArea() / std::hypot(down_.x, down_.y),
               height = StepArea() / std::hypot(across_.x, across_.y);
  const FloatMatrix toDevice = MatrixOf(i, j);
  if ((cellSteps_.across < 1 && cellSteps_.across * width < 1) ||
      (cellSteps_.down < 1 && cellSteps_.down * height < 1))
    return CopyRun(*RunBuffer(cell_, toDevice).get());

  Rect16 rows;
  if (!IntersectRect(ToRect16(RoundOutward(toDevice.TransformRectBounds(cell_))), area, rows))
    return NewEmptyRun();
  const Place perColumn = PerColumn(), tieBreaks = TieBreaks();
  // The border of a narrow gap is the tile's, that of a narrow overlap only one tile's.
  const auto reach = [](double first, double cellSteps, double pixels, double tieBreak) {
    const NarrowPart narrow = NarrowPartOf(cellSteps, pixels);
    const double border = narrow.steps > 0 ? 2 * tieBreak : 0;
    return narrow.isGap ? std::pair(first, first + cellSteps + border)
                        : std::pair(first + border, first + cellSteps);
  };
  const auto [fromAcross, toAcross] = reach(i, cellSteps_.across, width, tieBreaks.across);
  const auto [fromDown, toDown] = reach(j, cellSteps_.down, height, tieBreaks.down);
  SpanRunBuilder run(rows.top);
  int left = area.right, right = area.left;
  for (int y = rows.top; y < rows.bottom; ++y) {
    const Place start = PlaceOf(0.5, y + 0.5);
    int first = area.left, end = area.right;
    PlaceRow{start.across, perColumn.across, fromAcross, toAcross}.Narrow(first, end);
    PlaceRow{start.down, perColumn.down, fromDown, toDown}.Narrow(first, end);
    if (first >= end) {
      run.AddRow({});
      continue;
    }
    left = std::min(left, first);
    right = std::max(right, end);
    const RunSpan span{static_cast<int16_t>(first), static_cast<int16_t>(end)};
    run.AddRow({&span, 1});
  }
  return left < right ? run.Finish(left, right) : NewEmptyRun();
}

// ---- On whole pixels ----

bool UsesPixelTiles(const TileGrid& grid, uint32_t portOptions) {
  return portOptions & OLMOptionAntiAliasPaths && grid.IsUpright() && grid.StepArea() != 0;
}

namespace {

constexpr double kSliver = 0x1p-6;  // of a pixel, that a cell may reach beyond its step unseen

// The place of a rectangle along one axis of the device, under an upright matrix.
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

RectF PixelTiles::CellOn(const Rect32& pixels, const RectF& cell) const {
  const auto edge = [](float place) {
    const float whole = std::round(place);
    return std::abs(place - whole) <= 2 * kSliver ? whole : place;
  };
  const RectF there = MatrixOf(pixels).TransformRectBounds(cell);
  const RectF rest{edge(there.left), edge(there.top), edge(there.right), edge(there.bottom)};
  return rest.IsEmpty() ? there : rest;
}

PixelTiles::Axis::Axis(Stretch first, Stretch cell, bool isReversed)
    : origin(first.start), step(first.end - first.start), isReversed(isReversed) {
  // A step so near to a whole number of pixels doesn't drift by a pixel on any device.
  constexpr double kRoundingError = 0x1p-17;
  if (const double whole = std::round(step); std::abs(step - whole) <= step * kRoundingError)
    step = whole;
  // 0 also for NaN, as from an endless cell.
  const auto pixelsOf = [](double size) {
    return size > 0 ? static_cast<int>(std::min(size, kFarthest)) : 0;
  };
  least = pixelsOf(step);
  hasTwoSizes = step != least;
  // A cell's part beyond the step is stretched with the tile.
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

FloatMatrix PixelTiles::MatrixOf(const Rect32& pixels) const {
  const auto& [left, top, right, bottom] = pixels;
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
