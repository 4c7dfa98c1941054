// The locks on a table in a file that several processes share. Whoever takes one also looks for commits of other
// processes, and so sees what they committed before they released theirs.
#pragma once

#include "table_lock_manager.h"
#include "table_locks.h"
#include "table_locks_file.h"

namespace krv {

class TKRVSharedLocks final : public TKRVTableLocks {
 public:
  TKRVSharedLocks(TKRVTableData& table, TKRVDatabaseTableLockManager& manager,
                  const TKRVTableLocksFile& file)
      : TKRVTableLocks(table), manager_(manager), file_(file) {}

  TKRVLockAnswer LockTable(TKRVLockID session, TKRVTableLockType type) override;
  void UnlockTable(TKRVLockID session, TKRVTableLockType type, bool onlyIfHeld) override {
    manager_.UnlockTable(SlotOf(session), type, file_, onlyIfHeld);
  }
  TKRVCursorStatus BeginEdit(const TKRVBaseSession& session, TKRVRecordID record) override;
  void EndEdit(TKRVLockID session, TKRVRecordID record) override;
  TKRVLockAnswer LockRecord(TKRVLockID session, TKRVRecordID record) override {
    return manager_.LockRecord(SlotOf(session), file_, record);
  }
  void UnlockRecord(TKRVLockID session, TKRVRecordID) override {
    manager_.UnlockRecord(SlotOf(session), file_);
    TKRVThreadWaits::WakeAfterEdit();
  }

  // Others may take a lock at any moment.
  bool IsFree(TKRVLockID, TKRVTableLockType) const override { return false; }
  std::vector<TKRVHolder> FindEditors(TKRVLockID session, TKRVRecordID record) override {
    return manager_.FindEditors(SlotOf(session), file_, record);
  }
  bool IsOnlyEditor(TKRVLockID session) override {
    return manager_.IsOnlyEditor(SlotOf(session), file_);
  }

  TKRVThreadWaits::Answer Await(TKRVLockID session, TKRVTableLockType type, bool) override {
    return manager_.Await(SlotOf(session), type, file_);
  }
  void EndWait(TKRVLockID session) override { manager_.EndWait(SlotOf(session)); }

 private:
  TKRVDatabaseTableLockManager& manager_;
  const TKRVTableLocksFile file_;
};

}  // namespace krv
