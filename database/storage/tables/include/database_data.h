// One open database: the sessions connected to it, the tables in use, and the lock under which all
// work on it is done. docs/architecture.md has the order of all locks.
//
// Tables have locks of their own, which last for a statement or a transaction (table_locks.h). A thread that waits
// for one, or for another session's transaction, releases the lock of the database meanwhile.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "change_turn.h"
#include "field_definitions.h"
#include "recursive_lock.h"
#include "session.h"

namespace krv {

class TKRVLocalCursor;
class TKRVPageManager;
class TKRVStream;
class TKRVTableData;

// Which processes write a database. This is decided when it is opened.
enum class TKRVDatabaseUse : uint8_t {
  Alone,     // this process, whose sessions see each other's changes at once
  Shared,    // several processes, which keep the locks of tables in the file
  Onlooker,  // another process, which is alone and takes no such locks: this one only reads
};

// How the list of tables is used. Readers may open tables, several at a time. A writer creates, deletes or renames
// tables, and has the list alone.
enum class TKRVTableListUse : uint8_t { Reading, Changing };

class TKRVDatabaseData {
 public:
  explicit TKRVDatabaseData(std::string_view name);
  virtual ~TKRVDatabaseData();
  TKRVDatabaseData(const TKRVDatabaseData&) = delete;
  TKRVDatabaseData& operator=(const TKRVDatabaseData&) = delete;

  const std::string Name;  // of a file its path; "MEMORY" and "TEMP" have none
  const int64_t Opening;   // another number each time: object IDs hold as long as that
  bool ReadOnly = false;
  void RequireWritable() const;  // DatabaseReadOnly
  bool IsShared() const { return use_ == TKRVDatabaseUse::Shared; }
  bool IsOnlooker() const { return use_ == TKRVDatabaseUse::Onlooker; }
  bool HasOtherWriters() const { return use_ != TKRVDatabaseUse::Alone; }

  // One thread at a time works on a database, but a search tests records without the lock (TKRVTableData::TestCopies).
  // A short statement keeps it between its operations, for about a millisecond. The lock is recursive.
  RecursiveLock& Lock() { return lock_; }

  // Call this at the beginning of a short statement, which keeps the lock: see TKRVDiskPageManager.
  virtual void KeepOthersOut() {}

  // Gives the session its ID and fills in what it tells about the database.
  virtual void ConnectSession(TKRVLocalSession& session);
  virtual void DisconnectSession(TKRVLocalSession& session);  // ends its transaction

  virtual void CreateDatabase() {}
  virtual void MarkComplete() {}
  virtual std::vector<std::string> GetTablesList();
  virtual int64_t StartInFile() const { return 0; }  // behind data that isn't the database's
  bool TableExists(std::string_view name);
  void RequireFreeName(std::string_view name);  // TableExists

  // The object of a table that is in use, or null. It lives until the table's last cursor is closed; that of a table
  // in memory lives until the table is deleted.
  TKRVTableData* FindTableData(std::string_view name);
  // Calls `open` with the table of that name, or null. Meanwhile, nobody deletes or renames the table; when the list
  // is used for Changing, nobody creates one, either.
  virtual void OpenTable(std::string_view name, TKRVTableListUse,
                         const std::function<void(TKRVTableData*)>& open) {
    open(FindTableData(name));
  }
  TKRVTableData& GetTableData(std::string_view name);  // makes one when there is none
  // Removes the last autoincrement values that sessions have kept for the fields of a deleted table.
  void ForgetSequences(const TKRVFieldDefs& fields);
  void FreeTableData(TKRVTableData* table);

  // Exchanges the names of two tables, in one step for everybody. The cursors have them open exclusively, and are
  // closed; nobody can open the tables in between. False when the disk may not have the exchange yet: until then,
  // pages of the table that was replaced must not be reused.
  virtual bool ExchangeNames(TKRVLocalCursor& first, TKRVLocalCursor& second);

  virtual int32_t GetNextObjectID() { return ++lastObjectID_; }

  TKRVWaitingLine Line;  // of this process

  // Sessions with the same ID would commit and undo each other's changes, so they take turns. Needs the lock.
  TKRVChangeTurn Turn{Line};
  // Whether the session may take the turn, or lock a table to change it.
  bool MayChange(TKRVLockID session) const {
    return Turn.IsFree(session) && (!Turn.IsAnyFirst(session) || HasTableLocks(session));
  }
  // Takes the turn for a transaction. The lock of the database is released while the session waits. Throws
  // ChangedByOtherConnection when that takes too long, or when this thread would wait for itself, and WaitInCircle on
  // a deadlock.
  void TakeTurn(const TKRVLocalSession& session);
  void EndTurn(const TKRVLocalSession& session);
  // Called when the session's transaction is about to change a table, and again after any transaction has ended.
  virtual void NoteChange(const TKRVLocalSession&, const std::string& /*table*/) {}
  int32_t TransactionNo() const { return transactionNo_; }
  bool HasTableLocks(TKRVLockID session) const;  // besides those of open tables
  void RequireNoHandler() const;                 // in any table: see TKRVTableData

  // Registers a session that waits for exclusive use of a table: others that are about to open the table let it go
  // first. The wait has the table's name, since its object may end with the last cursor for which the session waits.
  void AwaitAlone(TKRVLockID session, std::string_view table);
  // Whether another session waits so. After a second, a session that can't change the database yet doesn't count,
  // since the transaction for which it waits may take any time.
  bool IsAwaitedAlone(TKRVLockID session, std::string_view table) const;
  virtual void EndWait(TKRVLockID session);  // for a table, or for the turn

  virtual void Commit(TKRVSessionID session, bool flushBuffers);
  virtual void Rollback(TKRVSessionID session);
  virtual void FlushBuffers() {}
  // See TKRVLocalSession.
  virtual bool SaveLastCommit(TKRVStream&, const std::function<bool()>&) { return true; }
  virtual void TruncateFreeTail() {}

 protected:
  virtual std::unique_ptr<TKRVTableData> CreateTableData(std::string_view name) = 0;

  void ForgetLocks(TKRVLockID lockID);  // of a session that ends
  static TKRVLockID MakeLockID();

  TKRVDatabaseUse use_ = TKRVDatabaseUse::Alone;
  RecursiveLock lock_;
  int32_t transactionNo_ = 1;
  std::vector<TKRVLocalSession*> sessions_;
  std::vector<std::unique_ptr<TKRVTableData>> tables_;

 private:
  struct AloneWait {
    TKRVLockID session;
    std::string table;
    std::chrono::steady_clock::time_point since;
  };

  int32_t lastObjectID_ = 0;
  std::vector<AloneWait> aloneWaits_;
};

}  // namespace krv
