// Many small blocks out of few large chunks, the best fit first.
//
// Free neighbours merge. One chunk that is wholly free is kept for reuse, further ones go back to
// where they came from. Any thread may use a pool; a block tells which pool it came from.
#pragma once

#include <cstddef>
#include <cstdint>
#include <exception>

#include "block_source.h"
#include "spin_lock.h"

namespace binder {

class VarSizePool {
 public:
  static constexpr size_t kMinSize = 28;
  static constexpr size_t kMaxSize = 65024;

  struct corrupt_heap : std::exception {
    const char* what() const noexcept override { return "corrupt heap"; }
  };

  static constexpr size_t kMaxPools = 16;
  constexpr explicit VarSizePool(uint16_t number) : number_(number) {}

  // Null when the source is exhausted. `size` is at most kMaxSize.
  void* Allocate(size_t size, const BlockSource& source);
  // Blocks given out before the last Forget are left alone.
  void Free(void* block);
  // What was asked for, rounded up, or more when the rest of a free block was too small to be of
  // use.
  static size_t BlockSize(const void* block);
  static size_t NumberOf(const void* block);
  static bool IsOurs(const void* block);  // false for a LargeBlocks block

  void GiveBackSpare();
  // Gives the spare chunk back and forgets the others: blocks in use stay with their holders.
  void Forget();

 private:
  struct Header;
  struct FreeBlock;
  struct Chunk;

  // Blocks are counted in units, their header included. A pool has a list of free blocks for every
  // length, and a bit for every list that has one; a bit of `groups_` stands for 64 of them.
  static constexpr size_t kUnit = 16;
  static constexpr size_t kLists = 4096;

  // A block out of a new chunk, or without one out of what is free: null when nothing fits.
  void* Cut(size_t size, Chunk* chunk);
  // Makes a block free, and hands its chunk over when that has become needless.
  Chunk* Merge(Header* block);
  Header* FindFree(size_t units) const;
  void Insert(Header* block);
  void Remove(Header* block);

  const uint16_t number_;
  uint16_t generation_ = 0;  // counts the calls of Forget
  SpinLock lock_;
  uint64_t groups_ = 0;
  uint64_t lengths_[kLists / 64] = {};
  FreeBlock* free_[kLists] = {};
  Chunk* spare_ = nullptr;
};

}  // namespace binder
