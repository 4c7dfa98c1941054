// How a device or an image stores its pixels, in plain numbers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "rect.h"

namespace olm {

// Colour families. In Gray, RGB and Lab 255 is full light, in the others 0 is no ink.
enum class ColorFamily : int32_t { Gray, RGB, CMYK, Lab, Separation, DeviceN, Indexed };
inline constexpr bool IsAdditive(ColorFamily family) {
  return family == ColorFamily::Gray || family == ColorFamily::RGB || family == ColorFamily::Lab;
}

// Encoding flags of images and devices.
enum PixelEncoding : uint16_t {
  kReversed = 0x100,   // components in reverse order; 16-bit pixels with the low byte first
  kAlphaLast = 0x200,  // the alpha, or the spare byte of 32-bit colour, after the components
  k565 = 0x400,        // 16-bit pixels have 5-6-5 bits, else 5-5-5
};

struct PixelFormat {
  ColorFamily family = ColorFamily::Gray;  // for palettes: of the colours in it
  int16_t components = 1;                  // without alpha
  bool hasAlpha = false;                   // a byte before the colour
  bool hasShape = false;                   // another before the alpha
  uint16_t bitsPerPixel = 8;
  uint16_t encoding = 0;
  bool inverted = false;               // decodes from 1 to 0
  const std::byte* palette = nullptr;  // null without one
  uint16_t paletteEntries = 0, entryBytes = 0;
  uint8_t paletteOrder[3] = {0, 1, 2};  // where red, green and blue lie in an entry
};

// Pixels in memory.
struct PixelRows {
  PixelFormat format;
  Rect16 bounds;
  uint8_t* base = nullptr;  // of the top left pixel
  size_t rowBytes = 0;

  std::span<const uint8_t> Memory() const {
    return {base, static_cast<size_t>(bounds.bottom - bounds.top) * rowBytes};
  }
  uint8_t* Row(int y) const { return base + static_cast<size_t>(y - bounds.top) * rowBytes; }
  // For formats whose pixels have whole bytes.
  uint8_t* Pixel(int x, int y) const {
    return Row(y) + (x - bounds.left) * (format.bitsPerPixel / 8);
  }
};

}  // namespace olm
