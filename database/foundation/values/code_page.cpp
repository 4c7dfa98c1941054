#include "code_page.h"

#include <algorithm>
#include <array>

#include "characters.h"
#include "letter_cases.h"
#include "sql_types.h"
#include "utf8.h"

namespace krv {

namespace {

// Maps each byte to its other case. Letters whose other case the code page lacks stay.
constexpr std::array<char, 256> CaseTable(char16_t (*change)(char16_t)) {
  std::array<char, 256> table{};
  for (unsigned byte = 0; byte < 256; ++byte) {
    table[byte] =
        Narrow(change(Widen(static_cast<unsigned char>(byte)))).value_or(static_cast<char>(byte));
  }
  return table;
}
constexpr std::array<char, 256> kUpper = CaseTable(UpperOf);
constexpr std::array<char, 256> kLower = CaseTable(LowerOf);

std::string Translate(std::string_view text, const std::array<char, 256>& table) {
  std::string result(text);
  for (char& c : result) c = table[static_cast<unsigned char>(c)];
  return result;
}

void AppendUtf8(char32_t c, std::string& utf8) {
  const auto tail = [&](int shift) { utf8 += static_cast<char>(0x80 | (c >> shift & 0x3F)); };
  if (c < 0x80) {
    utf8 += static_cast<char>(c);
  } else if (c < 0x800) {
    utf8 += static_cast<char>(0xC0 | c >> 6);
    tail(0);
  } else if (c < 0x10000) {
    utf8 += static_cast<char>(0xE0 | c >> 12);
    tail(6);
    tail(0);
  } else {
    utf8 += static_cast<char>(0xF0 | c >> 18);
    tail(12);
    tail(6);
    tail(0);
  }
}

// Takes one character off the front of `utf8`.
std::optional<char32_t> TakeUtf8(std::string_view& utf8) {
  const auto lead = static_cast<unsigned char>(utf8[0]);
  const size_t size = lead < 0x80   ? 1
                      : lead < 0xC0 ? 0
                      : lead < 0xE0 ? 2
                      : lead < 0xF0 ? 3
                      : lead < 0xF8 ? 4
                                    : 0;
  if (size == 0 || size > utf8.size()) return {};
  char32_t c = size == 1 ? lead : lead & (0x7F >> size);
  for (size_t i = 1; i < size; ++i) {
    const auto tail = static_cast<unsigned char>(utf8[i]);
    if ((tail & 0xC0) != 0x80) return {};
    c = c << 6 | (tail & 0x3F);
  }
  constexpr char32_t kLeast[] = {0, 0, 0x80, 0x800, 0x10000};  // by size: no longer than necessary
  constexpr char32_t kFirstSurrogate = 0xD800, kLastSurrogate = 0xDFFF, kLast = 0x10FFFF;
  if (c < kLeast[size] || c > kLast || IsBetween(kFirstSurrogate, c, kLastSurrogate)) return {};
  utf8.remove_prefix(size);
  return c;
}

// TakeUtf8 for any bytes: a byte that begins no valid character counts as one.
char32_t TakeCharacter(std::string_view& utf8) {
  if (const auto c = TakeUtf8(utf8)) return *c;
  const auto byte = static_cast<unsigned char>(utf8[0]);
  utf8.remove_prefix(1);
  return byte;
}

char32_t ChangeCase(char32_t c, char16_t (*change)(char16_t)) {
  return c <= 0xFFFF ? change(static_cast<char16_t>(c)) : c;
}

char ToLower(char c) { return kLower[static_cast<unsigned char>(c)]; }

bool EqualBeyondAscii(std::string_view left, std::string_view right) {
  while (!left.empty() && !right.empty()) {
    const char32_t a = TakeCharacter(left), b = TakeCharacter(right);
    if (a != b && ChangeCase(a, LowerOf) != ChangeCase(b, LowerOf)) return false;
  }
  return left.empty() && right.empty();
}

std::u16string ChangeLetters(std::u16string_view text, char32_t (*change)(char32_t)) {
  std::u16string result;
  result.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) result += ChangeUnit(text, i, change);
  return result;
}

}  // namespace

char16_t WideCharacter(char character) { return Widen(static_cast<unsigned char>(character)); }

std::u16string WidenText(std::string_view text) {
  std::u16string wide(text.size(), u'\0');
  std::ranges::transform(text, wide.begin(), WideCharacter);
  return wide;
}

std::string NarrowText(std::u16string_view text) {
  std::string narrow(text.size(), '\0');
  std::ranges::transform(text, narrow.begin(), [](char16_t c) { return Narrow(c).value_or('?'); });
  return narrow;
}

std::string FindUnknownCharacter(std::u16string_view text) {
  const auto found =
      std::ranges::find_if(text, [](char16_t c) { return !Narrow(c).has_value(); }) - text.begin();
  // A pair of surrogates is one character.
  const std::u16string_view rest = text.substr(static_cast<size_t>(found));
  const bool isPair = !rest.empty() && (rest[0] & 0xFC00) == 0xD800;
  return WideTextToUtf8(rest.substr(0, isPair ? 2 : 1));
}

std::string TextToUtf8(std::string_view text) {
  std::string utf8;
  for (;;) {
    const size_t plain = GetPlainSize(text);
    utf8.append(text.substr(0, plain));
    if (plain == text.size()) return utf8;
    AppendUtf8(WideCharacter(text[plain]), utf8);
    text.remove_prefix(plain + 1);
  }
}

std::string WideTextToUtf8(std::u16string_view text) {
  std::string utf8;
  utf8.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    // Most text is plain: a byte for each letter.
    const std::u16string_view rest = text.substr(i);
    const auto plainEnd = std::ranges::find_if(rest, [](char16_t c) { return c >= 0x80; });
    if (const auto plain = static_cast<size_t>(plainEnd - rest.begin()); plain > 0) {
      utf8.resize(utf8.size() + plain);
      std::transform(rest.begin(), plainEnd, utf8.end() - static_cast<ptrdiff_t>(plain),
                     [](char16_t c) { return static_cast<char>(c); });
      i += plain;
      if (i == text.size()) break;
    }
    const auto isSurrogate = [](char16_t c, char16_t first) { return (c & 0xFC00) == first; };
    char32_t c = text[i];
    if (isSurrogate(text[i], 0xD800) && i + 1 < text.size() && isSurrogate(text[i + 1], 0xDC00)) {
      c = 0x10000 + ((c - 0xD800) << 10) + (text[++i] - 0xDC00);
    } else if (isSurrogate(text[i], 0xD800) || isSurrogate(text[i], 0xDC00)) {
      c = 0xFFFD;  // half a character
    }
    AppendUtf8(c, utf8);
  }
  return utf8;
}

std::optional<std::string> TextFromUtf8(std::string_view utf8) {
  const size_t plain = GetPlainSize(utf8);
  std::string text(utf8.substr(0, plain));
  utf8.remove_prefix(plain);
  while (!utf8.empty()) {
    const auto wide = TakeUtf8(utf8);
    const auto narrow = wide ? Narrow(*wide) : std::nullopt;
    if (!narrow) return {};
    text += *narrow;
  }
  return text;
}

std::optional<std::u16string> WideTextFromUtf8(std::string_view utf8) {
  constexpr char32_t kFirstPair = 0x10000;
  std::u16string text;
  text.reserve(utf8.size());
  while (!utf8.empty()) {
    const auto c = TakeUtf8(utf8);
    if (!c) return {};
    if (*c < kFirstPair) {
      text += static_cast<char16_t>(*c);
    } else {
      text += static_cast<char16_t>(0xD800 + ((*c - kFirstPair) >> 10));
      text += static_cast<char16_t>(0xDC00 + ((*c - kFirstPair) & 0x3FF));
    }
  }
  return text;
}

bool IsUtf8(std::string_view bytes) {
  for (;;) {
    bytes.remove_prefix(GetPlainSize(bytes));
    if (bytes.empty()) return true;
    if (!TakeUtf8(bytes)) return false;
  }
}

std::string UpperCase(std::string_view text) { return Translate(text, kUpper); }
std::string LowerCase(std::string_view text) { return Translate(text, kLower); }

std::u16string UpperCase(std::u16string_view text) { return ChangeLetters(text, ToCapitalLetter); }
std::u16string LowerCase(std::u16string_view text) { return ChangeLetters(text, ToSmallLetter); }

// The two cases of a letter have the same size in UTF-8, so names of different sizes differ.
bool EqualIgnoringCase(std::string_view left, std::string_view right) {
  if (left.size() != right.size()) return false;
  for (size_t i = 0; i < left.size(); ++i) {
    if ((left[i] | right[i]) & 0x80) return EqualBeyondAscii(left.substr(i), right.substr(i));
    if (ToLower(left[i]) != ToLower(right[i])) return false;
  }
  return true;
}

std::string UpperCaseName(std::string_view name) {
  std::string upper;
  while (!name.empty()) AppendUtf8(ChangeCase(TakeCharacter(name), UpperOf), upper);
  return upper;
}

}  // namespace krv
