// Paints the nearest pixels of an image, whose pixels have 1 to 4 bytes, on others of their colour
// family.
#pragma once

#include "coverage_band.h"
#include "image_reader.h"
#include "raster_paint.h"
#include "sample_axis.h"

namespace olm {

// Paints an upright image through a run that is a rectangle. With `extends`, pixels beyond the
// image repeat its edge. `coverage`: of the target's band.
void PaintUpright(const DirectTarget& target, const SampleGrid& grid, const PixelLayout& layout,
                  const SampleAxis& columns, const SampleAxis& rows, bool extends,
                  const CoverageBand* coverage = nullptr);

// Paints any other image on the device pixels whose centres lie in it.
void PaintSlanted(const DirectTarget& target, const SampleGrid& grid, const PixelLayout& layout,
                  const SampleAxis& columns, const SampleAxis& rows);

}  // namespace olm
