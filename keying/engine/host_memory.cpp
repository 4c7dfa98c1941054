#include "host_memory.h"

#include <sys/mman.h>

#include <limits>

namespace kvx {

HostMemory AllocateHostMemory(size_t bytes) {
  if (bytes > static_cast<size_t>(std::numeric_limits<int>::max())) return nullptr;
  HostMemory memory(hostCallbacks.allocateBytes(static_cast<int>(bytes)));
  if (!memory || bytes < kLargePage) return memory;
  // The library's own blocks end with a large page. Of a host's, only what lies inside is asked
  // for.
  void* block = memory.get();
  size_t size = hostCallbacks.allocateBytes == DefaultAllocateBytes ? LargePages(bytes) : bytes;
  if (std::align(kLargePage, kLargePage, block, size))
    madvise(block, size / kLargePage * kLargePage, MADV_HUGEPAGE);
  return memory;
}

}  // namespace kvx
