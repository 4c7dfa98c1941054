// Names of free fonts that tell family and style by a code.
#pragma once

#include <string_view>

#include "engine_memory.h"

namespace kerjet {

// "CMBX12" is "LMRoman12-Bold", and "NimbusRomNo9L-MediItal" "NimbusRomNo9L-BoldItal". Other names
// stay.
String SpellOutPSName(std::string_view name);

}  // namespace kerjet
