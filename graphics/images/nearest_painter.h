// Paints the nearest pixels of an image.
#pragma once

#include "coverage_band.h"
#include "image_reader.h"
#include "raster_paint.h"
#include "sample_axis.h"

namespace olm {

// An upright one, of pixels of 1 to 4 bytes on others of their colour family, by a run that is a
// rectangle. With `extends`, what lies beyond the image repeats its edge. `coverage`: of the target's
// band.
void PaintUpright(const DirectTarget& target, const SampleGrid& grid, const PixelLayout& layout,
                  const SampleAxis& columns, const SampleAxis& rows, bool extends,
                  const CoverageBand* coverage = nullptr);

// The same for any other image, without what lies beyond it: where a device pixel's centre lies in the
// image, and in the target's band.
void PaintSlanted(const DirectTarget& target, const SampleGrid& grid, const PixelLayout& layout,
                  const SampleAxis& columns, const SampleAxis& rows);

}  // namespace olm
