// Turns a composite of paints into one ordinary paint in a process space: a constant, an image, a
// gradient or a shading, with the members' geometry and the colour that their inks make together.
#pragma once

#include "paint_server.h"

namespace olm {

struct ProcessTarget {
  Ref<ColorSpace> space;
  uint32_t options = 0;   // a port's
  bool spotMode = false;  // see ColorMgr::SpotMode
};

// With `plates`, a composite's space, a Separation paint in one of its colorants or in "All" counts
// as a composite of one member. Any other paint comes back as it is.
//
// Members that can't become one paint, such as images that lie differently, give null; a single
// such member comes back itself. OLMInternalException for missing profiles, for members that are
// patterns or composites, and for colorants that the composite's space lacks.
Ref<PaintServer> ConvertPaintToProcess(const Ref<PaintServer>& paint, const ProcessTarget& target,
                                       const Ref<ColorSpace>& plates = nullptr);

}  // namespace olm
