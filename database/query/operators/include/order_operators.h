// The operators behind a finished select list: ORDER BY, DISTINCT and TOP. Their rows are one
// record each.
#pragma once

#include <vector>

#include "key_table.h"
#include "made_records.h"
#include "row_store.h"

namespace krv {

// A set of rows, by which repeated ones are recognised.
class TRowSet {
 public:
  explicit TRowSet(bool useFiles) : keys_(useFiles) {}

  // False when an equal row is there already. Large objects are equal when their bytes are.
  bool Insert(const TKRVAO& rows) { return keys_.Insert(KeyOf(rows)).isNew; }
  bool Contains(const TKRVAO& rows) { return keys_.Contains(KeyOf(rows)); }

 private:
  TKeyTable::TKey KeyOf(const TKRVAO& rows);

  TKeyTable keys_;
  TRecordKey key_;
  std::vector<TKRVColumn> largeColumns_;
};

class TKRVAOSorted final : public TKRVAO {
 public:
  // Without columns, the order stays. With `distinct`, only the first of equal rows counts. No more
  // than `limit` rows are wanted; -1: all. The input is sorted already by the first `presorted`
  // columns.
  TKRVAOSorted(Ptr input, const TColumnOrder& columns, size_t presorted, bool distinct,
               int64_t limit, bool useFiles);

  void Bind(const TKRVScope& outer) override;
  void First() override;
  bool KeepsRecords() const override { return true; }
  void PostponeDetails() override;
  void MakeDetailsOf(TRow row) override { input_->MakeDetailsOf(row); }

 protected:
  bool MakeRow() override;

 private:
  const Ptr input_;
  const bool distinct_, useFiles_;
  const size_t presorted_, limit_;
  bool readsDetails_ = false;
  std::vector<TSortColumn> columns_;
  TRowStore store_;
  size_t next_ = 0;
};

// `count` rows from the one with the number `first` on, counted from 1.
class TKRVAOSQLTopRowCount final : public TKRVAO {
 public:
  TKRVAOSQLTopRowCount(Ptr input, int64_t count, int64_t first);

  void Bind(const TKRVScope& outer) override;
  void First() override;
  bool KeepsRecords() const override { return input_->KeepsRecords(); }
  void MakeDetails() override { input_->MakeDetails(); }
  void MakeDetailsOf(TRow row) override { input_->MakeDetailsOf(row); }

 protected:
  bool MakeRow() override;

 private:
  const Ptr input_;
  const int64_t count_, first_;
  int64_t made_ = 0;
};

}  // namespace krv
