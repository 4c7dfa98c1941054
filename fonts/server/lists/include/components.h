// The components of rearranged fonts: from their names to the fonts on the list.
#pragma once

#include "font_dict.h"

namespace kerjet {

// Fills `componentFonts` with genuine fonts and gives the font the first one's script. False when a
// component is missing, or the CMap that a font from a file needs. What was made from other
// components is dropped.
bool ResolveComponents(KJFontDict& font);
bool HasAllComponents(const KJFontDict& font);  // resolved, and none was deleted since

// The CMap that ends a component's name, as in "Gothic-90ms-RKSJ-H"; no atom without one.
Atom CMapOfComponentName(const KJFontDict& font, size_t component);

// For the rearranged fonts of a context and of the system context: those that can't be resolved
// become unusable, the others usable, and all load their programs anew.
void ResolveAllComposites(KJFontContext* context);

}  // namespace kerjet
