// Tells whether a colour is clean backing, judged by one of the two channels that aren't the
// backing's own.
#pragma once

#include <cstdint>

#include "backing_model.h"

namespace kvx {

// The values that follow from P or Q of the backing alone, as parts of full scale. `backing`
// includes the tolerance.
struct ClearSide {
  ClearSide(double backing_, double key_, double density_, double gloss)
      : backing(backing_),
        key(OneForZero(key_)),
        density(density_),
        floor(Max((key - backing) * gloss / key, LowestGloss(backing, key, 1))),
        above(backing - floor),
        span(OneForZero(key * (1 - floor) - above)) {}

  // Whether this side finds a pixel clear, as one that is darker than the backing (1) and as one
  // that is brighter (2). No branches, for vector code.
  int32_t Vote(double other, double s) const {
    // Near black, all the hue there is may be noise: only the gloss can make such a pixel clear.
    const double tint = s > key / 8 ? s * backing / key : 0.0;
    const double shade = tint + (key - s) * floor / key;
    const double hue = (key * (other - floor) - s * above) / span;
    const int32_t dark = int32_t(s <= key) & int32_t(shade > other);
    const int32_t bright = int32_t(s >= key) & int32_t((s - density * hue) / key >= 1);
    return dark | bright << 1;
  }

  double backing, key, density, floor, above, span;
};

}  // namespace kvx
