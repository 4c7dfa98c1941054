// Large blocks of memory, taken from the host's allocation callback.
#pragma once

#include <cstddef>
#include <memory>

#include "host_callbacks.h"

namespace kvx {

struct HostFree {
  void operator()(void* bytes) const { hostCallbacks.freeBytes(bytes); }
};

using HostMemory = std::unique_ptr<void, HostFree>;

// Null when the host has no memory, or the size is above what its callback can be asked for.
HostMemory AllocateHostMemory(size_t bytes);

}  // namespace kvx
