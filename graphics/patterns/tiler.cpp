#include "tiler.h"

#include <cstring>

#include "olm_errors.h"
#include "pixel_transfer.h"
#include "run_buffer.h"

namespace olm {
namespace {

// kAlphas: 2 when a shape comes before the alpha.
template <int kBytes, int kAlphas>
void MergePixels(const uint8_t* from, uint8_t* to, int count) {
  for (; count > 0; --count, from += kBytes, to += kBytes) {
    const int added = from[0], old = to[0];
    if (added == 255 || old == 0) {
      std::memcpy(to, from, kBytes);
    } else if (added != 0) {
      // An alpha after the shape has that in it, and is cut back with it.
      const int sum = std::max(old + added, 255);
      for (int i = 0; i < kAlphas; ++i)
        to[i] = static_cast<uint8_t>(std::min((to[i] + from[i]) * 255 / sum, 255));
      for (int i = kAlphas; i < kBytes; ++i)
        to[i] = static_cast<uint8_t>(to[i] + added * (from[i] - to[i]) / (old + added));
    }
  }
}

template <int kAlphas>
auto* MergeOf(int components) {
  return components == 1   ? MergePixels<1 + kAlphas, kAlphas>
         : components == 3 ? MergePixels<3 + kAlphas, kAlphas>
                           : MergePixels<4 + kAlphas, kAlphas>;
}

// The alpha that a pixel would have if it were covered whole. One that is barely covered has too
// few bits left to tell exactly: it is held between those of its better covered neighbours.
uint8_t AlphaWithoutShape(const PixelRows& cell, int x, int y) {
  constexpr int kLeastShape = 64;
  const Rect16& bounds = cell.bounds;
  const auto at = [&](int column, int row) {
    return cell.Row(std::clamp(row, +bounds.top, bounds.bottom - 1)) +
           (std::clamp(column, +bounds.left, bounds.right - 1) - bounds.left) *
               (cell.format.bitsPerPixel / 8);
  };
  const auto alphaOf = [](const uint8_t* pixel) {
    return std::min(pixel[1] * 255 / pixel[0], 255);
  };
  const uint8_t* pixel = at(x, y);
  const int own = alphaOf(pixel);
  if (*pixel >= kLeastShape) return static_cast<uint8_t>(own);
  int least = 255, most = 0;
  for (int i = 0; i < 9; ++i) {
    const uint8_t* near = at(x - 1 + i % 3, y - 1 + i / 3);
    if (*near < kLeastShape) continue;
    least = std::min(least, alphaOf(near));
    most = std::max(most, alphaOf(near));
  }
  return static_cast<uint8_t>(least <= most ? std::clamp(own, least, most) : own);
}

int64_t Round(double offset) { return static_cast<int64_t>(std::floor(offset + 0.5)); }

// Of a row whose tiles are merged: only that needed the shapes, which the alphas have in them.
void DropShapes(PixelRows& row) {
  const auto bytes = static_cast<size_t>(row.format.bitsPerPixel / 8);
  const auto count = static_cast<size_t>(row.bounds.right - row.bounds.left);
  const auto move = [&](auto size) {  // inlined with a constant, a pixel takes a move or two
    for (size_t i = 0; i < count; ++i)
      std::memmove(row.base + i * (bytes - 1), row.base + i * bytes + 1, size);
  };
  bytes == 5 ? move(std::integral_constant<size_t, 4>()) : move(bytes - 1);
  row.format.hasShape = false;
  row.format.bitsPerPixel -= 8;
}

// Opaque pixels of four bytes are copied faster when their alpha counts as a spare byte.
void IgnoreAlpha(PixelFormat& format) {
  if (format.bitsPerPixel == 32) format.hasAlpha = false;
}

}  // namespace

Tiler::Tiler(std::shared_ptr<const DrawnCell> cell, Rect32 place, const TileGrid& grid,
             const Rect16& band)
    : cell_(std::move(cell)),
      place_(place),
      grid_(grid),
      band_(band),
      pixelBytes_(Format().bitsPerPixel / 8u),
      merge_(Format().hasShape ? MergeOf<2>(Format().components) : MergeOf<1>(Format().components)),
      columnsOverlap_(!grid.IsUpright() || place.right - place.left > grid.ColumnStep()) {
  constexpr double kMostTileRowsOnPixel = 256;
  if (!((place.bottom - place.top) / grid.StepArea() <= kMostTileRowsOnPixel))
    throw OLMInternalException("too many tiles of a pattern lie on one pixel");
  if (grid.IsUpright()) LaySideBySide();
}

Tiler::Tiler(std::shared_ptr<const DrawnCell> cell, Vector<Piece> columns,
             std::span<const Piece> rows, const TileGrid& grid, const Rect16& band)
    : cell_(std::move(cell)),
      grid_(grid),
      band_(band),
      pixelBytes_(Format().bitsPerPixel / 8u),
      columnsOverlap_(false),
      lieSideBySide_(true),
      columns_(std::move(columns)),
      rows_(rows.begin(), rows.end()) {}

namespace {

// The pieces of tiles that begin at `places`, as they are painted one after the other.
Vector<Tiler::Piece> PiecesOf(std::span<const int> places, int size) {
  Vector<Tiler::Piece> pieces;
  for (const int place : places) {
    if (!pieces.empty()) {  // the tile hides what it overlaps of the one before
      Tiler::Piece& last = pieces.back();
      if (place > last.start) {
        last.end = std::min(last.end, place);
      } else if (place + size > last.start) {
        last.from += place + size - last.start;
        last.start = place + size;
      }
    }
    pieces.push_back({place, place + size, 0});
  }
  return pieces;
}

}  // namespace

// Upright tiles that lie apart, or of which the next hides what it overlaps, need not be merged.
void Tiler::LaySideBySide() {
  const int width = place_.right - place_.left, height = place_.bottom - place_.top;
  if (!cell_->isOpaque && (columnsOverlap_ || height > grid_.RowStep())) return;
  Vector<int> lefts, tops;
  grid_.ForEachColumn(double(band_.left) - place_.right, double(band_.right) - place_.left,
                      [&](double dx) { lefts.push_back(int(place_.left + Round(dx))); });
  grid_.ForEachRow(double(band_.top) - place_.bottom, double(band_.bottom) - place_.top,
                   [&](double dy) { tops.push_back(int(place_.top + Round(dy))); });
  columns_ = PiecesOf(lefts, width);
  rows_ = PiecesOf(tops, height);
  columnsOverlap_ = false;
  lieSideBySide_ = true;
  hasGaps_ = width < grid_.ColumnStep();
}

// ---- Rows ----

// Puts a row of the tile that begins at `left` on `to`, which holds `count` pixels from `x` on.
inline void Tiler::Stamp(int cellRow, int64_t left, int x, int count, uint8_t* to) const {
  const DrawnCell::Row& row = cell_->rows[cellRow];
  const int64_t first = std::max<int64_t>(left + row.first, x);
  const int64_t end = std::min<int64_t>(left + row.end, x + count);
  if (first >= end) return;
  const PixelRows& pixels = cell_->pixels;
  const uint8_t* from = pixels.base + cellRow * pixels.rowBytes + (first - left) * pixelBytes_;
  to += (first - x) * pixelBytes_;
  if (row.isOpaque || !columnsOverlap_)
    std::memcpy(to, from, (end - first) * pixelBytes_);
  else
    merge_(from, to, static_cast<int>(end - first));
}

size_t Tiler::StripBytes() const {
  return (band_.right - band_.left) * pixelBytes_ + RowRequest::kSlack;
}

void Tiler::StartStrips() {
  stripOfRow_.resize(cell_->rows.size());
  strips_.reserve(StripBytes() * std::min(cell_->rows.size(), cellRowAt_.size()));
}

void Tiler::PlanStrips() {
  if (!cellRowAt_.empty()) return;
  if (lieSideBySide_) {
    cellRowAt_.assign(band_.bottom - band_.top, kNoRow);
    for (const auto& [start, end, from] : rows_)
      for (int y = std::max<int>(start, band_.top); y < std::min<int>(end, band_.bottom); ++y)
        cellRowAt_[y - band_.top] = from + (y - start);
    return StartStrips();
  }
  const double from = double(band_.left) - place_.right, to = double(band_.right) - place_.left;
  columns_.reserve(static_cast<size_t>((to - from) / grid_.ColumnStep()) + 1);
  grid_.ForEachColumn(from, to, [&](double dx) {
    const int left = static_cast<int>(place_.left + Round(dx));
    columns_.push_back({left, left + place_.right - place_.left, 0});
  });

  const Vector<DrawnCell::Row>& rows = cell_->rows;
  cellRowAt_.assign(band_.bottom - band_.top, kNoRow);
  grid_.ForEachRow(double(band_.top) - place_.bottom, double(band_.bottom) - place_.top,
                   [&](double dy) {
                     const int top = static_cast<int>(place_.top + Round(dy)) - band_.top;
                     const int end = std::min<int>(std::ssize(rows), std::ssize(cellRowAt_) - top);
                     for (int row = std::max(-top, 0); row < end; ++row)
                       if (int& at = cellRowAt_[top + row]; rows[row].end > 0)
                         at = at == kNoRow ? row : kSeveralRows;
                   });
  StartStrips();
}

const uint8_t* Tiler::StripOf(int cellRow) {
  const size_t bytes = StripBytes();
  Strip& strip = stripOfRow_[cellRow];
  if (strip.place >= 0) return &strips_[strip.place * bytes];

  const size_t start = strips_.size();
  strips_.insert(strips_.end(), bytes, 0);
  for (const auto& [left, right, from] : columns_) {
    const int x = std::max<int>(left, band_.left), end = std::min<int>(right, band_.right);
    Stamp(cellRow, left - from, x, end - x, &strips_[start + (x - band_.left) * pixelBytes_]);
  }
  const DrawnCell::Row& row = cell_->rows[cellRow];
  const Rect16& cell = cell_->pixels.bounds;
  const double needed = lieSideBySide_ && !hasGaps_ ? cell.right - cell.left : grid_.ColumnStep();
  strip = {static_cast<int>(start / bytes), row.isOpaque && row.end - row.first >= needed};
  return &strips_[start];
}

const uint8_t* Tiler::UprightRow(int x, int y, int count, uint8_t* buffer) {
  PlanStrips();
  const size_t offset = (x - band_.left) * pixelBytes_;
  if (const int only = cellRowAt_[y - band_.top]; only >= 0) return StripOf(only) + offset;
  std::memset(buffer, 0, count * pixelBytes_);
  if (lieSideBySide_) return buffer;  // between the tiles
  grid_.ForEachRow(y + 0.25 - place_.bottom, y + 0.75 - place_.top, [&](double dy) {
    const int64_t cellRow = y - (place_.top + Round(dy));
    if (cellRow < 0 || cellRow >= std::ssize(cell_->rows) || cell_->rows[cellRow].end == 0) return;
    const uint8_t* pixels = StripOf(static_cast<int>(cellRow)) + offset;
    if (stripOfRow_[cellRow].coversBand)
      std::memcpy(buffer, pixels, count * pixelBytes_);
    else
      merge_(pixels, buffer, count);
  });
  return buffer;
}

const uint8_t* Tiler::Row(int x, int y, int count, uint8_t* buffer) {
  if (grid_.IsUpright()) return UprightRow(x, y, count, buffer);
  std::memset(buffer, 0, count * pixelBytes_);
  const TileGrid::Area offsets{double(x) - place_.right, y + 0.25 - place_.bottom,
                               double(x) + count - place_.left, y + 0.75 - place_.top};
  grid_.ForEachIn(offsets, [&](double dx, double dy) {
    const int64_t cellRow = y - (place_.top + Round(dy));
    if (cellRow >= 0 && cellRow < std::ssize(cell_->rows))
      Stamp(static_cast<int>(cellRow), place_.left + Round(dx), x, count, buffer);
  });
  return buffer;
}

// ---- The whole band at once ----

bool Tiler::PaintDirect(const DirectTarget& target) {
  constexpr int kWideCell = 64;      // in pixels: narrower ones are quicker as strips,
  constexpr size_t kFewPieces = 16;  // unless there are only so many
  if (!target.run.IsRect()) return false;
  if (lieSideBySide_ &&
      (columns_.size() * rows_.size() <= kFewPieces ||
       columns_.size() * kWideCell <= size_t(band_.right - band_.left + kWideCell))) {
    if (!PixelTransfer::Knows(target.rows.format, Format())) return false;
    PaintPieces(target);
    return true;
  }
  for (int y = band_.top; y < band_.bottom;) {
    const PixelRows block = Block(y);
    if (!PaintFromPixels(target, block, 0, 0)) return false;  // the first, if any
    y = block.bounds.bottom;
  }
  return true;
}

// Each straight from the cell.
void Tiler::PaintPieces(const DirectTarget& target) const {
  PixelRows pixels = cell_->pixels;
  if (cell_->isOpaque) IgnoreAlpha(pixels.format);
  const PixelTransfer transfer(target.rows.format, pixels.format, target.onOpaqueBackdrop);
  const auto bound = [](int value) { return static_cast<int16_t>(value); };
  for (const Piece& row : rows_)
    for (const Piece& column : columns_) {
      Rect16 area{bound(std::max<int>(column.start, band_.left)),
                  bound(std::max<int>(row.start, band_.top)),
                  bound(std::min<int>(column.end, band_.right)),
                  bound(std::min<int>(row.end, band_.bottom))};
      if (IntersectRect(area, target.band, area))
        transfer.Paint(target.rows, pixels, area, column.start - column.from - pixels.bounds.left,
                       row.start - row.from - pixels.bounds.top, target.alpha);
    }
}

// Whole rows of the band from `y` on: as many as lie together, at least one. They are valid until
// the next call.
PixelRows Tiler::Block(int y) {
  PixelRows rows{Format(), band_, nullptr, StripBytes()};
  rows.bounds.top = static_cast<int16_t>(y);
  if (grid_.IsUpright()) PlanStrips();
  const int first = grid_.IsUpright() ? cellRowAt_[y - band_.top] : kSeveralRows;
  int count = 1;
  if (first < 0) {
    row_.resize(rows.rowBytes);
    rows.base = row_.data();
    Row(band_.left, y, band_.right - band_.left, rows.base);
    if (rows.format.hasShape) DropShapes(rows);
  } else {
    StripOf(first);
    const Strip top = stripOfRow_[first];
    for (; y + count < band_.bottom; ++count) {
      const int next = cellRowAt_[y + count - band_.top];
      if (next < 0) break;
      const Strip& strip = stripOfRow_[next];
      if (strip.place < 0) StripOf(next);
      if (strip.place != top.place + count || strip.coversBand != top.coversBand) break;
    }
    rows.base = &strips_[top.place * rows.rowBytes];
    if (top.coversBand) IgnoreAlpha(rows.format);
  }
  rows.bounds.bottom = static_cast<int16_t>(y + count);
  return rows;
}

// ---- Seams ----

namespace {

// A drawn cell beside the same cell filled all over.
class CellEdges {
 public:
  CellEdges(const PixelRows& cell, const PixelRows& filled)
      : cell_(cell),
        filled_(filled),
        cellBytes_(cell.format.bitsPerPixel / 8u),
        filledBytes_(filled.format.bitsPerPixel / 8u) {}

  uint8_t* Pixel(int x, int y) const { return cell_.Row(y) + Column(x) * cellBytes_; }
  // How much of the pixel lies in the cell; 0 beside the raster.
  int Most(int x, int y) const {
    const Rect16& bounds = cell_.bounds;
    const bool isInside =
        x >= bounds.left && x < bounds.right && y >= bounds.top && y < bounds.bottom;
    return isInside ? filled_.Row(y)[Column(x) * filledBytes_] : 0;
  }
  // Whether the cell is filled up to this pixel. Of those around it the one that has most of the cell
  // tells: what is drawn along the edge alone doesn't reach it.
  bool IsFilled(int x, int y) const {
    int bestX = x, bestY = y;
    for (int i = 0; i < 9; ++i)
      if (const int nearX = x - 1 + i % 3, nearY = y - 1 + i / 3;
          Most(nearX, nearY) > Most(bestX, bestY))
        bestX = nearX, bestY = nearY;
    return HasMost(x, y) && HasMost(bestX, bestY);
  }

 private:
  size_t Column(int x) const { return static_cast<size_t>(x - cell_.bounds.left); }
  // Where two boxes meet on a pixel, they leave up to a quarter of it.
  bool HasMost(int x, int y) const { return 4 * *Pixel(x, y) >= 3 * Most(x, y) - 4; }

  const PixelRows &cell_, &filled_;
  size_t cellBytes_, filledBytes_;
};

}  // namespace

bool RepairTileEdges(const PixelRows& cell, const PixelRows& filled, const TileGrid& grid) {
  constexpr int kLeastShare = 16;  // of the pixel, by which a neighbour has a say
  const CellEdges edges(cell, filled);
  const std::array<TileGrid::Offset, 8> neighbours = grid.Neighbours();
  const auto isSeam = [&](int x, int y) {
    const uint8_t shape = *edges.Pixel(x, y);
    return shape != 0 && shape != 255 && edges.IsFilled(x, y) &&
           std::ranges::all_of(neighbours, [&](const TileGrid::Offset& offset) {
             const int nextX = x - offset.x, nextY = y - offset.y;
             return edges.Most(nextX, nextY) < kLeastShare || edges.IsFilled(nextX, nextY);
           });
  };
  Vector<std::pair<uint8_t*, uint8_t>> seams;  // with the alpha beside the shape
  const size_t filledBytes = filled.format.bitsPerPixel / 8u;
  for (int y = cell.bounds.top; y < cell.bounds.bottom; ++y) {
    const uint8_t* most = filled.Row(y);  // 0 beside the cell, 255 within it: nearly everywhere
    for (int x = cell.bounds.left; x < cell.bounds.right; ++x, most += filledBytes)
      if (*most != 0 && *most != 255 && isSeam(x, y))
        seams.emplace_back(edges.Pixel(x, y),
                           cell.format.hasShape ? AlphaWithoutShape(cell, x, y) : 0);
  }
  for (const auto& [pixel, alpha] : seams) {
    pixel[0] = 255;
    if (cell.format.hasShape) pixel[1] = alpha;
  }
  return !seams.empty();
}

}  // namespace olm
