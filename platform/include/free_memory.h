// How much memory programs can still take without pushing others out.
#pragma once

#include <cstdint>

namespace platform {

int64_t GetFreeMemorySize();

}  // namespace platform
