// The source of large memory blocks: the host's procs, or malloc.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <limits>
#include <mutex>

#include "zev.h"

namespace binder {

class BlockSource {
 public:
  // The release proc of a block, kept with it because the source may be replaced while the block
  // lives.
  struct Origin {
    void* block;
    ZEVBlockFree* free;

    void GiveBack() const {
      const std::lock_guard guard(lock_);
      free(block);
    }
  };

  constexpr BlockSource(ZEVBlockAllocate* allocate, ZEVBlockFree* free)
      : allocate_(allocate), free_(free) {}

  // Allocates `size` bytes whose address plus `offset` is a multiple of 16; null when the source is
  // exhausted. A host's procs are never called by two threads at once. These procs may free blocks
  // of the binder's, so the caller must not hold a lock that freeing needs.
  void* Take(size_t size, size_t offset, Origin& origin) const {
    if (size > std::numeric_limits<size_t>::max() - kAlignment) return nullptr;
    const std::lock_guard guard(lock_);
    void* block = allocate_(size + kAlignment);
    if (!block) return nullptr;
    origin = {block, free_};
    const size_t beyond = (reinterpret_cast<uintptr_t>(block) + offset) % kAlignment;
    return static_cast<std::byte*>(block) + (kAlignment - beyond) % kAlignment;
  }

  bool Gave(const Origin& origin) const { return origin.free == free_; }

 private:
  static constexpr size_t kAlignment = 16;
  static constinit inline std::recursive_mutex lock_;

  ZEVBlockAllocate* allocate_;
  ZEVBlockFree* free_;
};

inline constexpr BlockSource kMallocSource(std::malloc, std::free);
inline constexpr BlockSource kExhaustedSource([](size_t) -> void* { return nullptr; }, std::free);

}  // namespace binder
