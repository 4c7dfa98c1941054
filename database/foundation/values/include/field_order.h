// Comparators for fields as they are stored in records and index keys, without making a
// TKRVVariant.
#pragma once

#include <cmath>
#include <cstddef>
#include <type_traits>

#include "sql_types.h"

namespace krv {

// Two numbers or moments: below 0, 0 or above 0. NaN comes after all numbers: indexes need a total order.
template <class T>
int OrderNumbers(const T& left, const T& right) {
  const int order = (left > right) - (left < right);
  if constexpr (std::is_floating_point_v<T>) {
    if (order == 0 && left != right) return std::isnan(left) - std::isnan(right);
  }
  return order;
}

// Compares two fields of one type: below 0, 0 or above 0. Nulls are the caller's business. Of text,
// no more than `size` bytes are read on either side, which for the cut columns of index keys is
// less than the whole field; 1 and -1 then decide nothing (CompareText says why). Other types
// ignore `size`, but for Bytes and VarBytes, which are ordered byte by byte.
using FieldComparator = int (*)(const std::byte* left, const std::byte* right, size_t size);

// Look it up once for a column, not once for a record. Throws (TypeWithoutOrder) for types without
// an order (BLOBs).
FieldComparator GetFieldComparator(BaseType type, bool ignoreCase);
// Gives equal numbers the same bytes: negative zeros become zeros, all NaN the same one, and amounts lose their
// rounding errors. Other types stay as they are.
void UnifyFraction(BaseType type, std::byte* field);

// The comparator for wide text in older indexes (CompareWideTextByNumbers).
FieldComparator GetOlderTextComparator(bool ignoreCase);

}  // namespace krv
