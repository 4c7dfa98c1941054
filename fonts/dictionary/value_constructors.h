// Values from the data that a host gives for a key.
#pragma once

#include "font_dict.h"

namespace kerjet {

// Null when the data are missing or a count in them is out of bounds. A key of no known type gives
// the pointer itself. Some keys also set a field of the font.
Ref<DictVal> ConstructValue(KJFontDict& font, Atom key, const void* raw);

// Clears the font's field that a name key stands for. Does nothing for other keys.
void ForgetName(KJFontDict& font, Atom key);

}  // namespace kerjet
