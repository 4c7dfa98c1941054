#include "file_locks.h"

#include "disk_table.h"
#include "krv_exception.h"

namespace krv {

TKRVLockAnswer TKRVFileLocks::LockTable(int32_t session, TKRVTableLockType type) {
  const bool mayHaveChanged = !manager_.KeepsWritersOut(session, file_);
  const TKRVLockAnswer answer = manager_.LockTable(session, type, file_);
  if (answer != TKRVLockAnswer::Locked || !mayHaveChanged) return answer;
  try {
    file_.Pages().CheckForCommitsOfOthers();
  } catch (const EKRVException&) {
    manager_.UnlockTable(session, type, file_);
    throw;
  }
  return answer;
}

TKRVOnlookerLocks::TKRVOnlookerLocks(TKRVDiskTableData& table)
    : TKRVProcessLocks(table), diskTable_(table) {}

TKRVLockAnswer TKRVOnlookerLocks::LockTable(int32_t session, TKRVTableLockType type) {
  TKRVDiskPageManager& pages = diskTable_.DiskPages();
  if (type == TKRVTableLockType::Read && !pages.HoldOffCommits()) return TKRVLockAnswer::Busy;
  try {
    pages.CheckForCommitsOfOthers();
    if (!diskTable_.IsCurrent(session))
      throw EKRVException(errors::TableReplaced,
                          "The table was deleted or replaced by the program that changes the "
                          "database. Close the table and open it again");
  } catch (const EKRVException&) {
    UnlockTable(session, type, false);
    throw;
  }
  return TKRVLockAnswer::Locked;
}

void TKRVOnlookerLocks::UnlockTable(int32_t, TKRVTableLockType type, bool) {
  if (type == TKRVTableLockType::Read) diskTable_.DiskPages().AllowCommits();
}

}  // namespace krv
