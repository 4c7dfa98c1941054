// Down-sampling of 1-bit images by area coverage, into shades.
#pragma once

#include <cstddef>
#include <cstdint>

#include "rect.h"

namespace olm {

// A row or column of `samples` is reduced to as many `boxes`, or fewer. Each box gets the samples whose centres it
// holds, which is at least one. Returns the first of them; for `boxes` itself, the end.
constexpr int StartOfBox(int box, int boxes, int samples) {
  return static_cast<int>((int64_t{2} * box * samples + boxes - 1) / (2 * boxes));
}

struct BitmapSource {
  const uint8_t* rows;  // the leftmost pixel in the highest bit
  size_t rowBytes;
  int firstBit;  // of a row, 0 to 7
  int width, height;
};
struct ShadeTarget {
  uint8_t* rows;
  size_t rowBytes;
  int width, height;  // no larger than the source
  int pixelBytes;
  const uint8_t* ramp;      // 256 pixels, from all bits set to none
  const uint8_t* emptyRow;  // what a row holds where no bit is set
};

// Each pixel of the target gets the shade of the share of set bits in its part of the source. Only
// `part` of the target is made, and its rows begin with that part's top left pixel.
void DownsampleBitmap(const BitmapSource& source, const ShadeTarget& target, const Rect32& part);

}  // namespace olm
