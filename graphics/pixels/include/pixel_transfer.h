// Moves the pixels of one device onto another without the painter, where their formats allow it.
// The answer is false where they don't; then nothing has happened.
#pragma once

#include "pixel_format.h"
#include "row_compositor.h"
#include "run.h"

namespace olm {

// Puts pixels of up to four bytes on others of their colour family, one rectangle after the other.
// Pixels with an alpha, and those under a constant one, are composited; `onOpaqueBackdrop`: the
// alpha of `to` is that of a group over an opaque page.
class PixelTransfer {
 public:
  // Whether the formats allow it; for others there must be no transfer.
  static bool Knows(const PixelFormat& to, const PixelFormat& from);
  PixelTransfer(const PixelFormat& to, const PixelFormat& from, bool onOpaqueBackdrop);

  // `area` lies on both; the pixel for (x, y) comes from (x - dx, y - dy).
  void Paint(const PixelRows& to, const PixelRows& from, const Rect16& area, int dx, int dy,
             uint8_t alpha) const {
    compositor_.Paint(
        {.to = to.Row(area.top) + (area.left - to.bounds.left) * toBytes_,
         .from = from.Row(area.top - dy) + (area.left - dx - from.bounds.left) * fromBytes_,
         .alpha = alpha,
         .count = area.right - area.left,
         .rows = area.bottom - area.top,
         .toRowBytes = to.rowBytes,
         .fromRowBytes = from.rowBytes});
  }

 private:
  PixelTransfer(const PixelFormat& to, const PixelLayout& toLayout, const PixelFormat& from,
                bool onOpaqueBackdrop);

  int toBytes_, fromBytes_;
  RowCompositor compositor_;
};

// Does the same within both `run` and `rect`, which lie on `to`.
bool TransferPixels(const PixelRows& to, const PixelRows& from, const Run& run, const Rect16& rect,
                    int dx, int dy, uint8_t alpha, bool onOpaqueBackdrop = false);

// Copies a rectangle between pixels of one format to (x, y); what would lie outside is left out.
bool TransferImage(const PixelRows& to, const PixelRows& from, const Rect16& rect, int x, int y);

}  // namespace olm
