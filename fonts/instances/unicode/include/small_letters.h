// The small letters of all alphabets, with ligatures such as U+FB01.
#pragma once

#include <span>

namespace kerjet {

struct SmallLetter {
  char16_t letter, capital;  // 0 without a capital of one character
};

std::span<const SmallLetter> SmallLetters();

}  // namespace kerjet
