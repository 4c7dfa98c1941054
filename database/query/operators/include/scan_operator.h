// What stored and derived tables have in common: records that pass a condition which joins may
// restrict, and that are kept in memory when the scan runs again and again.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "kept_records.h"
#include "query_operator.h"
#include "scan_condition.h"

namespace krv {

class TKRVAOScan : public TKRVAO {
 public:
  void TakeConditions(TKRVExpression& conditions) final;

  // For joins, which restrict the records.
  TScanCondition& ScanCondition() { return scanCondition_; }
  virtual bool HasIndexWith(size_t /*field*/) const { return false; }
  virtual bool HasIndexLedBy(size_t /*field*/) const { return false; }

 protected:
  // Begins a run over `kept_`. False when more than `most` records would have to be tried. Where any
  // order will do and `wantsOne`, the first of them probably ends it.
  bool StartInKept(size_t most = SIZE_MAX, bool inAnyOrder = false, bool wantsOne = false);
  // As GoToEnd. False when the way there may be long.
  bool GoToEndOfKept(size_t column, bool highest);
  // Lets a run over them go in the order of a column. False when that is no shorter way to `wanted`
  // rows.
  bool SortKept(size_t column, bool descending, size_t wanted);
  bool MakeKeptRow();
  bool Passes(const std::byte* record);

  TScanCondition scanCondition_;
  std::unique_ptr<TKeptRecords> kept_;
  bool isInKept_ = false;   // of this run
  bool mayRepeat_ = false;  // whoever reads the rows doesn't mind how often they come
  int64_t runs_ = 0;

 private:
  bool GoToFirstInStorage();

  std::optional<TKeptRecords::TNumbers> candidates_;  // nothing: all records
  std::vector<size_t> inStorageOrder_;
  size_t next_ = 0;
};

}  // namespace krv
