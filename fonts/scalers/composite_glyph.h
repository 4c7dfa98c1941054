// The glyphs of TrueType fonts that are composed of others. In a damaged font they may refer to one
// another in circles or by the thousand, which would keep FreeType busy for seconds a glyph.
#pragma once

#include <cstddef>
#include <cstdint>

#include "engine_memory.h"

struct FT_FaceRec_;

namespace kerjet {

// The numbers of parts of the glyphs of a font met so far, by where their data lies: a damaged font can
// claim many more glyphs than it has data for.
using PartCounts = HashMap<size_t, uint32_t>;

// Whether a glyph has no more parts than any sound one. True for a glyph that isn't composed.
bool HasFewParts(FT_FaceRec_* face, uint32_t glyph, PartCounts& partCounts);

}  // namespace kerjet
