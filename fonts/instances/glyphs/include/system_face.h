// A face that the system draws (Technology::System), as font instances use it. Its glyph ids are
// character codes. It is asked for upright glyphs only; the instance transforms their bitmaps.
#pragma once

#include <cstdint>
#include <optional>

#include "font_dict.h"
#include "font_measures.h"
#include "glyph_outline.h"

namespace kerjet {

class SystemFace : public RefCounted {
 public:
  struct Measures {  // in pixels, y down
    Fixed advance;
    FixedBox box;
  };

  // `size` is the em in pixels. Both functions fail for a glyph that the face can't draw.
  virtual std::optional<Measures> Measure(uint32_t glyph, Fixed size) = 0;
  virtual bool Render(uint32_t glyph, Fixed size, GlyphBitmap& bitmap) = 0;
};

// Answers null when the system lacks the face. While `openSystemFace` is null, system fonts have no
// instances.
using SystemFaceOpener = Ref<SystemFace>(KJFontDict& font);
inline constinit SystemFaceOpener* openSystemFace = nullptr;

}  // namespace kerjet
