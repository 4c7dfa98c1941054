#include "column_shuffle.h"

#include <tmmintrin.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace olm {
namespace {

constexpr uint8_t kNowhere = 0x80;  // a place that gives 0

__m128i Load(const uint8_t* bytes) {
  return _mm_loadu_si128(reinterpret_cast<const __m128i_u*>(bytes));
}

}  // namespace

ColumnShuffle::ColumnShuffle(std::span<const int32_t> columns, int width, int bytes)
    : bytes_(bytes) {
  const int lastOffset = width * bytes - kVectorBytes;
  if ((bytes != 3 && bytes != 4) || lastOffset < 0) return;
  steps_.reserve(columns.size() / kPixels);
  for (; std::ssize(columns) * bytes >= kVectorBytes; columns = columns.subspan(kPixels)) {
    if (std::max(std::abs(columns[1] - columns[0]), std::abs(columns[3] - columns[2])) * bytes >
        kVectorBytes - bytes)
      return;
    Step& step = steps_.emplace_back();
    std::memset(step.places, kNowhere, sizeof step.places);
    for (int half = 0; half < 2; ++half) {
      const int32_t* pair = &columns[2 * half];
      step.offsets[half] = std::min(std::min(pair[0], pair[1]) * bytes, lastOffset);
      for (int i = 0; i < 2; ++i) {
        const uint32_t first = pair[i] * bytes - step.offsets[half];
        const uint32_t places =
            first * 0x010101 + 0x020100 + (bytes == 4 ? first + 3 : kNowhere) * 0x1000000;
        std::memcpy(step.places[half] + (2 * half + i) * bytes, &places, sizeof places);
      }
    }
  }
}

void ColumnShuffle::Read(const uint8_t* row, uint8_t* to) const {
  const int advance = kPixels * bytes_;
#pragma GCC unroll 4
  for (const Step& step : steps_) {
    const __m128i pixels = _mm_shuffle_epi8(Load(row + step.offsets[0]), Load(step.places[0])) |
                           _mm_shuffle_epi8(Load(row + step.offsets[1]), Load(step.places[1]));
    _mm_storeu_si128(reinterpret_cast<__m128i_u*>(to), pixels);
    to += advance;
  }
}

}  // namespace olm
