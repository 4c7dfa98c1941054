/*
 * Keeps all cache blocks in one list, which constructors and destructors join and leave by
 * themselves. Touch stamps a block from a shared clock, and a purge scan sorts the list by age
 * times weight, then walks from the tail, the oldest end, deleting or emptying one block per call.
 * Locked blocks, and those stamped since the outermost working set began, are passed over.
 * BeginPurgeScan and EndPurgeScan must enclose the calls of PurgeNextCacheBlock.
 */
#include "cache_block.h"

#include <algorithm>

#include "working_set.h"

namespace kerjet {

// After Sort the head is the block of the least weighted age, and a purge starts at the tail.
class CacheBlockList {
 public:
  void Add(KJCacheBlock* block) { blocks_.PushFront(block); }

  void Remove(KJCacheBlock* block) {
    // Deleting a block can delete others that it owns, among them the one that the scan would
    // visit next, so the cursor steps past it.
    if (cursor_ == block) cursor_ = List::Previous(block);
    blocks_.Remove(block);
  }

  void BeginScan() {
    if (nesting_++) return;
    // While the clock stands still the order holds: a block added since then has age 0 and already
    // sits at the head.
    if (std::exchange(clockAtSort_, KJCacheBlock::useClock_) != KJCacheBlock::useClock_) {
      Sort(blocks_);
    }
    cursor_ = blocks_.Tail();
  }

  bool PurgeNext() {
    while (KJCacheBlock* block = cursor_) {
      // The cursor moves on first, because the block may be gone after the next lines.
      cursor_ = List::Previous(block);
      if (block->locks_ || block->stamp_ >= workingSetStart_) continue;
      if (block->onPurge_ == OnPurge::Delete) {
        delete block;
        return true;
      }
      if (block->Purge()) return true;
    }
    return false;
  }

  void EndScan() {
    if (nesting_ > 0 && --nesting_ == 0) cursor_ = nullptr;
  }

  // Returns when the outer working set began.
  int64_t BeginWorkingSet() {
    // If the clock was at 7 it is now 8: earlier stamps are at most 7, and later ones at least 8.
    // Taking the minimum lets a nested set keep the start of the outer one.
    const int64_t now = ++KJCacheBlock::useClock_;
    return std::exchange(workingSetStart_, std::min(workingSetStart_, now));
  }

  void EndWorkingSet(int64_t outerStart) { workingSetStart_ = outerStart; }

  void DeleteAll() {
    while (KJCacheBlock* block = blocks_.Head()) delete block;
    // Ends a scan that is still open; its EndScan then finds 0 and does nothing.
    nesting_ = 0;
  }

 private:
  using List = LinkedList<KJCacheBlock, &KJCacheBlock::links_>;

  static int64_t WeightedAge(const KJCacheBlock* block) {
    return (KJCacheBlock::useClock_ - block->stamp_) * block->weight_;
  }

  static void MoveTail(List& from, List& to) {
    KJCacheBlock* block = from.Tail();
    from.Remove(block);
    to.PushFront(block);
  }

  // A stable merge sort in place: a purge runs when memory is short.
  static void Sort(List& list) {
    if (list.Head() == list.Tail()) return;
    size_t count = 0;
    for (KJCacheBlock* block = list.Head(); block; block = List::Next(block)) ++count;
    List back;
    for (size_t i = 0; i < count / 2; ++i) MoveTail(list, back);
    List front = std::exchange(list, {});
    Sort(front);
    Sort(back);
    while (front.Tail() || back.Tail()) {
      // The older tail moves first and so ends up nearest the tail of the result. On a tie the
      // back half goes first, which keeps the sort stable.
      const bool frontIsOlder =
          !back.Tail() || (front.Tail() && WeightedAge(front.Tail()) > WeightedAge(back.Tail()));
      MoveTail(frontIsOlder ? front : back, list);
    }
  }

  List blocks_;
  KJCacheBlock* cursor_ = nullptr;
  int nesting_ = 0;
  int64_t clockAtSort_ = 0;
  int64_t workingSetStart_ = INT64_MAX;  // by the clock of the blocks' stamps
};

namespace {
constinit CacheBlockList allBlocks;
}

KJCacheBlock::KJCacheBlock(OnPurge onPurge, int32_t weight) : weight_(weight), onPurge_(onPurge) {
  allBlocks.Add(this);
}

KJCacheBlock::~KJCacheBlock() {
  allBlocks.Remove(this);
  // Makes every CacheSlot filled before now answer null, since its block may be the one deleted.
  if (onPurge_ == OnPurge::Delete) ++generation_;
}

void BeginPurgeScan() { allBlocks.BeginScan(); }
bool PurgeNextCacheBlock() { return allBlocks.PurgeNext(); }
void EndPurgeScan() { allBlocks.EndScan(); }
WorkingSet::WorkingSet() : outerStart_(allBlocks.BeginWorkingSet()) {}
WorkingSet::~WorkingSet() { allBlocks.EndWorkingSet(outerStart_); }

void DeleteAllCacheBlocks() { allBlocks.DeleteAll(); }

}  // namespace kerjet
