// For tests: charstrings written as words, like "0 500 hsbw endchar". "#a0" is the byte of a mask.
#pragma once

#include <algorithm>
#include <cctype>
#include <sstream>
#include <string>

#include "charstring_code.h"

namespace kerjet {

// Turns readable words into charstring bytes for tests. Assemble appends one word after another to
// a single buffer: an operator name, a byte after # or a number; the type matters for numbers
// alone. Repeated builds long inputs.
enum class Charstring { Type1, Type2 };

inline Bytes Assemble(Charstring type, const std::string& text) {
  // A name's place in the list is its operator code, and a dash holds the place of a code without
  // a name: hstem is 1, and dotsection, at 32, is kEscaped + 0.
  static const std::string kNames =
      " - hstem compose vstem vmoveto rlineto hlineto vlineto rrcurveto closepath callsubr return "
      "- hsbw endchar - blend - hstemhm"
      " hintmask cntrmask rmoveto hmoveto vstemhm rcurveline rlinecurve vvcurveto hhcurveto - "
      "callgsubr vhcurveto hvcurveto"
      " dotsection vstem3 hstem3 and or not seac sbw store abs add sub div load neg eq "
      "callothersubr pop drop - put get ifelse random"
      " mul - sqrt dup exch index roll - - setcurrentpoint hflex flex hflex1 flex1 ";
  Bytes code;
  std::istringstream words(text);
  for (std::string word; words >> word;) {
    if (word[0] == '#') {
      code.push_back(static_cast<uint8_t>(std::stoi(word.substr(1), nullptr, 16)));
    } else if (std::isalpha(word[0])) {
      // The blanks around the word keep flex from matching inside hflex.
      const std::string before = kNames.substr(0, kNames.find(" " + word + " "));
      const auto place = std::ranges::count(before, ' ');
      PutOperator(code, static_cast<uint16_t>(place < 32 ? place : kEscaped + place - 32));
    } else if (type == Charstring::Type1) {
      PutType1Int(code, std::stoi(word));
    } else {
      // Going through Fixed lets a Type 2 number have a fraction.
      CffEncodeFixed(code, FloatToFixed(std::stod(word)));
    }
  }
  return code;
}

inline Bytes Copy(platform::ByteView bytes) { return {bytes.Bytes().begin(), bytes.Bytes().end()}; }

// Puts nothing between the copies, so words meant for Assemble need a blank at the end of `text`.
inline std::string Repeated(const std::string& text, int times) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

}  // namespace kerjet
