// The memory that is available without swapping.
#pragma once

#include <cstdint>

namespace platform {

int64_t GetFreeMemorySize();

}  // namespace platform
