// The records of a table that pass a condition.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "expression.h"
#include "kept_table.h"
#include "query_operator.h"
#include "sql_tables.h"
#include "table_rows.h"

namespace krv {

class TKRVAOTable final : public TKRVAO {
 public:
  TKRVAOTable(TKRVSQLTables& tables, const TKRVTableName& name, const std::string& alias);
  ~TKRVAOTable() override;

  void First() override;
  int64_t CountRows() override;
  bool TakeOrder(const std::vector<std::pair<size_t, bool>>& columns) override;
  bool GoToEnd(size_t column, bool highest) override;
  bool IsFiltered() const override { return !scanCondition_.IsEmpty(); }
  void TakeConditions(TKRVExpression& conditions) override;
  void Bind(const TKRVScope& outer) override;

 protected:
  bool MakeRow() override;

 private:
  // An index, and whether it has to be read backwards.
  struct TOrder {
    std::string Index;
    bool IsBackwards = false;
  };
  std::optional<TOrder> FindOrder(const std::vector<std::pair<size_t, bool>>& columns,
                                  bool keepsEqual) const;
  void Start(const TOrder& order, TKRVBaseExpression& condition);
  void Lock();
  void ReadOn();
  bool StartInKept();

  TKRVSQLTables& tables_;
  TKRVSQLTables::TTablePtr table_;
  TKRVTableRows rows_;  // reads the large objects
  const std::string alias_;
  TKRVExpression scanCondition_;  // the table looks for the records itself, by an index if it can
  TOrder order_;

  std::vector<std::byte> records_;  // that were read together
  const std::byte* next_ = nullptr;
  const std::byte* end_ = nullptr;
  size_t wanted_ = 1;
  bool isBackwards_ = false;

  // For a run that finds its records in memory.
  int64_t runs_ = 0, enoughRuns_ = 2;
  std::vector<TKRVFieldComparison> comparisons_;
  std::unique_ptr<TKeptTable> kept_;
  bool isInKept_ = false;
  TKeptTable::TRecords candidates_;
};

}  // namespace krv
