// Moves the pixels of one device onto another without the painter, where their formats allow it.
// The answer is false where they don't; then nothing has happened.
#pragma once

#include "pixel_format.h"
#include "run.h"

namespace olm {

// Puts pixels of up to four bytes on others of their colour family, where `run` and `rect` are,
// both on `to`. The pixel for (x, y) comes from (x - dx, y - dy). Pixels with an alpha, and those
// under a constant one, are composited; `onOpaqueBackdrop`: the alpha of `to` is that of a group
// over an opaque page.
bool TransferPixels(const PixelRows& to, const PixelRows& from, const Run& run, const Rect16& rect,
                    int dx, int dy, uint8_t alpha, bool onOpaqueBackdrop = false);

// Copies a rectangle between pixels of one format to (x, y); what would lie outside is left out.
bool TransferImage(const PixelRows& to, const PixelRows& from, const Rect16& rect, int x, int y);

}  // namespace olm
