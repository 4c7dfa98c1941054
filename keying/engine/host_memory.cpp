#include "host_memory.h"

#include <sys/mman.h>

#include <limits>

namespace kvx {

// Fresh memory is cheaper to touch in large pages.
static void AskForLargePages(void* block, size_t bytes) {
  constexpr size_t kLargePage = 2 << 20;
  if (std::align(kLargePage, kLargePage, block, bytes))
    madvise(block, bytes / kLargePage * kLargePage, MADV_HUGEPAGE);
}

HostMemory AllocateHostMemory(size_t bytes) {
  if (bytes > static_cast<size_t>(std::numeric_limits<int>::max())) return nullptr;
  HostMemory memory(hostCallbacks.allocateBytes(static_cast<int>(bytes)));
  if (memory) AskForLargePages(memory.get(), bytes);
  return memory;
}

}  // namespace kvx
