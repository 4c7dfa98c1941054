// The source is cut into as many columns and rows as the target has; the bits in each cell are
// counted. The last bit of a source row belongs to no column.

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

void DownsampleBitmap(const BitmapSource& source, const ShadeTarget& target) {
  Vector<int> ends(static_cast<size_t>(target.width));
  const double step = static_cast<double>(source.width) / target.width;
  for (int i = 0; i < target.width; ++i)
    ends[i] = std::min(static_cast<int>((i + 1) * step + source.firstBit),
                       source.firstBit + source.width - 1);

  Vector<int64_t> counts(ends.size());
  // 16 fraction bits: how far a source row goes down the target.
  const int64_t rowStep = (int64_t{target.height} << 16) / source.height;
  uint8_t* to = target.rows;
  int rowsDone = 0, groupRows = 0;
  for (int y = 0; y < source.height && rowsDone < target.height; ++y) {
    const uint8_t* row = source.rows + static_cast<size_t>(y) * source.rowBytes;
    int first = source.firstBit;
    for (size_t i = 0; i < ends.size(); ++i) {
      counts[i] += CountBits(row, first, ends[i]);
      first = std::max(first, ends[i]);
    }
    ++groupRows;
    if ((y + 1) * rowStep >> 16 == y * rowStep >> 16 && y + 1 < source.height) continue;

    std::memcpy(to, target.emptyRow, static_cast<size_t>(target.width) * target.pixelBytes);
    first = source.firstBit;
    for (size_t i = 0; i < ends.size(); ++i) {
      const int64_t cell = int64_t{ends[i] - first} * groupRows;
      if (counts[i] > 0 && cell > 0)
        std::memcpy(to + i * target.pixelBytes,
                    target.ramp + 255 * (cell - counts[i]) / cell * target.pixelBytes,
                    static_cast<size_t>(target.pixelBytes));
      first = std::max(first, ends[i]);
      counts[i] = 0;
    }
    to += target.rowBytes;
    ++rowsDone;
    groupRows = 0;
  }
  // The step is rounded down, which may leave no source row for the last rows.
  for (; rowsDone < target.height; ++rowsDone, to += target.rowBytes)
    std::memcpy(to, to - target.rowBytes, static_cast<size_t>(target.width) * target.pixelBytes);
}

}  // namespace olm
