// The composite glyphs of TrueType fonts. In a damaged font their references may form cycles or run
// into thousands, which would keep FreeType busy for seconds a glyph.
#pragma once

#include <cstddef>
#include <cstdint>

#include "engine_memory.h"
#include "glyph_components.h"

struct FT_FaceRec_;

namespace kerjet {

// Cache of the parts of a font's glyphs, by the offset of the glyph's data and not by its index: a
// damaged font can claim many more glyphs than it has data for.
using KnownGlyphParts = HashMap<size_t, GlyphParts>;

// No parts for a simple glyph.
GlyphParts FindParts(FT_FaceRec_* face, uint32_t glyph, KnownGlyphParts& known);

}  // namespace kerjet
