// The servers that turn runs and masks into rows of coverage.
#pragma once

#include "raster_paint.h"

namespace olm {

// By the run's kind. The run must stay as it is.
Ref<RasterPaintServer> MakeRunServer(const Run& run);

}  // namespace olm
