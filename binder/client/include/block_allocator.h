// A standard-library allocator over a pair of allocate and free functions.
#pragma once

#include <cstddef>
#include <limits>
#include <new>

#include "zev.h"

namespace ZEV_HIDDEN zev {

template <typename T, void* (*kAllocate)(size_t), auto kFree>
struct BlockAllocator {
  using value_type = T;
  // The defaults of std::allocator_traits can't rebind a template with non-type parameters, so
  // this is spelled out.
  template <typename U>
  struct rebind {
    using other = BlockAllocator<U, kAllocate, kFree>;
  };
  BlockAllocator() = default;
  template <typename U>
  BlockAllocator(const BlockAllocator<U, kAllocate, kFree>&) {}

  T* allocate(size_t count) {
    // With 8-byte elements and a 64-bit size_t, 2^61 of them would wrap to 0 bytes.
    if (count > std::numeric_limits<size_t>::max() / sizeof(T)) throw std::bad_array_new_length();
    return static_cast<T*>(kAllocate(count * sizeof(T)));
  }
  void deallocate(T* block, size_t) noexcept { kFree(block); }
  template <typename U>
  bool operator==(const BlockAllocator<U, kAllocate, kFree>&) const {
    // There is no state, so one allocator can free another's block.
    return true;
  }
};

}  // namespace zev
