// One input of a join, with the rows that are kept of it.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "row_store.h"

namespace krv {

struct TJoinSide {
  TJoinSide(TKRVAO::Ptr rows, bool keepsAll, bool useFiles)
      : Input(std::move(rows)), Store(useFiles), KeepsAll(keepsAll) {}

  TKRVAO::Ptr Input;
  TRowStore Store;
  std::vector<TSortColumn> Keys;        // the join's columns in the input's rows, in common types
  std::vector<TKRVColumn> KeyColumns;   // the same in their own types
  std::span<const std::byte*> Records;  // this side's part of the join's row
  mutable TRow Shown = nullptr;         // the row that these come from
  bool KeepsAll;                        // rows without a partner are rows of the join

  // Makes a row, or with null the missing partner, this side's part of the join's row.
  void Show(TRow row) const {
    Shown = row;
    for (size_t i = 0; i < Records.size(); ++i) Records[i] = row ? row[i] : nullptr;
  }

  // Whether a column of the join's rows is this side's, and the same column in the input's rows.
  bool Has(const TKRVColumn& column) const {
    return column.Record >= Records.data() && column.Record < Records.data() + Records.size();
  }
  TKRVColumn InInput(TKRVColumn column) const {
    column.Record = Input->Row().data() + (column.Record - Records.data());
    return column;
  }
};

// Rows of a side's store, by their numbers.
struct TRowRange {
  size_t First = 0, End = 0;
  size_t Count() const { return End - First; }
};

}  // namespace krv
