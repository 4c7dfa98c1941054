// The glyphs of the faces that the system draws, for font instances. Each is drawn into one shared
// bi-level bitmap and copied from there.
#pragma once

#include "system_face.h"

namespace kerjet {

SystemFaceOpener OpenGDIFace;

// The shared bitmap and its device context. It grows with the glyphs. Throws std::bad_alloc.
void InitGlyphBitmapDC();
void FreeGlyphBitmapDC() noexcept;

}  // namespace kerjet
