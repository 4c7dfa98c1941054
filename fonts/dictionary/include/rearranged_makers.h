// Value makers for rearranged fonts. These have no font program, so they compute from their
// components what other fonts read from theirs.
#pragma once

#include "font_dict.h"

namespace kerjet {

// Like SetValueMaker, for rearranged fonts only. There it takes precedence over the key's general
// maker.
void SetRearrangedValueMaker(Atom key, ValueMaker maker);

}  // namespace kerjet
