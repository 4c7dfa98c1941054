// A statement of a script: parsed when it is made, executed later.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "sql_tables.h"

namespace krv {

class TKRVSQLCommand {
 public:
  virtual ~TKRVSQLCommand() = default;

  virtual void Execute(TKRVSQLTables& tables) = 0;

  // The rows of the last execution, or null. They end with the statement.
  virtual TKRVLocalCursor* GetResultCursor() { return nullptr; }
  virtual void RefreshRows() {}  // those that can be edited follow what the statement reads besides

  int32_t LineNum = 0;       // where it begins
  int64_t RowsAffected = 0;  // by the last execution

  std::vector<std::string> Notes;  // what its text has to no effect, in sentences

  bool IsResultStored = false;  // the rows lie in a table that the statement has made
  bool IsResultWanted = true;   // nobody sees the rows of a query in the middle of a script

  // A query over one table may give the table itself, to be edited, instead of a copy.
  bool RequestLive = false;
  bool ResultReadOnly = true;  // after the execution
};

}  // namespace krv
