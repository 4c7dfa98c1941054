// A host's memory procs that count their blocks, to show that the libraries give everything back.
// Only one thread may use these procs.
#pragma once

#include <cstdlib>

inline long blocksTaken, blocksInUse;

inline void* Allocate(size_t size) {
  ++blocksTaken, ++blocksInUse;
  return std::malloc(size);
}
inline void* Reallocate(void* block, size_t size) {
  return block ? std::realloc(block, size) : Allocate(size);
}
inline void Free(void* block) {
  if (block) --blocksInUse;
  std::free(block);
}
