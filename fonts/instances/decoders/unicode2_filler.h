// Fills the transcoding map of Unicode2: a Macintosh CJK character that Unicode writes as a
// sequence gets the single value that its CID has.
#pragma once

#include "trans_map.h"

namespace kerjet {

// Skips the encodings whose CMaps or mapping files are missing.
void FillUnicode2Map(TransMap& primary, TransMap& deprecated);

}  // namespace kerjet
