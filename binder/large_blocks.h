// Blocks that are too large for a pool come whole from the block source. One that was freed is kept
// for reuse, unless it is very large.
//
// A record lies in front of the data. It ends in zeros, where a block of a pool has its header,
// which is never zero: VarSizePool::IsOurs tells the two kinds apart by this.
#pragma once

#include <cstddef>
#include <mutex>

#include "block_source.h"

namespace binder {

class LargeBlocks {
 public:
  static constexpr size_t kMaxKept = 131071;

  void* Allocate(size_t size, const BlockSource& source);  // null when the source is exhausted
  void Free(void* block, const BlockSource& source);
  static size_t BlockSize(const void* block);

  void Forget();  // gives the kept block back to its source

 private:
  struct Record;
  Record* TakeKept();

  std::mutex lock_;
  Record* kept_ = nullptr;
};

}  // namespace binder
