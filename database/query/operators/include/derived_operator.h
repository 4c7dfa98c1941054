// A query in FROM, with the conditions that the query around it has for its rows.
#pragma once

#include <list>

#include "scan_operator.h"
#include "sql_tables.h"
#include "watched_rows.h"

namespace krv {

// Comparisons and joins on columns that come from stored tables restrict the scans of these tables,
// so that their indexes serve. Rows with computed columns, as of groups, are kept in memory from
// the second run on.
class TKRVAODerivedTable final : public TKRVAOScan {
 public:
  TKRVAODerivedTable(TKRVSQLTables& tables, Ptr input);

  void Bind(const TKRVScope& outer) override;
  void First() override;
  bool KeepsRecords() const override { return input_->KeepsRecords(); }
  int64_t CountRows() override;
  TRowEstimate Estimate() override;
  TTableColumn FindOrigin(const TKRVColumn& column) override;
  void ListOrigins(const TKRVColumn& column, std::vector<TTableColumn>& origins) override {
    if (!scanCondition_.Own.CountsRows())
      input_->ListOrigins(input_->Fields[column.FieldNo].Column, origins);
  }
  void AllowAnyOrder(bool skipRepeats) override;
  size_t TakeOrder(const TColumnOrder& order, int64_t wanted) override;
  size_t StartInOrder() override;
  bool GoToEnd(size_t column, bool highest) override;
  void PostponeDetails() override {
    TKRVAO::PostponeDetails();
    input_->PostponeDetails();
  }
  void MakeDetails() override { isInKept_ ? MakeDetailsOf(row_.data()) : input_->MakeDetails(); }
  void MakeDetailsOf(TRow row) override { input_->MakeDetailsOf(row); }

 protected:
  bool MakeRow() override;

 private:
  bool StartRunInKept();
  TTableColumn FindOriginOf(size_t field) {
    return input_->FindOrigin(input_->Fields[field].Column);
  }
  void SortConditions();
  bool MayPass(const std::byte* record);
  bool HasOriginsToRestrict();
  void RestrictOrigins();
  void Restrict(const TTableColumn& origin, const TKRVFieldComparison& comparison);
  void CompleteKept();

  TKRVSQLTables& tables_;
  TWatchedScope around_;
  const Ptr input_;
  bool willKeep_ = false;                 // nothing restricts the input then
  std::list<TRestriction> restrictions_;  // of this run

  bool testsDetails_ = false;                // the condition reads details, or a restriction may
  bool isKeptComplete_ = false;              // with all details computed
  std::vector<TKRVExprNode*> testedBefore_;  // conditions that read no details
};

}  // namespace krv
