// A statement of a script: parsed when it is made, executed later.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "sql_tables.h"

namespace krv {

class TKRVSQLCommand {
 public:
  virtual ~TKRVSQLCommand() = default;

  virtual void Execute(TKRVSQLTables& tables) = 0;

  // The purpose for which the statement keeps the database locked (TKRVSQLTables::KeepDatabase), if it does.
  virtual std::optional<RecursiveLock::Purpose> KeepsDatabaseFor() const { return {}; }

  // The rows of the last execution, or null. They are destroyed with the statement.
  virtual TKRVLocalCursor* GetResultCursor() { return nullptr; }
  virtual void RefreshRows() {}  // for rows that can be edited: evaluates their condition anew

  int32_t LineNum = 0;       // where it begins
  int64_t RowsAffected = 0;  // by the last execution

  std::vector<std::string> Notes;  // sentences about words in its text that have no effect

  bool IsResultStored = false;  // the rows lie in a table that the statement has made
  bool IsResultWanted = true;   // false in the middle of a script, where nobody sees them

  // A query over one table may give the table itself, to be edited, instead of a copy.
  bool RequestLive = false;
  bool ResultReadOnly = true;  // after the execution
};

}  // namespace krv
