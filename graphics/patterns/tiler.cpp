/*
 * Repeats a drawn cell over a band in one of two ways, chosen by the constructor. With columns and
 * rows, PlanStrips finds the cell row for each band row, and StripOf lays that cell row out across
 * the band once and keeps it. With a map, MapRow gathers the pixels afresh for each row. Callers
 * take single rows from Row or let PaintDirect paint the band, by pieces or by blocks of rows.
 */
#include "tiler.h"

#include <cstring>

#include "pixel_transfer.h"

namespace olm {
namespace {

// Opaque pixels of four bytes are copied faster when their alpha counts as a spare byte.
void IgnoreAlpha(PixelFormat& format) {
  if (format.bitsPerPixel == 32) format.hasAlpha = false;
}

}  // namespace

// cell_ is declared before pixelBytes_ and so is set first; Format() reads the member, as the
// parameter has been moved from.
Tiler::Tiler(std::shared_ptr<const DrawnCell> cell, Vector<Piece> columns, Vector<Piece> rows,
             const Rect16& band)
    : cell_(std::move(cell)),
      band_(band),
      pixelBytes_(Format().bitsPerPixel / 8u),
      columns_(std::move(columns)),
      rows_(std::move(rows)) {}

Tiler::Tiler(std::shared_ptr<const DrawnCell> cell, const StepMap& map, const Rect16& band)
    : cell_(std::move(cell)), band_(band), pixelBytes_(Format().bitsPerPixel / 8u), map_(map) {}

// ---- Rows ----

size_t Tiler::StripBytes() const {
  return (band_.right - band_.left) * pixelBytes_ + RowRequest::kSlack;
}

void Tiler::PlanStrips() {
  if (!cellRowAt_.empty()) return;
  cellRowAt_.resize(band_.bottom - band_.top);
  // A piece with start = 10 and from = 3 puts cell row 3 + 2 = 5 on band row 12.
  for (const auto& [start, end, from] : rows_)
    for (int y = std::max<int>(start, band_.top); y < std::min<int>(end, band_.bottom); ++y)
      cellRowAt_[y - band_.top] = from + (y - start);
  stripOfRow_.resize(cell_->rows.size());
  // StripOf hands out pointers into strips_, so growing must not move it. Each cell row gets at
  // most one strip and each band row needs one, so the smaller count is enough.
  strips_.reserve(StripBytes() * std::min(cell_->rows.size(), cellRowAt_.size()));
}

const uint8_t* Tiler::StripOf(int cellRow) {
  const size_t bytes = StripBytes();
  Strip& strip = stripOfRow_[cellRow];
  if (strip.place >= 0) return &strips_[strip.place * bytes];

  const size_t start = strips_.size();
  strips_.insert(strips_.end(), bytes, 0);
  const PixelRows& pixels = cell_->pixels;
  const uint8_t* row = pixels.base + cellRow * pixels.rowBytes;
  for (const auto& [left, right, from] : columns_) {
    const int x = std::max<int>(left, band_.left), end = std::min<int>(right, band_.right);
    if (x < end)
      std::memcpy(&strips_[start + (x - band_.left) * pixelBytes_],
                  row + (from + x - left) * pixelBytes_, (end - x) * pixelBytes_);
  }
  const DrawnCell::Row& examined = cell_->rows[cellRow];
  // isOpaque speaks for the columns from examined.first to examined.end, so the strip counts as
  // opaque only if these span the cell's whole width.
  const bool isWhole = examined.end - examined.first == pixels.bounds.right - pixels.bounds.left;
  strip = {static_cast<int>(start / bytes), examined.isOpaque && isWhole};
  return &strips_[start];
}

void Tiler::MapRow(int x, int y, int count, uint8_t* to) const {
  const PixelRows& pixels = cell_->pixels;
  const Rect32 bounds = RectCast<int32_t>(pixels.bounds);
  map_->ForRow(x, y, count, [&](int i, int length, int column, int row) {
    uint8_t* const first = to + i * pixelBytes_;
    if (Contains(bounds, {column, row, column + length, row + 1}))
      std::memcpy(first, pixels.Row(row) + (column - pixels.bounds.left) * pixelBytes_,
                  length * pixelBytes_);
    else  // a matrix of numbers that leave no place for rounding
      std::memset(first, 0, length * pixelBytes_);
  });
}

// With a map the pixels are written to `buffer`; otherwise it stays untouched and the result
// points into strips_.
const uint8_t* Tiler::Row(int x, int y, int count, uint8_t* buffer) {
  if (map_) {
    MapRow(x, y, count, buffer);
    return buffer;
  }
  PlanStrips();
  return StripOf(cellRowAt_[y - band_.top]) + (x - band_.left) * pixelBytes_;
}

// ---- The whole band at once ----

bool Tiler::PaintDirect(const DirectTarget& target) {
  constexpr int kWideCell = 64;      // in pixels: narrower ones are quicker as strips,
  constexpr size_t kFewPieces = 16;  // unless there are only so many
  if (!target.run.IsRect()) return false;
  // In a band 640 wide, up to 11 columns are painted as pieces, since 11 * 64 = 640 + 64.
  if (!map_ && (columns_.size() * rows_.size() <= kFewPieces ||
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

// Paints each piece straight from the cell.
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
      // The shift takes cell pixels to their place in the fill: with start = 100, from = 4 and
      // bounds.left = 2, the cell's column 6 moves by 94 to 100.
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
  int count = 1;
  if (map_) {
    constexpr size_t kMostBytes = 0x4000;  // which stay in the nearest cache
    // Rows of 3000 bytes give 16384 / 3000 = 5 of them; a row longer than kMostBytes gives 0,
    // which is raised to 1.
    count = std::clamp(static_cast<int>(kMostBytes / rows.rowBytes), 1, band_.bottom - y);
    block_.resize(rows.rowBytes * count);
    rows.base = block_.data();
    for (int i = 0; i < count; ++i)
      MapRow(band_.left, y + i, band_.right - band_.left, rows.base + i * rows.rowBytes);
    if (cell_->isOpaque) IgnoreAlpha(rows.format);
  } else {
    PlanStrips();
    const int first = cellRowAt_[y - band_.top];
    StripOf(first);
    const Strip top = stripOfRow_[first];
    for (; y + count < band_.bottom; ++count) {
      const int next = cellRowAt_[y + count - band_.top];
      if (stripOfRow_[next].place < 0) StripOf(next);
      const Strip& strip = stripOfRow_[next];
      // New strips are appended, so rows made one after another lie together. When a cell of 3
      // rows repeats, the fourth band row finds strip 0 where strip 3 is needed, and the block
      // ends.
      if (strip.place != top.place + count || strip.isOpaque != top.isOpaque) break;
    }
    rows.base = &strips_[top.place * rows.rowBytes];
    if (top.isOpaque) IgnoreAlpha(rows.format);
  }
  rows.bounds.bottom = static_cast<int16_t>(y + count);
  return rows;
}

}  // namespace olm
