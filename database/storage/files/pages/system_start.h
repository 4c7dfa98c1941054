// Tells one start of the system from another: what was written before the last one may be incomplete.
#pragma once

#include <cstddef>
#include <string>

namespace krv {

inline constexpr size_t kSystemStartIDSize = 36;

const std::string& GetSystemStartID();  // of this size; zeros where the system doesn't tell

}  // namespace krv
