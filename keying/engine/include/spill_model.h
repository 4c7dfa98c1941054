// A limit that the spill correction shares with the tools that set it up.
#pragma once

#include <algorithm>

namespace kvx {

// Spill is found by comparing a colour's channel S, that of the backing, with the two others, P and Q.
// The balance controls weigh S: lowered, they find less spill. This is the least weighted S of the
// backing colour, whose channels are given: if it fell to P or Q, white and skin would count as spill.
inline double LowestBackingLevel(double p, double q, double s) {
  constexpr double kKept = 0.25;  // of what S has above them
  const double others = std::max(p, q);
  return others + kKept * (s - others);
}

}  // namespace kvx
