// The interface through which decoders and translators use a rearranged font: the base of its
// "kj_rearrangedprogram".
#pragma once

#include "cmap_obj.h"
#include "cmap_subtable.h"
#include "code.h"
#include "dict_val.h"
#include "encoding.h"

namespace kerjet {

class RearrangedCodes : public DictVal {
 public:
  // The first component; null when that font no longer exists, or the component has no encoding.
  virtual KJFontDict* FirstFont() const = 0;
  virtual const KJEncoding* FirstEncoding() const = 0;

  // The glyph of the first code of a text, with the component's index in its high 16 bits; 0 when
  // the code has none.
  virtual Decoded MapCode(CodeBytes text, bool vertical, KJFontDict& font) = 0;
};

}  // namespace kerjet
