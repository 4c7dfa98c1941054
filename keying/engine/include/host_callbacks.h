// What the host lets the library call. One record for the whole process, set before the first
// render and not guarded.
#pragma once

#include <cstdlib>

#include "kvx32.h"

namespace kvx {

inline void* DefaultAllocateBytes(int count) { return std::malloc(static_cast<size_t>(count)); }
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
