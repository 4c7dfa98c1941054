// The functions that the host lets the library call. One record for the whole process, set before
// the first render and not guarded.
#pragma once

#include <cstddef>

#include "kvx32.h"

namespace kvx {

constexpr size_t kLargePage = 2 << 20;

// For hosts that bring no memory: large blocks are kept for the next frame. EndKeptFrame follows each
// frame and frees what the next one probably won't need.
void* AllocateKeptBytes(int count);
void FreeKeptBytes(void* memory);
void EndKeptFrame();

// The two functions for memory are always set; any other pointer may be null.
struct HostCallbacks {
  KelGlueVersionFn glueVersion = nullptr;
  KelChangeFrameFn changeFrame = nullptr;
  KelLoadImageFn loadCleanPlate = nullptr;
  KelLoadImageFn loadBackground = nullptr;
  KelLoadImageFn loadGarbage = nullptr;
  KelLoadImageFn loadHoldout = nullptr;
  KelAllocateBytesFn allocateBytes = AllocateKeptBytes;
  KelFreeBytesFn freeBytes = FreeKeptBytes;
  KelAuxDisplayFn auxDisplay = nullptr;
};

inline HostCallbacks hostCallbacks;

}  // namespace kvx
