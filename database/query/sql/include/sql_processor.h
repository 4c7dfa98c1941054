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

  // Tables stay open from one call to the next, which saves a script that runs often most of its time.
  // Meanwhile nobody else can delete or restructure them.
  bool KeepsTables = false;

  // Parses the whole script, so that an error anywhere in it leaves everything as it was, and then
  // executes its statements in order. An error ends the script there. Returns the rows of the last
  // statement, before the first one, or null; they stay until the next call.
  TKRVLocalCursor* ExecQuery();

  // Of the last call.
  void RefreshRows();  // where they can be edited, the statement's condition is worked out anew
  void CloseRows();

  int64_t RowsAffected() const { return rowsAffected_; }  // by all statements together
  int32_t LastLine() const { return lastLine_; }  // of the last statement begun, 0 without one
  // What the statements that ran have passed over: a sentence for each column definition with words
  // that have no effect.
  const std::vector<std::string>& Notes() const { return notes_; }
  bool ResultReadOnly() const { return resultReadOnly_; }
  // The rows of the last statement are those of a table into which it has copied them.
  bool IsResultStored() const { return isResultStored_; }

 private:
  class TScript;

  TKRVSQLContext& context_;
  std::unique_ptr<TKRVSQLTables> tables_;  // that the script works on
  std::unique_ptr<TScript> script_;
  int64_t rowsAffected_ = 0;
  int32_t lastLine_ = 0;
  std::vector<std::string> notes_;
  bool resultReadOnly_ = true, isResultStored_ = false;
};

}  // namespace krv
