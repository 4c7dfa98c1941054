// A table with the rows of a query, through which programs can move.
#pragma once

#include <string>

#include "query_operator.h"
#include "sql_tables.h"

namespace krv {

// A temporary table with the columns of an operator whose rows are single records. The destructor
// deletes it.
class TResultTable {
 public:
  TResultTable(TKRVSQLTables& tables, const TKRVAO& rows);
  ~TResultTable();

  void TakeRows(TKRVAO& rows);

  TKRVLocalCursor& Cursor() { return table_->Cursor; }
  const std::string& Name() const { return table_->Name.TableName; }

 private:
  std::unique_ptr<TOpenTable> table_;
};

}  // namespace krv
