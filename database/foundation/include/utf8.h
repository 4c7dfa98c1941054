// Whole characters of UTF-8, the encoding of all text that programs, SQL and messages have.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace krv {

// Whether this byte continues a character that began before.
constexpr bool IsContinuation(char c) { return (c & 0xC0) == 0x80; }

// The number of ASCII bytes at the beginning of a text, checked eight at a time. ASCII is the same
// in every encoding, and most texts have nothing else.
inline size_t GetPlainSize(std::string_view text) {
  constexpr uint64_t kHighBits = 0x8080808080808080;
  size_t size = 0;
  for (uint64_t part; size + sizeof part <= text.size(); size += sizeof part) {
    std::memcpy(&part, text.data() + size, sizeof part);
    if (part & kHighBits) break;
  }
  while (size < text.size() && !(text[size] & 0x80)) ++size;
  return size;
}
inline bool IsPlain(std::string_view text) { return GetPlainSize(text) == text.size(); }

inline size_t CountCharacters(std::string_view utf8) {
  return utf8.size() - static_cast<size_t>(std::ranges::count_if(utf8, IsContinuation));
}

// The first `count` characters of the text.
inline std::string_view FirstCharacters(std::string_view utf8, size_t count) {
  size_t size = 0;
  for (; size < utf8.size(); ++size) {
    if (!IsContinuation(utf8[size]) && count-- == 0) break;
  }
  return utf8.substr(0, size);
}

}  // namespace krv
