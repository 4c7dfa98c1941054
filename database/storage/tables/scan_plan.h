// The plan of a scan: how it gets to its records.
//
//   in order   along the cursor's index, or the storage: they come as the cursor shows them
//   ranges     of other indexes, which lead to fewer records: these have to be put in order
//   keys       of an index that has all fields that are needed: no record is read
//
// Costs are estimated in records of the storage, read one behind the other. A plan is a value: it
// depends on nothing but the table and what is asked.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "access_path.h"
#include "cursor.h"

namespace krv {

// The records that a scan has to find.
struct ScanRequest {
  TKRVSessionID Session = kNoSession;
  std::array<TKRVBaseExpression*, 3> ConditionList = {};
  size_t ConditionCount = 0;
  TKRVBTreeRecordIndex* Order = nullptr;  // the cursor's index; null: storage order
  TKRVIndexBound Low = {}, High = {};     // the range of that index
  // The order decides which records there are: the first of equal ones, or the one nearest to a key.
  bool NeedsOrder = false;
  int64_t Wanted = 0;                                // records that will probably be read; 0: all
  const TKRVCursor::NeededFields* Needed = nullptr;  // in any order

  // The conditions, all of which must be true.
  std::span<TKRVBaseExpression* const> Conditions() const {
    return {ConditionList.data(), ConditionCount};
  }
};

struct ScanPlan {
  AccessPath InOrder;
  std::vector<AccessPath> Ranges;   // all records lie in one or more of them; empty: go in order
  bool ReadsKeys = false;           // of the ranges, which don't overlap, one after the other
  std::optional<int64_t> Expected;  // records on the way, where they had to be estimated

  // The cursor's order was chosen because only a few records are wanted. For all records, ranges of other indexes are
  // quicker: a scan that reads on needs another plan.
  bool IsForFew = false;
};

ScanPlan PlanScan(TKRVTableData& table, const ScanRequest& request);

// The range to search first when any few records will do, before there is a plan. It may be longer than the storage,
// and have no such record. If there is no such range, the path has no index. The index with the ID `usual` isn't
// compared with others.
AccessPath FindLikelyRange(TKRVTableData& table, const ScanRequest& request, int32_t usual);

// A range that has the records for which the condition is true, and no others.
AccessPath FindExactRange(TKRVTableData& table, TKRVSessionID session,
                          TKRVBaseExpression& condition);

}  // namespace krv
