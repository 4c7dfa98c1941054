// Images over pixels that a client describes in a plain record.
#pragma once

#include "color_profile.h"
#include "image.h"
#include "olm_utils.h"

namespace olm {

// The pixels stay the client's; without an address the image has none. `profile` may be null. Null
// for a family that no record can have; what makes no image throws as ImageObj does.
// Needs the binder.
Ref<ImageObj> NewOLMImageFromDesc(const DCImageRecord& record, Ref<ColorProfile> profile);

}  // namespace olm
