// Lengths as kjhost tells them: unhinted, 1000 units an em, y up.
#pragma once

#include <string>
#include <vector>

#include "font_host.h"

namespace kjhost {

inline constexpr double kUnitsPerEm = 1000;

// With two decimals.
std::string Length(double units);

// Throws Failure for a font whose glyphs can't be read.
int32_t GlyphCountOf(KJFontDict* font);

// The advance of each glyph by itself.
std::vector<double> Advances(KJFontDict* font, const std::vector<KJGlyphEntry>& glyphs);

}  // namespace kjhost
