// The results of a scaler: a glyph's outline, or its bi-level bitmap. Both are in device space,
// with the glyph's origin at (0, 0).
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "engine_memory.h"
#include "fixed_point.h"

namespace kerjet {

struct OutlinePoint {
  enum class Kind : int32_t {
    Move,
    Line,
    Curve,  // three in a row: two control points and the end
    Close,
  };

  Fixed x, y;
  Kind kind;
};

using GlyphOutline = Vector<OutlinePoint>;

// Rows from the top; the highest bit of a byte is its leftmost pixel, and 1 is ink.
struct GlyphBitmap {
  int32_t left = 0, top = 0;  // the place of the first pixel
  int32_t width = 0;          // no ink lies beyond it
  int32_t rowBytes = 0;       // a multiple of 4
  int32_t rows = 0;
  Vector<uint8_t> bits;

  // Makes the bitmap blank. Throws StatusError (Refused) for a size that the header of a glyph map
  // can't hold, and for one beyond reason, such as a damaged glyph with a distant point needs.
  void Reset(int64_t newLeft, int64_t newTop, int64_t newWidth, int64_t height);
  void Clear() { Reset(0, 0, 0, 0); }

  // Thickens the ink by `dx` pixels to the right and `dy` downward. Throws like Reset.
  void SmearBitmap(int32_t dx, int32_t dy);

  uint8_t* Row(size_t y) { return bits.data() + y * rowBytes; }
  const uint8_t* Row(size_t y) const { return bits.data() + y * rowBytes; }
};

}  // namespace kerjet
