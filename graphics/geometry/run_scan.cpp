// Builds the run of a path from its bands.

#include <smmintrin.h>

#include <bit>
#include <optional>

#include "entry_writer.h"
#include "scan_converter.h"
#include "tile_scanner.h"

namespace olm {
namespace {

class CoverageRows : public CoverageSink {
 public:
  explicit CoverageRows(int top) : run_(top), row_(top) {}

  void PutBand(const CoverageBand& band) override {
    const Rect16& bounds = band.bounds;
    const int rows = bounds.bottom - bounds.top;
    if (!band.bytes) {
      rect_ = NewRectRun(bounds);
      return;
    }
    if (row_ < bounds.top) run_.AddRow({}, bounds.top - row_);
    row_ = bounds.bottom;
    if (band.rowBytes == 0) return AddRow(band, band.bytes, rows);
    for (int y = 0; y < rows; ++y)
      AddRow(band, band.bytes + static_cast<size_t>(y) * band.rowBytes, 1);
  }

  // The run's bounds, from left to right, are a little wider than its covered pixels. A run that
  // was cut there stays a coverage run: rectangles are mixed into the page in another way, and
  // would show where it was cut.
  RunRef Finish(int left, int right, bool isRectangle, bool isCut) {
    if (rect_) return std::move(rect_);
    RunRef run = run_.Finish();
    if (run->kind != RunKind::Coverage) return run;
    run->link = isRectangle;
    if (isRectangle) return run;
    if (!isCut && IsWhole(*run)) return NewRectRun(run->bounds);
    run->bounds.left = static_cast<int16_t>(left);
    run->bounds.right = static_cast<int16_t>(right);
    return run;
  }

 private:
  // Whether all pixels in the bounds are wholly covered. Then all rows are the same and stored once.
  static bool IsWhole(const Run& run) {
    constexpr size_t kTwoEntries = 46;  // a run with one row of them, repeated
    if (run.byteSize > kTwoEntries) return false;
    const std::span<const CoverageEntry> row = RunRowIterator(run, run.bounds.top).Next();
    return row.size() == 2 && row[0] == CoverageEntry{run.bounds.left, 255, 255} && row[1].at == 0;
  }

  void AddRow(const CoverageBand& band, const uint8_t* bytes, int rows) {
    const int left = band.bounds.left, right = band.bounds.right;
    EntryWriter entries(run_.NextEntries(static_cast<size_t>(right - left) + 1));
    bytes -= left;
    int next = left;
    uint8_t last = 0;
    for (const CoverageBand::Repeat& repeat : band.repeats) {
      AddChanges(bytes, next, repeat.from, last, entries);
      last = bytes[repeat.from - 1];
      next = repeat.to;
    }
    AddChanges(bytes, next, right, last, entries);
    entries.Set(right, 0);
    run_.AddRow(entries.Entries(), rows);
  }

  // `last` is the coverage before the first column.
  static void AddChanges(const uint8_t* bytes, int from, int to, uint8_t last,
                         EntryWriter& entries) {
    constexpr int kStep = 16;
    __m128i before = _mm_set1_epi8(static_cast<char>(last));
    for (int x = from; x < to; x += kStep) {
      const __m128i pixels = _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes + x));
      const __m128i shifted = _mm_alignr_epi8(pixels, before, kStep - 1);
      auto changes = ~static_cast<unsigned>(_mm_movemask_epi8(_mm_cmpeq_epi8(pixels, shifted)));
      changes &= (1u << std::min(to - x, kStep)) - 1;
      for (; changes; changes &= changes - 1) {
        const int column = x + std::countr_zero(changes);
        entries.Set(column, bytes[column]);
      }
      before = pixels;
    }
  }

  CoverageRunBuilder run_;
  int row_;
  RunRef rect_;
};

class PixelRows : public CoverageSink, public SpanSink {
 public:
  void PutBand(const CoverageBand& band) override { rect_ = NewRectRun(band.bounds); }

  // Empty rows at the top and the bottom don't belong to the run.
  void PutRow(int y, std::span<const RunSpan> spans) override {
    if (spans.empty()) return;
    if (!run_) {
      run_.emplace(y);
      next_ = y;
    }
    for (; next_ < y; ++next_) run_->AddRow({});
    run_->AddRow(spans);
    ++next_;
  }

  RunRef Finish(int left, int right, bool, bool) {
    if (rect_) return std::move(rect_);
    return run_ ? run_->Finish(left, right) : NewEmptyRun();
  }

 private:
  std::optional<SpanRunBuilder> run_;
  int next_ = 0;
  RunRef rect_;
};

}  // namespace

RunRef ScanConvertToRun(const SquarePath& path, FillRule rule, ScanScratch& scratch,
                        Columns columns) {
  const auto scan = [&](auto&& rows, SpanSink* spans) {
    const auto [bounds, isRectangle] =
        ScanConvert(path, rule, scratch, {.columns = columns, .inOneBand = true}, rows, spans);
    const int part = (1 << path.shift) - 1;
    int left = bounds.left - 1, right = bounds.right + 1 + part;
    const bool isCut =
        columns == Columns::Clipped && !Contains(RectCast<int32_t>(path.clip), bounds);
    if (columns == Columns::Clipped) {
      left = std::max<int>(left, path.clip.left);
      right = std::min<int>(right, path.clip.right);
    }
    return rows.Finish(path.PixelX(left), path.PixelX(right), isRectangle, isCut);
  };
  if (path.shift > 0) return scan(CoverageRows(path.PixelY(path.clip.top)), nullptr);
  PixelRows rows;
  return scan(rows, &rows);
}

}  // namespace olm
