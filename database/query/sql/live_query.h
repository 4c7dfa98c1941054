// A SELECT over one table that shows the table itself, so that its records can be edited.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "expression.h"
#include "query_parts.h"
#include "sql_tables.h"

namespace krv {

class TLiveQuery {
 public:
  // Returns null for a query that makes rows of its own, and leaves it untouched.
  static std::unique_ptr<TLiveQuery> Open(TKRVSQLTables& tables, TKRVQueryExpression& query);

  TKRVLocalCursor& Cursor() { return table_->Cursor; }
  void Refresh();  // after changes of indexes, or of other tables that the condition reads
  ~TLiveQuery() { Cursor().SetSQLFilterExpression(nullptr); }

 private:
  explicit TLiveQuery(std::unique_ptr<TOpenTable> table) : table_(std::move(table)) {
    Cursor().FollowsIndexes = true;
  }
  bool Shows(const TKRVSelect& select, const std::vector<TKRVSortSpecification>& order);
  std::string FindIndexForOrder();

  std::vector<TKRVIndexColumn> order_;
  std::string alias_;
  TKRVExpression filter_;
  const std::unique_ptr<TOpenTable> table_;
};

}  // namespace krv
