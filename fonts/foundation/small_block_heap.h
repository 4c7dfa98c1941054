// A heap that carves the host's chunks into small blocks, and gives a chunk back as soon as its
// last block is freed. Large blocks get a chunk each.
#pragma once

#include <cstddef>
#include <cstdint>

#include "linked_list.h"

namespace kerjet {

class SmallBlockHeap {
 public:
  // Under the address sanitizer every block gets a chunk, so that overruns and leaks are seen.
#ifdef __SANITIZE_ADDRESS__
  static constexpr bool kCarves = false;
#else
  static constexpr bool kCarves = true;
#endif
  static constexpr size_t kChunkPayload = 8192;  // blocks of this size and above are large

  constexpr SmallBlockHeap() = default;

  void* Alloc(size_t size) noexcept;  // null when the host refuses
  void Free(void* block) noexcept;
  void* Realloc(void* block, size_t size) noexcept;
  static size_t BlockSize(const void* block);

  // Frees all blocks at once; without kCarves it forgets them instead, for a test to notice.
  void ReleaseAll() noexcept;

 private:
  struct alignas(16) Chunk {
    ListLinks<Chunk> links;
    size_t blocksInUse;
    size_t largeSize;
  };
  // The header of every block.
  struct alignas(16) Header {
    uint16_t size;          // kLarge: see the chunk
    uint16_t previousSize;  // 0 for the first block of a chunk
    bool isFree;
    Chunk* chunk;

    Header* Following();  // null at the end of the chunk
    Header* Preceding();
    void Resize(size_t newSize);
  };
  struct FreeBlock : Header {
    ListLinks<FreeBlock> links;
  };
  using FreeList = LinkedList<FreeBlock, &FreeBlock::links>;

  static constexpr uint16_t kLarge = 0x3FFF;
  static constexpr size_t kListCount = 10;

  Header* NewChunk(size_t payload);
  void List(Header* block);
  void Unlist(Header* block);

  LinkedList<Chunk, &Chunk::links> chunks_;
  FreeList freeLists_[kListCount];  // list k: sizes from 16 << k to below 32 << k
};

}  // namespace kerjet
