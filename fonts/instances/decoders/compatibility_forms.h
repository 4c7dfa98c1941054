// Characters that stand for several others: ligatures, fractions, words and units written in a
// square.
#pragma once

#include <string_view>

namespace kerjet {

// The characters that `value` is made of; empty for an ordinary character.
std::u16string_view CompatibilityDecomposition(char16_t value);

}  // namespace kerjet
