#include "host_memory.h"

#include <sys/mman.h>

#include <limits>

namespace kvx {

HostMemory AllocateHostMemory(size_t bytes) {
  if (bytes > static_cast<size_t>(std::numeric_limits<int>::max())) return nullptr;
  HostMemory memory(hostCallbacks.allocateBytes(static_cast<int>(bytes)));
  // Fresh memory is cheaper to touch in large pages.
  void* block = memory.get();
  if (block && std::align(kLargePage, kLargePage, block, bytes))
    madvise(block, bytes / kLargePage * kLargePage, MADV_HUGEPAGE);
  return memory;
}

}  // namespace kvx
