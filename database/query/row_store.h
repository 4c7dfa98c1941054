// Rows that somebody has to keep: to sort them, or to meet them again.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "field_order.h"
#include "query_operator.h"
#include "row_arena.h"

namespace krv {

// Where rows have a value that orders them.
struct TSortColumn {
  TSortColumn(const TKRVAO& rows, const TKRVColumn& column, bool descending = false);

  size_t record;  // its number in the rows
  size_t fieldNo, offset, size;
  BaseType type;
  bool descending;
  FieldComparator compare;
};

// Below 0, 0 or above 0. NULL comes first and equals NULL. The columns pair up and are of the same
// types.
using TRow = const std::byte* const*;
int CompareRows(TRow left, std::span<const TSortColumn> leftColumns, TRow right,
                std::span<const TSortColumn> rightColumns);
bool HasNull(TRow row, std::span<const TSortColumn> columns);

class TRowStore {
 public:
  explicit TRowStore(bool useFiles) : arena_(useFiles) {}

  // Takes over all rows of the operator, from the first one on.
  void Read(TKRVAO& input);
  // Takes over the operator's current row.
  void Add(const TKRVAO& input);
  void Clear();

  size_t Count() const { return rows_.size(); }
  TRow operator[](size_t number) const { return rows_[number].row; }

  // Rows that are equal keep their order.
  void Sort(std::span<const TSortColumn> columns);
  void Truncate(size_t count) {
    if (count < rows_.size()) rows_.resize(count);
  }
  void Erase(auto matches) {
    std::erase_if(rows_, [&](const TEntry& e) { return matches(e.row); });
  }

 private:
  struct TEntry {
    TRow row;
    uint64_t prefix;  // orders rows before anything else is looked at
  };

  size_t CountCommonCharacters(const TSortColumn& column) const;

  TRowArena arena_;
  std::vector<TEntry> rows_;
};

}  // namespace krv
