// The locks on a table of a file that has a single user elsewhere, who takes no locks of tables. This process only
// reads, and holds his commits off as long as it does.
#pragma once

#include "process_locks.h"

namespace krv {

class TKRVDiskTableData;

class TKRVOnlookerLocks final : public TKRVProcessLocks {
 public:
  explicit TKRVOnlookerLocks(TKRVDiskTableData& table);

  TKRVLockAnswer LockTable(TKRVLockID session, TKRVTableLockType type) override;
  void UnlockTable(TKRVLockID session, TKRVTableLockType type, bool onlyIfHeld) override;
  bool IsFree(TKRVLockID, TKRVTableLockType) const override { return false; }
  TKRVThreadWaits::Answer Await(TKRVLockID, TKRVTableLockType, bool) override {
    return TKRVThreadWaits::Answer::GoOn;
  }

 private:
  TKRVDiskTableData& diskTable_;
};

}  // namespace krv
