// A pool of elements of one size, cut from blocks of about 8 KB. A block goes back to the host as
// soon as its last element returns, so memory use follows the live elements. Pools are static
// objects.
#pragma once

#include <algorithm>
#include <cstddef>

#include "linked_list.h"

namespace kerjet {

class KJFixedSizePool {
 public:
  constexpr explicit KJFixedSizePool(size_t elementSize)
      : stride_(sizeof(Slot) +
                (std::max<size_t>(elementSize, 1) - 1) / sizeof(Slot) * sizeof(Slot) +
                sizeof(Slot)) {}

  void* Alloc();  // aligned like a pointer; throws std::bad_alloc
  void Free(void* element) noexcept;
  bool HasFreeElement() const { return withRoom_.Head(); }

  // Forgets the blocks of all pools, before the heap that they lie in is released.
  static void ForgetAll() noexcept;

 private:
  struct Block;
  // The header of every element.
  union Slot {
    Block* block;    // while the element is in use
    Slot* nextFree;  // while it is not
  };
  struct Block {
    ListLinks<Block> links;
    size_t inUse;
    Slot* firstFree;
  };

  void AddBlock();

  size_t stride_;
  LinkedList<Block, &Block::links> withRoom_;
  KJFixedSizePool* nextPool_ = nullptr;
  bool listed_ = false;
};

}  // namespace kerjet
