// From what a scan read to the names that a font is listed under.
#pragma once

#include "font_dict.h"

namespace kerjet {

// Fills the names, classes, script, axes and component names of a new or rebuilt font. A missing
// style name is derived from the others.
void SetFontNames(KJFontDict& font, const FontNameRecord& names);

}  // namespace kerjet
