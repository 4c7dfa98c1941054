// A chunk, in units of 16 bytes, aligned so that the data of every block is:
//
//   [Chunk] [Header data......] [Header data..] ... [Header data] [end: a header of length 0]
//
// A header knows the length of its block and of the one before, which is all that merging needs. A
// free block keeps its list links in its data.

#include "var_size_pool.h"

#include <algorithm>
#include <bit>
#include <mutex>
#include <new>
#include <utility>

namespace binder {

struct VarSizePool::Header {
  uint16_t previous;         // units of the block before; 0: this is the first
  uint16_t units;            // of this block, header included; 0: end of the chunk
  uint16_t sizeAndUse;       // bytes of data, a multiple of 4; bit 0: free
  uint16_t pool : 4;         // written when the block is given out, and read without a lock
  uint16_t generation : 12;  // of the pool, in the same way

  static constexpr uint16_t kFree = 1;
  static constexpr uint16_t kGenerations = 1 << 12;

  static Header* Of(const void* data) { return static_cast<Header*>(const_cast<void*>(data)) - 1; }
  void* Data() { return this + 1; }
  size_t Room() const { return std::min(units * kUnit - sizeof(Header), kMaxSize); }
  size_t Size() const { return sizeAndUse & ~size_t{kFree}; }
  bool IsFree() const { return sizeAndUse & kFree; }
  Header* Next() { return At(units); }
  Header* Previous() { return At(-ptrdiff_t{previous}); }
  Header* At(ptrdiff_t distance) {
    return reinterpret_cast<Header*>(reinterpret_cast<std::byte*>(this) +
                                     distance * ptrdiff_t{kUnit});
  }
};

struct VarSizePool::FreeBlock {
  FreeBlock* next;
  FreeBlock* previous;
};

struct VarSizePool::Chunk {
  BlockSource::Origin origin;

  static constexpr size_t kUnits = (kMaxSize + sizeof(Header) + kUnit - 1) / kUnit;
  static constexpr size_t kBytes = sizeof(BlockSource::Origin) + kUnits * kUnit + sizeof(Header);

  static Chunk* Of(Header* first) { return reinterpret_cast<Chunk*>(first) - 1; }
  static Chunk* New(const BlockSource& source) {  // null when the source is exhausted
    BlockSource::Origin origin;
    void* place = source.Take(kBytes, sizeof(Chunk) + sizeof(Header), origin);
    return place ? new (place) Chunk{origin} : nullptr;
  }
  // Makes one free block of the chunk, in no list.
  Header* Clear() {
    auto* first = reinterpret_cast<Header*>(this + 1);
    *first = {0, kUnits, kMaxSize, 0, 0};
    *first->Next() = {kUnits, 0, 0, 0, 0};
    return first;
  }
};

// Called twice below, but the first call is the one that every block takes.
[[gnu::always_inline]] inline void* VarSizePool::Cut(size_t size, Chunk* chunk) {
  size = (std::max(size, kMinSize) + 3) & ~size_t{3};
  const size_t units = (size + sizeof(Header) + kUnit - 1) / kUnit;

  const std::lock_guard guard(lock_);
  Header* block = nullptr;
  if (!chunk && (block = FindFree(units)))
    Remove(block);
  else if (chunk || (chunk = std::exchange(spare_, nullptr)))
    block = chunk->Clear();
  else
    return nullptr;

  constexpr size_t kSmallest = (kMinSize + sizeof(Header) + kUnit - 1) / kUnit;
  if (const size_t rest = block->units - units; rest >= kSmallest) {
    Header* remainder = block->At(units);
    *remainder = {static_cast<uint16_t>(units), static_cast<uint16_t>(rest), 0, 0, 0};
    remainder->sizeAndUse = remainder->Room();
    remainder->Next()->previous = remainder->units;
    Insert(remainder);
    block->units = units;
  } else {
    size = std::max(size, block->Size());
  }
  block->sizeAndUse = size;
  block->pool = number_;
  block->generation = generation_;
  return block->Data();
}

inline VarSizePool::Chunk* VarSizePool::Merge(Header* block) {
  const std::lock_guard guard(lock_);
  if (block->generation != generation_) return nullptr;
  if (block->IsFree()) throw corrupt_heap();

  const uint16_t units = block->units;
  if (Header* next = block->Next(); next->IsFree()) {
    Remove(next);
    block->units += next->units;
  }
  if (Header* previous = block->Previous(); block->previous && previous->IsFree()) {
    Remove(previous);
    previous->units += block->units;
    block = previous;
  }
  Header* next = block->Next();
  next->previous = block->units;
  if (block->units != units) block->sizeAndUse = block->Room();

  if (block->previous || next->units) {
    Insert(block);
    return nullptr;
  }
  if (spare_) return Chunk::Of(block);
  spare_ = Chunk::Of(block);
  return nullptr;
}

// The host's procs run without the lock: they may use the pool themselves.
void* VarSizePool::Allocate(size_t size, const BlockSource& source) {
  if (void* data = Cut(size, nullptr)) return data;
  // A host without memory may have freed blocks of this pool instead.
  return Cut(size, Chunk::New(source));
}

void VarSizePool::Free(void* data) {
  if (Chunk* unused = Merge(Header::Of(data))) unused->origin.GiveBack();
}

size_t VarSizePool::BlockSize(const void* block) { return Header::Of(block)->Size(); }

size_t VarSizePool::NumberOf(const void* block) { return Header::Of(block)->pool; }

bool VarSizePool::IsOurs(const void* block) { return Header::Of(block)->units; }

void VarSizePool::GiveBackSpare() {
  std::unique_lock held(lock_);
  Chunk* chunk = std::exchange(spare_, nullptr);
  held.unlock();
  if (chunk) chunk->origin.GiveBack();
}

void VarSizePool::Forget() {
  GiveBackSpare();
  const std::lock_guard guard(lock_);
  groups_ = 0;
  std::ranges::fill(lengths_, 0);
  std::ranges::fill(free_, nullptr);
  generation_ = (generation_ + 1) % Header::kGenerations;
}

// The shortest free block of at least `units`.
VarSizePool::Header* VarSizePool::FindFree(size_t units) const {
  size_t group = units / 64;
  uint64_t lengths = lengths_[group] & (~uint64_t{0} << units % 64);
  if (!lengths) {
    const uint64_t longer = group == 63 ? 0 : groups_ & (~uint64_t{0} << (group + 1));
    if (!longer) return nullptr;
    group = std::countr_zero(longer);
    lengths = lengths_[group];
  }
  return Header::Of(free_[group * 64 + std::countr_zero(lengths)]);
}

void VarSizePool::Insert(Header* block) {
  const size_t units = block->units;
  FreeBlock*& first = free_[units];
  first = new (block->Data()) FreeBlock{first, nullptr};
  if (first->next) first->next->previous = first;
  block->sizeAndUse |= Header::kFree;
  lengths_[units / 64] |= uint64_t{1} << units % 64;
  groups_ |= uint64_t{1} << units / 64;
}

void VarSizePool::Remove(Header* block) {
  const size_t units = block->units;
  auto* links = static_cast<FreeBlock*>(block->Data());
  // Someone wrote past the end of a block, or into one that was free.
  if (units >= kLists || (links->previous ? links->previous->next : free_[units]) != links ||
      (links->next && links->next->previous != links))
    throw corrupt_heap();
  (links->previous ? links->previous->next : free_[units]) = links->next;
  if (links->next) links->next->previous = links->previous;
  block->sizeAndUse &= ~Header::kFree;
  if (free_[units]) return;
  lengths_[units / 64] &= ~(uint64_t{1} << units % 64);
  if (!lengths_[units / 64]) groups_ &= ~(uint64_t{1} << units / 64);
}

}  // namespace binder
