// Control blocks that a host saved with an older release.
#pragma once

#include "controls.h"

namespace kvx {

// Brings a block up to the layout of this release. A block that is up to date stays as it is.
void UpgradeControls(ControlTable& controls);

}  // namespace kvx
