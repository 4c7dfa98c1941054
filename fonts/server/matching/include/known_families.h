// The families that documents name most, and for each the families that may stand in for it.
#pragma once

#include <string_view>

#include "engine_memory.h"

namespace kerjet {

// The families that may stand in for a missing font, the best first, as PlainLetters gives their
// names. First come those made to the same measures, whose text runs alike; then those of a similar
// design. None for a family that isn't known, unless the words of its name tell its design.
Vector<std::string_view> StandInFamiliesFor(std::string_view missingName);

}  // namespace kerjet
