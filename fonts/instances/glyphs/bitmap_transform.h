// Scales and rotates the bitmap of a glyph that has no outline. The graphics manager does the work.
#pragma once

#include "fixed_point.h"
#include "glyph_outline.h"

namespace kerjet {

// Throws StatusError (Refused) when the graphics manager is missing or fails.
void TransformGlyphMap(GlyphBitmap& bitmap, const FixedMatrix& matrix);

}  // namespace kerjet
