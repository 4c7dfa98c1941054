// Spreads the colours at the edge of what was painted up to ten pixels into the transparent ones
// around it, so that resampling or compressing the band makes no fringes. Alphas stay as they are.
#pragma once

#include "band.h"

namespace olm {

void BleedEdges(const Band& band);

}  // namespace olm
