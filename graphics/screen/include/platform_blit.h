// Shows finished pixels on a device context. The pixels stay as they are.
#pragma once

#include "color_space.h"
#include "matrix.h"
#include "surfaces.h"

namespace olm {

enum BlitFlags : uint32_t {
  kBlitAsMask = 0x1,          // the brush is painted where a gray image is black
  kBlitInverted = 0x2,        // grays are inverted, and translucent pixels lie over black
  kBlitThroughClip = 0x1000,  // transparent pixels are kept off by a clip, not by raster operations
  kBlitWithinClip = 0x4000,   // that clip narrows the context's own instead of replacing it
};

struct BlitOptions {
  FloatMatrix matrix;  // only scales, mirrors and moves
  SurfaceColor brush = 0;
  uint32_t flags = 0;
};

// `space` is that of the pixels. Transparent ones leave the context as it is, translucent ones are
// laid over white. OLMInternalException for a context that isn't valid or takes no pixels, and for
// a mask that isn't gray of 1, 8 or 16 bits.
void BlitToContext(const PixelRows& rows, const Ref<ColorSpace>& space, SurfaceContext* context,
                   const BlitOptions& options = {});

}  // namespace olm
