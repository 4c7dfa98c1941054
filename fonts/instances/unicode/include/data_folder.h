// Where the engine's data lies. The build generates the folder; the engine starts without it.
//
//   VeriVar/Unicode/    character properties and mapping files
//   Fonts/Reqrd/CMaps/  CMap files
#pragma once

#include "engine_memory.h"

namespace kerjet {

// The folder "share/kerjet" in the nearest folder above the library that has one, both in the build
// tree and when installed. Empty when there is none.
String DataFolder();

}  // namespace kerjet
