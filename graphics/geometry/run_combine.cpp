// Intersection and union of runs.
//
// Bitmaps meet bitmaps and spans as bits, and everything else goes from change to change: a cursor
// over a row of either run knows the column of its next change and the coverage up to there.

#include <algorithm>
#include <bit>
#include <climits>
#include <cstring>

#include "alpha_tables.h"
#include "entry_writer.h"
#include "olm_errors.h"
#include "run.h"
#include "run_row_index.h"

namespace olm {
namespace {

// ---- Cursors over one row ----

class SpanCursor {
 public:
  explicit SpanCursor(std::span<const RunSpan> spans)
      : next_(spans.data()), end_(next_ + spans.size()) {
    Load();
  }
  int column = INT_MAX;  // of the next change
  uint8_t coverage = 0;

  // Crosses the change at `column`, after which `coverage` holds up to the new `column`. Callers
  // must not step once `column` is INT_MAX, since that would read a span past the last one.
  void Step() {
    const int at = column;
    // Flips between 0 and 255, the only two values a span row has.
    coverage = ~coverage;
    if (coverage)
      column = next_++->end;
    else
      Load();
    // With {0, 4} and {4, 8} the end at 4 loads a start at 4, so a second step enters the next
    // span at once and the caller sees no change until 8. Without it, one column would be reported
    // twice.
    if (column == at) Step();  // spans that touch
  }

 private:
  void Load() { column = next_ == end_ ? INT_MAX : next_->start; }
  const RunSpan *next_, *end_;
};

class CoverageCursor {
 public:
  explicit CoverageCursor(std::span<const CoverageEntry> entries)
      : next_(entries.data()), end_(next_ + entries.size()) {
    Load();
  }
  int column = INT_MAX;
  uint8_t coverage = 0;

  // An entry makes two changes, one to `at` for its own column and one to `after` for the columns
  // behind it. Entries {3, 100, 255} and {7, 50, 0} give 100 from 3, 255 from 4, 50 from 7 and 0
  // from 8. `next_` moves on only with the second change, so comparing the columns tells which of
  // the two is due.
  void Step() {
    if (column == next_->column) {
      coverage = next_->at;
      ++column;
    } else {
      coverage = next_++->after;
      // The next entry may begin where this one ends.
      if (next_ != end_ && next_->column == column) {
        coverage = next_->at;
        ++column;
      } else {
        Load();
      }
    }
  }

 private:
  void Load() { column = next_ == end_ ? INT_MAX : next_->column; }
  const CoverageEntry *next_, *end_;
};

// ---- Rows of a run, whatever its kind ----

// The stretches of set bits in a row.
void FindSpans(const uint8_t* bits, int left, int right, Vector<RunSpan>& spans) {
  // Expects the highest bit of a byte to be the leftmost pixel. For the byte 0x1C in a row from 10
  // to 18, the first set bit is at 3 and the next clear one at 6, which gives the span {13, 16}.
  spans.clear();
  const int width = right - left;
  const auto next = [&](int x, bool set) {  // the next column of that kind
    while (x < width) {
      const unsigned byte = set ? bits[x >> 3] : static_cast<uint8_t>(~bits[x >> 3]);
      const unsigned rest = byte & 0xFFu >> (x & 7);
      // Bits past the width may be set, so a hit there is cut back to `width`, which ends the
      // search.
      if (rest) return std::min((x & ~7) + std::countl_zero(static_cast<uint8_t>(rest)), width);
      x = (x | 7) + 1;
    }
    return width;
  };
  for (int start = next(0, true); start < width;) {
    const int end = next(start, false);
    spans.push_back({static_cast<int16_t>(left + start), static_cast<int16_t>(left + end)});
    start = next(end, true);
  }
}

// A bitmap row by row as spans.
class BitmapSpanRows {
 public:
  BitmapSpanRows(const Run& run, int row) : run_(run), bits_(GetBitmapRows(run)), row_(row) {}
  // The result views `spans_` and holds only until the next call. Rows above or below the bitmap
  // are empty, and the check comes before the subtraction because a negative row would wrap as
  // size_t.
  std::span<const RunSpan> Next() {
    const int row = row_++;
    if (row < run_.bounds.top || row >= run_.bounds.bottom) return {};
    FindSpans(bits_.bits + static_cast<size_t>(row - run_.bounds.top) * bits_.rowBytes,
              run_.bounds.left, run_.bounds.right, spans_);
    return spans_;
  }
  // No repeats are ever reported, so CombineRows reads a bitmap one row at a time and Skip() has
  // nothing to do.
  int Repeats() const { return 0; }
  void Skip(int) {}

 private:
  const Run& run_;
  const BitmapRows bits_;
  int row_;
  Vector<RunSpan> spans_;
};

// ---- Coverage ----

struct Product {
  uint8_t operator()(unsigned a, unsigned b) const { return MulAlpha(a, b); }
};
struct Union {
  uint8_t operator()(unsigned a, unsigned b) const {
    // Nothing and full coverage return exact results, without rounding.
    if (a == 255 || b == 0) return static_cast<uint8_t>(a);
    if (b == 255 || a == 0) return static_cast<uint8_t>(b);
    // Takes a + b - a * b / 255 with a multiplication and a shift for the division. 128 and 128
    // give 256 - 64 = 192, and 254 and 254 give 508 - 253 = 255. Even 255 * 255 * 66049 still fits
    // in 32 unsigned bits.
    return static_cast<uint8_t>(a + b - (a * b * 66049 >> 24));
  }
};

template <typename A, typename B, typename Combine>
void CombineRow(A a, B b, int left, int right, Combine combine, EntryWriter& entries) {
  for (int column; (column = std::min(a.column, b.column)) < right;) {
    // Both cursors step before anything is written, so changes in the same column become one
    // entry.
    if (a.column == column) a.Step();
    if (b.column == column) b.Step();
    // Of the changes up to `left` only the last one counts, and it is written at `left`. With
    // `left` at 10 and changes at 4, 7 and 12, the one at 4 is passed over and the one at 7 is set
    // at 10.
    if (column < left && std::min(a.column, b.column) <= left) continue;
    entries.Set(std::max(column, left), combine(a.coverage, b.coverage));
  }
  // Closes the row, as a cursor may still be inside at the right bound.
  entries.Set(right, 0);
}

CoverageCursor Cursor(std::span<const CoverageEntry> entries) { return CoverageCursor(entries); }
SpanCursor Cursor(std::span<const RunSpan> spans) { return SpanCursor(spans); }

// Rows that are the same in both runs are combined once. Empty ones at the top and the bottom are left
// out.
template <typename RowsA, typename RowsB, typename Combine>
RunRef CombineRows(RowsA a, RowsB b, const Rect16& bounds, Combine combine) {
  constexpr int kMostRepeats = 32766;  // of a row that the builder takes at once
  CoverageRunBuilder run(bounds.top);
  for (int y = bounds.top; y < bounds.bottom;) {
    const auto rowA = a.Next();
    const auto rowB = b.Next();
    // If one run repeats its row 5 times more and the other 2 times, one combined row is added for
    // 3 rows. The third limit keeps the result from passing the bottom of `bounds`.
    const int repeats = std::min({a.Repeats(), b.Repeats(), bounds.bottom - y - 1, kMostRepeats});
    a.Skip(repeats);
    b.Skip(repeats);
    y += repeats + 1;
    // A span or an entry makes at most two changes, and the closing 0 at the right bound is one
    // more.
    EntryWriter entries(run.NextEntries(2 * (rowA.size() + rowB.size()) + 1));
    CombineRow(Cursor(rowA), Cursor(rowB), bounds.left, bounds.right, combine, entries);
    run.AddRow(entries.Entries(), repeats + 1);
  }
  return run.Finish();
}

template <typename Combine>
RunRef CombineCoverage(const RunRowIterator& rows, const Run& other, const Rect16& bounds,
                       Combine combine) {
  // Turns the kind, known only at run time, into a type of rows, so that the loops in CombineRows
  // are compiled for each pairing.
  switch (other.kind) {
    case RunKind::Coverage:
      return CombineRows(rows, RunRowIterator(other, bounds.top), bounds, combine);
    case RunKind::Spans:
      return CombineRows(rows, SpanRows(other, bounds.top), bounds, combine);
    case RunKind::Bitmap:
      return CombineRows(rows, BitmapSpanRows(other, bounds.top), bounds, combine);
  }
  throw OLMInternalException();
}

// One of the two is a coverage run.
template <typename Combine>
RunRef CombineCoverage(const Run& a, const Run& b, const Rect16& bounds, Combine combine) {
  // The coverage run always goes first, whichever argument it was, so `combine` must give the same
  // for (a, b) and (b, a).
  const bool isFirst = a.kind == RunKind::Coverage;
  return CombineCoverage(RunRowIterator(isFirst ? a : b, bounds.top), isFirst ? b : a, bounds,
                         combine);
}

// ---- Spans ----

// The spans in which both or either are inside.
template <bool kBoth>
void CombineSpans(SpanCursor a, SpanCursor b, Vector<RunSpan>& spans) {
  // An edge is written only where the combined state flips. The spans {0, 6} and {4, 10} give {0,
  // 10} for either and {4, 6} for both. A span is pushed with its end open, and the next flip
  // fills that in.
  spans.clear();
  bool inside = false;
  for (int column; (column = std::min(a.column, b.column)) != INT_MAX;) {
    if (a.column == column) a.Step();
    if (b.column == column) b.Step();
    const bool now = kBoth ? a.coverage & b.coverage : a.coverage | b.coverage;
    if (now == inside) continue;
    inside = now;
    if (inside)
      spans.push_back({static_cast<int16_t>(column), 0});
    else
      spans.back().end = static_cast<int16_t>(column);
  }
}

template <bool kBoth, typename RowsA, typename RowsB>
RunRef CombineSpanRows(RowsA a, RowsB b, const Rect16& bounds) {
  SpanRunBuilder run(bounds.top);
  Vector<RunSpan> spans;
  for (int y = bounds.top; y < bounds.bottom; ++y) {
    // CombineSpans isn't told the bounds and clips nothing, so the spans of each run must lie
    // within that run's own bounds.
    CombineSpans<kBoth>(SpanCursor(a.Next()), SpanCursor(b.Next()), spans);
    run.AddRow(spans);
  }
  return run.Finish(bounds.left, bounds.right);
}

// ---- Bitmaps ----

// The row of a bitmap from column `left` on, with the bits moved to its start.
class BitWindow {
 public:
  // `top` and `left` must not lie before the run's bounds, as the differences are taken as size_t.
  BitWindow(const Run& run, int top, int left)
      : rows_(GetBitmapRows(run)),
        row_(rows_.bits + static_cast<size_t>(top - run.bounds.top) * rows_.rowBytes),
        first_(static_cast<size_t>(left - run.bounds.left) >> 3),
        shift_((left - run.bounds.left) & 7) {}

  uint8_t Byte(size_t i) const {
    const size_t at = first_ + i;
    // The last byte of a row has no successor to borrow bits from, and reading on would leave the
    // row, or the bitmap in its last row.
    const unsigned next = at + 1 < rows_.rowBytes ? row_[at + 1] : 0;
    // Joins two bytes and takes the eight bits from `shift_` on. With a shift of 3, 0x1F and 0xE0
    // become 0x1FE0, then 0xFF00, and the result is 0xFF. The cast drops what was shifted out on
    // the left.
    return static_cast<uint8_t>((row_[at] << 8 | next) << shift_ >> 8);
  }
  void NextRow() { row_ += rows_.rowBytes; }

 private:
  const BitmapRows rows_;
  const uint8_t* row_;
  const size_t first_;
  const int shift_;
};

// Clears columns from `start` up to but not including `end`, and does nothing if `end` isn't
// greater, which IntersectBitmap relies on. From 3 to 20 it clears 3 to 7 one by one, then a whole
// byte, then 16 to 19.
void ClearBits(uint8_t* row, int start, int end) {
  for (; start < end && start & 7; ++start)
    row[start >> 3] &= static_cast<uint8_t>(~(0x80 >> (start & 7)));
  for (; start + 8 <= end; start += 8) row[start >> 3] = 0;
  for (; start < end; ++start) row[start >> 3] &= static_cast<uint8_t>(~(0x80 >> (start & 7)));
}

// `other` has to be a bitmap or spans. RunIntersect sends coverage elsewhere before it gets here.
RunRef IntersectBitmap(const Run& bitmap, const Run& other, const Rect16& bounds) {
  RunRef run = NewBitmapRun(bounds);
  const size_t rowBytes = GetBitmapRows(*run).rowBytes;
  const int width = bounds.right - bounds.left;
  const size_t bytes = static_cast<size_t>(width + 7) >> 3;
  auto* row = reinterpret_cast<uint8_t*>(run->Bytes() + 24);

  BitWindow window(bitmap, bounds.top, bounds.left);
  if (other.kind == RunKind::Bitmap) {
    BitWindow second(other, bounds.top, bounds.left);
    for (int y = bounds.top; y < bounds.bottom; ++y, row += rowBytes) {
      for (size_t i = 0; i < bytes; ++i) row[i] = window.Byte(i) & second.Byte(i);
      // The last byte can carry bits from beyond the right bound. With a width of 13 these are
      // bits 13 to 15.
      ClearBits(row, width, static_cast<int>(8 * bytes));
      window.NextRow();
      second.NextRow();
    }
    return run;
  }
  SpanRows rows(other, bounds.top);
  for (int y = bounds.top; y < bounds.bottom; ++y, row += rowBytes) {
    for (size_t i = 0; i < bytes; ++i) row[i] = window.Byte(i);
    window.NextRow();
    // Columns before `done` are settled. With bounds from 10 to 30 and spans {5, 14} and {20, 40},
    // columns 0 to 3 stay, 4 to 9 are cleared, 10 to 19 stay and the spare bits 20 to 23 are
    // cleared.
    int done = 0;
    for (const RunSpan& span : rows.Next()) {
      // A span to the right would have ClearBits write past the row, and one to the left would
      // make `done` negative.
      if (span.end <= bounds.left || span.start >= bounds.right) continue;
      ClearBits(row, done, span.start - bounds.left);
      done = std::min(span.end - bounds.left, width);
    }
    ClearBits(row, done, static_cast<int>(8 * bytes));
  }
  return run;
}

}  // namespace

// ---- Any two runs ----

RunRef RunIntersect(const Run& a, const Run& b) {
  Rect16 common;
  if (!IntersectRect(a.bounds, b.bounds, common)) return NewRectRun({});
  if (a.IsRect() && b.IsRect()) return NewRectRun(common);
  // The rectangle encloses all of the other run, so nothing is cut off. A rectangle that cuts
  // through it takes the row by row ways below.
  if (b.IsRect() && a.bounds == common) return CopyRun(a);
  if (a.IsRect() && b.bounds == common) return CopyRun(b);
  // Has to come before the bitmap cases, because IntersectBitmap can't read coverage.
  if (a.kind == RunKind::Coverage || b.kind == RunKind::Coverage)
    return CombineCoverage(a, b, common, Product());
  if (a.kind == RunKind::Bitmap) return IntersectBitmap(a, b, common);
  if (b.kind == RunKind::Bitmap) return IntersectBitmap(b, a, common);
  return CombineSpanRows<true>(SpanRows(a, common.top), SpanRows(b, common.top), common);
}

RunRef RunIntersect(RunRowIndex& index, const Run& other) {
  // The index saves the walk from the run's top to the first common row. If they are the same row
  // there is nothing to save, and spans with a bitmap go through IntersectBitmap, which takes
  // runs. The index must hold a run of spans or coverage, as From() has rows for these two.
  const Run& run = index.GetRun();
  Rect16 common;
  if (!IntersectRect(run.bounds, other.bounds, common) || common.top == run.bounds.top ||
      (run.kind == RunKind::Spans && other.kind == RunKind::Bitmap))
    return RunIntersect(run, other);
  const int top = common.top;
  if (run.kind == RunKind::Coverage)
    return CombineCoverage(index.From<RunRowIterator>(top), other, common, Product());
  if (other.kind == RunKind::Coverage)
    return CombineRows(RunRowIterator(other, top), index.From<SpanRows>(top), common, Product());
  return CombineSpanRows<true>(index.From<SpanRows>(top), SpanRows(other, top), common);
}

RunRef RunTouched(const Run& coverage) {
  const Rect16& bounds = coverage.bounds;
  SpanRunBuilder run(bounds.top);
  RunRowIterator rows(coverage, bounds.top);
  Vector<RunSpan> spans;
  for (int y = bounds.top; y < bounds.bottom; ++y) {
    spans.clear();
    bool inside = false;
    for (CoverageCursor cursor(rows.Next()); cursor.column != INT_MAX;) {
      // Read before Step(), which moves the cursor on to the following change.
      const auto column = static_cast<int16_t>(cursor.column);
      cursor.Step();
      if (std::exchange(inside, cursor.coverage > 0) == inside) continue;
      if (inside)
        spans.push_back({column, 0});
      else
        spans.back().end = column;
    }
    run.AddRow(spans);
  }
  return run.Finish(bounds.left, bounds.right);
}

namespace {

int64_t Area(const Rect16& rect) {
  // The sides can reach 65535 each, and their product doesn't fit in 32 bits.
  return int64_t{rect.right - rect.left} * (rect.bottom - rect.top);
}

RunRef BitmapToSpanList(const Run& bitmap) {
  const Rect16& bounds = bitmap.bounds;
  SpanRunBuilder run(bounds.top);
  BitmapSpanRows rows(bitmap, bounds.top);
  for (int y = bounds.top; y < bounds.bottom; ++y) run.AddRow(rows.Next());
  return run.Finish(bounds.left, bounds.right);
}

}  // namespace

RunRef RunUnion(const Run& a, const Run& b) {
  const Rect16 &ra = a.bounds, &rb = b.bounds;
  // Empty runs are settled first, so that their bounds never enter UnionRect.
  if (ra.IsEmpty() && rb.IsEmpty()) return NewEmptyRun();
  if (rb.IsEmpty()) return CopyRun(a);
  if (ra.IsEmpty()) return CopyRun(b);
  const Rect16 bounds = UnionRect(ra, rb);
  if ((a.IsRect() && Contains(ra, rb)) || (b.IsRect() && Contains(rb, ra)))
    return NewRectRun(bounds);
  if (a.IsRect() && b.IsRect()) {
    Rect16 common;
    IntersectRect(ra, rb, common);
    // The union of two rectangles is one itself if they fill its bounds. {0, 0, 10, 10} and {5, 0,
    // 20, 10} have 100 + 150 - 50 = 200 pixels, as many as {0, 0, 20, 10}.
    if (Area(bounds) == Area(ra) + Area(rb) - Area(common)) return NewRectRun(bounds);
  }

  if (a.kind == RunKind::Bitmap || b.kind == RunKind::Bitmap) {
    const auto withoutBits = [](const Run& run) {
      return run.kind == RunKind::Bitmap ? BitmapToSpanList(run) : CopyRun(run);
    };
    // This goes one level deep, since neither run is a bitmap any more. Starting over also lets a
    // bitmap that turned out empty or rectangular take the short ways above.
    return RunUnion(*withoutBits(a), *withoutBits(b));
  }
  if (a.kind == RunKind::Coverage || b.kind == RunKind::Coverage)
    return CombineCoverage(a, b, bounds, Union());
  return CombineSpanRows<false>(SpanRows(a, bounds.top), SpanRows(b, bounds.top), bounds);
}

}  // namespace olm
