// A limit that the spill correction shares with the tools that set it up.
#pragma once

#include <algorithm>

namespace kvx {

// The lowest level at which the backing counts. The balance controls weigh the backing's channel S:
// lowered, they find less spill. But if the backing counted no more than its channels P and Q,
// white and skin would count as spill.
inline double LowestBackingLevel(double p, double q, double s) {
  constexpr double kKept = 0.25;  // of what S has above them
  const double others = std::max(p, q);
  return others + kKept * (s - others);
}

}  // namespace kvx
