// Where the engine's data lies. The build generates the folder; the engine starts without it.
//
//   VeriVar/Unicode/    character properties and mapping files
//   Fonts/Reqrd/CMaps/  CMap files
#pragma once

#include "engine_memory.h"

namespace kerjet {

// "share/kerjet" of the prefix that holds the library: in the first folder above the library's own that
// has it, the same in the build tree and when installed. Empty when there is none.
String DataFolder();

}  // namespace kerjet
