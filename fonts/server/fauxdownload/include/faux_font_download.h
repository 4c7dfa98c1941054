// A faux font on a multiple-master base goes to a printer as a small Type 3 font, which blends,
// narrows and centres the base's glyphs there as the faux handler does here.
#pragma once

#include "font_dict.h"
#include "output_channel.h"

namespace kerjet {

// The shadow of a Roman faux font if that has two design axes; otherwise null.
KJFontDict* BlendedShadowOf(KJFontDict& font);

// The printer must have the font's shadow, whole and under its own name. `withChecks` leaves a font
// alone that the printer has already. False when a write fails, and, with nothing written, unless
// the font has a BlendedShadowOf. Throws like FontInstanceCache.
bool WriteFauxFontPS(KJFontDict& font, DownloadStream& output, bool withChecks);

}  // namespace kerjet
