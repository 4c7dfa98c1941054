// A query that runs: a SELECT, or several that are combined.
#pragma once

#include <memory>

#include "live_query.h"
#include "query_parts.h"
#include "result_table.h"
#include "sql_command.h"

namespace krv {

// The result is a copy of the rows, unless a live result is wanted and the query shows a table as
// it is.
class TKRVSQLQuery final : public TKRVSQLCommand {
 public:
  explicit TKRVSQLQuery(std::unique_ptr<TKRVQueryExpression> query) : query_(std::move(query)) {}

  void Execute(TKRVSQLTables& tables) override;
  std::optional<RecursiveLock::Purpose> KeepsDatabaseFor() const override;
  TKRVLocalCursor* GetResultCursor() override;
  void RefreshRows() override {
    if (live_) live_->Refresh();
  }

  // The following serve INSERT INTO `target`, which reads the rows itself.
  bool MakesTable() const { return query_->Select && !query_->Select->Into.TableName.empty(); }
  // Whether the query reads a single table and nothing else, so that it takes no longer than
  // reading that table.
  bool IsOfOneTable() const;
  // Whether each row may be inserted before the next one is read. Call this before BuildRows.
  bool OnlyCopiesRecordsTo(const TKRVTableName& target) const;
  TKRVAO::Ptr BuildRows(TKRVSQLTables& tables);  // only once: it uses the query up

 private:
  void WriteInto(TKRVSQLTables& tables);

  std::unique_ptr<TKRVQueryExpression> query_;
  std::unique_ptr<TResultTable> result_;
  std::unique_ptr<TOpenTable> into_;
  std::unique_ptr<TLiveQuery> live_;
};

}  // namespace krv
