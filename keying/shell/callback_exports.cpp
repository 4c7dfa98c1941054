// The exports with which a host sets its callbacks.

#include "host_callbacks.h"

using kvx::hostCallbacks;

KelGlueVersionFn KelGlueVersionFunc(KelGlueVersionFn callback) {
  // Null is stored as it is here, unlike in the two setters for memory.
  return hostCallbacks.glueVersion = callback;
}

KelChangeFrameFn KelChangeFrameFunc(KelChangeFrameFn callback) {
  return hostCallbacks.changeFrame = callback;
}

KelLoadImageFn KelGetCleanPlateFunc(KelLoadImageFn callback) {
  return hostCallbacks.loadCleanPlate = callback;
}

KelLoadImageFn KelGetBackgroundFunc(KelLoadImageFn callback) {
  return hostCallbacks.loadBackground = callback;
}

KelLoadImageFn KelGetGarbageFunc(KelLoadImageFn callback) {
  return hostCallbacks.loadGarbage = callback;
}

KelLoadImageFn KelGetHoldoutFunc(KelLoadImageFn callback) {
  return hostCallbacks.loadHoldout = callback;
}

KelAllocateBytesFn KelAllocateBytesFunc(KelAllocateBytesFn callback) {
  // Null puts the library's own allocator back, so the stored pointer is not null after this call,
  // though null is what the host gets back.
  hostCallbacks.allocateBytes = callback ? callback : kvx::AllocateKeptBytes;
  return callback;
}

KelFreeBytesFn KelFreeBytesFunc(KelFreeBytesFn callback) {
  // Falls back independently of KelAllocateBytesFunc. Set or clear both together, while no block
  // is held, or memory goes back to another allocator than the one it came from.
  hostCallbacks.freeBytes = callback ? callback : kvx::FreeKeptBytes;
  return callback;
}

KelAuxDisplayFn KelAuxDisplayFunc(KelAuxDisplayFn callback) {
  return hostCallbacks.auxDisplay = callback;
}
