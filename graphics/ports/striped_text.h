// Text whose maps cover the red, the green and the blue third of each pixel by themselves. For pages
// of those colours that have no alpha.
#pragma once

#include "raster_paint.h"

namespace olm {

// `maps`: RGB with alpha, as black text on white would look. `color` must be a constant paint.
IRasterPaint NewStripedText(Ref<ImageObj> maps, IRasterPaint color);

}  // namespace olm
