/*
 * Lends blocks of memory by exact size and marks them free on return, so that a later request of
 * the same size takes one without calling malloc. One mutex guards the list for both functions.
 */
#include "frame_memory.h"

#include <cstdlib>
#include <mutex>
#include <vector>

namespace {

struct Block {
  void* memory;
  int bytes;
  bool used;
};

struct Blocks {
  ~Blocks() {
    for (const Block& block : all) std::free(block.memory);
  }
  std::mutex mutex;
  std::vector<Block> all;
} blocks;

}  // namespace

void* AllocateFrameMemory(int bytes) {
  const std::lock_guard lock(blocks.mutex);
  for (Block& block : blocks.all) {
    if (block.used || block.bytes != bytes) continue;
    // A reused block still holds what its last user wrote.
    block.used = true;
    return block.memory;
  }
  void* memory = std::malloc(static_cast<size_t>(bytes));
  if (memory) blocks.all.push_back({memory, bytes, true});
  return memory;
}

void FreeFrameMemory(void* memory) {
  const std::lock_guard lock(blocks.mutex);
  for (Block& block : blocks.all) {
    if (block.memory == memory) block.used = false;
  }
}
