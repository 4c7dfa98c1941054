// Conversion between standard PostScript glyph names and Unicode. The list is compiled in: nothing
// here allocates or needs start-up.
#pragma once

#include <string_view>

namespace kerjet {

// Pass 0 gives the value of a standard name, of "uniXXXX", or of a standard name with the suffix
// "proportional" or "oldstyle". Pass 1 gives the second value of the few names that have two
// ("Delta", "space"). 0 when there is none.
char16_t GlyphNameToUnicode(std::string_view name, int pass = 0);

// The standard name of a value, as a static C string; null when it has none.
const char* UnicodeToGlyphName(char16_t value);

}  // namespace kerjet
