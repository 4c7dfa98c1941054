// A SELECT over one table that shows the table itself, so that its records can be edited.
#pragma once

#include <memory>

#include "expression.h"
#include "query_parts.h"
#include "sql_tables.h"

namespace krv {

class TLiveQuery {
 public:
  // Null for a query that makes rows of its own: then it is untouched.
  static std::unique_ptr<TLiveQuery> Open(TKRVSQLTables& tables, TKRVQueryExpression& query);

  TKRVLocalCursor& Cursor() { return table_->Cursor; }
  ~TLiveQuery() { Cursor().SetSQLFilterExpression(nullptr); }

 private:
  explicit TLiveQuery(std::unique_ptr<TOpenTable> table) : table_(std::move(table)) {}
  bool Shows(const TKRVSelect& select, const std::vector<TKRVSortSpecification>& order);

  TKRVExpression filter_;
  const std::unique_ptr<TOpenTable> table_;
};

}  // namespace krv
