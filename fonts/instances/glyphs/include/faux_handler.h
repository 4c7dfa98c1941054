// How a faux font changes the glyphs of its base font. The faux font's `fauxHandler` points to one;
// the font's instances call it for each glyph that they make.
#pragma once

#include <cstdint>
#include <optional>

#include "font_dict.h"

namespace kerjet {

class FauxHandler : public RefCounted {
 public:
  struct GlyphChange {
    FixedMatrix matrix = kIdentityMatrix;  // applies first; with a = 0 the glyph is empty
    FixedPoint offset{};                   // in ems
    std::optional<DesignVector> design;    // nothing: the base font's default
  };

  // The glyph to draw in place of `glyph`.
  virtual uint32_t FauxGlyphMap(uint32_t glyph) { return glyph; }
  // For a glyph of the text, before FauxGlyphMap. `design` is the instance's, or null. Nothing on
  // failure.
  virtual std::optional<GlyphChange> FauxGlyphTransform(uint32_t glyph, const Fixed* design) = 0;
  // The glyph's advances in ems: x in horizontal text, y in vertical text.
  virtual FixedPoint FauxGlyphWidth(uint32_t glyph) = 0;
};

}  // namespace kerjet
