// The glyphs of TrueType fonts that are composed of others. In a damaged font they may refer to one
// another in circles or by the thousand, which would keep FreeType busy for seconds a glyph.
#pragma once

#include <cstddef>
#include <cstdint>

#include "engine_memory.h"
#include "glyph_components.h"

struct FT_FaceRec_;

namespace kerjet {

// The parts of the glyphs of a font met so far, by where their data lies: a damaged font can claim many more
// glyphs than it has data for.
using KnownGlyphParts = HashMap<size_t, GlyphParts>;

// None for a glyph that isn't composed.
GlyphParts FindParts(FT_FaceRec_* face, uint32_t glyph, KnownGlyphParts& known);

}  // namespace kerjet
