// Chooses the face that stands in for a missing one, by one order for every request. First comes
// the design, as far as it is known: within the limit of PANOSE distance, serifs stand for serifs
// and fixed widths for fixed widths. Then comes the style (face_style.h), then the distance of the
// designs, and among equals the face with more characters.
#pragma once

#include <cstdint>
#include <optional>

#include "face_style.h"
#include "font_list.h"
#include "panose.h"

namespace kerjet {

class ShadowFontTable;

// The genuine font of the context or the system context that is nearest to a face of that design;
// null when none is within `limit`.
KJFontDict* FindFaceByDesign(ShadowFontTable& table, KJFontContext* context, const Panose& design,
                             const FaceStyle& style, const FontFilter& filter, int32_t limit);

// For a request of which nothing but the style is known: `base`, the font that would serve it, or
// the face that takes its place in this style. That is one of its family, else one that resembles
// it. Null for a null base.
KJFontDict* FindFaceInStyle(ShadowFontTable& table, KJFontContext* context, KJFontDict* base,
                            const FaceStyle& style);

}  // namespace kerjet
