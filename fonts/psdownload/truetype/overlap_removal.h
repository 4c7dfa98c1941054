// Merges the overlapping contours of a glyph, which a Type 1 rasterizer may fill wrongly.
#pragma once

#include "glyph_outline.h"

namespace kerjet {

// Replaces the outline by the border of the area that it fills under the nonzero winding rule, with
// all points on whole units. False, and the outline unchanged, when no contours cross, when there
// are too many segments, and when the pieces don't join up to closed contours.
bool RemoveOverlaps(GlyphOutline& outline);

}  // namespace kerjet
