// The characters of code page 1252, and the small and capital letters that the order of text knows.
#pragma once

#include <optional>

namespace krv {

// The characters of bytes 0x80 to 0x9F. Every other byte is the Unicode character of its own number, and so are the
// five that the code page leaves undefined.
inline constexpr char16_t kMiddle[32] = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

constexpr char16_t Widen(unsigned char byte) {
  return byte >= 0x80 && byte < 0xA0 ? kMiddle[byte - 0x80] : byte;
}

constexpr std::optional<char> Narrow(char32_t c) {
  if (c < 0x80 || (c >= 0xA0 && c < 0x100)) return static_cast<char>(c);
  for (unsigned i = 0; i < 32; ++i) {
    if (char32_t{kMiddle[i]} == c) return static_cast<char>(0x80 + i);
  }
  return {};
}

// The case mapping of the collation: that of Latin, plain Greek and Russian letters. Indexes in database files depend
// on it. letter_cases.h has that of all letters.
constexpr char16_t LowerOf(char16_t c) {
  const auto in = [c](char16_t first, char16_t last) { return first <= c && c <= last; };
  const auto next = static_cast<char16_t>(c + 1);
  if (in(u'A', u'Z') || (in(0xC0, 0xDE) && c != 0xD7)) return static_cast<char16_t>(c + 0x20);
  if (c < 0x100) return c;
  if (in(0x100, 0x12F) || in(0x132, 0x137) || in(0x14A, 0x177)) return c % 2 ? c : next;
  if (in(0x139, 0x148) || in(0x179, 0x17E)) return c % 2 ? next : c;
  if (c == 0x178) return 0xFF;
  if (in(0x391, 0x3A9) && c != 0x3A2) return static_cast<char16_t>(c + 0x20);
  if (in(0x410, 0x42F)) return static_cast<char16_t>(c + 0x20);
  if (in(0x400, 0x40F)) return static_cast<char16_t>(c + 0x50);
  return c;
}

constexpr char16_t UpperOf(char16_t c) {
  // The capital lies at one of these distances before its small letter, or is Y with diaeresis.
  if (c == 0xFF) return 0x178;
  for (const char16_t distance : {0x20, 0x01, 0x50}) {
    const auto capital = static_cast<char16_t>(c - distance);
    if (capital < c && LowerOf(capital) == c) return capital;
  }
  return c;
}

}  // namespace krv
