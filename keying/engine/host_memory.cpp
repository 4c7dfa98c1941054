#include "host_memory.h"

#include <sys/mman.h>

#include <limits>

namespace kvx {
namespace {

// Fresh memory is several times cheaper to touch in large pages than in small ones.
void AskForLargePages(void* block, size_t bytes) {
  constexpr size_t kLargePage = 2 << 20;
  if (block && std::align(kLargePage, kLargePage, block, bytes))
    madvise(block, bytes / kLargePage * kLargePage, MADV_HUGEPAGE);
}

}  // namespace

HostMemory AllocateHostMemory(size_t bytes) {
  if (bytes > static_cast<size_t>(std::numeric_limits<int>::max())) return nullptr;
  HostMemory memory(hostCallbacks.allocateBytes(static_cast<int>(bytes)));
  AskForLargePages(memory.get(), bytes);
  return memory;
}

}  // namespace kvx
