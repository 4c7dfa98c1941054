// Scales and rotates the bitmap of a glyph that has no outline.
#pragma once

#include "fixed_point.h"
#include "glyph_outline.h"

namespace kerjet {

// Each pixel of the result takes the source pixel under its centre (nearest neighbour). Throws like
// GlyphBitmap::Reset.
void TransformGlyphMap(GlyphBitmap& bitmap, const FixedMatrix& matrix);

}  // namespace kerjet
