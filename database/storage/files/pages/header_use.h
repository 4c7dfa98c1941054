// Scope guard for the database lock, a byte in the file, under which its header and maps of free pages are used.
// HoldOffCommits and KeepOthersOut (disk_page_manager.h) hold the same lock for whole statements.
#pragma once

#include "database_header.h"
#include "disk_page_manager.h"
#include "krv_exception.h"
#include "retry.h"

namespace krv {

// Finish() writes what changed; without it the changes are dropped. Nested guards join the outermost.
class TKRVDiskPageManager::HeaderUse {
 public:
  enum Lock { ForOthers, Always, ForCommit };

  HeaderUse(TKRVDiskPageManager& manager, int32_t errorCode, Lock lock = ForOthers)
      : manager_(manager),
        locked_(manager.headerUses_ == 0 && (lock != ForOthers || !manager.soleWriter_)),
        isShown_(locked_ && !manager.areOthersKeptOut_),
        isForCommit_(lock == ForCommit) {
    if (locked_) {
      TKRVDatabaseFile& file = *manager.file_;
      const int64_t byte = manager.start_ + DatabaseLayout::kDatabaseLock;
      if (isShown_ && !file.LockByte(byte) && !WaitForLock(byte))
        throw EKRVException(errorCode, "Database is locked");
      try {
        if (!manager.soleWriter_) manager.ReadHeader();
        manager.TakeBackWhatOthersLeft();
        // Taken only now: with this lock held, a commit that a killed process left unfinished would
        // look like one that goes on.
        if (isForCommit_ && isShown_ &&
            !file.LockByte(manager.start_ + DatabaseLayout::kCommitLock))
          throw EKRVException(errorCode, "Database is locked");
      } catch (...) {
        if (isShown_) file.UnlockByte(byte);
        throw;
      }
    }
    ++manager.headerUses_;
  }

  ~HeaderUse() {
    --manager_.headerUses_;
    if (!isShown_) return;
    if (isForCommit_) manager_.file_->UnlockByte(manager_.start_ + DatabaseLayout::kCommitLock);
    manager_.file_->UnlockByte(manager_.start_ + DatabaseLayout::kDatabaseLock);
    manager_.releaseNotices_.Send(DatabaseLayout::kDatabaseLock);
  }

  void Finish() {
    if (!locked_) return;
    manager_.WriteFreeSpace();
    manager_.end_.Cut();
  }

 private:
  // Programs that only read a single user's file may hold commits off in turns without end. So a commit requests to go
  // first, and other uses do so after some tries.
  bool WaitForLock(int64_t byte) const {
    constexpr int kShortWait = 8;  // tries
    TKRVDatabaseFile& file = *manager_.file_;
    const int64_t request = manager_.start_ + DatabaseLayout::kCommitRequest;
    bool isTold = isForCommit_ && file.LockByte(request);
    int tries = 0;
    const bool isLocked = RetryWithSleep(kLongestWait, [&] {
      if (file.LockByte(byte)) return true;
      if (!isTold && !manager_.readOnly_ && ++tries > kShortWait) isTold = file.LockByte(request);
      manager_.releaseNotices_.Expect(DatabaseLayout::kDatabaseLock);
      return false;
    });
    if (isTold) file.UnlockByte(request);
    return isLocked;
  }

  TKRVDiskPageManager& manager_;
  const bool locked_, isShown_;
  const bool isForCommit_;
};

}  // namespace krv
