// A block in memory:
//
//   offset  size  content
//        0     8  size, as asked for
//        8     4  0
//       12     4  0xACCACCAC
//       16     n  the caller's bytes
//   16 + n     4  0xACCEACCE

#include "memory_manager.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "beyond_memory_limit.h"
#include "free_memory.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {
namespace {

constexpr uint32_t kHead = 0xACCACCAC, kTail = 0xACCEACCE;

// Its 16 bytes leave the caller's bytes as well aligned as the memory from malloc.
struct alignas(16) Frame {
  size_t size;
  uint32_t reserved;
  uint32_t signature;
};

Frame* FrameOf(const std::byte* block) {
  return reinterpret_cast<Frame*>(const_cast<std::byte*>(block) - sizeof(Frame));
}
// Reads the 16 bytes in front of the block, so a pointer that isn't null must have readable memory
// there.
void RequireBlock(const std::byte* block, int32_t nativeError) {
  if (!block || FrameOf(block)->signature != kHead)
    throw EKRVException(nativeError, "Invalid pointer");
}

// A count instead of a flag lets these objects be nested.
thread_local int beyondLimit = 0;  // how many TKRVBeyondMemoryLimit the thread has

}  // namespace

TKRVBeyondMemoryLimit::TKRVBeyondMemoryLimit() { ++beyondLimit; }
TKRVBeyondMemoryLimit::~TKRVBeyondMemoryLimit() { --beyondLimit; }

constinit TKRVMemoryManager MemoryManager;

std::byte* TKRVMemoryManager::GetMem(size_t size) {
  if (size == 0) throw EKRVException(errors::AllocationOfNothing, "Cannot allocate 0 bytes");
  const size_t limit = MemoryLimit.load(std::memory_order_relaxed);
  // The subtraction stops at 0 instead of wrapping round when more than the limit is in use: with
  // a limit of 1000 and 1200 in use, nothing is left.
  if (limit != 0 && size > limit - std::min<size_t>(limit, allocated_) && beyondLimit == 0)
    throw EKRVException::CreateFmt(errors::AllocationTooLarge,
                                   "Memory limit exceeded (Limit = %d bytes)", limit);

  constexpr size_t kFraming = sizeof(Frame) + sizeof kTail;
  // The framing adds 20 bytes; a size too near SIZE_MAX for that counts as out of memory instead
  // of wrapping round to a small block.
  auto* frame =
      size <= SIZE_MAX - kFraming ? static_cast<Frame*>(std::malloc(size + kFraming)) : nullptr;
  if (!frame)
    throw EKRVException::CreateFmt(errors::OutOfMemory, "GetMem error: %s", "Out of memory");
  *frame = {size, 0, kHead};
  auto* block = reinterpret_cast<std::byte*>(frame + 1);
  // Behind 5 bytes, for example, the tail isn't aligned, hence memcpy.
  std::memcpy(block + size, &kTail, sizeof kTail);
  allocated_.fetch_add(size, std::memory_order_relaxed);
  return block;
}

std::byte* TKRVMemoryManager::AllocMem(size_t size) {
  std::byte* block = GetMem(size);
  std::memset(block, 0, size);
  return block;
}

void TKRVMemoryManager::FreeAndNillMem(std::byte*& block) {
  RequireBlock(block, errors::InvalidPointer);
  Frame* frame = FrameOf(block);
  const bool intact = std::memcmp(block + frame->size, &kTail, sizeof kTail) == 0;
  allocated_.fetch_sub(frame->size, std::memory_order_relaxed);
  frame->signature = 0;
  std::free(frame);
  block = nullptr;
  // By now the damaged block is freed, no longer counted, and set to null.
  if (!intact) throw EKRVException(errors::MemoryOverrun, "Memory overrun detected");
}

// Moves to a new block even when shrinking. Both blocks count against the limit for a while, and
// if the new one can't be had, the old one stays valid and unchanged.
void TKRVMemoryManager::ReallocMem(std::byte*& block, size_t size) {
  try {
    RequireBlock(block, errors::ResizeInvalidPointer);
    std::byte* moved = GetMem(size);
    const size_t kept = std::min(size, FrameOf(block)->size);
    std::memcpy(moved, block, kept);
    std::memset(moved + kept, 0, size - kept);
    // The caller's pointer gets the new block before the old one is freed, so it is valid even
    // when that reports damage.
    std::swap(block, moved);
    FreeAndNillMem(moved);
  } catch (const EKRVException& error) {
    throw EKRVException::CreateFmt(errors::ResizeFailed, "ReallocMem error: %s", error.what());
  }
}

size_t TKRVMemoryManager::GetMemSize(const std::byte* block) const {
  if (!block) return 0;
  RequireBlock(block, errors::BlockSizeInvalidPointer);
  return FrameOf(block)->size;
}

int64_t TKRVMemoryManager::GetFreeMemorySize() const {
  const int64_t free = platform::GetFreeMemorySize();
  const size_t limit = MemoryLimit;
  return limit != 0 ? static_cast<int64_t>(std::min<uint64_t>(free, limit)) : free;
}

}  // namespace krv
