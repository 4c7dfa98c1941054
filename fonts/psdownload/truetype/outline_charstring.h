// Type 1 charstrings without hints, from the outlines of a scaler.
#pragma once

#include "charstring_code.h"
#include "glyph_outline.h"

namespace kerjet {

// Appends the plain charstring. The outline has y down; its points are rounded to whole units.
void EncodeOutline(const GlyphOutline& outline, Fixed advance, Bytes& charstring);

}  // namespace kerjet
