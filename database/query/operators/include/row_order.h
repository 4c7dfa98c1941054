// The order of rows by the values of some columns. Null comes first and equals null.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "field_order.h"
#include "query_operator.h"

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

// Below 0, 0 or above 0. The columns pair up and are of the same types.
int CompareRows(TRow left, std::span<const TSortColumn> leftColumns, TRow right,
                std::span<const TSortColumn> rightColumns);
bool LeavesPrefixes(std::span<const TSortColumn> columns);
bool HasNull(TRow row, std::span<const TSortColumn> columns);

struct TSortedRow {
  TRow row;
  uint64_t prefix = 0;  // of a value: a number that is cheaper to compare
};

// Rows that are equal keep their order. Sorted by one column whose values fit into prefixes, they
// keep these: 0 for null, and equal ones for equal values.
void SortRows(std::span<TSortedRow> rows, std::span<const TSortColumn> columns);

}  // namespace krv
