// What happens to the rows of a finished select list: ORDER BY, DISTINCT and TOP. Their rows are
// one record each.
#pragma once

#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "row_store.h"

namespace krv {

// Rows that were met before.
class TRowSet {
 public:
  // False when an equal row is there already. Large objects are equal when their bytes are.
  bool Insert(const TKRVAO& rows) { return keys_.insert(KeyOf(rows)).second; }
  bool Contains(const TKRVAO& rows) { return keys_.contains(KeyOf(rows)); }
  void Clear() { keys_.clear(); }

 private:
  const std::string& KeyOf(const TKRVAO& rows);

  std::unordered_set<std::string> keys_;
  std::string key_;
};

class TKRVAOSorted final : public TKRVAO {
 public:
  // Without columns, the order stays. With `distinct`, only the first of equal rows counts.
  TKRVAOSorted(Ptr input, const std::vector<std::pair<size_t, bool>>& columns, bool distinct,
               bool useFiles);

  void Bind(const TKRVScope& outer) override;
  void First() override;
  bool KeepsRecords() const override { return true; }

 protected:
  bool MakeRow() override;

 private:
  const Ptr input_;
  const bool distinct_;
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

 protected:
  bool MakeRow() override;

 private:
  const Ptr input_;
  const int64_t count_, first_;
  int64_t made_ = 0;
};

}  // namespace krv
