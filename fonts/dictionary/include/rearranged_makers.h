// A rearranged font has no font program: what others read from theirs, it takes from its
// components.
#pragma once

#include "font_dict.h"

namespace kerjet {

// As SetValueMaker, for rearranged fonts only. For them it goes before the key's general maker.
void SetRearrangedValueMaker(Atom key, ValueMaker maker);

}  // namespace kerjet
