// One result of a scan: a font, a CMap, a metrics file, or a file that is none of these.
#pragma once

#include "font_record.h"

namespace kerjet {

struct ScannedFont {
  FontRecord record;
  FontNameRecord names;
};

// All that a file or stream holds: the members of a collection in order, else one result. What is
// unknown, damaged or nameless comes as Technology::Invalid. Where the fonts come from is left for
// the caller to fill in.
Vector<ScannedFont> RecognizeFonts(const FontData& data);

}  // namespace kerjet
