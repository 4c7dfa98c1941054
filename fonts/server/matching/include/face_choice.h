// Chooses the face that stands in for a missing one, by one order for every request. First comes
// the kind of design, as far as it is known: within the limit of PANOSE distance, serifs stand for
// serifs and fixed widths for fixed widths. Then come boldness and slant (face_style.h), then the
// design and the exact weight and width together, and among equals the face with more characters.
// The script of a filter is that of the text, whose letters the face must have.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "face_style.h"
#include "font_list.h"
#include "panose.h"

namespace kerjet {

class KnownFonts;

// The genuine font of the context or the system context that is nearest to a face of that design;
// null when none is within `limit`.
KJFontDict* FindFaceByDesign(KnownFonts& known, KJFontContext* context, const Panose& design,
                             const FaceStyle& style, const FontFilter& filter, int32_t limit);

// The same for text in an alphabet of its own, as Arabic or Tamil, where a Latin design tells
// nothing but whether there are serifs and fixed widths. One family serves all styles.
KJFontDict* FindFaceForAlphabet(KnownFonts& known, KJFontContext* context, const Panose& design,
                                const FaceStyle& style, const FontFilter& filter);

// The member of the face's family that is nearest to that style and has the letters that the script
// needs; of equals `face` itself. Slanted faces have fewer letters in many families: one that
// stands in for a missing font must have as many as `face`.
enum class FaceUse { AskedFor, StandsIn };
KJFontDict& NearestOfFamily(KnownFonts& known, KJFontContext* context, KJFontDict& face,
                            const FaceStyle& style, int32_t script,
                            FaceUse use = FaceUse::StandsIn);

// The face nearest to that style in the families that may stand in for a missing font
// (known_families.h) or, for other scripts than Roman, that fontconfig has in its place. The best
// installed family serves all styles. A later one takes its place only for a boldness, a slant or
// (without serifs) a width that the better ones lack. Null when none is installed.
KJFontDict* FindFaceOfStandInFamily(KnownFonts& known, KJFontContext* context,
                                    std::string_view name, const FaceStyle& style,
                                    const FontFilter& filter);

// Whether the face has the boldness, the slant and, without serifs, the width of the style.
bool ServesStyle(KnownFonts& known, KJFontDict& face, const FaceStyle& style);

// The face in this style that serves text of the script when nothing else is known of the missing
// font. `base` is the font that serves plain text. The answer is the nearest face of its family; a
// face of another family only for boldness, slant (not of East Asian text) or narrowness. Null for
// a null base.
KJFontDict* FindFaceInStyle(KnownFonts& known, KJFontContext* context, KJFontDict* base,
                            FaceStyle style, int32_t script);

}  // namespace kerjet
