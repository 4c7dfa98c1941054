// A memory pool that cuts small blocks out of large chunks, by best fit.
//
// Free neighbours merge. One chunk that is wholly free is kept for reuse, further ones go back to
// where they came from. Any thread may use a pool; a block tells which pool it came from.
//
// Merging is deferred for short blocks, since programs often free a few blocks and soon ask for as
// many of the same lengths. A freed short block is set aside. These blocks merge only when there
// are many, when nothing else fits, or when nothing is in use any more and chunks could go back.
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
  constexpr explicit VarSizePool(uint16_t number) : owner_(number) {}

  // Returns null when the source is exhausted. `size` is at most kMaxSize.
  void* Allocate(size_t size, const BlockSource& source);
  // Blocks given out before the last Forget are left alone.
  void Free(void* block);
  // The requested size, rounded up, or more if the rest of the free block was too small to be of
  // use.
  static size_t BlockSize(const void* block);
  static size_t NumberOf(const void* block);
  static bool IsOurs(const void* block);  // false for a LargeBlocks block

  void GiveBackSpare();  // after all that is free has merged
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

  static constexpr size_t kAsideLists = 64;  // blocks below this length may be set aside
  static constexpr size_t kMostAside = 64;

  // Chunks that are no longer needed. The destructor gives them back. It must run after the lock is
  // released, because the host's procs may use the pool themselves.
  struct NeedlessChunks {
    Chunk* first = nullptr;
    ~NeedlessChunks();
  };

  // A block that was set aside, or null.
  void* Reuse(size_t size);
  // Cuts a block out of a new chunk, or, if `chunk` is null, out of a free block. Null when nothing
  // fits.
  void* Cut(size_t size, Chunk* chunk);
  void FreeLong(Header* block);
  void MergeAside();

  // The functions from here on expect the caller to hold the lock.
  void CheckInUse(const Header* block) const;
  // Frees a block that is in no list, and merges it with its free neighbours.
  void Merge(Header* block, NeedlessChunks& needless);
  bool ShouldMergeAside() const {
    return asideCount_ >= kMostAside || (usedCount_ == 0 && chunkCount_ > 1);
  }
  void MergeAside(NeedlessChunks& needless);
  void DropSpare(NeedlessChunks& needless);
  Header* TakeAside(size_t units);
  Header* TakeFree(size_t units, NeedlessChunks& needless);
  Header* FindFree(size_t units) const;
  void Insert(Header* block);
  void Remove(Header* block);
  static void Link(FreeBlock*& first, Header* block);

  // The pool's number in the lowest bits, above it how often Forget was called.
  uint16_t owner_;
  SpinLock lock_;
  uint32_t asideCount_ = 0;
  size_t usedCount_ = 0;   // blocks in use
  size_t chunkCount_ = 0;  // those that can't go back yet, and the spare one
  uint64_t asideLengths_ = 0;
  FreeBlock* aside_[kAsideLists] = {};
  uint64_t groups_ = 0;
  uint64_t lengths_[kLists / 64] = {};
  FreeBlock* free_[kLists] = {};
  Chunk* spare_ = nullptr;
};

}  // namespace binder
