/*
 * Hands out elements of one size from larger blocks, each with a chain of free slots. A pool lists
 * just its blocks with room, and frees a block with its last element. Pools that ever added a
 * block are chained together, so that ForgetAll can reset them when the engine ends.
 */
#include "fixed_size_pool.h"

#include <utility>

#include "engine_memory.h"
#include "small_block_heap.h"

namespace kerjet {
namespace {

constinit KJFixedSizePool* poolsInUse = nullptr;

}  // namespace

void KJFixedSizePool::AddBlock() {
  const size_t count = SmallBlockHeap::kCarves ? 1 + SmallBlockHeap::kChunkPayload / stride_ : 1;
  Block* block = new (Allocate(sizeof(Block) + count * stride_)) Block{};
  // Runs backwards, so the chain starts at the lowest address.
  for (size_t i = count; i-- > 0;) {
    auto* slot = reinterpret_cast<Slot*>(reinterpret_cast<char*>(block + 1) + i * stride_);
    slot->nextFree = std::exchange(block->firstFree, slot);
  }
  withRoom_.PushFront(block);
  if (!std::exchange(listed_, true)) nextPool_ = std::exchange(poolsInUse, this);
}

void* KJFixedSizePool::Alloc() {
  if (!HasFreeElement()) AddBlock();
  Block* block = withRoom_.Head();
  Slot* slot = block->firstFree;
  block->firstFree = slot->nextFree;
  if (!block->firstFree) withRoom_.Remove(block);
  ++block->inUse;
  slot->block = block;
  return slot + 1;
}

// The element must come from Alloc, since the slot header before it names its block.
void KJFixedSizePool::Free(void* element) noexcept {
  Slot* slot = static_cast<Slot*>(element) - 1;
  Block* block = slot->block;
  // A full block had left the list, so it returns before the removal below can be reached.
  if (!block->firstFree) withRoom_.PushFront(block);
  slot->nextFree = std::exchange(block->firstFree, slot);
  if (--block->inUse) return;
  withRoom_.Remove(block);
  KJFree(block);
}

void KJFixedSizePool::ForgetAll() noexcept {
  while (KJFixedSizePool* pool = poolsInUse) {
    poolsInUse = pool->nextPool_;
    // Frees nothing; the heap releases the blocks themselves.
    pool->withRoom_ = {};
    pool->listed_ = false;
  }
}

}  // namespace kerjet
