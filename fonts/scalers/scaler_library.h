// The engine's FreeType library, which takes its memory from the engine's heap.
//
// FreeType doesn't survive every refused allocation, so it is never told of one. Instead all its
// blocks are freed at once, which ends the library and every face, and std::bad_alloc is thrown
// through its frames. The next use starts a new era with a new library.
#pragma once

#include <ft2build.h>
#include FT_FREETYPE_H

#include <cstdint>

namespace kerjet {

FT_Library ScalerLibrary();  // throws std::bad_alloc
// Changes whenever the library has ended; never 0.
uint64_t ScalerEra();

}  // namespace kerjet
