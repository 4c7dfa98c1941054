// The locks on a table of a file that other processes use too. Whoever gets one then sees what the others have
// committed before they let theirs go.
#pragma once

#include <cstdint>

#include "process_locks.h"
#include "table_lock_manager.h"

namespace krv {

class TKRVDiskTableData;

// Several processes share the file: the locks are there.
class TKRVFileLocks final : public TKRVTableLocks {
 public:
  TKRVFileLocks(TKRVTableData& table, TKRVDatabaseTableLockManager& manager,
                const TKRVTableLocksFile& file)
      : TKRVTableLocks(table), manager_(manager), file_(file) {}

  TKRVLockAnswer LockTable(int32_t session, TKRVTableLockType type) override;
  void UnlockTable(int32_t session, TKRVTableLockType type, bool onlyIfHeld) override {
    manager_.UnlockTable(session, type, file_, onlyIfHeld);
  }
  TKRVLockAnswer LockRecord(int32_t session, TKRVRecordID record) override {
    return manager_.LockRecord(session, file_, record);
  }
  void UnlockRecord(int32_t session, TKRVRecordID) override {
    manager_.UnlockRecord(session, file_);
  }

  // Others may take a lock at any moment.
  bool IsFree(int32_t, TKRVTableLockType) const override { return false; }
  bool IsRecordLocked(int32_t session, TKRVRecordID record) override {
    return manager_.IsRecordLocked(session, file_, record);
  }
  bool IsOnlyEditor(int32_t session) override { return manager_.IsOnlyEditor(session, file_); }

  TKRVThreadWaits::Answer Await(int32_t session, TKRVTableLockType type, bool) override {
    return manager_.Await(session, type, file_);
  }
  void EndWait(int32_t session) override { manager_.EndWait(session); }

 private:
  TKRVDatabaseTableLockManager& manager_;
  const TKRVTableLocksFile file_;
};

// The file has a single user elsewhere, who takes no locks of tables. This process only reads, and holds his
// commits off as long as it does.
class TKRVOnlookerLocks final : public TKRVProcessLocks {
 public:
  explicit TKRVOnlookerLocks(TKRVDiskTableData& table);

  TKRVLockAnswer LockTable(int32_t session, TKRVTableLockType type) override;
  void UnlockTable(int32_t session, TKRVTableLockType type, bool onlyIfHeld) override;
  bool IsFree(int32_t, TKRVTableLockType) const override { return false; }
  TKRVThreadWaits::Answer Await(int32_t, TKRVTableLockType, bool) override {
    return TKRVThreadWaits::Answer::GoOn;
  }

 private:
  TKRVDiskTableData& diskTable_;
};

}  // namespace krv
