// Where the engine's data lies. The build generates the folder; the engine starts without it.
//
//   VeriVar/Unicode/    character properties and mapping files
//   Fonts/Reqrd/CMaps/  CMap files
#pragma once

#include "engine_memory.h"

namespace kerjet {

// "share/kerjet" beside the folder that holds the library: the same in the build tree and when
// installed. Empty when the library can't tell its own path.
String DataFolder();

}  // namespace kerjet
