// Names for the temporary tables, indexes and databases of this process.
#pragma once

#include <string>
#include <string_view>

namespace krv {

// `prefix` and a number of up to six digits, another one on every call.
std::string MakeUniqueName(std::string_view prefix);

}  // namespace krv
