// Searching in text, 16 bytes at a time.
#pragma once

#include <cstddef>
#include <string_view>

namespace krv {

// The first place of `part` in `text` from the place `from` on, or npos. The standard library's
// searches take several times as long where a part begins with a common letter.
size_t FindText(std::string_view text, std::string_view part, size_t from = 0);
size_t FindText(std::u16string_view text, std::u16string_view part, size_t from = 0);

// The bytes before the first zero character of a UTF-16 text, which may lie at any address; without
// one, those of all characters in `room` bytes.
size_t GetWideTextSize(const std::byte* text, size_t room);

}  // namespace krv
