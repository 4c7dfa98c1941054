// What the spill correction and the tools that set it up have in common.
#pragma once

#include <algorithm>

namespace kvx {

// The balances say how bright the backing's channel S counts. Lowered, they take less spill for
// such; but once the backing itself counted no more than its other channels P and Q, white and skin
// would count as spill instead.
inline double LowestBackingLevel(double p, double q, double s) {
  constexpr double kKept = 0.25;  // of what S has above them
  const double others = std::max(p, q);
  return others + kKept * (s - others);
}

}  // namespace kvx
