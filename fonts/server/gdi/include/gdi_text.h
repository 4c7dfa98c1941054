// Text that the system draws, on the device contexts of libSurfaces.so: the glyphs of its bitmap
// faces, and whole runs in any font that it knows by a logical font.
#pragma once

#include "olm_text.h"

namespace kerjet {

// Lets fonts of Technology::System have instances. Throws std::bad_alloc.
void StartGDIText();
// Frees the system's fonts and the glyph bitmap.
void StopGDIText();

// The font server's entries; kerjet.h says what they do, and neither lets an exception out.
OLMDrawWithGDIProc FontServerDrawWithGDI;
OLMFlushGDIFontsProc FontServerFlushGDIFonts;

}  // namespace kerjet
