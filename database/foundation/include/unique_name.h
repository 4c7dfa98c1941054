// Names for the temporary tables, indexes and databases of this process.
#pragma once

#include <string>
#include <string_view>

namespace krv {

// Returns `prefix` and a number of up to six digits, which differs from call to call.
std::string MakeUniqueName(std::string_view prefix);

}  // namespace krv
