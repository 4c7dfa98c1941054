// Where the bytes of a pixel lie, for formats that keep each component in a byte of its own.
#pragma once

#include <cstdint>

#include "pixel_format.h"
#include "pixel_planes.h"

namespace olm {

// In order a pixel is: shape, alpha or spare byte, colour. kAlphaLast puts the colour first,
// kReversed reverses the whole pixel.
struct PixelLayout {
  int bytes = 0;  // of a pixel; 0: components don't have bytes of their own
  int8_t component[kMaxComponents] = {};
  int8_t alpha = -1, shape = -1, spare = -1;  // -1: there is none

  bool operator==(const PixelLayout&) const = default;

  static PixelLayout Of(const PixelFormat& format);
};

}  // namespace olm
