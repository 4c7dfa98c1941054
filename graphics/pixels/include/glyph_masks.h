// Unites the bitmaps of glyphs in one mask, which is then painted at once.
#pragma once

#include <cstdint>

#include "rect.h"

namespace olm {

// How the font server hands out a glyph.
enum class GlyphKind : int32_t {
  Bits = 0,        // a bit for every pixel
  NibbleBits = 1,  // four bits in the high half of each byte
  Gray4 = 2,       // two coverages of 4 bits in a byte
  Gray8 = 3,
  Color32 = 7,  // coverage and three components
};

struct PlacedGlyph {
  int16_t x, y;  // on the device
  int16_t rowBytes, rows;
  const uint8_t* bitmap;  // rows without padding
};

// The mask has a byte for every pixel of `bounds`, four for Color32 glyphs, and a bit for Bits;
// rows follow one another. The glyph must lie within the bounds. Other kinds are passed over.
void AddGlyph(GlyphKind kind, const PlacedGlyph& glyph, uint8_t* mask, const Rect16& bounds);

}  // namespace olm
