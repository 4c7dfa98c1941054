#include "host_memory.h"

#include <limits>

namespace kvx {

HostMemory AllocateHostMemory(size_t bytes) {
  if (bytes > static_cast<size_t>(std::numeric_limits<int>::max())) return nullptr;
  return HostMemory(hostCallbacks.allocateBytes(static_cast<int>(bytes)));
}

}  // namespace kvx
