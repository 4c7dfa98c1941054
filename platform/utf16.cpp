#include "utf16.h"

#include <bit>
#include <cstdint>

namespace platform {
inline namespace quennel {
namespace {

constexpr char32_t kReplacement = 0xFFFD, kHighHalf = 0xD800, kLowHalf = 0xDC00, kPlane = 0x10000;

bool IsHalf(char32_t unit, char32_t half) { return (unit & ~char32_t{0x3FF}) == half; }

bool IsSurrogate(char32_t code) { return IsHalf(code, kHighHalf) || IsHalf(code, kLowHalf); }

// How many bytes follow the first one in the UTF-8 form of a code point.
int FollowersOf(char32_t code) { return (code >= 0x80) + (code >= 0x800) + (code >= kPlane); }

}  // namespace

std::string Utf8Of(std::u16string_view text) {
  constexpr uint8_t kLeads[] = {0x00, 0xC0, 0xE0, 0xF0};
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    char32_t code = text[i];
    if (IsHalf(code, kHighHalf) && i + 1 < text.size() && IsHalf(text[i + 1], kLowHalf))
      code = kPlane + ((code - kHighHalf) << 10) + (char32_t{text[++i]} - kLowHalf);
    else if (IsSurrogate(code))
      code = kReplacement;
    int more = FollowersOf(code);
    result += static_cast<char>(kLeads[more] | code >> 6 * more);
    while (more--) result += static_cast<char>(0x80 | (code >> 6 * more & 0x3F));
  }
  return result;
}

std::u16string Utf16Of(std::string_view text) {
  std::u16string result;
  for (size_t i = 0; i < text.size();) {
    const auto lead = static_cast<uint8_t>(text[i++]);
    const int ones = std::countl_one(lead);
    char32_t code = lead & 0x7F >> ones;
    const int followers = ones ? ones - 1 : 0;
    int more = followers;
    for (; more && i < text.size() && (text[i] & 0xC0) == 0x80; --more)
      code = code << 6 | (text[i++] & 0x3F);
    const bool isComplete = more == 0 && ones != 1;
    const bool isOverlong = followers != FollowersOf(code);
    if (!isComplete || isOverlong || IsSurrogate(code) || code > 0x10FFFF) code = kReplacement;
    if (code >= kPlane) result += static_cast<char16_t>(kHighHalf + ((code - kPlane) >> 10));
    result += static_cast<char16_t>(code >= kPlane ? kLowHalf + (code & 0x3FF) : code);
  }
  return result;
}

}  // namespace quennel
}  // namespace platform
