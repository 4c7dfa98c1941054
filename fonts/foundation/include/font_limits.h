// Bounds on what fonts and other files from outside may ask of the engine. Offsets and lengths are
// checked by ByteView; these bound what is not a range: counts, depths and sizes.
#pragma once

#include <cstddef>

namespace kerjet {

inline constexpr size_t kMaxFontBytes = size_t{1} << 31;  // of a font file or stream
inline constexpr size_t kMaxGlyphs = 65536;
inline constexpr size_t kMaxDesignAxes = 4;
inline constexpr size_t kMaxMasters = 16;
inline constexpr size_t kMaxComponentFonts = 256;  // of a rearranged font

inline constexpr int kMaxSubroutineDepth = 10;  // charstring calls, composite glyphs
inline constexpr int kMaxLookupDepth = 16;      // OpenType lookups that call lookups
inline constexpr int kMaxUseCMapDepth = 8;

inline constexpr size_t kMaxFontListBytes = size_t{1} << 28;  // of a font list cache file

}  // namespace kerjet
