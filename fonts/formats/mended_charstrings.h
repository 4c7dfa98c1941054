// Mends Type 1 charstrings that draw on after "closepath" without a moveto. The next contour then
// starts at the last point drawn, but FreeType would start it where the last contour began. The
// mended charstrings have the missing moveto.
#pragma once

#include <span>
#include <string_view>

#include "byte_view.h"
#include "engine_memory.h"
#include "glyph_scaler.h"

namespace kerjet {

class MendedCharstrings final : public CharstringSource {
 public:
  // Takes the charstrings of all glyphs and the subroutines, encrypted as in the font. `leadBytes`
  // is the font's lenIV: the number of random bytes that each begins with, or -1 if nothing is
  // encrypted.
  MendedCharstrings(std::span<const std::string_view> charstrings,
                    std::span<const platform::ByteView> subrs,
                    std::span<const std::string_view> glyphNames, int leadBytes);

  bool Empty() const { return mended_.empty(); }  // no charstring needs mending

  std::span<const uint8_t> CharstringOf(uint32_t glyph) const override;
  uint32_t GlyphOfStandardCode(uint32_t code) const override;

 private:
  Vector<Vector<uint8_t>> mended_;  // by glyph
  std::span<const std::string_view> glyphNames_;
};

}  // namespace kerjet
