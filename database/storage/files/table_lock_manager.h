// Locks by which the sessions of all processes share the tables of a file. Each type says what its
// holder does with the table; table_lock_type.h has the list of those that go together.
//
// A lock is kept here, and shown to other processes in the table's locks file, unless a stronger one of the same
// session covers it. table_lock_waits.cpp is about those who wait.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "record_buffer.h"
#include "table_lock_type.h"
#include "table_locks_file.h"
#include "table_waits.h"

namespace krv {

// The locks that this process has in one database. Threads may share it.
class TKRVDatabaseTableLockManager {
 public:
  // One try. A session may take a lock again and then releases it as often; only a second edit lock
  // is refused.
  TKRVLockAnswer LockTable(int32_t session, TKRVTableLockType type,
                           const TKRVTableLocksFile& table);

  // Between the tries of a session that waits for such a lock. Readers who are about to begin let a
  // waiting writer go first. Throws (WaitInCircle) when sessions wait for each other in a circle:
  // in the one with the highest ID, so that the others get their locks.
  void Await(int32_t session, TKRVTableLockType type, const TKRVTableLocksFile& table);
  void EndWait(int32_t session);  // with the lock or without

  // Throws (TableLockMissing) when the session has no such lock, unless `onlyIfHeld`.
  void UnlockTable(int32_t session, TKRVTableLockType type, const TKRVTableLocksFile& table,
                   bool onlyIfHeld = false);

  void Clear();  // for a file that nobody has open any more

  // Whether the session has a lock under which nobody else commits changes of the table.
  bool KeepsWritersOut(int32_t session, const TKRVTableLocksFile& table);

  // A session locks one record of a table at a time: a second one is refused.
  TKRVLockAnswer LockRecord(int32_t session, const TKRVTableLocksFile& table, TKRVRecordID record);
  void UnlockRecord(int32_t session, const TKRVTableLocksFile& table);  // if there is one
  bool IsRecordLocked(int32_t session, const TKRVTableLocksFile& table,
                      TKRVRecordID record);  // by another session
  // Whether no other session has records locked, or can lock any while this one has the lock of a
  // transaction.
  bool IsOnlyEditor(int32_t session, const TKRVTableLocksFile& table);

  // Around the end of a transaction. The first keeps everyone from reading the tables that it
  // changed, and waits for those who do; false, and nothing is locked, after 90 seconds. The second
  // gives up all locks of the transaction but those under which records are being edited.
  bool LockModifiedTables(int32_t session);
  void ReleaseTransactionLocks(int32_t session);

  // What circles over several files are found by. Of this process: the thread that last took a lock
  // for the session, if that has any, and the sessions that the thread did that for.
  std::optional<int> UserOf(int32_t session);
  std::vector<int32_t> SessionsOf(int thread);
  // Of all processes: whether the session waits for a table, and the sessions that keep it waiting.
  bool IsWaiting(int32_t session, TKRVDiskPageManager& pages);
  std::vector<int32_t> FindBlockers(int32_t session, TKRVDiskPageManager& pages);

 private:
  struct Held {
    std::array<int, kTableLockTypes> counts = {};    // by type
    std::array<bool, kTableLockTypes> isShown = {};  // others are covered by one that is
    std::optional<TKRVRecordID> record;
    bool isOnlyEditor = false;  // no other session edits the table, or can begin to
    // Since when the session, about to read, lets a waiting writer go first.
    std::optional<std::chrono::steady_clock::time_point> yieldsSince;

    bool Has(TKRVTableLockType type) const { return counts[static_cast<size_t>(type)] > 0; }
    bool Covers(TKRVTableLockType type) const;
    bool HasUncovered() const;  // which isn't shown
    bool HasLocks() const;      // besides those of an open table
    bool IsEmpty() const { return !record && counts == std::array<int, kTableLockTypes>{}; }
  };
  struct Table {
    TKRVTableLocksFile file;  // of its own: locks of a transaction outlive the table's cursors
    std::map<int32_t, Held> sessions;
    int locksAmongOthers = 0;  // to come, before it is worth while to hope that the others are gone
  };

  struct Request {  // to let a writer go first
    TKRVTableLocksFile file;
    bool isShown;
  };
  struct Waiting {
    std::optional<TKRVTableWait> wait;
    TKRVTableLocksFile file;
    std::map<int32_t, Request> requests;  // by the start page of the locks file
    int circles = 0;                      // found in a row
    bool hasLocksInOtherFiles = false;    // its user
    std::optional<std::chrono::steady_clock::time_point> forItselfSince =
        {};  // see RequireOtherUser
  };
  struct Holder {
    int32_t session;
    TKRVTableLockType type;
  };

  Table& TableOf(const TKRVTableLocksFile& file);
  std::vector<Holder> FindHolders(int32_t session, TKRVTableWait wait,
                                  const TKRVTableLocksFile& file);
  std::optional<TKRVTableWait> FindWait(int32_t session, const TKRVTableWaits& waits) const;
  std::vector<Holder> FindHolders(int32_t session, TKRVTableWait wait, TKRVDiskPageManager& pages);
  bool IsInCircle(int32_t session, std::vector<Holder> holders, const TKRVTableLocksFile& file);
  static void RequireOtherUser(Waiting& waiting, bool isOwn);
  void AwaitInFile(int32_t session, TKRVTableLockType type, const TKRVTableLocksFile& file);
  bool HasLocks(int32_t session) const;
  std::optional<int> FindUser(int32_t session) const;
  bool MustYield(Table& table, int32_t session);
  bool TryLockTable(Table& table, int32_t session, TKRVTableLockType type);
  bool TryReadLock(Table& table, int32_t session) const;
  bool GivesWay(const Table& table, int32_t session, TKRVTableLockType type) const;
  bool IsRequested(const Table& table, int32_t session) const;
  bool TryLockRecord(Table& table, int32_t session, TKRVRecordID record);
  static void ShowRecord(const Table& table, int32_t session, Held& held);
  static bool IsOnlyEditor(const Table& table, int32_t session, Held& held);
  static bool IsRecordLockedByOthers(const Table& table, int32_t session, TKRVRecordID record);
  static void Hide(Table& table, int32_t session, TKRVTableLockType type);
  static void ShowCovered(const Table& table, int32_t session, Held& held);
  void ForgetUnused();
  std::vector<TKRVTableLocksFile> TablesWith(int32_t session, auto condition);

  std::mutex mutex_;
  std::map<int32_t, Table> tables_;     // by the start page of the locks file
  std::vector<int> users_;              // by session: the thread that last took a lock for it
  std::map<int32_t, Waiting> waiting_;  // by session
};

}  // namespace krv
