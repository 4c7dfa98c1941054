// Derives the names under which a font is listed from those that a scan read.
#pragma once

#include "font_dict.h"

namespace kerjet {

// Fills the names, classes, script, axes and component names of a new or rebuilt font. A missing
// style name is derived from the others.
void SetFontNames(KJFontDict& font, const FontNameRecord& names);

}  // namespace kerjet
