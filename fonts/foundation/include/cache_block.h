// Cache blocks: data that the engine keeps because it may need them again. All blocks are in one
// list. The host frees memory by a purge, which takes the block of the greatest weighted age first.
// The engine itself never purges: it stamps the blocks that it uses, and locks those that must
// stay.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "engine_memory.h"
#include "linked_list.h"

namespace kerjet {

// How a purge frees the memory of a block.
enum class OnPurge {
  Delete,  // deletes it whole
  Keep,    // calls its Purge
};

class KJCacheBlock : public Allocated {
 public:
  // The block starts with one lock. A purge multiplies its age by `weight` (1 or more).
  KJCacheBlock(OnPurge onPurge, int32_t weight);
  KJCacheBlock(const KJCacheBlock&) = delete;
  KJCacheBlock& operator=(const KJCacheBlock&) = delete;
  virtual ~KJCacheBlock();

  // Drops what can be rebuilt; true when that was anything.
  virtual bool Purge() { return false; }

  void Touch() { stamp_ = useClock_++; }
  void Lock() { ++locks_; }
  void Unlock() { --locks_; }
  int32_t LockCount() const { return locks_; }

 private:
  friend class CacheBlockList;
  friend uint64_t CacheBlockGeneration();

  static inline int64_t useClock_ = 0;
  static inline uint64_t generation_ = 0;

  ListLinks<KJCacheBlock> links_;
  int64_t stamp_ = useClock_;
  int32_t weight_;
  int32_t locks_ = 1;
  OnPurge onPurge_;
};

// Makes a block, and unlocks it once it is complete. Its constructor asks the host for memory, and
// the host may purge then.
template <typename T, typename... Arguments>
std::unique_ptr<T> MakeUnlocked(Arguments&&... arguments) {
  auto block = std::make_unique<T>(std::forward<Arguments>(arguments)...);
  block->Unlock();
  return block;
}

// Counts the deleted blocks of OnPurge::Delete.
inline uint64_t CacheBlockGeneration() { return KJCacheBlock::generation_; }

// Remembers a block that a purge may delete: Get answers null once any such block was deleted.
template <typename T>
class CacheSlot {
 public:
  T* Get() const { return generation_ == CacheBlockGeneration() ? block_ : nullptr; }
  void Set(T* block) {
    block_ = block;
    generation_ = CacheBlockGeneration();
  }

 private:
  T* block_ = nullptr;
  uint64_t generation_ = 0;
};

// Scope guard that holds one lock on a block, or none.
template <typename T>
class Locked {
 public:
  Locked() = default;
  explicit Locked(T* block) : block_(block) {  // stamps and locks
    if (!block) return;
    block->Touch();
    block->Lock();
  }
  static Locked Adopt(T* block) {  // takes a lock over, such as the one that a new block has
    Locked locked;
    locked.block_ = block;
    return locked;
  }
  Locked(Locked&& other) noexcept : block_(other.Yield()) {}
  Locked& operator=(Locked other) noexcept {
    std::swap(block_, other.block_);
    return *this;
  }
  ~Locked() {
    if (block_) block_->Unlock();
  }

  T* get() const { return block_; }
  T* operator->() const { return block_; }
  T& operator*() const { return *block_; }
  explicit operator bool() const { return block_; }
  T* Yield() { return std::exchange(block_, nullptr); }  // the caller unlocks

 private:
  T* block_ = nullptr;
};

// Scans nest; the outermost one orders the list. None of these allocates.
void BeginPurgeScan();
bool PurgeNextCacheBlock();  // false when nothing is left, and outside a scan
void EndPurgeScan();

void DeleteAllCacheBlocks();

}  // namespace kerjet
