// The families that documents name most, and for each the families that may stand in for it.
#pragma once

#include <string_view>

#include "engine_memory.h"

namespace kerjet {

// Families that may stand in for a missing font, the best first, as PlainLetters gives their names.
// Metric-compatible families come first: text in them breaks into the same lines.
struct StandInFamilies {
  Vector<std::string_view> names;
  bool haveSerifs = false, areFixed = false;  // one width for all letters
};

// None for a family that isn't known, unless the words of its name tell its design.
StandInFamilies StandInFamiliesFor(std::string_view missingName);

}  // namespace kerjet
