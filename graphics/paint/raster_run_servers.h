// The servers that turn runs and masks into rows of coverage.
#pragma once

#include "raster_paint.h"

namespace olm {

// By the run's kind. The run must stay as it is.
Ref<RasterPaintServer> MakeRunServer(const Run& run);
// The same in the caller's memory, who ends it.
RasterPaintServer* PlaceRunServer(const Run& run, std::span<std::byte, 112> place);

}  // namespace olm
