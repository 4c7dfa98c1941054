// Lengths as kjhost tells them: unhinted, 1000 units an em, y up.
#pragma once

#include <string>
#include <vector>

#include "font_host.h"

namespace kjhost {

inline constexpr double kUnitsPerEm = 1000;

// The length as text, with two decimals.
std::string Length(double units);

// Throws Failure for a font whose glyphs can't be read.
int32_t GlyphCountOf(KJFontDict* font);

// The advance of each glyph by itself; 0 for one that can't be measured, as the engine places it.
std::vector<double> Advances(KJFontDict* font, const std::vector<KJGlyphEntry>& glyphs);

// Whether the engine can measure or draw the glyph; false for a damaged one.
bool IsMeasured(KJFontDict* font, KJGlyphEntry glyph);
bool IsDrawn(KJFontDict* font, KJGlyphEntry glyph);

// For the end of a verb, when the other glyphs are done: throws a Failure that names those for which
// `succeeds` is false. `deed` is "draw" or "measure".
void CheckGlyphs(KJFontDict* font, const std::vector<KJGlyphEntry>& glyphs, const char* deed,
                 bool (*succeeds)(KJFontDict*, KJGlyphEntry));

}  // namespace kjhost
