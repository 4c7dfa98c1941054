/*
 * Sizes one-bit glyph bitmaps and thickens them. SmearBitmap builds its result in a second bitmap
 * through Reset, so the limits there hold for the thickened size too.
 */
#include "glyph_outline.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "engine_status.h"

namespace kerjet {

void GlyphBitmap::Reset(int64_t newLeft, int64_t newTop, int64_t newWidth, int64_t height) {
  constexpr int64_t kMostPixels = int64_t{1} << 28;
  // Checked before any member changes, so a refused size leaves the bitmap as it was.
  if (std::abs(newLeft) > INT16_MAX || std::abs(newTop) > INT16_MAX || newWidth > INT16_MAX ||
      height > INT16_MAX || newWidth * height > kMostPixels) {
    throw StatusError(Status::Refused);
  }
  // Rows are padded to 32 bits: 33 pixels take 8 bytes.
  const auto newRowBytes = static_cast<int32_t>((newWidth + 31) / 32 * 4);
  bits.assign(newRowBytes * height, 0);
  left = static_cast<int32_t>(newLeft);
  top = static_cast<int32_t>(newTop);
  width = static_cast<int32_t>(newWidth);
  rowBytes = newRowBytes;
  rows = static_cast<int32_t>(height);
}

void GlyphBitmap::SmearBitmap(int32_t dx, int32_t dy) {
  GlyphBitmap thick;
  thick.Reset(left, top, int64_t{width} + dx, int64_t{rows} + dy);
  const int32_t usedBytes = (width + 7) / 8;
  for (int32_t y = 0; y < thick.rows; ++y) {
    uint8_t* row = thick.Row(y);
    // Row y gathers source rows y - dy to y.
    for (int32_t from = std::max(y - dy, 0); from < std::min(y + 1, rows); ++from)
      for (int32_t x = 0; x < usedBytes; ++x) row[x] |= Row(from)[x];
    // Each step widens by one pixel. Going from right to left reads row[x - 1] before it changes.
    for (int32_t step = 0; step < dx; ++step)
      for (int32_t x = thick.rowBytes - 1; x >= 0; --x)
        row[x] |= row[x] >> 1 | (x ? row[x - 1] << 7 : 0);
  }
  *this = std::move(thick);
}

}  // namespace kerjet
