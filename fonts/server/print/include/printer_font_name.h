// The name by which a printer knows a font. A CJK or CID-keyed font is there a composite font with
// a CMap, "NAME-CMAP", and so has a name for each CMap that texts use.
#pragma once

#include "font_dict.h"

namespace kerjet {

// Whether a printer's copy of the font takes the codes of a CMap. Other fonts have glyph names.
bool IsCompositeInPrinter(const KJFontDict& font);

struct PrinterFontName {
  // For a text whose encoding names `cmap`. Without one the font's own CMap is taken, if it has
  // one.
  static PrinterFontName ForText(KJFontDict& font, Atom cmap, bool vertical);
  // For the glyphs that have no code in the CMap of their text.
  static PrinterFontName ForGlyphIDs(KJFontDict& font);

  String ComposeCMapFontName() const;  // "NAME-CMAP", or "NAME" without a CMap
  bool IsSameFont(const PrinterFontName& other) const {
    return cmap == other.cmap && identity == other.identity;
  }

  Atom base;
  Atom cmap = {};
  bool cmapIsImplied = false;  // neither the text nor the font's name tells it
  bool vertical = false;       // the CMap's writing mode
  bool codesAreCIDs = false;
  bool identity = false;  // the codes are glyph ids that only our own download understands
};

}  // namespace kerjet
