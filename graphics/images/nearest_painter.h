// Paints the nearest pixels of an image, whose pixels have 1 to 4 bytes, on others of their colour
// family.
#pragma once

#include "coverage_band.h"
#include "image_reader.h"
#include "raster_paint.h"
#include "sample_axis.h"

namespace olm {

// An upright image, by a run that is a rectangle. With `extends`, what lies beyond the image repeats
// its edge. `coverage`: of the target's band.
void PaintUpright(const DirectTarget& target, const SampleGrid& grid, const PixelLayout& layout,
                  const SampleAxis& columns, const SampleAxis& rows, bool extends,
                  const CoverageBand* coverage = nullptr);

// Any other image, where the centres of device pixels lie in it.
void PaintSlanted(const DirectTarget& target, const SampleGrid& grid, const PixelLayout& layout,
                  const SampleAxis& columns, const SampleAxis& rows);

}  // namespace olm
