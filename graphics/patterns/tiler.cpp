#include "tiler.h"

#include <cstring>

#include "olm_errors.h"
#include "raster_paint.h"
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

}  // namespace

Tiler::Tiler(const PixelRows& cell, Rect32 place, const TileGrid& grid, const Rect16& band)
    : cell_(cell),
      place_(place),
      grid_(grid),
      band_(band),
      pixelBytes_(cell.format.bitsPerPixel / 8u),
      merge_(cell.format.hasShape ? MergeOf<2>(cell.format.components)
                                  : MergeOf<1>(cell.format.components)) {
  constexpr double kMostTileRowsOnPixel = 256;
  const int height = place.bottom - place.top;
  if (!(height / grid.StepArea() <= kMostTileRowsOnPixel)) throw OLMInternalException();
  rows_.reserve(height);
  for (int y = cell.bounds.top; y < cell.bounds.bottom; ++y) rows_.push_back(Examine(cell.Row(y)));
  if (!grid.IsUpright()) return;

  grid.ForEachColumn(
      double(band.left) - place.right, double(band.right) - place.left,
      [&](double dx) { columns_.push_back(static_cast<int>(place.left + Round(dx))); });
}

Tiler::CellRow Tiler::Examine(const uint8_t* pixels) const {
  CellRow row{0, place_.right - place_.left, true};
  while (row.end > 0 && pixels[(row.end - 1) * pixelBytes_] == 0) --row.end;
  while (row.first < row.end && pixels[row.first * pixelBytes_] == 0) ++row.first;
  for (int i = row.first; i < row.end && row.isOpaque; ++i)
    row.isOpaque = pixels[i * pixelBytes_] == 255;
  return row;
}

// Puts a row of the tile that begins at `left` on `to`, which holds `count` pixels from `x` on.
inline void Tiler::Stamp(int cellRow, int64_t left, int x, int count, uint8_t* to) const {
  const CellRow& row = rows_[cellRow];
  const int64_t first = std::max<int64_t>(left + row.first, x);
  const int64_t end = std::min<int64_t>(left + row.end, x + count);
  if (first >= end) return;
  const uint8_t* from = cell_.base + cellRow * cell_.rowBytes + (first - left) * pixelBytes_;
  to += (first - x) * pixelBytes_;
  if (row.isOpaque)
    std::memcpy(to, from, (end - first) * pixelBytes_);
  else
    merge_(from, to, static_cast<int>(end - first));
}

size_t Tiler::KeptRowBytes() const {
  return (band_.right - band_.left) * pixelBytes_ + RowRequest::kSlack;
}

const uint8_t* Tiler::RepeatedRow(int cellRow) {
  const size_t rowBytes = KeptRowBytes();
  CellRow& row = rows_[cellRow];
  if (row.kept >= 0) return &kept_[row.kept * rowBytes];

  if (kept_.empty())
    kept_.reserve(rowBytes * std::min<size_t>(rows_.size(), band_.bottom - band_.top));
  const size_t start = kept_.size();
  kept_.insert(kept_.end(), rowBytes, 0);
  row.kept = static_cast<int>(start / rowBytes);
  for (const int left : columns_)
    Stamp(cellRow, left, band_.left, band_.right - band_.left, &kept_[start]);
  row.coversBand = row.isOpaque && row.end - row.first >= std::ceil(grid_.ColumnStep());
  return &kept_[start];
}

// Of an upright grid: visit(number) for each row of the cell that puts something on row y.
template <typename Visit>
void Tiler::ForCellRowsAt(int y, Visit visit) const {
  grid_.ForEachRow(y + 0.25 - place_.bottom, y + 0.75 - place_.top, [&](double dy) {
    const int64_t cellRow = y - (place_.top + Round(dy));
    if (cellRow >= 0 && cellRow < std::ssize(rows_) && rows_[cellRow].end > 0)
      visit(static_cast<int>(cellRow));
  });
}

int Tiler::OnlyCellRowAt(int y) const {
  int count = 0, found = -1;
  ForCellRowsAt(y, [&](int cellRow) { ++count, found = cellRow; });
  return count == 1 ? found : -1;
}

const uint8_t* Tiler::UprightRow(int x, int y, int count, uint8_t* buffer) {
  const size_t offset = (x - band_.left) * pixelBytes_;
  if (const int only = OnlyCellRowAt(y); only >= 0) return RepeatedRow(only) + offset;
  std::memset(buffer, 0, count * pixelBytes_);
  ForCellRowsAt(y, [&](int cellRow) {
    const uint8_t* pixels = RepeatedRow(cellRow) + offset;
    if (rows_[cellRow].coversBand)
      std::memcpy(buffer, pixels, count * pixelBytes_);
    else
      merge_(pixels, buffer, count);
  });
  return buffer;
}

PixelRows Tiler::Rows(int y) {
  PixelRows rows{cell_.format, band_, nullptr, KeptRowBytes()};
  rows.bounds.top = static_cast<int16_t>(y);
  const int first = grid_.IsUpright() ? OnlyCellRowAt(y) : -1;
  int count = 1;
  if (first < 0) {
    row_.resize(rows.rowBytes);
    rows.base = row_.data();
    Row(band_.left, y, band_.right - band_.left, rows.base);
  } else {
    RepeatedRow(first);
    const CellRow& top = rows_[first];
    for (; y + count < band_.bottom; ++count) {
      const int next = OnlyCellRowAt(y + count);
      if (next < 0) break;
      RepeatedRow(next);
      if (rows_[next].kept != top.kept + count || rows_[next].coversBand != top.coversBand) break;
    }
    rows.base = &kept_[top.kept * rows.rowBytes];
    if (top.coversBand && pixelBytes_ == 4 && !rows.format.hasShape) rows.format.hasAlpha = false;
  }
  rows.bounds.bottom = static_cast<int16_t>(y + count);
  return rows;
}

const uint8_t* Tiler::Row(int x, int y, int count, uint8_t* buffer) {
  if (grid_.IsUpright()) return UprightRow(x, y, count, buffer);
  std::memset(buffer, 0, count * pixelBytes_);
  const TileGrid::Area offsets{double(x) - place_.right, y + 0.25 - place_.bottom,
                               double(x) + count - place_.left, y + 0.75 - place_.top};
  grid_.ForEachIn(offsets, [&](double dx, double dy) {
    const int64_t cellRow = y - (place_.top + Round(dy));
    if (cellRow >= 0 && cellRow < std::ssize(rows_))
      Stamp(static_cast<int>(cellRow), place_.left + Round(dx), x, count, buffer);
  });
  return buffer;
}

// ---- Seams ----

void RepairTileEdges(const PixelRows& cell, const RectF& step, const FloatMatrix& toCell) {
  constexpr int kMostClearEnds = 4;
  const RunBuffer buffer(step, toCell);
  const Run* run = buffer.get();
  Rect16 area;
  if (!run || run->kind != RunKind::Spans || !IntersectRect(run->bounds, cell.bounds, area)) return;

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
  if (clearEnds > kMostClearEnds) return;

  for (size_t i = 1; i + 1 < spans.size(); ++i) {
    const auto [start, end] = spans[i];
    // The inside has neighbours of the area on all four sides.
    const int insideStart = std::max({start + 1, +spans[i - 1].start, +spans[i + 1].start});
    const int insideEnd = std::min({end - 1, +spans[i - 1].end, +spans[i + 1].end});
    for (int x = start; x < end; ++x) {
      if (x == insideStart && insideStart < insideEnd) x = insideEnd;
      uint8_t* bytes = pixel(x, i);
      if (bytes[0] == 0) continue;
      if (cell.format.hasShape) bytes[1] = AlphaWithoutShape(cell, x, area.top + int(i) - 1);
      bytes[0] = 255;
    }
  }
}

}  // namespace olm
