// The runs of paths: bands put together.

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
    isRect_ = band.rowBytes == 0;
    if (isRect_) return AddRow(bounds, band.bytes, rows);
    for (int y = 0; y < rows; ++y)
      AddRow(bounds, band.bytes + static_cast<size_t>(y) * band.rowBytes, 1);
  }

  // The run is a little wider than what it covers: from left to right.
  RunRef Finish(int left, int right) {
    if (rect_) return std::move(rect_);
    RunRef run = run_.Finish();
    if (run->kind != RunKind::Coverage) return run;
    run->link = isRect_;
    if (isRect_) return run;
    if (IsWhole(*run)) return NewRectRun(run->bounds);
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

  void AddRow(const Rect16& bounds, const uint8_t* bytes, int rows) {
    const int width = bounds.right - bounds.left;
    EntryWriter entries(run_.NextEntries(static_cast<size_t>(width) + 1));
    constexpr int kStep = 16;
    __m128i before = _mm_setzero_si128();
    for (int x = 0; x < width; x += kStep) {
      const __m128i pixels = _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes + x));
      const __m128i left = _mm_alignr_epi8(pixels, before, kStep - 1);
      auto changes = ~static_cast<unsigned>(_mm_movemask_epi8(_mm_cmpeq_epi8(pixels, left)));
      changes &= (1u << std::min(width - x, kStep)) - 1;
      for (; changes; changes &= changes - 1) {
        const int column = x + std::countr_zero(changes);
        entries.Set(bounds.left + column, bytes[column]);
      }
      before = pixels;
    }
    entries.Set(bounds.right, 0);
    run_.AddRow(entries.Entries(), rows);
  }

  CoverageRunBuilder run_;
  int row_;
  RunRef rect_;
  bool isRect_ = false;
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

  RunRef Finish(int left, int right) {
    if (rect_) return std::move(rect_);
    return run_ ? run_->Finish(left, right) : NewEmptyRun();
  }

 private:
  std::optional<SpanRunBuilder> run_;
  int next_ = 0;
  RunRef rect_;
};

}  // namespace

RunRef ScanConvertToRun(const SquarePath& path, FillRule rule, ScanScratch& scratch) {
  const auto scan = [&](auto&& rows, SpanSink* spans) {
    const Rect32 bounds = ScanConvert(path, rule, scratch, Columns::All, rows, spans);
    const int part = (1 << path.shift) - 1;
    return rows.Finish(path.PixelX(bounds.left - 1), path.PixelX(bounds.right + 1 + part));
  };
  if (path.shift > 0) return scan(CoverageRows(path.PixelY(path.clip.top)), nullptr);
  PixelRows rows;
  return scan(rows, &rows);
}

}  // namespace olm
