// Device contexts and bitmaps of surfaces.h as the graphics manager sees them: as images without
// pixels. Handles that aren't valid throw OLMInternalException.
#pragma once

#include <memory>

#include "image.h"
#include "olm_utils.h"
#include "surfaces.h"

namespace olm {

struct DeleteContext {
  void operator()(SurfaceContext* context) const { SurfaceDeleteContext(context); }
};
using OwnedContext = std::unique_ptr<SurfaceContext, DeleteContext>;

OwnedContext ContextOfWindow(SurfaceWindow* window);
OwnedContext ContextOfBitmap(SurfaceBitmap* bitmap);
SurfaceInfo InfoOf(SurfaceContext* context);

// Either may be null; a bitmap's size and depth count before the context's. 1 bit, and 8 bits whose
// colours are a ramp, are gray; 4 and other 8 bits have the default colour table; all else is RGB.
// The record's palette is the caller's to Free.
DCImageRecord DescribeDC(SurfaceContext* context, SurfaceBitmap* bitmap);
// The same as an image. OLMBadParamException when both are null.
Ref<ImageObj> MakeImageFromDC(SurfaceContext* context, SurfaceBitmap* bitmap);

}  // namespace olm
