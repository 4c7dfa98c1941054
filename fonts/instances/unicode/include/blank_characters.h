// Characters that show nothing, and the gaps that they leave.
#pragma once

#include "character_properties.h"
#include "fixed_point.h"

namespace kerjet {

enum class Blank : uint8_t {
  None,
  Hidden,  // an invisible character without an advance
  EmSpace,
  EnSpace,
  ThirdOfEm,
  QuarterOfEm,
  SixthOfEm,
  ThinSpace,
  HairSpace,
  MathSpace,
  FigureSpace,       // as wide as the font's digits
  PunctuationSpace,  // as wide as the font's full stop
};
inline constexpr size_t kBlankKinds = size_t(Blank::PunctuationSpace) + 1;

// The kind of a space with a width of its own. None for the usual space, whose width each font
// chooses, and for all other characters.
constexpr Blank SpaceOfOwnWidth(char16_t character) {
  switch (character) {
    case 0x2001:
    case 0x2003:
    case 0x3000:
      return Blank::EmSpace;
    case 0x2000:
    case 0x2002:
      return Blank::EnSpace;
    case 0x2004:
      return Blank::ThirdOfEm;
    case 0x2005:
      return Blank::QuarterOfEm;
    case 0x2006:
      return Blank::SixthOfEm;
    case 0x2007:
      return Blank::FigureSpace;
    case 0x2008:
      return Blank::PunctuationSpace;
    case 0x2009:
    case 0x202F:
      return Blank::ThinSpace;
    case 0x200A:
      return Blank::HairSpace;
    case 0x205F:
      return Blank::MathSpace;
    default:
      return Blank::None;
  }
}

// The character that is as wide as the space in the same font; 0 where the width doesn't depend on
// the font.
constexpr char16_t ModelOf(Blank blank) {
  if (blank == Blank::FigureSpace) return u'0';
  return blank == Blank::PunctuationSpace ? u'.' : 0;
}

// The width of a space in ems; a usual value where the font lacks the model character.
constexpr Fixed WidthOf(Blank blank) {
  constexpr double kWidths[kBlankKinds] = {0,       0,       1,        1.0 / 2,  1.0 / 3, 1.0 / 4,
                                           1.0 / 6, 1.0 / 5, 1.0 / 10, 4.0 / 18, 1.0 / 2, 1.0 / 4};
  return static_cast<Fixed>(kWidths[size_t(blank)] * kFixedOne);
}

}  // namespace kerjet
