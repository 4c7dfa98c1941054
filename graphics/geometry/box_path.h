// Paths of many boxes along the boundaries of pixels: tables, bars and the like. What they cover
// together is found from their sides alone.
#pragma once

#include "coverage_band.h"

namespace olm {

// Hands out the coverage of such a path within the clip, as ScanCoverage does. Returns false, without handing out a
// band, for all other paths.
bool PutBoxes(const DevicePath& path, FillRule rule, const Rect16& clip, CoverageSink& sink);

}  // namespace olm
