// The servers that turn runs and masks into rows of coverage.
#pragma once

#include "raster_paint.h"

namespace olm {

// Makes the server for the run's kind. The run must outlive it unchanged.
Ref<RasterPaintServer> MakeRunServer(const Run& run);
// The same in the caller's memory. The caller calls its destructor.
RasterPaintServer* PlaceRunServer(const Run& run, std::span<std::byte, 112> place);

}  // namespace olm
