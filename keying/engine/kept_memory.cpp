// The library's own memory, for hosts that bring none. Each frame takes the same large blocks, and
// the system clears fresh ones page by page, which costs more than most passes. So blocks that are
// freed wait here for the next frame. There are never more of them than one frame has used, and they
// outlast a frame only when it is as large as the one before: a single large one leaves nothing behind.

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <utility>
#include <vector>

#include "host_callbacks.h"

namespace kvx {
namespace {

constexpr size_t kPage = 4 << 10, kSmallestKept = 64 << 10;
// Between frames, the system may reclaim blocks of this size when memory runs short (MADV_FREE).
// For the smaller blocks of usual frames, this would take too much time.
constexpr size_t kSmallestLent = 64 << 20;

size_t UnitOf(size_t bytes) { return bytes < kLargePage ? kPage : kLargePage; }

struct Block {
  void* memory;
  size_t bytes;
  bool used;
  bool servedFrame;  // the one that EndFrame() will end
};

class KeptBlocks {
 public:
  void* Take(size_t bytes) {
    const std::lock_guard lock(mutex_);
    auto block = std::ranges::find_if(
        blocks_, [bytes](const Block& kept) { return !kept.used && kept.bytes == bytes; });
    if (block != blocks_.end()) {
      block->used = block->servedFrame = true;
      return block->memory;
    }
    // The frames have another size now: each new block replaces an unused old one.
    block = std::ranges::find(blocks_, false, &Block::used);
    if (block != blocks_.end()) {
      std::free(block->memory);
      blocks_.erase(block);
    }
    blocks_.reserve(blocks_.size() + 1);
    void* const memory = std::aligned_alloc(UnitOf(bytes), bytes);
    if (!memory) return nullptr;
    if (bytes >= kLargePage) madvise(memory, bytes, MADV_HUGEPAGE);
    blocks_.push_back({memory, bytes, true, true});
    return memory;
  }

  // False when the memory is none of these blocks.
  bool GiveBack(void* memory) {
    const std::lock_guard lock(mutex_);
    const auto block = std::ranges::find(blocks_, memory, &Block::memory);
    if (block == blocks_.end()) return false;
    block->used = false;
    return true;
  }

  void EndFrame() {
    const std::lock_guard lock(mutex_);
    size_t largest = 0;
    for (const Block& block : blocks_)
      if (block.servedFrame) largest = std::max(largest, block.bytes);
    const bool isAsBefore = std::exchange(largestOfFrame_, largest) == largest;
    std::erase_if(blocks_, [isAsBefore](Block& block) {
      const bool goes = !block.used && !(isAsBefore && block.servedFrame);
      if (goes)
        std::free(block.memory);
      else if (!block.used && block.bytes >= kSmallestLent)
        madvise(block.memory, block.bytes, MADV_FREE);
      block.servedFrame = block.used;
      return goes;
    });
  }

 private:
  std::mutex mutex_;
  std::vector<Block> blocks_;
  size_t largestOfFrame_ = 0;
};

// Never destroyed: other threads may be keying a frame when the program ends.
KeptBlocks& keptBlocks = *new KeptBlocks;

}  // namespace

void* AllocateKeptBytes(int count) {
  const size_t bytes = static_cast<size_t>(count);
  if (bytes < kSmallestKept) return std::malloc(bytes);
  const size_t unit = UnitOf(bytes);
  return keptBlocks.Take((bytes + unit - 1) / unit * unit);
}

void FreeKeptBytes(void* memory) {
  if (!keptBlocks.GiveBack(memory)) std::free(memory);
}

void EndKeptFrame() { keptBlocks.EndFrame(); }

}  // namespace kvx
