// The database of a file, for all sessions of this process that have it open.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "database_data.h"
#include "disk_page_manager.h"
#include "record_page_owners.h"
#include "system_files.h"
#include "table_definitions.h"
#include "table_lock_manager.h"

namespace krv {

// The file is open from the first session to the last. Other processes may use it at the same time;
// among them, sessions have IDs of their own. A database of a single user has one session, as far
// as pages can tell: all of its sessions have the ID 0 and see each other's changes at once, so only
// one of them at a time has any that aren't committed.
class TKRVDiskDatabaseData : public TKRVDatabaseData, private RecursiveLock::Watcher {
 public:
  // `settings` say how CreateDatabase makes the file.
  TKRVDiskDatabaseData(std::string_view fileName, const TKRVLocalSession& settings);
  ~TKRVDiskDatabaseData() override;

  void KeepOthersOut() override;

  // Throws (OtherUserMode, PasswordWrong, TooManyConnections).
  void ConnectSession(TKRVLocalSession& session) override;
  void DisconnectSession(TKRVLocalSession& session) override;  // its transaction is rolled back
  void CreateDatabase() override;
  void MarkComplete() override { Pages().SetComplete(true); }
  std::vector<std::string> GetTablesList() override;
  int64_t StartInFile() const override { return pages_ ? pages_->StartInFile() : 0; }
  int32_t GetNextObjectID() override;
  void EndWait(TKRVLockID session) override;
  void NoteChange(const TKRVLocalSession& session, const std::string& table) override;
  void Commit(TKRVSessionID session,
              bool flushBuffers) override;  // CommitLocksFailed when tables can't be locked
  void Rollback(TKRVSessionID session) override;
  void FlushBuffers() override { Pages().File().FlushFileBuffers(); }

  bool SaveLastCommit(TKRVStream& copy, const std::function<bool()>& goesOn) override;
  void TruncateFreeTail() override;
  void OpenTable(std::string_view name, TKRVTableListUse use,
                 const std::function<void(TKRVTableData*)>& open) override;
  bool ExchangeNames(TKRVLocalCursor& first, TKRVLocalCursor& second) override;

  TKRVDiskPageManager& Pages();  // DatabaseNotOpened while no session is connected
  TKRVDatabaseTableLockManager& Locks() { return locks_; }
  TKRVRecordPageOwners& RecordPageOwners() { return *recordPageOwners_; }
  TKnownTableDefinitions& KnownDefinitions() { return knownDefinitions_; }  // with the lock
  int32_t MaxConnections() const {
    const int32_t known = sessionsFile_->MaxConnections();
    return known > 0 ? known : maxConnections_;
  }

  // Scope guard that keeps all other processes from creating, deleting and renaming tables, and brings the list of
  // tables up to date. With Changing, it also keeps them from opening tables. It nests, but for Changing within
  // Reading. Reading takes no lock in the file where no other process can change that: a process that holds commits off
  // would wait for one that has the lock and waits to commit, a deadlock.
  class TablesLock {
   public:
    using enum TKRVTableListUse;
    TablesLock(TKRVDiskDatabaseData& database, TKRVTableListUse use);  // DatabaseTablesLocked
    ~TablesLock();
    TablesLock(const TablesLock&) = delete;
    TablesLock& operator=(const TablesLock&) = delete;

    TKRVTableListFile& List() const { return *database_.tableList_; }

    // Commits the list and all else that the system session changed, or takes it back.
    void Commit() const;
    void Cancel() const;

   private:
    TKRVDiskDatabaseData& database_;
    const bool isNeeded_;
  };

 protected:
  std::unique_ptr<TKRVTableData> CreateTableData(std::string_view name) override;

 private:
  void OpenFile(TKRVLocalSession& session);
  void OpenSystemFiles();
  void CloseFile();
  void PrepareForChanges();
  void FreeLostPages();
  void BeforeRelease(bool isAwaited) noexcept override;
  void AwaitReadersOfChanges();
  [[noreturn]] void RaiseCommitLocksFailed(int32_t locksPage);
  void EndTransactionLocks(TKRVSessionID session);

  TKRVPassword password_;
  int32_t pageSize_, pagesPerExtent_, maxConnections_;
  const bool startsIncomplete_;
  std::optional<bool> multiUserWanted_;  // by all sessions but copies, which join in either way
  bool needsRepair_ = false, isCutShort_ = false;

  std::unique_ptr<TKRVDiskPageManager> pages_;
  std::unique_ptr<TKRVActiveSessionsFile> sessionsFile_;
  std::unique_ptr<TKRVTableListFile> tableList_;
  std::unique_ptr<TKRVRecordPageOwners> recordPageOwners_;
  TKRVDatabaseTableLockManager locks_;
  TKnownTableDefinitions knownDefinitions_;
  int tablesLocks_ = 0;
  std::chrono::steady_clock::time_point othersKeptOutSince_;

  // The tables that transactions have changed so far. They are noted by name, as a table's object
  // may be replaced by another one.
  struct ChangedTable {
    TKRVSessionID session;
    TKRVLockID lockID;
    std::string name;
    bool operator==(const ChangedTable&) const = default;
  };
  std::vector<ChangedTable> changedTables_;
};

}  // namespace krv
