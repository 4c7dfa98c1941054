// One open database: the sessions connected to it, the tables in use, and the lock under which all
// work on it is done. docs/architecture.md has the order of all locks.
//
// Tables have locks of their own, which last for a statement or a transaction (table_locks.h). Whoever
// waits for one, or for another's transaction, has none that others need for their work.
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

// Who writes a database. That is decided when it is opened.
enum class TKRVDatabaseUse : uint8_t {
  Alone,     // this process, whose sessions see each other's changes at once
  Shared,    // several processes, which keep the locks of tables in the file
  Onlooker,  // another process, which is alone and takes no such locks: this one only reads
};

// What is done with the list of tables. Whoever reads it may open tables, as many at a time as wish to; who changes it
// creates, deletes or renames some, and is alone.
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

  // One thread at a time works on a database. The lock nests.
  RecursiveLock& Lock() { return lock_; }

  // At the beginning of a short statement, which keeps the lock: see TKRVDiskPageManager.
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

  // An object for a table that is in use, or about to be created. It stays until its last cursor is
  // closed, and longer where the object is all that there is of the table.
  TKRVTableData* FindTableData(std::string_view name);
  // Calls `open` with the table of that name, or null. Nobody deletes or renames it meanwhile, or makes one where
  // `open` is Changing the list.
  virtual void OpenTable(std::string_view name, TKRVTableListUse,
                         const std::function<void(TKRVTableData*)>& open) {
    open(FindTableData(name));
  }
  TKRVTableData& GetTableData(std::string_view name);  // makes one when there is none
  // Of a table that is deleted: sessions would keep the last value of each autoincrement field.
  void ForgetSequences(const TKRVFieldDefs& fields);
  void FreeTableData(TKRVTableData* table);

  // Each of two tables takes the other's name, in one step for everybody. The cursors have them
  // open, exclusively, and are closed; nobody gets at the tables in between. False when the disk may not
  // have that yet: until then, pages of the table that was replaced must not serve again.
  virtual bool ExchangeNames(TKRVLocalCursor& first, TKRVLocalCursor& second);

  virtual int32_t GetNextObjectID() { return ++lastObjectID_; }

  TKRVWaitingLine Line;  // of this process

  // Sessions with the same ID would commit and undo each other's changes: they take turns. Under the lock.
  TKRVChangeTurn Turn{Line};
  // Whether the session may take it, or lock a table to change that.
  bool MayChange(TKRVLockID session) const {
    return Turn.IsFree(session) && (!Turn.IsAnyFirst(session) || HasTableLocks(session));
  }
  // For a transaction. While the session waits, the caller's lock is left to others.
  // ChangedByOtherConnection when that takes too long, or when this thread would wait for itself; WaitInCircle.
  void TakeTurn(const TKRVLocalSession& session);
  void EndTurn(const TKRVLocalSession& session);
  // The session's transaction is about to change a table. Told again after any transaction has ended.
  virtual void NoteChange(const TKRVLocalSession&, const std::string& /*table*/) {}
  int32_t TransactionNo() const { return transactionNo_; }
  bool HasTableLocks(TKRVLockID session) const;  // besides those of open tables
  void RequireNoHandler() const;                 // in any table: see TKRVTableData

  // Sessions that wait to have a table alone. Whoever is about to open it lets them go first. They are known by its
  // name, since its object may end with the last of those that they wait for.
  void AwaitAlone(TKRVLockID session, std::string_view table);
  // Whether another one does. For long only if no transaction keeps it from that, which may take any time.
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
