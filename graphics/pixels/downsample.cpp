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
  Vector<int> borders;  // the first bit of each column, and the end of the last
  for (int x = part.left; x <= part.right; ++x)
    borders.push_back(source.firstBit + StartOfBox(x, target.width, source.width));

  const size_t columns = borders.size() - 1, pixelBytes = static_cast<size_t>(target.pixelBytes);
  Vector<int64_t> counts(columns);
  uint8_t* to = target.rows;
  for (int y = part.top; y < part.bottom; ++y, to += target.rowBytes) {
    const int top = StartOfBox(y, target.height, source.height),
              bottom = StartOfBox(y + 1, target.height, source.height);
    std::ranges::fill(counts, 0);
    for (int from = top; from < bottom; ++from) {
      const uint8_t* bits = source.rows + static_cast<size_t>(from) * source.rowBytes;
      for (size_t i = 0; i < columns; ++i) counts[i] += CountBits(bits, borders[i], borders[i + 1]);
    }
    std::memcpy(to, target.emptyRow, columns * pixelBytes);
    for (size_t i = 0; i < columns; ++i) {
      if (counts[i] == 0) continue;
      const int64_t cell = int64_t{borders[i + 1] - borders[i]} * (bottom - top);
      std::memcpy(to + i * pixelBytes,
                  target.ramp + 255 * (cell - counts[i]) / cell * target.pixelBytes, pixelBytes);
    }
  }
}

}  // namespace olm
