// The palette of an Indexed image, made ready for one device: with the image's decode pair and
// chroma key in it, and in the device's colours, so that painting is a look-up for each pixel.
#pragma once

#include "image_reader.h"
#include "raster_paint.h"

namespace olm {

// Without a context the colours stay those of the palette's base space, as a soft mask needs them.
Palette MakeDevicePalette(const ImageObj& image, PaintContext* context);

}  // namespace olm
