/*
 * Answers whether a rectangle lies wholly inside a run, and multiplies pixels by the run's
 * coverage, without walking from its top each time. Marked positions, the widest inner stretch of
 * each row and bands of rows as bytes are built up as calls need them, so asking changes the
 * index. Narrow() reads rows from the run at first and adds up what that costs. Once a band has
 * cost as much as making it would, CoverageOf() makes it and later calls multiply by it. The run
 * must stay unchanged throughout.
 */
#include "run_row_index.h"

#include <algorithm>
#include <cstring>

#include "alpha_tables.h"
#include "wide_vectors.h"

namespace olm {
namespace {

constexpr int kRowsPerMark = 4;

// Calls visit(start, end) for the stretches of a row that are wholly inside.
template <typename Visit>
void ForInner(std::span<const RunSpan> spans, Visit visit) {
  for (const RunSpan& span : spans) visit(span.start, span.end);
}

template <typename Visit>
void ForInner(std::span<const CoverageEntry> entries, Visit visit) {
  for (size_t i = 0; i + 1 < entries.size(); ++i) {
    const CoverageEntry &entry = entries[i], &next = entries[i + 1];
    // The pixels of both entries belong to the stretch only if they are full themselves. {3, 100,
    // 255} and {7, 50, 0} give 4 to 7, and with 255 instead of 50 it would be 4 to 8. Between
    // neighbouring columns the stretch can be empty.
    if (entry.after == 255) visit(entry.column + (entry.at != 255), next.column + (next.at == 255));
  }
}

// Calls visit(start, end, coverage) for all of a row that isn't empty.
template <typename Visit>
void ForStretches(std::span<const RunSpan> spans, Visit visit) {
  for (const RunSpan& span : spans) visit(span.start, span.end, 255);
}

template <typename Visit>
void ForStretches(std::span<const CoverageEntry> entries, Visit visit) {
  // The `after` of the last entry isn't visited, so the row counts as empty from there on.
  for (size_t i = 0; i < entries.size(); ++i) {
    const CoverageEntry& entry = entries[i];
    visit(entry.column, entry.column + 1, entry.at);
    if (i + 1 < entries.size()) visit(entry.column + 1, entries[i + 1].column, entry.after);
  }
}

// Returns how many spans or entries were read.
template <typename Rows>
size_t NarrowRows(Rows rows, const Rect16& area, uint8_t* coverage, size_t rowBytes) {
  const int width = area.right - area.left;
  size_t read = 0;
  for (int y = area.top; y < area.bottom; ++y, coverage += rowBytes) {
    // Pixels before `done` are final. In an area from 10 to 30 with the span {12, 15}, pixels 0
    // and 1 are cleared, 2 to 4 stay and 5 to 19 are cleared at the end. Stretches must come in
    // ascending order.
    int done = 0;
    const auto clear = [&](int end) {
      std::memset(coverage + done, 0, static_cast<size_t>(end - done));
    };
    const auto row = rows.Next();
    read += row.size();
    ForStretches(row, [&](int from, int to, uint8_t factor) {
      const int start = std::max(from - area.left, done), end = std::min(to - area.left, width);
      if (start >= end) return;
      if (start > done) clear(start);
      if (factor != 255)
        for (int i = start; i < end; ++i) coverage[i] = MulAlpha(coverage[i], factor);
      done = end;
    });
    if (done < width) clear(width);
  }
  return read;
}

template <typename Rows>
bool CoversRows(Rows rows, const Rect16& rect) {
  for (int y = rect.top; y < rect.bottom; ++y) {
    bool covers = false;
    // One stretch alone has to reach across the rectangle, as neighbouring ones aren't joined.
    ForInner(rows.Next(),
             [&](int start, int end) { covers |= start <= rect.left && end >= rect.right; });
    if (!covers) return false;
  }
  return true;
}

}  // namespace

template <typename Rows>
Rows RunRowIndex::From(int row) {
  // Rows below the run count as its bottom, so a far row can't make the marks grow without end.
  // Rows above it give a negative number and are left to the iterator's constructor.
  const int below = std::min<int>(row, run_.bounds.bottom) - run_.bounds.top;
  if (below < kRowsPerMark) return Rows(run_, row);
  auto& marks = std::get<Vector<Rows>>(marks_);
  if (marks.empty()) marks.emplace_back(run_, run_.bounds.top);
  // In a run from row 10, row 21 is 11 below the top. Mark 2 stands at row 18, and three more rows
  // are read from there.
  const auto mark = static_cast<size_t>(below / kRowsPerMark);
  while (marks.size() <= mark) {
    // A copy, since the mark itself has to stay where it is.
    Rows next = marks.back();
    for (int i = 0; i < kRowsPerMark; ++i) next.Next();
    marks.push_back(next);
  }
  Rows rows = marks[mark];
  for (int i = 0; i < below % kRowsPerMark; ++i) rows.Next();
  return rows;
}
// run_combine.cpp calls From() with these two types but can't see the template's body, so linking
// needs them here.
template SpanRows RunRowIndex::From(int);
template RunRowIterator RunRowIndex::From(int);

template <typename Rows>
void RunRowIndex::FindInner(int bottom) {
  // `inner_` has one stretch for each row from the top on, and its size tells where to continue.
  // `bottom` must not lie below the run, which Covers() checks beforehand.
  const int first = run_.bounds.top + static_cast<int>(inner_.size());
  if (first >= bottom) return;
  inner_.reserve(static_cast<size_t>(run_.bounds.bottom - run_.bounds.top));
  Rows rows = From<Rows>(first);
  for (int y = first; y < bottom;) {
    RunSpan widest{0, 0};
    ForInner(rows.Next(), [&](int start, int end) {
      if (start == end) return;
      // Set once a row has a second stretch that isn't empty, and it then holds for the whole run.
      // Until then the widest stretch is all there is to know about a row.
      hasMoreInner_ |= widest.end > widest.start;
      if (end - start > widest.end - widest.start)
        widest = {static_cast<int16_t>(start), static_cast<int16_t>(end)};
    });
    // Repeats are cut off at `bottom`, so that `inner_` ends exactly there.
    const int repeats = std::min(rows.Repeats(), bottom - y - 1);
    rows.Skip(repeats);
    y += repeats + 1;
    inner_.insert(inner_.end(), static_cast<size_t>(repeats) + 1, widest);
  }
}

bool RunRowIndex::Covers(const Rect16& rect) {
  if (!Contains(run_.bounds, rect)) return false;
  const bool isCoverage = run_.kind == RunKind::Coverage;
  isCoverage ? FindInner<RunRowIterator>(rect.bottom) : FindInner<SpanRows>(rect.bottom);
  const auto first = inner_.begin() + (rect.top - run_.bounds.top);
  // Enough for a yes. A no is final only if no row found so far has another stretch, otherwise the
  // rows themselves are read.
  if (std::all_of(first, first + (rect.bottom - rect.top), [&](const RunSpan& inner) {
        return inner.start <= rect.left && inner.end >= rect.right;
      }))
    return true;
  if (!hasMoreInner_) return false;
  return isCoverage ? CoversRows(From<RunRowIterator>(rect.top), rect)
                    : CoversRows(From<SpanRows>(rect.top), rect);
}

// ---- As bytes ----

namespace {

constexpr size_t kSlack = 64;

// Multiplies coverage in whole pieces of 32 pixels, so that the last few need no loop of their own.
void Multiply(const uint8_t* __restrict from, size_t fromRowBytes,
              const uint8_t* __restrict factors, size_t factorRowBytes, uint8_t* __restrict to,
              size_t toRowBytes, int width, int rows) {
  // A width of 40 handles 64 pixels, so up to 31 bytes past the width are read and written. All
  // three buffers need that room, which kSlack gives the bands.
  constexpr int kPiece = 32;
  for (; rows > 0; --rows, from += fromRowBytes, factors += factorRowBytes, to += toRowBytes)
    for (int x = 0; x < width; x += kPiece)
      for (int i = x; i < x + kPiece; ++i) to[i] = MulAlpha(from[i], factors[i]);
}

}  // namespace

size_t RunRowIndex::BandRowBytes() const {
  return static_cast<size_t>(run_.bounds.right - run_.bounds.left) + kSlack;
}

// Returns null as long as the band isn't paid for or would exceed the limit of this index. The
// caller then reads the run itself.
const uint8_t* RunRowIndex::CoverageOf(int band) {
  constexpr size_t kMostBytes = 0x4000000;  // enough for an A4 page at 600 dots per inch
  const Rect16& bounds = run_.bounds;
  // Happens even if null is returned, as Narrow() adds to `bytesPaid` afterwards. The extra band
  // takes the rows left over by the division.
  if (bands_.empty())
    bands_.resize(static_cast<size_t>((bounds.bottom - bounds.top) / kBandRows) + 1);
  auto& [coverage, bytesPaid] = bands_[static_cast<size_t>(band)];
  if (coverage) return coverage.get();
  const size_t bytes = kBandRows * BandRowBytes();
  if (bytesPaid < bytes || bytes_ + bytes > kMostBytes) return nullptr;
  ByteBlock made = NewByteBlock(bytes);
  // Narrowing full coverage by the run leaves the coverage of the run itself.
  std::memset(made.get(), 255, bytes);
  const int top = bounds.top + band * kBandRows;
  const Rect16 rows{bounds.left, static_cast<int16_t>(top), bounds.right,
                    static_cast<int16_t>(std::min<int>(top + kBandRows, bounds.bottom))};
  NarrowInPlace(rows, {made.get(), BandRowBytes()});
  bytes_ += bytes;
  coverage = std::move(made);
  return coverage.get();
}

size_t RunRowIndex::NarrowInPlace(const Rect16& area, Pixels<uint8_t> coverage) {
  return run_.kind == RunKind::Coverage
             ? NarrowRows(From<RunRowIterator>(area.top), area, coverage.first, coverage.rowBytes)
             : NarrowRows(From<SpanRows>(area.top), area, coverage.first, coverage.rowBytes);
}

// A null `from` stands for full coverage. `from` and `to` must not overlap, and both need spare
// bytes after each row for Multiply().
void RunRowIndex::Narrow(const Rect16& area, Pixels<const uint8_t> from, Pixels<uint8_t> to) {
  const Rect16& bounds = run_.bounds;
  const int width = area.right - area.left;
  // Finding a row in the run, or reading an entry, takes as long as making so many bytes of a band, and so does
  // multiplying by so many that are made.
  constexpr size_t kBytesPerRow = 128, kBytesPerEntry = 8, kMultipliedPerByte = 8;
  const bool isWithin = Contains(bounds, area);
  Rect16 part = area;  // of a band
  for (; part.top < area.bottom; part.top = part.bottom) {
    const int band = (part.top - bounds.top) / kBandRows, top = bounds.top + band * kBandRows;
    // An area within the run is cut where bands end. Any other goes through in one piece, without
    // bands, and `band` isn't used for it.
    if (isWithin) part.bottom = static_cast<int16_t>(std::min<int>(top + kBandRows, area.bottom));
    const int rows = part.bottom - part.top;
    const uint8_t* factors = isWithin ? CoverageOf(band) : nullptr;
    if (factors) {
      factors += static_cast<size_t>(part.top - top) * BandRowBytes() +
                 static_cast<size_t>(area.left - bounds.left);
    }
    if (factors && from.first) {
      InWideVectors<Multiply>(from.first, from.rowBytes, factors, BandRowBytes(), to.first,
                              to.rowBytes, width, rows);
    } else {
      for (size_t y = 0; y < static_cast<size_t>(rows); ++y) {
        uint8_t* const row = to.first + y * to.rowBytes;
        // Without pixels to multiply, a band is the result as it is. Without a band, the pixels
        // are copied and then narrowed in place.
        if (factors || from.first)
          std::memcpy(row, factors ? factors + y * BandRowBytes() : from.first + y * from.rowBytes,
                      static_cast<size_t>(width));
        else
          std::memset(row, 255, static_cast<size_t>(width));
      }
      if (!factors) {
        const size_t read = NarrowInPlace(part, to);
        const size_t reading = static_cast<size_t>(rows) * kBytesPerRow + read * kBytesPerEntry,
                     multiplying = static_cast<size_t>(rows * width) / kMultipliedPerByte;
        // Only the extra cost over multiplying counts. 4 rows of 100 pixels with 3 entries each
        // cost 4 * 128 + 12 * 8 = 608 to read and 50 to multiply, so 558 are paid. The comparison
        // also keeps the unsigned difference from wrapping.
        if (isWithin && reading > multiplying)
          bands_[static_cast<size_t>(band)].bytesPaid += reading - multiplying;
      }
    }
    // A null pointer has to stay null, or the next band would take it for pixels.
    if (from.first) from.first += static_cast<size_t>(rows) * from.rowBytes;
    to.first += static_cast<size_t>(rows) * to.rowBytes;
  }
}

}  // namespace olm
