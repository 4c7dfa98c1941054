// The colour space of a composite: one space whose components are those of several.
#pragma once

#include <span>

#include "color_space.h"

namespace olm {

// Makes the space of a composite. With spot colours among the spaces, this is a DeviceN space of
// the one process space's colorants, if there is one, and then the spots in their order. Its
// profile tells the colour engine how they mix, so it needs the OPP interfaces, and an effective
// profile for the process space and for each alternate. With nothing but colorants of one process
// space, it is that space. Alpha is left out, and an Indexed space counts as its base. Any other
// choice of spaces throws OLMInternalException.
//
// The latest result is cached, and returned again for equal spaces.
Ref<ColorSpace> MakeCompositeColorSpace(std::span<const Ref<ColorSpace>> spaces);
void FlushCompositeSpaceCache();

// Where the components of one of those spaces lie in the composite.
struct CompositeChannels {
  int first = 0;
  bool isAll = false;  // the colorant "All": its one component goes to every channel
  bool subtractive = true;
};
// OLMInternalException for a colorant that the composite lacks.
CompositeChannels CompositeChannelIndex(const ColorSpace& member, const ColorSpace& composite);

}  // namespace olm
