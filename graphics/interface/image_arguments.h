// The arguments that all procs share which make images.
#pragma once

#include "image.h"
#include "olm.h"

namespace olm {

// The arrays stay the caller's.
ImageLayout ImageLayoutOf(const ColorSpace& space, const OLMIntRect* bounds, int32_t bitsPerPixel,
                          uint32_t byteWidth, uint32_t encoding, const float* decode,
                          const ImageChromaKey* key, const float* matte);

}  // namespace olm
