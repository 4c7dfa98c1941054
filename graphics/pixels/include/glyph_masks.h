// Combines the bitmaps of glyphs into one mask, which is then painted at once.
#pragma once

#include <cstdint>

#include "pixel_format.h"

namespace olm {

// How the font server hands out a glyph.
enum class GlyphKind : uint8_t {
  Bits,     // a bit for every pixel
  Gray4,    // two coverages of 4 bits in a byte
  Gray8,    // a byte of coverage
  Color32,  // 255 where there is ink, then what it leaves of white in red, green and blue
};

struct PlacedGlyph {
  GlyphKind kind;
  int16_t x, y;  // on the device
  int16_t rowBytes, rows;
  const uint8_t* bitmap;  // rows without padding

  Rect32 Bounds() const;
};

// A mask of 8 bits a pixel takes the coverage of any glyph, one of 1 bit only Bits, one of 32 bits
// only Color32. What lies outside the mask is left out.
void AddGlyph(const PlacedGlyph& glyph, const PixelRows& mask);

}  // namespace olm
