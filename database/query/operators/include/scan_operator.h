// The base of stored and derived tables: a scan of records that pass a condition. Joins may
// restrict the condition, and the records are kept in memory when the scan runs repeatedly.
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

  // The condition that joins restrict.
  TScanCondition& ScanCondition() { return scanCondition_; }
  virtual bool HasIndexWith(size_t /*field*/) const { return false; }
  virtual bool HasIndexLedBy(size_t /*field*/) const { return false; }

 protected:
  // Begins a run over `kept_`. False when more than `most` records would have to be tested. With
  // `inAnyOrder` and `wantsOne` the number may be larger, as one of the first records will probably
  // end the run.
  bool StartInKept(size_t most = SIZE_MAX, bool inAnyOrder = false, bool wantsOne = false);
  // GoToEnd among the kept records. False when the search may take long.
  bool GoToEndOfKept(size_t column, bool highest);
  // Makes the run over the kept records follow the order of a column. False when that isn't the
  // shorter way to `wanted` rows.
  bool SortKept(size_t column, bool descending, size_t wanted);
  bool MakeKeptRow();
  bool Passes(const std::byte* record);

  TScanCondition scanCondition_;
  std::unique_ptr<TKeptRecords> kept_;
  bool isInKept_ = false;   // of this run
  bool mayRepeat_ = false;  // the reader accepts any number of repeated rows
  int64_t runs_ = 0;

 private:
  bool GoToFirstInStorage();

  std::optional<TKeptRecords::TNumbers> candidates_;  // nothing: all records
  std::vector<size_t> inStorageOrder_;
  size_t next_ = 0;
};

}  // namespace krv
