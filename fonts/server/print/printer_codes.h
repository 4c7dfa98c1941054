// The character codes under which a printer's own copy of a font shows its glyphs.
#pragma once

#include <cstdint>
#include <memory>

#include "printer_font_name.h"
#include "revcmap.h"
#include "translator.h"

namespace kerjet {

// The codes are those of the name's CMap. Without one they are those of a Type 1 font's built-in
// encoding, and for other fonts the platform's. The font must outlive its use here.
class PrinterCodes : public Allocated {
 public:
  PrinterCodes(KJFontDict& font, const PrinterFontName& name);

  // Empty when no code leads to exactly this glyph.
  Code CodeOf(uint32_t glyph) const;
  // The glyph that the code leads to; 0 for none.
  uint32_t GlyphOf(uint8_t code) const;
  // Code 0, as long as the shortest codes are.
  Code NotdefCode() const;

 private:
  KJFontDict& font_;
  const PrinterFontName name_;
  CMapObj* const cmap_;
  std::shared_ptr<const KJEncoding> encoding_;
  std::unique_ptr<Revcmap> codesOfCIDs_;      // for a CID-keyed font
  std::unique_ptr<KJTranslator> translator_;  // for the others; both are null without any codes
};

}  // namespace kerjet
