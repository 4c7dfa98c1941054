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

  // The records that the bounds point to, unless these are the cursor's.
  std::array<OwnedRecord, 2> Keys = {};

  // How many of the comparisons behind the path are true for every record in the range.
  size_t Fulfilled = 0;

  // Whether there can't be more than one record.
  bool IsSingle() const { return Index && Index->IsSingle(Low); }
};

// Finds the range of an index in which all records lie that make the comparisons true. Records in
// the range may still fail them. If the comparisons don't concern the index, the path has no
// bounds.
AccessPath FindIndexRange(TKRVTableData& table, TKRVSessionID session, const TKRVIndexDef& def,
                          std::span<const TKRVFieldComparison> comparisons);

// An estimate of the records in a range.
int64_t EstimateRecords(TKRVSessionID session, const TKRVTableData& table, const AccessPath& path);

}  // namespace krv
