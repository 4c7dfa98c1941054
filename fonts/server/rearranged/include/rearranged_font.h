// Rearranged fonts: fonts whose codes are shared out among other fonts, their components.
#pragma once

#include "font_dict.h"

namespace kerjet {

// The start-up step: sets the makers of "kj_rearrangedprogram" and of a rearranged font's measures.
void StartRearrangedFonts();

// A PostScript CMap resource of the font's name that leads from its codes to its components, which
// "usefont" numbers in their order. Throws StatusError (BadFont) for any other font, and when a
// component is missing.
String RearrangementText(KJFontDict& font);

}  // namespace kerjet
