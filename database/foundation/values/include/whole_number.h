// Numbers on their way into columns of whole numbers.
#pragma once

#include <string_view>

#include "typed_value.h"

namespace krv {

// Throws FractionInWholeNumber when the value shows a fraction for which a field of `type` has no room. What
// a fraction of binary digits adds to a whole number isn't shown, and doesn't count: 0.29 * 100 is 29.
void RefuseFraction(const TKRVVariant& value, BaseType type, std::string_view field);

}  // namespace krv
