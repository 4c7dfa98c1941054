// Rewrites Type 2 charstrings as Type 1 charstrings.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "cff_numbers.h"
#include "source_font.h"

namespace kerjet {

// The StandardEncoding codes of an accented glyph's base and accent.
using AccentCodes = std::optional<std::array<uint8_t, 2>>;

// The state that the conversions of one font's glyphs share.
struct ConversionContext {
  const SourceFont& font;
  // Receives a subroutine for each change of hints. Null: the hints follow a call of subroutine 4
  // in the glyph itself, and a font needs no more than its standard subroutines.
  IndexBuilder* hintSubrs = nullptr;
  bool flexUsed = false;
};

// The Convert... functions append to `out`.
AccentCodes ConvertType2Glyph(ConversionContext& context, size_t glyph, Bytes& out);
void ConvertType2Subr(ConversionContext& context, platform::ByteView subr, Bytes& out);
// Converts a program by changing only the forms of its numbers: for design programs and those of
// named_mm_fonts.h.
void ConvertType2Numbers(platform::ByteView program, Bytes& out);

}  // namespace kerjet
