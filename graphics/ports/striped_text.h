// Subpixel-rendered text: its maps hold a separate coverage for the red, the green and the blue third of each pixel.
// For RGB pages without alpha.
#pragma once

#include "raster_paint.h"

namespace olm {

// `maps`: RGB with alpha, as black text on white would look. `color` must be a constant paint.
IRasterPaint NewStripedText(Ref<ImageObj> maps, IRasterPaint color);

}  // namespace olm
