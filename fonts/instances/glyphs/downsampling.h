// Anti-aliasing: reduces an oversampled bi-level bitmap to the pixels of a glyph map. Blocks of
// samples lie on a grid through the glyph's origin.
#pragma once

#include <cstdint>

#include "fixed_point.h"
#include "glyph_outline.h"
#include "raster_parameters.h"

namespace kerjet {

// The device pixels that a bitmap touches.
struct PixelBox {
  // `margin` samples are added to the left and to the right.
  PixelBox(const GlyphBitmap& samples, int oversampling, int margin);

  int32_t left, top, width, rows;
};

// The row of the 4-bit gamma tables that darkens stems of this width, in pixels, by the rule that
// the raster settings name.
int ChooseGammaRow(Fixed stemWidth);

// Reduces 4 by 4 samples to 4 bits of coverage. A row of `pixels` has (box.width + 1) / 2 bytes.
void DownsampleGrey4(const GlyphBitmap& samples, const PixelBox& box, int gammaRow,
                     NibbleOrder order, uint8_t* pixels);

// The margin, in samples, that the current color filter needs around a 32-bit map.
int ColorFilterMargin();

// Reduces 4 by 4 samples to grey, or 3 by 3 to color stripes. Then darkens stems (unless their
// width is 0), and applies the color filter and the gamma curve. A pixel is a flag (255 if it has
// ink) and its left, middle and right channel (255 without ink).
void DownsampleTo32(const GlyphBitmap& samples, const PixelBox& box, int oversampling,
                    Fixed stemWidth, uint8_t* pixels);

}  // namespace kerjet
