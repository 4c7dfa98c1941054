// The tables that the statements of a script work on, and the sessions that these need.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "cursor.h"
#include "cursor_record.h"
#include "query_terms.h"
#include "recursive_lock.h"
#include "sql_context.h"

namespace krv {

// A transaction is one of a single file. ChangeOutsideTransaction when `session`, the query's, is in
// one: ROLLBACK couldn't take a change of `otherDatabase` back.
void RequireNoTransaction(const TKRVLocalSession& session, std::string_view otherDatabase);

// A cursor with a record of its own, open.
struct TOpenTable {
  TOpenTable(TKRVLocalSession& session, const TKRVTableName& name);

  const TKRVTableName Name;
  TKRVLocalCursor Cursor;
  CursorRecord Record;
};

class TKRVSQLTables {
 public:
  explicit TKRVSQLTables(TKRVSQLContext& context) : context_(context) {}

  TKRVSQLContext& Context() { return context_; }

  // Set when a result that can be edited is shown: between two runs of a subquery in its condition,
  // tables may change.
  bool MayChange = false;

  // What scans have done so far, as a number of tested records.
  int64_t Work = 0;

  // A table for one statement. It goes back to where it came from and stays open, so that thousands
  // of statements in a row open it once.
  struct TReturn {
    TKRVSQLTables* tables;
    void operator()(TOpenTable* table) const { tables->Keep(table); }
  };
  using TTablePtr = std::unique_ptr<TOpenTable, TReturn>;
  TTablePtr Open(const TKRVTableName& name);  // TableNotOpened when it can't be opened
  // A table that the statement changes. One in another file must pass RequireNoTransaction.
  TTablePtr OpenToChange(const TKRVTableName& name);
  // One that nobody else uses, in whatever state it was.
  std::unique_ptr<TOpenTable> OpenAlone(const TKRVTableName& name);
  // Whether the program has seen the table. Else it was told that there is none, or could not look.
  void NoteLook(const TKRVTableName& name, bool isThere);

  // Keeps others from changing a table that a statement reads: from its first row until Unlock.
  // StatementTableLocked when it stays locked.
  void LockForReading(TKRVLocalCursor& cursor);
  void Unlock(TKRVLocalCursor& cursor) noexcept;  // if it is locked
  void UnlockAll() noexcept;                      // as before a wait for those who change something

  // Runs `change`, which keeps others out of the table that it changes. It can't wait for those who
  // keep it out of another one or edit one of its records, since they may need its own table: so it
  // fails then, gives up all of its locks and runs again.
  void RunChange(const std::function<void()>& change);

  // From now on the statement keeps the database of the first table that it opens to itself, as far as it is done in a
  // moment (recursive_lock.h): for those that hardly work but in the storage, and don't ask the user anything.
  void KeepDatabase(RecursiveLock::Purpose purpose) { keepsFor_ = purpose; }
  void EndKeeping() {
    keepsFor_.reset();
    kept_.reset();
  }

  // Whether a statement has this table open, or has had it since CloseIdle. The cursor itself may be closed.
  bool IsRead(const TKRVLocalCursor& table) const;
  // While this lives, the cursor opens its table before a statement does, if one does.
  class OpensFirst {
   public:
    OpensFirst(TKRVSQLTables& tables, TKRVLocalCursor* cursor) : tables_(tables) {
      tables.first_ = cursor;
    }
    ~OpensFirst() { tables_.first_ = nullptr; }
    OpensFirst(const OpensFirst&) = delete;

   private:
    TKRVSQLTables& tables_;
  };

  // For statements that make, alter or delete whole tables: nothing stays open. As OpenToChange.
  TKRVLocalSession& GetSession(const TKRVTableName& name);
  // For tables of the database component with that name; empty: as GetSession.
  TKRVLocalSession& GetSessionOf(const std::string& databaseName, const TKRVTableName& name);
  void CloseIdle() { idle_.clear(); }

  // Of intermediate tables.
  TKRVLocalSession& GetTempSession();

 private:
  TKRVLocalSession& FindSession(const TKRVTableName& name);
  bool IsInOtherFile(const TKRVTableName& name) const;
  void Keep(TOpenTable* table);

  TKRVSQLContext& context_;
  TKRVLocalSession temp_;
  std::map<std::string, TKRVLocalSession> files_;
  std::vector<std::unique_ptr<TOpenTable>> idle_;
  std::vector<const TOpenTable*> used_;   // that Open has given, and has not back yet
  std::vector<TKRVLocalCursor*> locked_;  // for reading
  TKRVLocalCursor* first_ = nullptr;
  bool isChanging_ = false;
  std::optional<RecursiveLock::Purpose> keepsFor_;
  std::optional<RecursiveLock::Kept> kept_;
};

}  // namespace krv
