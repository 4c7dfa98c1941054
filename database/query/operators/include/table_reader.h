// Reads a cursor's records in batches, in storage order or along an index in either direction.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "cursor.h"
#include "row_order.h"

namespace krv {

struct TReadingOrder {
  std::string Index;  // empty: storage order
  bool IsBackwards = false;
  // Backwards, records with the same key come last one first. With the index's columns named here
  // they come in storage order, as a stable sort would leave them.
  std::vector<TSortColumn> Keys;
  // The index's columns, if others follow an amount. Older programs store amounts with rounding errors, behind which
  // an index has another order than these columns. The reader sorts such records.
  std::vector<TSortColumn> Columns;
  int64_t Wanted = 0;                                // records that will probably be read; 0: all
  const TKRVCursor::NeededFields* Needed = nullptr;  // where any order will do
};

class TTableReader {
 public:
  explicit TTableReader(TKRVLocalCursor& cursor) : cursor_(cursor) {}

  // Goes before the first record that passes the condition. Both arguments must outlive the
  // reading.
  void Start(const TReadingOrder& order, TKRVBaseExpression& condition);

  // Valid until the next call; null behind the last record.
  const std::byte* Next() {
    if (next_ == count_) ReadBatch();
    return next_ == count_ ? nullptr : At(next_++);
  }

 private:
  const std::byte* At(size_t number) const {
    return records_.data() + number * cursor_.RecordSize();
  }
  std::byte* At(size_t number) { return records_.data() + number * cursor_.RecordSize(); }
  size_t Read(size_t count, bool forward, size_t behind = 0);
  void ReadBatch();
  void ReadKeysBackwards();
  size_t FindFirstWithKeyOf(size_t number);
  int Compare(size_t a, size_t b, std::span<const TSortColumn> columns) const;
  bool SortBehindAmounts(bool forward);

  TKRVLocalCursor& cursor_;
  const TReadingOrder* order_ = nullptr;
  std::vector<std::byte> records_;  // of the batch
  size_t next_ = 0, count_ = 0;
  size_t ahead_ = 0;  // records behind these, for the next batch
  size_t batchSize_ = 1;

  // The state of ReadKeysBackwards.
  enum class Phase : uint8_t { Start, BetweenKeys, InLongRun, Done };
  Phase phase_ = Phase::Start;
  std::vector<std::byte> lastKey_;  // a record with it
};

}  // namespace krv
