#include "table_reader.h"

#include <algorithm>

namespace krv {

void TTableReader::Start(const TReadingOrder& order, TKRVBaseExpression& condition) {
  order_ = &order;
  if (cursor_.IndexName() != order.Index) cursor_.SetIndexName(order.Index);
  if (cursor_.IsRangeSet()) cursor_.CancelRange();
  cursor_.SetSQLFilterExpression(condition.IsEmpty() ? nullptr : &condition);
  cursor_.WantedRecords = order.Wanted;
  cursor_.Needed = order.Needed;
  order.IsBackwards ? cursor_.SetToEnd() : cursor_.SetToBegin();
  next_ = count_ = 0;
  batchSize_ = 1;
  phase_ = Phase::Start;
}

size_t TTableReader::Read(size_t count, bool forward) {
  records_.resize(std::max(records_.size(), count * cursor_.RecordSize()));
  return cursor_.GetNextRecords(records_.data(), count, forward);
}

// Batches start small and grow, so that reading only the first row stays cheap.
void TTableReader::ReadBatch() {
  next_ = 0;
  if (!order_->Keys.empty()) {
    // One more record than wanted tells where the last run ends. That record may be far away,
    // though: a reader of a single record reads its run instead.
    constexpr size_t kMostBackwards = 4096;
    const auto wanted = static_cast<size_t>(order_->Wanted);
    const bool isForOne = wanted == 1 && phase_ == Phase::Start;
    batchSize_ = isForOne ? 1 : std::min(std::max(batchSize_ * 2, wanted + 1), kMostBackwards);
    return ReadKeysBackwards();
  }
  constexpr size_t kMost = 256;
  count_ = Read(batchSize_, !order_->IsBackwards);
  batchSize_ = std::min(batchSize_ * 4, kMost);
}

size_t TTableReader::FindFirstWithKeyOf(size_t number) {
  const std::byte* const record = At(number);
  for (; number > 0; --number) {
    const std::byte* const before = At(number - 1);
    if (CompareRows(&before, order_->Keys, &record, order_->Keys) != 0) break;
  }
  return number;
}

// A batch holds whole runs of equal keys, each turned round. A run that is longer than a batch is
// read forwards instead.
void TTableReader::ReadKeysBackwards() {
  const size_t size = cursor_.RecordSize();
  count_ = phase_ == Phase::InLongRun ? Read(batchSize_, true) : 0;
  if (count_ > 0 || phase_ == Phase::Done) return;

  const auto columns = static_cast<int32_t>(order_->Keys.size());
  if (phase_ != Phase::Start)
    cursor_.SetRange({}, {.Key = lastKey_.data(), .Exclusive = true, .FieldCount = columns});
  cursor_.SetToEnd();
  count_ = Read(batchSize_, false);
  phase_ = count_ < batchSize_ ? Phase::Done : Phase::BetweenKeys;
  if (phase_ != Phase::Done) {
    count_ = FindFirstWithKeyOf(count_ - 1);  // the last run may go on
    const std::byte* const last = At(count_ > 0 ? count_ - 1 : 0);
    lastKey_.assign(last, last + size);
    if (count_ == 0) {
      phase_ = Phase::InLongRun;
      const TKRVRangeBound run = {.Key = lastKey_.data(), .FieldCount = columns};
      cursor_.SetRange(run, run);
      cursor_.SetToBegin();
      return ReadKeysBackwards();
    }
  }
  for (size_t end = count_, first; end > 0; end = first) {
    first = FindFirstWithKeyOf(end - 1);
    for (size_t low = first, high = end - 1; low < high; ++low, --high) {
      std::swap_ranges(At(low), At(low + 1), At(high));
    }
  }
}

}  // namespace krv
