// The tables that the statements of a script work on, and the sessions that these need.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "cursor.h"
#include "cursor_record.h"
#include "query_parts.h"
#include "sql_context.h"

namespace krv {

// A cursor with a record of its own, open.
struct TOpenTable {
  TOpenTable(TKRVLocalSession& session, const TKRVTableName& name);

  TKRVLocalCursor Cursor;
  CursorRecord Record;
};

class TKRVSQLTables {
 public:
  explicit TKRVSQLTables(TKRVSQLContext& context) : context_(context) {}

  TKRVSQLContext& Context() { return context_; }

  // Of the database that holds the table: the query's, the MEMORY database or another file.
  TKRVLocalSession& GetSession(const TKRVTableName& name);
  // Of temporary tables.
  TKRVLocalSession& GetTempSession() { return GetOwnSession("TEMP"); }

  // 10303 when it can't be opened.
  std::unique_ptr<TOpenTable> Open(const TKRVTableName& name);

  // The table of the last call stays open, so that many INSERTs in a row open it once. Release it
  // before any other statement.
  TOpenTable& OpenForInserts(const TKRVTableName& name);
  void ReleaseInserts() { inserts_.reset(); }

 private:
  TKRVLocalSession& GetOwnSession(const std::string& databaseName);

  TKRVSQLContext& context_;
  std::map<std::string, TKRVLocalSession> processDatabases_;  // MEMORY and TEMP
  std::map<std::string, TKRVLocalSession> files_;
  TKRVTableName insertsName_;
  std::unique_ptr<TOpenTable> inserts_;
};

}  // namespace krv
