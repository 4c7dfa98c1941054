// Multiple-master fonts that the compiler knows by name and treats in their own way.
#pragma once

#include <optional>
#include <string_view>

#include "charstring_code.h"
#include "named_mm_fonts.h"

namespace kerjet {

// The compiler builds the design programs of such a font, and ignores the font's own, unless a flag
// says otherwise.
struct SpecialMMFont {
  std::string_view name;
  bool ownNDV = false;
  bool ownCDV = false;
  bool noClamp = false;
};

// Also finds a subset or instance, named like "ABCDEF+Name_215_600".
const SpecialMMFont* FindSpecialMMFont(std::string_view fontName);

// The glyph as a Type 2 charstring for a font whose local subroutines are the kept ones.
Bytes ReplacementCharstring(const NamedMMGlyph& glyph, size_t masters);

}  // namespace kerjet
