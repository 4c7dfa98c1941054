// The memory of everything that the binder makes: the host's own procs when it gave all four, else
// pools over large chunks.
#pragma once

#include <cstddef>
#include <limits>
#include <new>
#include <utility>

#include "var_size_pool.h"
#include "zev.h"

namespace binder {

// Throws for exhausted memory: std::bad_alloc until the binder is up, then the core error.
void* Allocate(size_t size);
void Free(void* block);  // null is ignored

template <typename T>
struct Allocator {
  using value_type = T;
  Allocator() = default;
  template <typename U>
  Allocator(const Allocator<U>&) {}

  T* allocate(size_t count) {
    if (count > std::numeric_limits<size_t>::max() / sizeof(T)) throw std::bad_array_new_length();
    return static_cast<T*>(Allocate(count * sizeof(T)));
  }
  void deallocate(T* block, size_t) { Free(block); }
  template <typename U>
  bool operator==(const Allocator<U>&) const {
    return true;
  }
};

template <typename T, typename... Arguments>
T* New(Arguments&&... arguments) {
  void* block = Allocate(sizeof(T));
  try {
    return new (block) T(std::forward<Arguments>(arguments)...);
  } catch (...) {
    Free(block);
    throw;
  }
}

template <typename T>
void Delete(T* object) {
  if (!object) return;
  object->~T();
  Free(object);
}

// Four procs of the host, or none.
struct HostMemory {
  ZEVMemAllocProc* allocate = nullptr;
  ZEVMemReallocProc* reallocate = nullptr;
  ZEVMemFreeProc* free = nullptr;
  ZEVMemGetBlockSizeProc* blockSize = nullptr;

  explicit operator bool() const { return allocate && reallocate && free && blockSize; }
};

void StartMemory(const HostMemory& host, const BlockSource& blocks);
// Gives back what is kept for reuse. Blocks still in use stay with their holders, who may free them
// at any time later.
void StopMemory();

bool RegisterMemoryInterface();
bool RegisterMemoryDebugInterface();

}  // namespace binder
