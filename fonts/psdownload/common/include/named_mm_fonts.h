// Three multiple-master fonts have glyphs that choose between two subroutines by the weight vector.
// No charstring converter can follow such a call, so both converters put fixed programs in their
// place and keep the subroutines that those call.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "charstring_code.h"

namespace kerjet {

struct NamedMMGlyph {
  // The operators of a Type 1 charstring with the numbers of a Type 2 one. Its blends are of four
  // masters; kept subroutine i is Subr kFirstKeptSubr + i.
  Bytes Program() const;

  uint16_t sid;
  std::string_view hexadecimal;
};

struct NamedMMFont {
  static constexpr int kFirstKeptSubr = kBlendSubr + 1;

  const NamedMMGlyph* FindGlyph(uint16_t sid) const;

  std::string_view name;
  std::span<const uint16_t> keptSubrs;  // their numbers in the Type 1 font
  std::span<const NamedMMGlyph> glyphs;
};

// Null unless `name` is exactly one of the three.
const NamedMMFont* FindNamedMMFont(std::string_view name);

}  // namespace kerjet
