// Comparing names as the machine does: the letters A to Z equal their lower case, whatever the
// locale. Other bytes, those of UTF-8 sequences included, equal only themselves.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace platform {

constexpr char LowerCase(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }
constexpr char UpperCase(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }

inline std::string LowerCase(std::string text) {
  for (char& c : text) c = LowerCase(c);
  return text;
}

inline std::string UpperCase(std::string text) {
  for (char& c : text) c = UpperCase(c);
  return text;
}

constexpr bool EqualIgnoringCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, [](char x, char y) { return LowerCase(x) == LowerCase(y); });
}

constexpr bool StartsWithIgnoringCase(std::string_view text, std::string_view start) {
  return EqualIgnoringCase(text.substr(0, start.size()), start);
}

struct LessIgnoringCase {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const {
    return std::ranges::lexicographical_compare(
        a, b, [](char x, char y) { return LowerCase(x) < LowerCase(y); });
  }
};

}  // namespace platform
