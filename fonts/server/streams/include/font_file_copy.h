// A font as a file of its own format, as for embedding it in a document.
#pragma once

#include "font_data.h"
#include "font_record.h"

namespace kerjet {

// The bytes of the font's file or stream; of a member of a collection, a new sfnt file of its
// tables. Null when there is no file or it can't be read. Throws for a damaged collection.
Ref<FontData> StandaloneFontFile(const FontRecord& record);

}  // namespace kerjet
