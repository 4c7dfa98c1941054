// The source is cut into as many columns and rows as the target has; the bits in each cell are
// counted.

#include "downsample.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "olm_memory.h"

namespace olm {
namespace {

// The bits first..end-1 of a row that are set.
int CountBits(const uint8_t* row, int first, int end) {
  if (first >= end) return 0;
  const int lastByte = (end - 1) >> 3;
  int count = 0;
  for (int byte = first >> 3; byte <= lastByte; ++byte) {
    unsigned bits = row[byte];
    if (byte == first >> 3) bits &= 0xFFu >> (first & 7);
    if (byte == lastByte) bits &= 0xFF00u >> (((end - 1) & 7) + 1);
    count += std::popcount(bits);
  }
  return count;
}

}  // namespace

void DownsampleBitmap(const BitmapSource& source, const ShadeTarget& target, const Rect32& part) {
  const double step = static_cast<double>(source.width) / target.width;
  Vector<int> borders;  // the first bit of each column, and the end of the last
  for (int x = part.left; x <= part.right; ++x)
    borders.push_back(
        std::min(static_cast<int>(x * step + source.firstBit), source.firstBit + source.width));

  // 16 fraction bits: how far a source row goes down the target. It is rounded down, which may
  // leave no source row for the last rows: they repeat the last that has some.
  const int64_t rowStep = (int64_t{target.height} << 16) / source.height;
  const int64_t lastRow = (source.height - 1) * rowStep >> 16;
  const auto firstSourceRow = [&](int64_t row) {
    return std::min<int64_t>(((row << 16) + rowStep - 1) / rowStep, source.height);
  };

  const size_t columns = borders.size() - 1, pixelBytes = static_cast<size_t>(target.pixelBytes);
  Vector<int64_t> counts(columns);
  uint8_t* to = target.rows;
  for (int y = part.top; y < part.bottom; ++y, to += target.rowBytes) {
    const int64_t row = std::min<int64_t>(y, lastRow);
    const int64_t top = firstSourceRow(row), bottom = firstSourceRow(row + 1);
    std::ranges::fill(counts, 0);
    for (int64_t from = top; from < bottom; ++from) {
      const uint8_t* bits = source.rows + static_cast<size_t>(from) * source.rowBytes;
      for (size_t i = 0; i < columns; ++i) counts[i] += CountBits(bits, borders[i], borders[i + 1]);
    }
    std::memcpy(to, target.emptyRow, columns * pixelBytes);
    for (size_t i = 0; i < columns; ++i) {
      if (counts[i] == 0) continue;
      const int64_t cell = (borders[i + 1] - borders[i]) * (bottom - top);
      std::memcpy(to + i * pixelBytes,
                  target.ramp + 255 * (cell - counts[i]) / cell * target.pixelBytes, pixelBytes);
    }
  }
}

}  // namespace olm
