// The ID of the operating system's present start. What was written to a file before it may be incomplete, as after a
// power failure.
#pragma once

#include <cstddef>
#include <string>

namespace krv {

inline constexpr size_t kSystemStartIDSize = 36;

const std::string& GetSystemStartID();  // of this size; zeros where the system doesn't tell

}  // namespace krv
