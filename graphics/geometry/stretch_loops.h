// The pixels of RowStretches, written once for vectors of any width (tile_rows.h).
#pragma once

#include <algorithm>
#include <climits>

#include "tile_rows.h"

namespace olm {

// Covers each row of a shape from one first column to one last, kRows quarter rows at a time. Read
// turns the places of both sides into whole columns, PutTile makes pixels of them, and Paint hands
// rectangles to the sink. Narrow shapes collect several bands in the buffer and go out together.
// Wide ones go through PutBand, which merges equal bands, paints long inner stretches without
// pixels and remembers which tiles in the buffer are still full, so the bands must come in order.
template <typename Isa>
class StretchScanner {
  using Rows = typename Isa::Rows;
  static constexpr int kColumns = TileMemory::kColumns, kRows = Rows::kCount;
  static constexpr int kPixels = kColumns / 4, kPixelRows = kRows / 4;

 public:
  [[gnu::flatten]] static void Scan(const StretchScan& scan) { StretchScanner(scan).Run(); }

 private:
  explicit StretchScanner(const StretchScan& scan)
      : scan_(scan),
        counting_(Rows::Load(kCounting.of)),
        tiles_((scan.area.right - scan.area.left + kColumns - 1) / kColumns),
        rows_(scan.area.bottom - scan.area.top),
        rowBytes_(static_cast<size_t>(tiles_ * kPixels) + CoverageBand::kSlack) {}

  void Run() {
    const bool isNarrow = tiles_ <= TileScan::kNarrow;
    constexpr int kStacked = static_cast<int>(TileScan::kStacked);
    for (int row = 0, stacked = 0, next; row < rows_; row = next) {
      Rows starts, ends;
      Read(row, starts, ends);
      next = row + kRows;
      if (!isNarrow) {
        next = PutBand(row, starts, ends);
        continue;
      }
      uint8_t* const band = scan_.pixels + static_cast<size_t>(stacked * kPixelRows) * rowBytes_;
      for (int tile = 0; tile < tiles_; ++tile) PutTile(tile, starts, ends, band);
      if (++stacked < kStacked && next < rows_) continue;
      // The stack is full or the rows are over; `next` lies behind the stack, so its first row is
      // found by going back.
      Paint(0, tiles_, next - stacked * kRows, next, scan_.pixels, rowBytes_);
      stacked = 0;
    }
  }

  // Finds for each row the first covered column, and the one behind the last.
  void Read(int row, Rows& starts, Rows& ends) const {
    // kRows entries are read from `row` on even if fewer rows are left, so the arrays must be
    // readable up to a multiple of kRows.
    const RowStretches::Rows& rows = scan_.rows;
    const auto read = [row](const Fixed* places) { return Rows::Load(places + row); };
    const auto [down, up] = rows.sides;
    const Rows downEntry = read(down.entry), downExit = read(down.exit), upEntry = read(up.entry),
               upExit = read(up.exit);
    const Rows number = counting_ + Rows::All(row);
    // Rows that the sides don't cross get INT_MAX and INT_MIN below, so that rows.least and
    // rows.most alone decide there.
    const Rows isCrossed = (number < Rows::All(rows.end)) & (Rows::All(rows.first - 1) < number);
    const Rows least = Least(Least(downEntry, downExit), Least(upEntry, upExit)),
               most = Most(Most(downEntry, downExit), Most(upEntry, upExit));
    starts = Least(read(rows.least), Choose(isCrossed, least, Rows::All(INT_MAX))) >> 16;
    // Starts are rounded down, ends up: from 2.5 to 5.25 the columns 2 to 5 are covered, as the
    // end becomes 6. An end at exactly 5 stays 5.
    ends =
        (Most(read(rows.most), Choose(isCrossed, most, Rows::All(INT_MIN))) + Rows::All(0xFFFF)) >>
        16;
  }
  static bool IsZero(const Rows& rows) {
    return Isa::IsZero(rows.Joined([](auto a, auto b) { return a | b; }));
  }

  void PutTile(int tile, const Rows& starts, const Rows& ends, uint8_t* band) const {
    const Rows left = Rows::All(tile * kColumns);
    PutPixels<Isa>(From(starts - left) & ~From(ends - left), band + tile * kPixels, rowBytes_);
  }
  static Rows From(const Rows& columns) {
    // A place left of the tile counts as its column 0.
    return Rows::Each([](auto part) { return Isa::Above(part); }, Most(columns, Rows::All(0)));
  }

  // Returns the row behind those that are the same.
  int PutBand(int row, const Rows& starts, const Rows& ends) {
    const int leastStart = Isa::Least(starts), mostStart = Isa::Most(starts),
              leastEnd = Isa::Least(ends), mostEnd = Isa::Most(ends);
    int next = row + kRows;
    // Bands can share one row of pixels only if the rows within them are alike, too.
    if (leastStart == mostStart && leastEnd == mostEnd) {
      for (; next < rows_; next += kRows) {
        Rows nextStarts, nextEnds;
        Read(next, nextStarts, nextEnds);
        if (!IsZero((nextStarts ^ starts) | (nextEnds ^ ends))) break;
      }
    }
    const int first = std::max(leastStart, 0) / kColumns;
    const int end = std::min((std::max(mostEnd, 0) + kColumns - 1) / kColumns, tiles_);
    if (first >= end) return next;
    // Tiles that are covered in all rows.
    const int innerFirst =
        std::clamp((std::max(mostStart, 0) + kColumns - 1) / kColumns, first, end);
    // With 32 columns to a tile, starts from 10 to 40 and ends from 200 to 230 give tiles 0 to 7,
    // of which 2 to 5 are inner.
    const int innerEnd = std::clamp(leastEnd / kColumns, innerFirst, end);
    const size_t rowBytes = next - row > kRows ? 0 : rowBytes_;
    constexpr int kWide = 32;
    const bool isWide = innerEnd - innerFirst >= kWide;
    // The buffer still has the pixels of the last band's inner tiles.
    const int known = isWide ? innerFirst : std::clamp(fullFirst_, innerFirst, end),
              knownEnd = isWide ? innerEnd : std::clamp(fullEnd_, known, std::max(known, innerEnd));
    // Tiles from `known` to `knownEnd` are left alone: after inner tiles 2 to 5, a band with inner
    // tiles 3 to 6 keeps 3 to 5 and puts 6 anew.
    for (int tile = first; tile < known; ++tile) PutTile(tile, starts, ends, scan_.pixels);
    for (int tile = knownEnd; tile < end; ++tile) PutTile(tile, starts, ends, scan_.pixels);
    // A wide band leaves its inner tiles unwritten, so nothing in the buffer counts as full after
    // it.
    fullFirst_ = isWide ? 0 : innerFirst;
    fullEnd_ = isWide ? 0 : innerEnd;
    if (isWide) {
      Paint(first, innerFirst, row, next, scan_.pixels, rowBytes);
      Paint(innerFirst, innerEnd, row, next, nullptr, 0);
      Paint(innerEnd, end, row, next, scan_.pixels, rowBytes);
    } else {
      Paint(first, end, row, next, scan_.pixels, rowBytes);
    }
    return next;
  }

  void Paint(int firstTile, int endTile, int row, int next, const uint8_t* pixels,
             size_t rowBytes) const {
    const int left = scan_.x, top = scan_.y;
    PutVisible(
        {left + firstTile * kPixels, top + row / 4, left + endTile * kPixels, top + next / 4},
        scan_.visible, {{}, pixels ? pixels + firstTile * kPixels : nullptr, rowBytes}, scan_.sink);
  }

  const StretchScan& scan_;
  const Rows counting_;
  const int tiles_, rows_;
  const size_t rowBytes_;
  int fullFirst_ = 0, fullEnd_ = 0;  // tiles whose pixels are all covered
};

}  // namespace olm
