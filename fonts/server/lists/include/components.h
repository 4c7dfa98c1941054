// The components of rearranged fonts: from their names to the fonts on the list.
#pragma once

#include "font_dict.h"

namespace kerjet {

// Fills `componentFonts` with genuine fonts and gives the font the first one's script. False when a
// component is missing. What was made from other components is dropped.
bool ResolveComponents(KJFontDict& font);

// For the rearranged fonts of a context and of the system context: those that can't be resolved
// become unusable, the others usable, and all load their programs anew.
void ResolveAllComposites(KJFontContext* context);

}  // namespace kerjet
