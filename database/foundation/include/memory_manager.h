// The memory of the engine's buffers: pages, records and keys.
//
// All of it is counted, so that a program can limit it. Every block is framed, so that a write past
// its end and a pointer to something else are noticed when it is freed.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace krv {

// May be used by any thread. Blocks are aligned for any type.
class TKRVMemoryManager {
 public:
  // Bytes that may be in use at a time; 0: no limit. Threads that allocate at the same time may
  // exceed it together.
  std::atomic<size_t> MemoryLimit = 0;
  size_t AllocatedSize() const { return allocated_; }

  // A new block, with undefined content or zeros. Throws for 0 bytes (AllocationOfNothing), beyond
  // the limit (AllocationTooLarge) and when the system is out of memory (OutOfMemory).
  std::byte* GetMem(size_t size);
  std::byte* AllocMem(size_t size);

  // Frees a block and clears the pointer. Throws, and frees nothing, when the pointer isn't a block
  // (InvalidPointer); throws when something was written past the block's end (MemoryOverrun).
  void FreeAndNillMem(std::byte*& block);

  // Resizes a block; added bytes are zeros. Throws (ResizeFailed) when that fails.
  void ReallocMem(std::byte*& block, size_t size);

  // The size that was asked for; 0 for null. Throws BlockSizeInvalidPointer.
  size_t GetMemSize(const std::byte* block) const;

  // The free memory of the machine, or the limit when that is less.
  int64_t GetFreeMemorySize() const;

 private:
  std::atomic<size_t> allocated_ = 0;
};
extern TKRVMemoryManager MemoryManager;

// Deleter for blocks. A block that was written past its end terminates the program, as its memory
// can't be trusted.
struct FreeEngineMemory {
  void operator()(std::byte* block) const noexcept { MemoryManager.FreeAndNillMem(block); }
};
using EngineBytes = std::unique_ptr<std::byte[], FreeEngineMemory>;

inline EngineBytes GetBytes(size_t size) { return EngineBytes(MemoryManager.GetMem(size)); }
inline EngineBytes AllocBytes(size_t size) {
  return EngineBytes(MemoryManager.AllocMem(size));
}  // zeros

}  // namespace krv
