// The sfnt data of a Type 42 font whose glyphs follow later, and how it is cut into PostScript
// strings.
#pragma once

#include "charstring_code.h"
#include "download_font.h"
#include "glyph_table.h"

namespace kerjet {

struct Type42Sfnt {
  // A CIDFont goes without 'loca'.
  Type42Sfnt(const Sfnt& font, bool withLoca);

  // The tables that a rasterizer needs, without the data of 'glyf', which would come last.
  Bytes data;
  Vector<size_t> stringEnds;
  size_t locaEntry = 0, glyfEntry = 0;  // offsets of these directory entries
};

// Where the strings begin that hold 'glyf' in an interpreter without GlyphDirectory; the last value
// is the table's end.
Vector<size_t> ComputeGlyphStorageBreaks(const GlyphTable& glyphs);

// The printer memory that a download of `newGlyphs` more glyphs takes.
uint32_t EstimateType42VM(const Sfnt& tables, const GlyphTable& glyphs, const DownloadFont& font,
                          uint32_t newGlyphs);

}  // namespace kerjet
