#include "heap.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <climits>
#include <cstdint>
#include <cstdlib>

void PrepareHeap() {
  constexpr int kReserved = 512 << 20;  // addresses: memory is taken as it is used
  constexpr int kLargestInHeap = 32 << 20, kUsualStep = 128 << 10;
  constexpr uintptr_t kLargePage = 2 << 20;

  // Memory that is freed at the end of the heap isn't returned to the system.
  mallopt(M_TRIM_THRESHOLD, INT_MAX);
  mallopt(M_MMAP_THRESHOLD, kLargestInHeap);
  // The first allocation grows the heap by kReserved at once. Where the system refuses that, the
  // heap grows in small steps.
  mallopt(M_TOP_PAD, kReserved);
  const auto before = reinterpret_cast<uintptr_t>(sbrk(0));
  void* volatile block = std::malloc(2 * kUsualStep);  // volatile: compilers drop unused blocks
  std::free(block);
  mallopt(M_TOP_PAD, kUsualStep);
  const auto end = reinterpret_cast<uintptr_t>(sbrk(0));
  const uintptr_t first = (before + kLargePage - 1) / kLargePage * kLargePage;
  if (first < end) madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
}
