// Access paths: a scan reads either all records in the cursor's order, or a range of an index.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "base_expression.h"
#include "btree_record_index.h"
#include "record_buffer.h"

namespace krv {

class TKRVTableData;

struct AccessPath {
  TKRVBTreeRecordIndex* Index = nullptr;  // null: storage order
  TKRVIndexBound Low, High;

  // What the bounds point to, unless it is the cursor's.
  std::array<OwnedRecord, 2> Keys = {};

  // How many of the comparisons that it was made from are true for every record in the range.
  size_t Fulfilled = 0;

  // Whether there can't be more than one record.
  bool IsSingle() const { return Index && Index->IsSingle(Low); }
};

// The range of an index in which all records lie that make the comparisons true; an index with
// which they have nothing to do gives a path without bounds. Records in the range may still fail
// them.
AccessPath FindIndexRange(TKRVTableData& table, TKRVSessionID session, const TKRVIndexDef& def,
                          std::span<const TKRVFieldComparison> comparisons);

// How many records a range holds, about.
int64_t EstimateRecords(TKRVSessionID session, const TKRVTableData& table, const AccessPath& path);

}  // namespace krv
