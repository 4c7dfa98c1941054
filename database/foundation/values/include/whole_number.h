// Numbers on their way into columns of whole numbers.
#pragma once

#include <string_view>

#include "typed_value.h"

namespace krv {

// The value, or `whole` with the number next to it: what a fraction of binary digits adds to a whole
// number isn't shown, and doesn't count, so that 0.29 * 100 is 29. Other fractions are refused, unless
// `type` has room for them: FractionInWholeNumber.
const TKRVVariant& WithoutFraction(const TKRVVariant& value, BaseType type, std::string_view field,
                                   TKRVVariant& whole);

}  // namespace krv
