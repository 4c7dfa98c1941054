// A small chunk is tiled by blocks, each behind a header with its own and its predecessor's size
// (boundary tags), so that a freed block merges with both neighbours at once. Free blocks are
// listed by the power of two of their size; a request takes the head of the first list whose blocks
// all fit.
#include "small_block_heap.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>

#include "engine_memory.h"

namespace kerjet {
namespace {

constexpr size_t kGrain = 16;
constexpr size_t kSmallestRest = 32;  // a smaller rest stays with the block that is handed out

// 16 gives list 0, 48 gives list 1, and the whole payload of 8192 gives the last one, 9.
size_t ListOf(size_t size) { return std::bit_width(size / kGrain) - 1; }

template <typename T>
T* Offset(void* address, ptrdiff_t bytes) {
  return reinterpret_cast<T*>(static_cast<char*>(address) + bytes);
}

}  // namespace

// The blocks tile the chunk exactly, so the address behind the last one is the chunk's end, where
// no header lies.
SmallBlockHeap::Header* SmallBlockHeap::Header::Following() {
  Header* next = Offset<Header>(this + 1, size);
  return next < Offset<Header>(chunk + 1, sizeof(Header) + kChunkPayload) ? next : nullptr;
}

SmallBlockHeap::Header* SmallBlockHeap::Header::Preceding() {
  return previousSize ? Offset<Header>(this - 1, -previousSize) : nullptr;
}

void SmallBlockHeap::Header::Resize(size_t newSize) {
  size = static_cast<uint16_t>(newSize);
  if (Header* next = Following()) next->previousSize = size;
}

SmallBlockHeap::Header* SmallBlockHeap::NewChunk(size_t payload) {
  auto* chunk = static_cast<Chunk*>(HostAllocate(sizeof(Chunk) + sizeof(Header) + payload));
  if (!chunk) return nullptr;
  *chunk = {{}, 0, payload};
  chunks_.PushFront(chunk);
  // The whole payload is one block, not marked free because it is in no list yet.
  return new (chunk + 1) Header{kChunkPayload, 0, false, chunk};
}

void SmallBlockHeap::List(Header* block) {
  block->isFree = true;
  freeLists_[ListOf(block->size)].PushFront(static_cast<FreeBlock*>(block));
}

// The list is found by the size, so a block must be unlisted before its size changes.
void SmallBlockHeap::Unlist(Header* block) {
  block->isFree = false;
  freeLists_[ListOf(block->size)].Remove(static_cast<FreeBlock*>(block));
}

void* SmallBlockHeap::Alloc(size_t size) noexcept {
  if (size > std::numeric_limits<size_t>::max() / 2) return nullptr;
  if (!kCarves || size > kChunkPayload - kGrain) {
    Header* block = NewChunk(size);
    if (!block) return nullptr;
    // kLarge is above 8192 and no multiple of 16, so it can't be mistaken for a carved size.
    block->size = kLarge;
    block->chunk->blocksInUse = 1;
    return block + 1;
  }

  size = (std::max(size, kGrain) + kGrain - 1) / kGrain * kGrain;
  // Rounding up to a power of two makes any block of the list fit: a request for 48 starts at list
  // 2, whose blocks have at least 64 bytes, and passes over a free 48 in list 1.
  size_t list = ListOf(std::bit_ceil(size));
  while (list < kListCount && !freeLists_[list].Head()) ++list;
  Header* block = list < kListCount ? freeLists_[list].Head() : NewChunk(kChunkPayload);
  if (!block) return nullptr;
  if (block->isFree) Unlist(block);
  ++block->chunk->blocksInUse;

  if (const size_t excess = block->size - size; excess >= sizeof(Header) + kSmallestRest) {
    // For 100 bytes a new chunk is cut into 112 and, behind a header, 8064. Resize can't serve
    // here, as it would write to a next header that isn't made yet; the rest's own Resize then
    // corrects the block behind it.
    block->size = static_cast<uint16_t>(size);
    Header* rest = new (block->Following()) Header{0, block->size, false, block->chunk};
    rest->Resize(excess - sizeof(Header));
    List(rest);
  }
  return block + 1;
}

void SmallBlockHeap::Free(void* address) noexcept {
  if (!address) return;
  Header* block = static_cast<Header*>(address) - 1;
  Chunk* chunk = block->chunk;
  if (block->size != kLarge) {
    if (Header* next = block->Following(); next && next->isFree) {
      Unlist(next);
      block->Resize(block->size + sizeof(Header) + next->size);
    }
    if (Header* previous = block->Preceding(); previous && previous->isFree) {
      Unlist(previous);
      previous->Resize(previous->size + sizeof(Header) + block->size);
      block = previous;
    }
  }
  // When the count falls to 0, the merges above have taken the chunk's other free blocks off their
  // lists, so no list points into the memory that goes back to the host.
  if (--chunk->blocksInUse) return List(block);
  chunks_.Remove(chunk);
  HostFree(chunk);
}

void* SmallBlockHeap::Realloc(void* block, size_t size) noexcept {
  // When the host refuses, the old block stays as it was and null is returned.
  void* moved = Alloc(size);
  if (moved && block) {
    std::memcpy(moved, block, std::min(size, BlockSize(block)));
    Free(block);
  }
  return moved;
}

size_t SmallBlockHeap::BlockSize(const void* block) {
  const Header& header = static_cast<const Header*>(block)[-1];
  return header.size == kLarge ? header.chunk->largeSize : header.size;
}

void SmallBlockHeap::ReleaseAll() noexcept {
  if (kCarves) {
    for (Chunk& chunk : chunks_) HostFree(&chunk);
  }
  *this = {};
}

}  // namespace kerjet
