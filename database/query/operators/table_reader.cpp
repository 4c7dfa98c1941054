#include "table_reader.h"

#include <algorithm>
#include <cstring>

namespace krv {

void TTableReader::Start(const TReadingOrder& order, TKRVBaseExpression& condition) {
  order_ = &order;
  if (cursor_.IndexName() != order.Index) cursor_.SetIndexName(order.Index);
  if (cursor_.IsRangeSet()) cursor_.CancelRange();
  cursor_.SetSQLFilterExpression(condition.IsEmpty() ? nullptr : &condition);
  cursor_.WantedRecords = order.Wanted;
  cursor_.Needed = order.Needed;
  order.IsBackwards ? cursor_.SetToEnd() : cursor_.SetToBegin();
  next_ = count_ = ahead_ = 0;
  batchSize_ = 1;
  phase_ = Phase::Start;
}

// Puts the records behind the first `behind` ones.
size_t TTableReader::Read(size_t count, bool forward, size_t behind) {
  records_.resize(std::max(records_.size(), (behind + count) * cursor_.RecordSize()));
  return cursor_.GetNextRecords(At(behind), count, forward);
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
  if (ahead_ > 0) std::memmove(At(0), At(count_), ahead_ * cursor_.RecordSize());
  count_ = ahead_ + Read(batchSize_, !order_->IsBackwards, ahead_);
  ahead_ = 0;
  SortBehindAmounts(!order_->IsBackwards);
  batchSize_ = std::min(batchSize_ * 4, kMost);
}

int TTableReader::Compare(size_t a, size_t b, std::span<const TSortColumn> columns) const {
  const std::byte *const left = At(a), *const right = At(b);
  return CompareRows(&left, columns, &right, columns);
}

// Sorts the batch by the index's columns, where rounding errors of amounts have upset their order. If the last record has
// such an amount, reads all that have the same one, and returns true.
bool TTableReader::SortBehindAmounts(bool forward) {
  const std::span<const TSortColumn> columns = order_->Columns;
  if (columns.empty() || count_ == 0) return false;
  const size_t last = count_ - 1;
  const size_t inOrder = cursor_.CountColumnsInOrder(At(last), columns.size());
  const bool hasErrors = inOrder < columns.size();
  while (hasErrors && ahead_ == 0) {
    constexpr size_t kAtOnce = 256;
    ahead_ = Read(kAtOnce, forward, count_);
    if (ahead_ == 0) break;
    for (; ahead_ > 0 && Compare(last, count_, columns.first(inOrder)) == 0; --ahead_) ++count_;
  }

  size_t sorted = 1;
  while (sorted < count_ && Compare(sorted - 1, sorted, columns) <= 0) ++sorted;
  if (sorted == count_) return hasErrors;
  std::vector<const std::byte*> order;
  for (size_t i = 0; i < count_ + ahead_; ++i) order.push_back(At(i));
  std::ranges::stable_sort(std::span(order).first(count_),
                           [&](const std::byte* a, const std::byte* b) {
                             return CompareRows(&a, columns, &b, columns) < 0;
                           });
  std::vector<std::byte> records;
  records.reserve(order.size() * cursor_.RecordSize());
  for (const std::byte* record : order)
    records.insert(records.end(), record, record + cursor_.RecordSize());
  records_ = std::move(records);
  return hasErrors;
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

  if (phase_ != Phase::Start) cursor_.SetRange({}, {.Key = lastKey_.data(), .Exclusive = true});
  cursor_.SetToEnd();
  count_ = Read(batchSize_, false);
  phase_ = count_ < batchSize_ ? Phase::Done : Phase::BetweenKeys;
  const bool isWhole = SortBehindAmounts(false);
  ahead_ = 0;  // read again, in the next range
  if (phase_ != Phase::Done) {
    if (!isWhole) count_ = FindFirstWithKeyOf(count_ - 1);  // the last run may go on
    const std::byte* const last = At(count_ > 0 ? count_ - 1 : 0);
    lastKey_.assign(last, last + size);
    if (count_ == 0) {
      phase_ = Phase::InLongRun;
      cursor_.SetRange({.Key = lastKey_.data()}, {.Key = lastKey_.data()});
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
