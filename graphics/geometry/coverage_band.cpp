#include "coverage_band.h"

#include <algorithm>
#include <cstring>

#include "scan_converter.h"

namespace olm {
namespace {

// The coverage of a row's pixels from `left` on. `bytes` starts as zeros.
void Expand(std::span<const CoverageEntry> entries, int left, int right, uint8_t* bytes) {
  for (size_t i = 0; i < entries.size(); ++i) {
    const CoverageEntry& entry = entries[i];
    if (entry.column >= left && entry.column < right) bytes[entry.column - left] = entry.at;
    if (!entry.after || i + 1 == entries.size()) continue;
    const int start = std::max(entry.column + 1, left);
    const int end = std::min<int>(entries[i + 1].column, right);
    if (start < end)
      std::memset(bytes + (start - left), entry.after, static_cast<size_t>(end - start));
  }
}

}  // namespace

bool ScanCoverage(const DevicePath& path, FillRule rule, const Rect16& clip, ScanScratch& scratch,
                  CoverageSink& sink) {
  const auto quarters = path.GetSupersampledPoints(clip);
  if (!quarters) return false;
  const RunRef run = ScanConvertPath(*quarters, rule, scratch);
  Rect16 part;
  if (!IntersectRect(run->bounds, clip, part)) return true;
  if (run->IsRect()) {
    sink.PutBand({.bounds = part, .bytes = nullptr, .rowBytes = 0});
    return true;
  }
  constexpr int kRows = 16;
  const size_t rowBytes = static_cast<size_t>(part.right - part.left) + CoverageBand::kSlack;
  Vector<uint8_t> bytes(kRows * rowBytes);
  RunRowIterator rows(*run, part.top);
  for (int top = part.top; top < part.bottom; top += kRows) {
    const int bottom = std::min<int>(top + kRows, part.bottom);
    std::ranges::fill(bytes, 0);
    for (int y = top; y < bottom; ++y)
      Expand(rows.Next(), part.left, part.right,
             bytes.data() + static_cast<size_t>(y - top) * rowBytes);
    sink.PutBand({{part.left, static_cast<int16_t>(top), part.right, static_cast<int16_t>(bottom)},
                  bytes.data(),
                  rowBytes});
  }
  return true;
}

}  // namespace olm
