// Cuts the text of a double-byte code page into codes by the code page alone. A font's CMap or cmap
// subtable may lack a lead byte, and would then take the code's second byte for the next one.
#pragma once

#include "encoding.h"
#include "font_dict.h"
#include "transcoder.h"

namespace kerjet {

class CodePageCutter {
 public:
  // The cutter is empty for text in the codes of a CMap or of a font's own subtable.
  CodePageCutter(const KJEncoding& encoding, KJFontDict& font);

  // Whether the encoding's text is cut in this way.
  explicit operator bool() const { return static_cast<bool>(codePage_); }
  // The bytes of the first code of a text that isn't empty.
  size_t LengthOf(CodeBytes text) const {
    return text[0] < 0x80 ? 1 : codePage_.CharacterLength(text);
  }

 private:
  Transcoder codePage_;
};

}  // namespace kerjet
