// The order of rows by the values of some columns. Null comes first and equals null.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "field_order.h"
#include "query_operator.h"

namespace krv {

// A sort key: the place of a value in rows.
struct TSortColumn {
  TSortColumn(const TKRVAO& rows, const TKRVColumn& column, bool descending = false);

  size_t record;  // its number in the rows
  size_t fieldNo, offset, size;
  BaseType type;
  bool descending;
  FieldComparator compare;
};

// Returns a number below, equal to or above 0. The columns are compared in pairs, which have the
// same type.
int CompareRows(TRow left, std::span<const TSortColumn> leftColumns, TRow right,
                std::span<const TSortColumn> rightColumns);
bool LeavesPrefixes(std::span<const TSortColumn> columns);
bool HasNull(TRow row, std::span<const TSortColumn> columns);

struct TSortedRow {
  TRow row;
  uint64_t prefix = 0;  // of a value: a number that is cheaper to compare
};

// A stable sort. After sorting by one column whose values fit into prefixes, these remain valid: 0
// for null, and equal prefixes for equal values.
void SortRows(std::span<TSortedRow> rows, std::span<const TSortColumn> columns);

}  // namespace krv
