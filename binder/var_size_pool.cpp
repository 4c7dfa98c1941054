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
  uint16_t previous;    // units of the block before; 0: this is the first
  uint16_t units;       // of this block, header included; 0: end of the chunk
  uint16_t sizeAndUse;  // bytes of data, a multiple of 4; bit 0: free, bit 1: set aside
  uint16_t owner;       // the pool's, written when the block is cut, and read without a lock

  static constexpr uint16_t kFree = 1, kAside = 2;

  static size_t Rounded(size_t size) { return (std::max(size, kMinSize) + 3) & ~size_t{3}; }
  static size_t UnitsFor(size_t size) { return (size + sizeof(Header) + kUnit - 1) / kUnit; }
  static Header* Of(const void* data) { return static_cast<Header*>(const_cast<void*>(data)) - 1; }
  void* Data() { return this + 1; }
  size_t Room() const { return std::min(units * kUnit - sizeof(Header), kMaxSize); }
  size_t Size() const { return sizeAndUse & ~size_t{kFree | kAside}; }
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
  Chunk*& Next() { return *reinterpret_cast<Chunk**>(this + 1); }  // in NeedlessChunks
  // Makes one free block of the chunk, in no list.
  Header* Clear() {
    auto* first = reinterpret_cast<Header*>(this + 1);
    *first = {0, kUnits, kMaxSize, 0};
    *first->Next() = {kUnits, 0, 0, 0};
    return first;
  }
};

VarSizePool::NeedlessChunks::~NeedlessChunks() {
  while (Chunk* chunk = first) {
    first = chunk->Next();
    chunk->origin.GiveBack();
  }
}

inline void* VarSizePool::Reuse(size_t size) {
  size = Header::Rounded(size);
  const size_t units = Header::UnitsFor(size);
  if (units >= kAsideLists) return nullptr;
  const std::lock_guard guard(lock_);
  if (!aside_[units]) return nullptr;
  Header* block = TakeAside(units);
  block->sizeAndUse = std::max(size, block->Size());
  ++usedCount_;
  return block->Data();
}

[[gnu::noinline]] void* VarSizePool::Cut(size_t size, Chunk* chunk) {
  size = Header::Rounded(size);
  const size_t units = Header::UnitsFor(size);

  NeedlessChunks needless;
  const std::lock_guard guard(lock_);
  Header* block = chunk ? chunk->Clear() : TakeFree(units, needless);
  if (!block) return nullptr;
  chunkCount_ += chunk != nullptr;

  if (const size_t rest = block->units - units; rest >= Header::UnitsFor(kMinSize)) {
    Header* remainder = block->At(units);
    *remainder = {static_cast<uint16_t>(units), static_cast<uint16_t>(rest), 0, 0};
    remainder->sizeAndUse = remainder->Room();
    remainder->Next()->previous = remainder->units;
    block->units = units;
    Merge(remainder, needless);
  } else {
    size = std::max(size, block->Size());
  }
  block->sizeAndUse = size;
  block->owner = owner_;
  ++usedCount_;
  return block->Data();
}

// The shortest of all free blocks that are long enough, or the spare chunk.
inline VarSizePool::Header* VarSizePool::TakeFree(size_t units, NeedlessChunks& needless) {
  Header* block = FindFree(units);
  if (const uint64_t fits = units < kAsideLists ? asideLengths_ & (~uint64_t{0} << units) : 0) {
    const size_t shortest = static_cast<size_t>(std::countr_zero(fits));
    if (!block || shortest < block->units) return TakeAside(shortest);
  }
  if (!block && asideCount_ > 0) {
    MergeAside(needless);
    block = FindFree(units);
  }
  if (block) {
    Remove(block);
    return block;
  }
  Chunk* spare = std::exchange(spare_, nullptr);
  return spare ? spare->Clear() : nullptr;
}

void VarSizePool::Merge(Header* block, NeedlessChunks& needless) {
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

  if (block->previous || next->units) return Insert(block);
  Chunk* chunk = Chunk::Of(block);
  if (!spare_) {
    spare_ = chunk;
  } else {
    chunk->Next() = needless.first;
    needless.first = chunk;
    --chunkCount_;
  }
}

// Takes a block that was set aside. A damaged list is abandoned: its blocks are lost, but the other
// lists still work.
inline VarSizePool::Header* VarSizePool::TakeAside(size_t units) {
  FreeBlock *first = aside_[units], *next = first->next;
  const bool isDamaged = first->previous || (next && next->previous != first);
  aside_[units] = isDamaged ? nullptr : next;
  if (!aside_[units]) asideLengths_ &= ~(uint64_t{1} << units);
  if (isDamaged) throw corrupt_heap();
  if (next) next->previous = nullptr;
  --asideCount_;
  Header* block = Header::Of(first);
  block->sizeAndUse &= ~Header::kAside;
  return block;
}

void VarSizePool::MergeAside(NeedlessChunks& needless) {
  while (asideLengths_)
    Merge(TakeAside(static_cast<size_t>(std::countr_zero(asideLengths_))), needless);
  asideCount_ = 0;  // those of damaged lists were still counted
}

[[gnu::noinline]] void VarSizePool::MergeAside() {
  NeedlessChunks needless;
  const std::lock_guard guard(lock_);
  MergeAside(needless);
}

// The host's procs run without the lock: they may use the pool themselves.
void* VarSizePool::Allocate(size_t size, const BlockSource& source) {
  if (void* data = Reuse(size)) return data;
  if (void* data = Cut(size, nullptr)) return data;
  // If the host had no memory, it may have freed blocks of this pool instead.
  return Cut(size, Chunk::New(source));
}

inline void VarSizePool::CheckInUse(const Header* block) const {
  if (block->sizeAndUse & (Header::kFree | Header::kAside)) throw corrupt_heap();
}

void VarSizePool::Free(void* data) {
  Header* block = Header::Of(data);
  const size_t units = block->units;
  if (units >= kAsideLists) return FreeLong(block);
  {
    const std::lock_guard guard(lock_);
    if (block->owner != owner_) return;
    CheckInUse(block);
    Link(aside_[units], block);
    block->sizeAndUse |= Header::kAside;
    asideLengths_ |= uint64_t{1} << units;
    ++asideCount_;
    --usedCount_;
    if (!ShouldMergeAside()) return;
  }
  MergeAside();
}

[[gnu::noinline]] void VarSizePool::FreeLong(Header* block) {
  NeedlessChunks needless;
  const std::lock_guard guard(lock_);
  if (block->owner != owner_) return;
  CheckInUse(block);
  Merge(block, needless);
  --usedCount_;
  if (ShouldMergeAside()) MergeAside(needless);
}

size_t VarSizePool::BlockSize(const void* block) { return Header::Of(block)->Size(); }

size_t VarSizePool::NumberOf(const void* block) { return Header::Of(block)->owner % kMaxPools; }

bool VarSizePool::IsOurs(const void* block) { return Header::Of(block)->units; }

void VarSizePool::GiveBackSpare() {
  NeedlessChunks needless;
  const std::lock_guard guard(lock_);
  MergeAside(needless);
  DropSpare(needless);
}

void VarSizePool::DropSpare(NeedlessChunks& needless) {
  Chunk* chunk = std::exchange(spare_, nullptr);
  if (!chunk) return;
  chunk->Next() = needless.first;
  needless.first = chunk;
  --chunkCount_;
}

void VarSizePool::Forget() {
  NeedlessChunks needless;
  const std::lock_guard guard(lock_);
  try {
    MergeAside(needless);
  } catch (const corrupt_heap&) {  // damaged chunks are never given back
  }
  DropSpare(needless);
  groups_ = 0;
  std::ranges::fill(lengths_, 0);
  std::ranges::fill(free_, nullptr);
  std::ranges::fill(aside_, nullptr);
  asideLengths_ = 0;
  asideCount_ = 0;
  usedCount_ = chunkCount_ = 0;
  owner_ += kMaxPools;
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
  Link(free_[units], block);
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

inline void VarSizePool::Link(FreeBlock*& first, Header* block) {
  if (first && first->previous) throw corrupt_heap();
  first = new (block->Data()) FreeBlock{first, nullptr};
  if (first->next) first->next->previous = first;
}

}  // namespace binder
