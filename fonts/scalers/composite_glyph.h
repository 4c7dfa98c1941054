// The glyphs of TrueType fonts that are composed of others. In a damaged font they may refer to one
// another in circles or by the thousand, which would keep FreeType busy for seconds a glyph.
#pragma once

#include <cstdint>

struct FT_FaceRec_;

namespace kerjet {

// Whether a glyph has no more parts than any sound one. True for a glyph that isn't composed.
bool HasFewParts(FT_FaceRec_* face, uint32_t glyph);

}  // namespace kerjet
