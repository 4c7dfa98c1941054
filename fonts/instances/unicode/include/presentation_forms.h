// The presentation forms of Arabic and Hebrew letters, by which fonts reach their glyphs. Texts have
// the letters themselves.
#pragma once

#include <string_view>

namespace kerjet {

// The letters of a form, several for a ligature; empty for any other character.
std::u16string_view LettersOfForm(char16_t value);

}  // namespace kerjet
