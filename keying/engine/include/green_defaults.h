// Some controls have other factory settings for a green backing.
#pragma once

#include "controls.h"
#include "messenger.h"

namespace kvx {

// Where the backing is green, gives controls that still have the factory setting the one for green,
// and tells the editing window.
void SetGreenDefaults(ControlTable& controls, const kvxMessenger& messenger);

}  // namespace kvx
