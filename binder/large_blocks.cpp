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
  const std::lock_guard guard(lock_);
  Record* record = std::exchange(kept_, nullptr);
  if (record && record->size < size) {
    record->origin.GiveBack();
    record = nullptr;
  }
  if (!record) {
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
  const std::lock_guard guard(lock_);
  // A block from an earlier source is none to hand out again.
  if (kept_ || record->size > kMaxKept || !source.Gave(record->origin))
    record->origin.GiveBack();
  else
    kept_ = record;
}

size_t LargeBlocks::BlockSize(const void* block) { return Record::Of(block)->size; }

void LargeBlocks::Forget() {
  const std::lock_guard guard(lock_);
  if (Record* record = std::exchange(kept_, nullptr)) record->origin.GiveBack();
}

}  // namespace binder
