// The records of a table that pass a condition.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "scan_operator.h"
#include "sql_tables.h"
#include "table_reader.h"
#include "table_rows.h"

namespace krv {

class TKRVAOTable final : public TKRVAOScan {
 public:
  TKRVAOTable(TKRVSQLTables& tables, const TKRVTableName& name, const std::string& alias);
  ~TKRVAOTable() override;

  void First() override;
  int64_t CountRows() override;
  TRowEstimate Estimate() override;
  TTableColumn FindOrigin(const TKRVColumn& column) override;
  size_t TakeOrder(const TColumnOrder& order, int64_t wanted) override;
  size_t StartInOrder() override;
  void AllowAnyOrder(bool skipRepeats) override;
  bool GoToEnd(size_t column, bool highest) override;
  bool IsFiltered() const override { return !scanCondition_.Own.IsEmpty(); }
  void Bind(const TKRVScope& outer) override;

  bool HasIndexWith(size_t field) const override;
  bool HasIndexLedBy(size_t field) const override { return FindIndexLedBy(field); }
  bool HasUniqueIndexWithin(const std::vector<size_t>& fields) const;
  // How many records share a value of the column, if an index tells. Not during a run.
  std::optional<double> EstimateRecordsPerValue(size_t field);
  bool RefusesNull(size_t field) const;
  // Call this after Bind: the reader needs only these fields, and accepts any order and repeats of
  // the rows.
  void NeedOnly(std::vector<size_t> fields);

 protected:
  bool MakeRow() override;

 private:
  const TKRVIndexDef* FindIndexLedBy(size_t field) const;

  // How an index serves an order.
  struct TIndexFit {
    const TKRVIndexDef* Index = nullptr;
    size_t Ordered = 0;  // leading columns of the order that it follows
    size_t Used = 0;     // its own leading columns: those, and those that the condition fixes
    bool IsBackwards = false;
  };
  TIndexFit FindIndex(const TColumnOrder& order, bool usesAllColumns) const;
  TIndexFit FitIndex(const TKRVIndexDef& index, const TColumnOrder& order) const;
  bool IsFixedByCondition(size_t field) const;
  TReadingOrder OrderOf(const TIndexFit& fit, int64_t wanted) const;

  // The place of the records with the lowest or highest value of a column.
  struct TEnd {
    size_t Column;
    bool IsHighest;
    TReadingOrder Order = {};   // without an index: unknown
    bool IsRange = false;       // no condition reads other columns than the index is used for
    bool IsQuick = true;        // whether the last run was
    bool AsksForValue = false;  // a condition compares another column with a value
  };
  TEnd& FindEnd(size_t column, bool highest);
  bool IsTextAlone(size_t column);
  void GoToFirstSpelling(size_t column);
  TKRVLocalCursor& PrepareCursor(TKRVBaseExpression* filter);
  void Lock();
  void CountWork(int64_t work);  // adds `work`, and the records tested since the last call
  void KeepIfWorthwhile();
  // `wasQuick`: whether the last run over the table tested only a few records.
  bool StartRunInKept(bool wasQuick, int64_t testedInKept);
  bool AreEqualKeysAlike() const;

  TKRVSQLTables& tables_;
  TKRVSQLTables::TTablePtr table_;
  TKRVTableRows rows_;  // reads the large objects
  const std::string alias_;
  const std::unique_ptr<bool[]> isNeeded_;          // by field
  std::optional<TKRVCursor::NeededFields> needed_;  // where any order will do
  TReadingOrder order_;
  std::optional<std::pair<size_t, bool>> keptOrder_;  // an order without an index
  size_t wantedInOrder_ = 0;
  TTableReader reader_;
  std::vector<TEnd> ends_;  // for the columns that were asked for
  std::vector<std::byte> endRecord_;
  std::optional<TRowEstimate> estimate_;  // without restrictions, as of the first run

  int64_t countedTests_ = 0;
  int64_t testedBefore_ = 0;   // when the last run began
  int64_t nextReview_ = 1;     // the work after which keeping the records is considered again
  size_t searchesInVain_ = 0;  // consecutive searches in the kept records that were of no use
  size_t recordsPerRun_ = 0;   // read from the table, on average, before they were kept
};

}  // namespace krv
