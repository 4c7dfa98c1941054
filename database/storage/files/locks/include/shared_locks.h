// The locks on a table of a file that several processes share. Whoever gets one then sees what the others have
// committed before they let theirs go.
#pragma once

#include <cstdint>

#include "table_lock_manager.h"
#include "table_locks.h"
#include "table_locks_file.h"

namespace krv {

class TKRVSharedLocks final : public TKRVTableLocks {
 public:
  TKRVSharedLocks(TKRVTableData& table, TKRVDatabaseTableLockManager& manager,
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

}  // namespace krv
