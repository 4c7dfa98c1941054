// The words that stand for a style at the end of a name, in the languages of menus.
#pragma once

#include <optional>
#include <string_view>

#include "engine_memory.h"
#include "style_names.h"

namespace kerjet {

// The name with its last words in English, if they stand for a style: "Sample Bold" for "Sample
// Fett". Behind a hyphen, "MdCnO" ends in "Oblique".
String SpellOutStyleWords(std::string_view name);

// The style that a text of nothing but such words tells, as "Semibold It" or "halbfett kursiv"; nothing
// for any other, as "Mono".
std::optional<StyleClasses> ReadStyle(std::string_view text);

}  // namespace kerjet
