// The memory of everything that the binder makes: the host's own procs when it gave all four, else
// pools over large chunks.
#pragma once

#include <cstddef>
#include <new>
#include <string>
#include <type_traits>
#include <utility>

#include "block_allocator.h"
#include "var_size_pool.h"
#include "zev.h"

namespace binder {

// Throws for exhausted memory: std::bad_alloc until the binder is up, then the core error.
void* Allocate(size_t size);
void Free(void* block);  // null is ignored

template <typename T>
using Allocator = zev::BlockAllocator<T, Allocate, Free>;
using String = std::basic_string<char, std::char_traits<char>, Allocator<char>>;

template <typename T, typename... Arguments>
T* New(Arguments&&... arguments) {
  void* block = Allocate(sizeof(T));
  try {
    if constexpr (std::is_aggregate_v<T>) {
      return new (block) T{std::forward<Arguments>(arguments)...};
    } else {
      return new (block) T(std::forward<Arguments>(arguments)...);
    }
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
  bool operator==(const HostMemory&) const = default;
};

void StartMemory(const HostMemory& host, const BlockSource& blocks);
// Identifies the memory procs in use: the number changes when the binder is started with other
// procs than the last time. Blocks that were allocated before can't be freed any more.
uint32_t MemoryInUse();
// Gives memory that is kept for reuse back to its source. Clients may free the blocks that are
// still in use at any time later.
void StopMemory();

bool RegisterMemoryInterface();
bool RegisterMemoryDebugInterface();

}  // namespace binder
