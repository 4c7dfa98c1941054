// Images from plain descriptions, through the registered procs.
#pragma once

#include "olm.h"

namespace ZEV_HIDDEN olm {

// A new image over the description's pixels, which stay the caller's; null for a family that isn't
// one of Gray to Lab, and when the image is refused. With a profile its colours are calibrated.
ZEVContainer* NewOLMImageFromDesc(const DCImageRecord& description,
                                  ZEVContainer* profile = nullptr);

}  // namespace olm
