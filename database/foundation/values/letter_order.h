// The order of the characters of wide text: Unicode's, but for Latin text, which has that of
// collation.cpp.
#pragma once

#include <cstddef>
#include <cstdint>

namespace krv {

// The letter (or symbol, or digit) of a character, its accent and its case. 0 is no letter: that is the
// end of a text, or a mark that belongs to the letter before it.
struct TTextWeight {
  uint16_t letter = 0;
  uint16_t accent = 0;
  uint16_t capital = 0;

  bool operator==(const TTextWeight&) const = default;
};

// The weights of all 16-bit characters, by their number.
const TTextWeight* GetWideTextWeights();

// Thai and Lao write some vowels in front of the consonant that they follow in the order.
constexpr bool IsThaiOrLao(char16_t c) { return c >> 8 == 0x0E; }
constexpr bool IsVowelBeforeConsonant(char16_t c) {
  constexpr int kFromThaiToLao = 0x80;
  const int thai = c & ~kFromThaiToLao;
  return thai >= 0xE40 && thai <= 0xE44;
}
constexpr bool IsThaiOrLaoConsonant(char16_t c) {
  return (c >= 0xE01 && c <= 0xE2E) || (c >= 0xE81 && c <= 0xEAE) || (c >= 0xEDC && c <= 0xEDF);
}

// The character that comes at a place of the order. `text[i]` is that of the text, and 0 behind it.
char16_t GetInOrder(const auto& text, size_t i) {
  const char16_t c = text[i];
  if (!IsThaiOrLao(c)) return c;
  if (IsVowelBeforeConsonant(c)) {
    const char16_t next = text[i + 1];
    return IsThaiOrLaoConsonant(next) ? next : c;
  }
  const bool isMoved = i > 0 && IsThaiOrLaoConsonant(c) && IsVowelBeforeConsonant(text[i - 1]);
  return isMoved ? text[i - 1] : c;
}

}  // namespace krv
