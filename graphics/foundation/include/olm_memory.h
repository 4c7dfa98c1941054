// The memory of the graphics manager: every block of it comes from here.
//
// Once the library has found its binder, blocks are the binder's; before that, and in tests that
// run without one, they are malloc's. The library switches once, before its first object, and never
// back, so a block always returns to where it came from.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <string>
#include <vector>

#include "block_allocator.h"

namespace olm {

void* Allocate(size_t size);  // throws std::bad_alloc, which clients see as core error 1
void Free(void* block) noexcept;

void UseBinderMemory();

// Remembers which allocator an object came from. A client may release a plain pointer after the
// binder was restarted with another allocator, which can free neither the object nor its members.
// Such an object is leaked.
class MemoryMark {
 public:
  MemoryMark();
  bool IsCurrent() const;

 private:
  void (*free_)(void*);
};

// Base of classes whose objects live in this memory.
class Allocated {
 public:
  static void* operator new(size_t size) { return Allocate(size); }
  static void* operator new(size_t, void* place) { return place; }
  static void operator delete(void* block) noexcept { Free(block); }
};

template <typename T>
using Allocator = zev::BlockAllocator<T, Allocate, Free>;

template <typename T>
using Vector = std::vector<T, Allocator<T>>;
using String = std::basic_string<char, std::char_traits<char>, Allocator<char>>;

// An uninitialised buffer, for bytes that are written before they are read. A Vector would clear
// them.
struct BlockFreer {
  void operator()(void* block) const noexcept { Free(block); }
};
using ByteBlock = std::unique_ptr<uint8_t[], BlockFreer>;
inline ByteBlock NewByteBlock(size_t size) {
  return ByteBlock(static_cast<uint8_t*>(Allocate(size)));
}

}  // namespace olm
