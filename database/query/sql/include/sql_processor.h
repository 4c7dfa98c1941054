// Runs SQL scripts.
//
//   TKRVSQLProcessor processor(context);
//   processor.SQLText = "SELECT * FROM people WHERE age > ?";
//   processor.Params.Add().SetAsInteger(17);
//   if (TKRVLocalCursor* rows = processor.ExecQuery()) ...
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "sql_context.h"
#include "sql_params.h"

namespace krv {

class TKRVLocalCursor;
class TKRVSQLCommand;
class TKRVSQLTables;

class TKRVSQLProcessor {
 public:
  explicit TKRVSQLProcessor(TKRVSQLContext& context);
  ~TKRVSQLProcessor();
  TKRVSQLProcessor(const TKRVSQLProcessor&) = delete;

  std::string SQLText;
  TKRVSQLParams Params;
  bool RequestLive = false;  // a SELECT over one table may give the table itself, to be edited

  // Keeps tables open from one call to the next, which saves most of the time of a short script
  // that runs often. Meanwhile other users can't delete or restructure these tables.
  bool KeepsTables = false;

  // Parses the whole script first, so that a syntax error anywhere in it leaves everything as it
  // was. Then executes its statements in order, up to the first error. Returns the rows of the last
  // statement, before the first one, or null. They stay until the next call.
  TKRVLocalCursor* ExecQuery();

  // The following concern the last call.
  void RefreshRows();  // rows that can be edited: evaluates the statement's condition anew
  void CloseRows();

  int64_t RowsAffected() const { return rowsAffected_; }  // by all statements together
  int32_t LastLine() const { return lastLine_; }  // of the last statement begun, 0 without one
  // Notes on words without effect in the executed statements: a sentence for each column definition
  // that has such words.
  const std::vector<std::string>& Notes() const { return notes_; }
  bool ResultReadOnly() const { return resultReadOnly_; }
  // Whether the rows of the last statement are those of a table into which it has copied them.
  bool IsResultStored() const { return isResultStored_; }

 private:
  class TScript;

  TKRVSQLContext& context_;
  std::unique_ptr<TKRVSQLTables> tables_;  // the tables that the script works on
  std::unique_ptr<TScript> script_;
  int64_t rowsAffected_ = 0;
  int32_t lastLine_ = 0;
  std::vector<std::string> notes_;
  bool resultReadOnly_ = true, isResultStored_ = false;
};

}  // namespace krv
