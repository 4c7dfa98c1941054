// The device of a transparency group over one device of the level below.
//
// Its pixels are [shape,] alpha, colour. An isolated group starts with nothing. Any other starts
// with the colours of its backdrop at an alpha of 0, so that blend modes find them. Unless the group
// can take its backdrop's place, the backdrop's share is removed from its colours before the group is painted.
#pragma once

#include "raster_device.h"
#include "raster_paint.h"

namespace olm {

// `area` must lie in the parent's bounds. `space` may be null; only isolated groups take it.
Ref<RasDev> NewGroupDevice(RasDev& parent, const Rect16& area, const Ref<ColorSpace>& space,
                           bool isolated, bool knockout);

// The finished group, as the colour that its parent is to be painted with once. `gamma`: its
// colours were mixed in linear light. `isNormal`: the parent is painted with that blend mode.
IRasterPaint GroupPaint(RasDev& group, const GammaTable* gamma, bool isNormal);

}  // namespace olm
