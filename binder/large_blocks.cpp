/*
 * Hands out blocks that carry a record in front of their data, so size and origin can be found
 * from the data pointer alone. Allocate first tries the single kept block, and Free refills that
 * slot if it is empty and the block qualifies. The lock guards only the slot, since a block taken
 * out of it belongs to one thread.
 */
#include "large_blocks.h"

#include <limits>
#include <new>
#include <utility>

namespace binder {

struct LargeBlocks::Record {
  BlockSource::Origin origin;
  size_t size;
  uint64_t zeros;

  static Record* Of(const void* data) { return static_cast<Record*>(const_cast<void*>(data)) - 1; }
};

void* LargeBlocks::Allocate(size_t size, const BlockSource& source) {
  Record* record = TakeKept();
  // The recorded size stays on reuse: a kept block of 100000 bytes serves a request for 90000 and
  // still reports 100000.
  if (record && record->size < size) {
    record->origin.GiveBack();
    record = nullptr;
  }
  if (!record) {
    // Without this check the sum below could wrap around and yield a block smaller than its record
    // claims.
    if (size > std::numeric_limits<size_t>::max() - sizeof(Record)) return nullptr;
    BlockSource::Origin origin;
    void* place = source.Take(sizeof(Record) + size, sizeof(Record), origin);
    if (!place) return nullptr;
    record = new (place) Record{origin, size, 0};
  }
  return record + 1;
}

void LargeBlocks::Free(void* block, const BlockSource& source) {
  Record* record = Record::Of(block);
  // A block that came from an earlier source isn't reused.
  if (record->size <= kMaxKept && source.Gave(record->origin)) {
    const std::lock_guard guard(lock_);
    if (!kept_) {
      kept_ = record;
      return;
    }
  }
  record->origin.GiveBack();
}

size_t LargeBlocks::BlockSize(const void* block) { return Record::Of(block)->size; }

void LargeBlocks::Forget() {
  if (Record* record = TakeKept()) record->origin.GiveBack();
}

LargeBlocks::Record* LargeBlocks::TakeKept() {
  const std::lock_guard guard(lock_);
  return std::exchange(kept_, nullptr);
}

}  // namespace binder
