// Charstrings that draw on after "closepath" without a move. In Type 1 the next contour then starts where the
// last one stopped; FreeType starts it where that began, unless there is a move.
#pragma once

#include <span>
#include <string_view>

#include "byte_view.h"
#include "engine_memory.h"
#include "glyph_scaler.h"

namespace kerjet {

class MendedCharstrings final : public CharstringSource {
 public:
  // Of all glyphs and subroutines, encrypted as in the font, `leadBytes` of which mean nothing; negative: not encrypted.
  MendedCharstrings(std::span<const std::string_view> charstrings,
                    std::span<const platform::ByteView> subrs,
                    std::span<const std::string_view> glyphNames, int leadBytes);

  bool Empty() const { return mended_.empty(); }  // none has to be mended

  std::span<const uint8_t> CharstringOf(uint32_t glyph) const override;
  uint32_t GlyphOfStandardCode(uint32_t code) const override;

 private:
  Vector<Vector<uint8_t>> mended_;  // by glyph
  std::span<const std::string_view> glyphNames_;
};

}  // namespace kerjet
