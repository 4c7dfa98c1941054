// What the host lets the library call. One record for the whole process, set before the first
// render and not guarded.
#pragma once

#include <cstdlib>

#include "kvx32.h"

namespace kvx {

// Whole large pages for large blocks: with small ones, to touch a block for the first time takes as
// long as most passes.
constexpr size_t kLargePage = 2 << 20;
constexpr size_t LargePages(size_t bytes) {
  return (bytes + kLargePage - 1) / kLargePage * kLargePage;
}
inline void* DefaultAllocateBytes(int count) {
  const size_t bytes = static_cast<size_t>(count);
  return bytes < kLargePage ? std::malloc(bytes)
                            : std::aligned_alloc(kLargePage, LargePages(bytes));
}
inline void DefaultFreeBytes(void* bytes) { std::free(bytes); }

// Memory always has its two functions; any other pointer may be null.
struct HostCallbacks {
  KelGlueVersionFn glueVersion = nullptr;
  KelChangeFrameFn changeFrame = nullptr;
  KelLoadImageFn loadCleanPlate = nullptr;
  KelLoadImageFn loadBackground = nullptr;
  KelLoadImageFn loadGarbage = nullptr;
  KelLoadImageFn loadHoldout = nullptr;
  KelAllocateBytesFn allocateBytes = DefaultAllocateBytes;
  KelFreeBytesFn freeBytes = DefaultFreeBytes;
  KelAuxDisplayFn auxDisplay = nullptr;
};

inline HostCallbacks hostCallbacks;

}  // namespace kvx
