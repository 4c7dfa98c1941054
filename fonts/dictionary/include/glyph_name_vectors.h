// The glyph names of the 256 codes in the standard single-byte encodings.
#pragma once

#include "dict_val.h"

namespace kerjet {

enum class NameVector { Standard, MacRoman, WinAnsi, PDFDoc, Default = WinAnsi };

// ".notdef" stands at unused codes. The vectors are made on first use.
Ref<AtomArrayObj> GlyphNameVector(NameVector which);

void MakeStandardGlyphNameTables();
void FreeStandardGlyphNameTables();

}  // namespace kerjet
