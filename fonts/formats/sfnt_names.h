// A font's names, classes and script, from its 'name' and 'OS/2' tables.
#pragma once

#include <cstdint>

#include "engine_memory.h"
#include "font_dict.h"
#include "font_record.h"
#include "sfnt.h"

namespace kerjet {

// Sets the names, classes and script that the tables tell, and leaves the others. A script other
// than Roman stays too. Native names are those in the language of the font's script.
void ReadSfntNames(const Sfnt& font, FontNameRecord& names);

// The value of "kj_menunames": a count, then for each name its platform (0 Macintosh, 1 Windows),
// script, name id and length, 32 bits each, and its bytes in that script's code page. A font whose
// table has no name for a platform gets its family (Windows) or full name (Macintosh).
Vector<uint8_t> MakeMenuNames(platform::ByteView nameTable, const KJFontDict& font);

}  // namespace kerjet
