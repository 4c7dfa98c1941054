// Paths of many boxes along the boundaries of pixels: tables, bars and the like. What they cover
// together is found from their sides alone.
#pragma once

#include "coverage_band.h"

namespace olm {

// What such a path covers within the clip, as ScanCoverage hands it out. False, and no band, for all
// other paths.
bool PutBoxes(const DevicePath& path, FillRule rule, const Rect16& clip, CoverageSink& sink);

}  // namespace olm
