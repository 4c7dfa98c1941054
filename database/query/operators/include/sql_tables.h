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

// Throws (ChangeOutsideTransaction) when `session`, the query's, is in a transaction. A transaction
// covers a single file, so ROLLBACK couldn't undo a change of `otherDatabase`.
void RequireNoTransaction(const TKRVLocalSession& session, std::string_view otherDatabase);

// A cursor with a record of its own, open.
struct TOpenTable {
  // `inMemoryOnly`: its temporary data never go to files.
  TOpenTable(TKRVLocalSession& session, const TKRVTableName& name, bool inMemoryOnly);

  const TKRVTableName Name;
  TKRVLocalCursor Cursor;
  CursorRecord Record;
};

class TKRVSQLTables {
 public:
  explicit TKRVSQLTables(TKRVSQLContext& context) : context_(context) {}

  TKRVSQLContext& Context() { return context_; }

  // Set while a result that can be edited is shown: tables may then change between two runs of a
  // subquery in its condition.
  bool MayChange = false;

  // The work of all scans so far, as a number of tested records.
  int64_t Work = 0;

  // A table that a statement uses. Afterwards it returns to a pool and stays open, so that
  // thousands of statements in a row open it only once.
  struct TReturn {
    TKRVSQLTables* tables;
    void operator()(TOpenTable* table) const { tables->Keep(table); }
  };
  using TTablePtr = std::unique_ptr<TOpenTable, TReturn>;
  TTablePtr Open(const TKRVTableName& name);  // TableNotOpened when it can't be opened
  // A table that the statement changes. One in another file must pass RequireNoTransaction.
  TTablePtr OpenToChange(const TKRVTableName& name);
  // Opens a table outside the pool, with a cursor of its own.
  std::unique_ptr<TOpenTable> OpenAlone(const TKRVTableName& name);
  // Tells the context whether the table could be opened.
  void NoteLook(const TKRVTableName& name, bool isThere);

  // Locks a table for reading, from the first row that a statement reads until Unlock.
  // StatementTableLocked when another user keeps it locked.
  void LockForReading(TKRVLocalCursor& cursor);
  void Unlock(TKRVLocalCursor& cursor) noexcept;  // if it is locked
  void UnlockAll() noexcept;                      // to avoid a deadlock before a wait for writers

  // Runs `change`, which locks the table that it changes. While another user has locked a second
  // table or edits a record, waiting could be a deadlock, since he may need the locked table. So
  // `change` fails then, all locks are released, and it runs again.
  void RunChange(const std::function<void()>& change);

  // Call this before each statement, and without a purpose after the last one. With a purpose, the
  // statement locks the database of the first table that it opens, as far as it is done in a moment
  // (recursive_lock.h). This is for statements that work mostly in the storage, and ask the user
  // nothing. Those that follow each other share that moment, unless another thread waits: the locks
  // of the file would take longer than a short statement does.
  void KeepDatabase(std::optional<RecursiveLock::Purpose> purpose);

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

  // The session for a statement that makes, alters or deletes a whole table; closes the pool's
  // tables. A table in another file must pass RequireNoTransaction.
  TKRVLocalSession& GetSession(const TKRVTableName& name);
  // The same for the database component with that name; empty: as GetSession.
  TKRVLocalSession& GetSessionOf(const std::string& databaseName, const TKRVTableName& name);
  void CloseIdle() { idle_.clear(); }

  // The session of intermediate tables.
  TKRVLocalSession& GetTempSession();

 private:
  TKRVLocalSession& FindSession(const TKRVTableName& name);
  bool IsInOtherFile(const TKRVTableName& name) const;
  void KeepDatabaseOf(const TKRVLocalSession& session);
  void Keep(TOpenTable* table);

  TKRVSQLContext& context_;
  TKRVLocalSession temp_;
  std::map<std::string, TKRVLocalSession> files_;
  std::vector<std::unique_ptr<TOpenTable>> idle_;
  std::vector<const TOpenTable*> used_;   // by statements, outside the pool
  std::vector<TKRVLocalCursor*> locked_;  // for reading
  TKRVLocalCursor* first_ = nullptr;
  bool isChanging_ = false;
  std::optional<RecursiveLock::Purpose> keepsFor_;
  std::optional<RecursiveLock::Kept> kept_;
};

}  // namespace krv
