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
// few bits left to tell; its best covered neighbour speaks for it.
uint8_t AlphaWithoutShape(const PixelRows& cell, int x, int y) {
  constexpr int kLeastShape = 64;
  const Rect16& bounds = cell.bounds;
  const auto at = [&](int column, int row) {
    return cell.Row(std::clamp(row, +bounds.top, bounds.bottom - 1)) +
           (std::clamp(column, +bounds.left, bounds.right - 1) - bounds.left) *
               (cell.format.bitsPerPixel / 8);
  };
  const uint8_t* best = at(x, y);
  if (*best < kLeastShape)
    for (int i = 0; i < 9; ++i)
      if (const uint8_t* near = at(x - 1 + i % 3, y - 1 + i / 3); *near > *best) best = near;
  return static_cast<uint8_t>(std::min(best[1] * 255 / best[0], 255));
}

int64_t Round(double offset) { return static_cast<int64_t>(std::floor(offset + 0.5)); }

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
    throw OLMInternalException();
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

void Tiler::PlanStrips() {
  if (!cellRowAt_.empty()) return;
  const double from = double(band_.left) - place_.right, to = double(band_.right) - place_.left;
  columns_.reserve(static_cast<size_t>((to - from) / grid_.ColumnStep()) + 1);
  grid_.ForEachColumn(from, to,
                      [&](double dx) { columns_.push_back(int(place_.left + Round(dx))); });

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
  stripOfRow_.resize(rows.size());
  strips_.reserve(StripBytes() * std::min(rows.size(), cellRowAt_.size()));
}

const uint8_t* Tiler::StripOf(int cellRow) {
  const size_t bytes = StripBytes();
  Strip& strip = stripOfRow_[cellRow];
  if (strip.place >= 0) return &strips_[strip.place * bytes];

  const size_t start = strips_.size();
  strips_.insert(strips_.end(), bytes, 0);
  for (const int left : columns_)
    Stamp(cellRow, left, band_.left, band_.right - band_.left, &strips_[start]);
  const DrawnCell::Row& row = cell_->rows[cellRow];
  strip = {static_cast<int>(start / bytes),
           row.isOpaque && row.end - row.first >= grid_.ColumnStep()};
  return &strips_[start];
}

const uint8_t* Tiler::UprightRow(int x, int y, int count, uint8_t* buffer) {
  PlanStrips();
  const size_t offset = (x - band_.left) * pixelBytes_;
  if (const int only = cellRowAt_[y - band_.top]; only >= 0) return StripOf(only) + offset;
  std::memset(buffer, 0, count * pixelBytes_);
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
  constexpr int kWideCell = 64;  // in pixels: narrower ones are quicker as strips
  // Only the rows know how much of each a shape wants.
  if (Format().hasShape || !target.run.IsRect()) return false;
  if (CanPaintInTurn(target)) {
    if (!PixelTransfer::Knows(target.rows.format, Format())) return false;
    if (place_.right - place_.left >= std::min(kWideCell, band_.right - band_.left))
      PaintWholeTiles(target);
    else
      PaintRowsOfTiles(target);
    return true;
  }
  for (int y = band_.top; y < band_.bottom;) {
    const PixelRows block = Block(y);
    if (!PaintFromPixels(target, block, 0, 0)) return false;  // the first, if any
    y = block.bounds.bottom;
  }
  return true;
}

// Upright tiles that lie apart, or of which the next hides what it overlaps, need not be merged.
bool Tiler::CanPaintInTurn(const DirectTarget& target) const {
  return grid_.IsUpright() && ((cell_->isOpaque && target.alpha == 255) ||
                               (!columnsOverlap_ && place_.bottom - place_.top <= grid_.RowStep()));
}

// Each straight from the cell.
void Tiler::PaintWholeTiles(const DirectTarget& target) const {
  PixelRows pixels = cell_->pixels;
  if (cell_->isOpaque) IgnoreAlpha(pixels.format);
  const PixelTransfer transfer(target.rows.format, pixels.format, target.onOpaqueBackdrop);
  const TileGrid::Area offsets{double(band_.left) - place_.right, double(band_.top) - place_.bottom,
                               double(band_.right) - place_.left,
                               double(band_.bottom) - place_.top};
  grid_.ForEachIn(offsets, [&](double dx, double dy) {
    const int left = int(place_.left + Round(dx)) - pixels.bounds.left;
    const int top = int(place_.top + Round(dy)) - pixels.bounds.top;
    Rect16 area;
    if (IntersectRect(MovedRect(pixels.bounds, left, top), target.band, area))
      transfer.Paint(target.rows, pixels, area, left, top, target.alpha);
  });
}

// A row of tiles at a time.
void Tiler::PaintRowsOfTiles(const DirectTarget& target) const {
  const int height = place_.bottom - place_.top;
  const auto forEachRow = [&](auto visit) {
    grid_.ForEachRow(double(band_.top) - place_.bottom, double(band_.bottom) - place_.top,
                     [&](double dy) {
                       const int top = static_cast<int>(place_.top + Round(dy));
                       const int start = std::max<int>(top, band_.top);
                       const int end = std::min<int>(top + height, band_.bottom);
                       if (start < end) visit(top, start, end);
                     });
  };
  int first = height, last = 0;  // of the cell's rows that show
  forEachRow([&](int top, int start, int end) {
    first = std::min(first, start - top);
    last = std::max(last, end - top);
  });
  if (first >= last) return;

  const ByteBlock strips = RepeatRows(first, last);
  PixelRows rows{Format(), band_, strips.get(), StripBytes()};
  if (cell_->isOpaque && place_.right - place_.left >= grid_.ColumnStep()) IgnoreAlpha(rows.format);
  const PixelTransfer transfer(target.rows.format, rows.format, target.onOpaqueBackdrop);
  forEachRow([&](int top, int start, int end) {
    const Rect16 area{band_.left, static_cast<int16_t>(start), band_.right,
                      static_cast<int16_t>(end)};
    transfer.Paint(target.rows, rows, area, 0, top + first - band_.top, target.alpha);
  });
}

// Some rows of the cell, repeated across the band, where tiles hide or miss one another.
ByteBlock Tiler::RepeatRows(int first, int end) const {
  const int width = band_.right - band_.left, cellWidth = place_.right - place_.left;
  const double step = grid_.ColumnStep();
  const size_t rowBytes = StripBytes(), rows = static_cast<size_t>(end - first);
  ByteBlock strips = NewByteBlock(rowBytes * rows);
  if (!cell_->isOpaque || cellWidth < step) std::memset(strips.get(), 0, rowBytes * rows);

  // What repeats at whole pixels is put together once.
  const bool isPeriodic = !columnsOverlap_ && step == std::floor(step);
  const int period = isPeriodic && step < width ? static_cast<int>(step) : width;
  const PixelRows& cell = cell_->pixels;
  grid_.ForEachColumn(
      double(band_.left) - place_.right, double(band_.left) + period - place_.left, [&](double dx) {
        const int left = static_cast<int>(place_.left + Round(dx)) - band_.left;
        const int start = std::max(left, 0), stop = std::min(left + cellWidth, period);
        if (start >= stop) return;
        const uint8_t* from =
            cell.base + static_cast<size_t>(first) * cell.rowBytes + (start - left) * pixelBytes_;
        uint8_t* to = strips.get() + start * pixelBytes_;
        for (size_t row = 0; row < rows; ++row, from += cell.rowBytes, to += rowBytes)
          std::memcpy(to, from, (stop - start) * pixelBytes_);
      });
  const size_t bytes = width * pixelBytes_;
  for (size_t done = period * pixelBytes_; done < bytes; done *= 2)
    for (uint8_t* row = strips.get(); row < strips.get() + rows * rowBytes; row += rowBytes)
      std::memcpy(row + done, row, std::min(done, bytes - done));
  return strips;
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

bool RepairTileEdges(const PixelRows& cell, const RectF& step, const FloatMatrix& toCell) {
  constexpr int kMostClearEnds = 4;
  const RunBuffer buffer(step, toCell);
  const Run* run = buffer.get();
  Rect16 area;
  if (!run || run->kind != RunKind::Spans || !IntersectRect(run->bounds, cell.bounds, area))
    return false;

  // The step's area is convex: one span a row. An empty one stands above it and one below.
  Vector<RunSpan> spans(area.bottom - area.top + 2, RunSpan{0, 0});
  SpanRows rows(*run, area.top);
  for (size_t i = 1; i + 1 < spans.size(); ++i)
    if (const std::span<const RunSpan> row = rows.Next(); !row.empty())
      spans[i] = {std::max(row.front().start, area.left), std::min(row.back().end, area.right)};

  const size_t pixelBytes = cell.format.bitsPerPixel / 8u;
  const auto pixel = [&](int x, size_t i) {
    return cell.Row(area.top + static_cast<int>(i) - 1) + (x - cell.bounds.left) * pixelBytes;
  };
  int clearEnds = 0;
  for (size_t i = 1; i + 1 < spans.size(); ++i) {
    const auto [start, end] = spans[i];
    if (end - start < 2) continue;
    clearEnds += *pixel(start, i) == 0 && *pixel(start + 1, i) == 0;
    clearEnds += *pixel(end - 1, i) == 0 && *pixel(end - 2, i) == 0;
  }
  if (clearEnds > kMostClearEnds) return false;
  bool hasChanged = false;

  for (size_t i = 1; i + 1 < spans.size(); ++i) {
    const auto [start, end] = spans[i];
    // The inside has neighbours of the area on all four sides.
    const int insideStart = std::max({start + 1, +spans[i - 1].start, +spans[i + 1].start});
    const int insideEnd = std::min({end - 1, +spans[i - 1].end, +spans[i + 1].end});
    for (int x = start; x < end; ++x) {
      if (x == insideStart && insideStart < insideEnd) x = insideEnd;
      uint8_t* bytes = pixel(x, i);
      if (bytes[0] == 0 || bytes[0] == 255) continue;
      if (cell.format.hasShape) bytes[1] = AlphaWithoutShape(cell, x, area.top + int(i) - 1);
      bytes[0] = 255;
      hasChanged = true;
    }
  }
  return hasChanged;
}

}  // namespace olm
