// The table locks of an onlooker: a process that only reads a file which another one has open as its single user. That
// one takes no table locks, so the onlooker holds off its commits while it reads.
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
