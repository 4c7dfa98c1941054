// Small and capital letters of all scripts: Unicode's simple case mapping, in which every letter has
// at most one counterpart.
#pragma once

#include <cstddef>

namespace krv {

// A character without the other case gives itself.
char32_t ToSmallLetter(char32_t c);
char32_t ToCapitalLetter(char32_t c);

// Changes the case of the UTF-16 code unit at one place. Of a surrogate pair, only the second unit differs between
// the cases.
char16_t ChangeUnit(const auto& text, size_t place, char32_t (*change)(char32_t)) {
  const auto isHalf = [&](size_t at, char16_t first) { return (text[at] & 0xFC00) == first; };
  const char16_t c = text[place];
  if (!isHalf(place, 0xDC00)) return static_cast<char16_t>(change(c));
  if (place == 0 || !isHalf(place - 1, 0xD800)) return c;
  const char32_t whole = 0x10000 + ((text[place - 1] & 0x3FFu) << 10) + (c & 0x3FFu);
  return static_cast<char16_t>(0xDC00 | (change(whole) & 0x3FF));
}

}  // namespace krv
