// Paints the nearest pixels of an upright image.
#pragma once

#include "image_reader.h"
#include "raster_paint.h"
#include "sample_axis.h"

namespace olm {

// Pixels of 1 to 4 bytes on others of their colour family, by a run that is a rectangle. With
// `extends`, what lies beyond the image repeats its edge. The axes must be upright.
void PaintNearest(const DirectTarget& target, const SampleGrid& grid, const PixelLayout& layout,
                  const SampleAxis& columns, const SampleAxis& rows, bool extends);

}  // namespace olm
