// The pixels of a band: rows without gaps, each pixel an alpha byte and then its colour.
#pragma once

#include <cstddef>
#include <cstdint>

namespace olm {

struct Band {
  uint8_t* pixels;
  int width, rows;
  size_t pixelBytes;

  size_t Count() const { return static_cast<size_t>(width) * static_cast<size_t>(rows); }
  uint8_t* Pixel(size_t index) const { return pixels + index * pixelBytes; }
};

}  // namespace olm
