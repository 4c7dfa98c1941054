// Locks by which the sessions of all processes share the tables of a file. Each type says what its
// holder does with the table; table_lock_type.h has the list of those that go together.
//
// Each lock is recorded here, and shown to other processes in the table's locks file (table_locks_file.h). Not shown
// are locks that a stronger one of the same session covers, nor any while other processes are kept out of the database
// (TKRVDiskPageManager::KeepOthersOut). Waiting sessions are shown, too (table_waits.h); which of them goes first, and
// which gives up in a deadlock, is decided in table_lock_manager_waits.cpp.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "record_buffer.h"
#include "table_lock_type.h"
#include "table_locks_file.h"
#include "table_waits.h"
#include "thread_waits.h"
#include "waiting_line.h"

namespace krv {

// The table locks that this process has in one database. Threads may share the object.
class TKRVDatabaseTableLockManager final : public TKRVSharedWaits {
 public:
  ~TKRVDatabaseTableLockManager() override { End(); }
  void Begin(TKRVDiskPageManager& pages);  // before others may wait for this process
  void End();                              // when nobody has the file open any more

  // One try. A session may take a lock again and then releases it as often; only a second edit lock
  // is refused.
  TKRVLockAnswer LockTable(int32_t session, TKRVTableLockType type,
                           const TKRVTableLocksFile& table);

  // To be called between the tries of a session that waits for such a lock. New readers let a waiting writer go first,
  // as long as that may help. Sessions that are about to open a table do the same for one that waits to lock it
  // exclusively.
  TKRVThreadWaits::Answer Await(int32_t session, TKRVTableLockType type,
                                const TKRVTableLocksFile& table);
  void EndWait(int32_t session);  // with the lock or without

  // Shows all locks to other processes. To be called before these, which were kept out of the file,
  // are let in.
  void ShowAll();

  // Throws (TableLockMissing) when the session has no such lock, unless `onlyIfHeld`.
  void UnlockTable(int32_t session, TKRVTableLockType type, const TKRVTableLocksFile& table,
                   bool onlyIfHeld = false);

  // Whether the session has a lock under which nobody else commits changes of the table.
  bool KeepsWritersOut(int32_t session, const TKRVTableLocksFile& table);

  // A session locks one record of a table at a time: a second one is refused.
  TKRVLockAnswer LockRecord(int32_t session, const TKRVTableLocksFile& table, TKRVRecordID record);
  void UnlockRecord(int32_t session, const TKRVTableLocksFile& table);  // if there is one
  // Other sessions that have locked the record.
  std::vector<TKRVHolder> FindEditors(int32_t session, const TKRVTableLocksFile& table,
                                      TKRVRecordID record);
  // Whether no other session has records locked, or can lock any while this one has the lock of a
  // transaction.
  bool IsOnlyEditor(int32_t session, const TKRVTableLocksFile& table);

  // For the end of a transaction. LockModifiedTables takes write locks on the tables that it changed, and waits for
  // their readers. After kLongestWait it leaves nothing locked, and returns the start page of the locks file of a table
  // that is still read. ReleaseTransactionLocks releases all locks of the transaction; where the session still edits a
  // record, it keeps an edit lock.
  std::optional<int32_t> LockModifiedTables(int32_t session);
  void ReleaseTransactionLocks(int32_t session);

  uint64_t Number() const override { return number_; }
  std::optional<Wait> FindWait(int32_t session) override;
  std::optional<Wait> FindWait(int32_t session, std::span<TKRVSharedWaits* const> files) override;
  bool TellOfWait(int thread, const TKRVWaitOrder& order) override;
  void EndTelling(int thread) override;

 private:
  using Clock = std::chrono::steady_clock;

  struct Held {
    std::array<int, kTableLockTypes> counts = {};    // by type
    std::array<bool, kTableLockTypes> isShown = {};  // false also where a shown one covers it
    std::optional<TKRVRecordID> record;
    int thread = 0;             // the thread that last opened the table, or took a lock to read
    bool isOnlyEditor = false;  // no other session edits the table, or can begin to

    bool Has(TKRVTableLockType type) const { return counts[static_cast<size_t>(type)] > 0; }
    bool Covers(TKRVTableLockType type) const;
    bool HasUncovered() const;  // a lock that is neither shown nor covered
    bool HasLocks() const;      // other than Open
    bool IsEmpty() const { return !record && counts == std::array<int, kTableLockTypes>{}; }
  };
  struct Table {
    TKRVTableLocksFile file;  // of its own: locks of a transaction outlive the table's cursors
    std::map<int32_t, Held> sessions;
    int locksAmongOthers = 0;  // until it is checked again whether others use it
  };

  // Asks newcomers to wait, so that a writer, or a session that wants the table exclusively, gets its turn. Newcomers
  // are new readers, or sessions that are about to open the table. If the present holders aren't done after `length`,
  // the request is withdrawn until they are; then it is made again, for twice as long.
  struct Request {
    TKRVTableLocksFile file;
    TKRVTableLockType newcomers;           // Read or Open
    bool isMade = false, isShown = false;  // to this process, to others
    Clock::time_point since = {};
    Clock::duration length = std::chrono::seconds(1);
    std::vector<int32_t> longHolders = {};
  };
  struct Waiting {
    std::optional<TKRVTableWait> wait;
    TKRVTableLocksFile file;
    std::map<int32_t, Request> requests;  // by the start page of the locks file
    bool hasOtherLocks = false;           // held by its thread through other sessions
    Clock::time_point since = Clock::now();
    Clock::time_point awaitedSince = {};  // the table that it waits for now
  };
  struct Holder {
    int32_t session;
    TKRVTableLockType type;
    TKRVHolder user;
  };
  // The threads that change tables through a session: the first and the last one that took a lock for it. Open and Read
  // locks don't count.
  struct Changers {
    int first = 0, last = 0;
    int locks = 0;
    Clock::time_point since = {};  // the first of these locks
  };
  struct Told {
    int thread;
    int32_t session;
    TKRVWaitInOtherFile wait;
  };

  Table& TableOf(const TKRVTableLocksFile& file);
  std::vector<Holder> FindHolders(int32_t session, TKRVTableWait wait,
                                  const TKRVTableLocksFile& file);
  std::vector<TKRVHolder> AwaitInFile(int32_t session, TKRVTableLockType type,
                                      const TKRVTableLocksFile& file);
  bool IsOthersTurn(const Table& table, int32_t session, TKRVTableLockType type) const;
  void WakeNext(const Table& table, TKRVTableLockType ended);
  void AskNewcomers(int32_t session, const TKRVTableLocksFile& file,
                    const std::vector<Holder>& holders);
  bool IsAwaited(const TKRVTableLocksFile& file, int32_t session,
                 std::optional<TKRVTableLockType> type = {},
                 Clock::time_point begunBefore = Clock::time_point::max()) const;
  bool HasLocks(int32_t session) const;
  bool MayKeepOthersWaiting(int32_t session) const;
  void NoteThread(int32_t session, Held& held, TKRVTableLockType type, bool isNew);
  void NoteEnd(int32_t session, TKRVTableLockType type);
  bool MustYield(const Table& table, int32_t session, TKRVTableLockType type);
  bool TryLockTable(Table& table, int32_t session, TKRVTableLockType type);
  bool TryQuickLock(Table& table, int32_t session, TKRVTableLockType type) const;
  bool GivesWay(const Table& table, int32_t session, TKRVTableLockType type) const;
  static void GiveWayAfter(Clock::duration change);
  bool IsRequested(const Table& table, int32_t session, TKRVTableLockType newcomers) const;
  bool TryLockRecord(Table& table, int32_t session, TKRVRecordID record);
  static void ShowRecord(const Table& table, int32_t session, Held& held);
  static void HideRecord(const Table& table, int32_t session, Held& held);
  static bool IsOnlyEditor(const Table& table, int32_t session, Held& held);
  std::vector<TKRVHolder> FindEditorsOf(const Table& table, int32_t session, TKRVRecordID record);
  TKRVHolder ChangerOf(int32_t session) const;
  void Hide(Table& table, int32_t session, TKRVTableLockType type);
  static void ShowCovered(const Table& table, int32_t session, Held& held);
  void ForgetUnused();
  std::list<TKRVTableLocksFile> TablesWith(int32_t session, auto condition);

  std::mutex mutex_;
  std::map<int32_t, Table> tables_;     // by the start page of the locks file
  std::vector<Changers> changers_;      // by session
  std::map<int32_t, Waiting> waiting_;  // by session
  TKRVWaitingLine line_;                // the same sessions, for waking their threads
  std::vector<Told> told_;
  bool hasUnshown_ = false;  // locks that are neither shown nor covered
  // Since when new readers (Read), or sessions about to open a table (Open), let others go first.
  // By the start page of the table's locks file.
  std::map<std::pair<int32_t, TKRVTableLockType>, Clock::time_point> yieldsSince_;
  TKRVDiskPageManager* pages_ = nullptr;
  uint64_t number_ = 0;
};

}  // namespace krv
