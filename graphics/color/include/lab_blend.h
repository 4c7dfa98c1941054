// Blend modes on pages of Lab, whose numbers are no amounts of light: colours are blended as RGB.
#pragma once

#include "blend.h"

namespace olm {

// Null when the mode paints as Normal.
BlendProc* GetLabBlendProc(int32_t mode);

}  // namespace olm
