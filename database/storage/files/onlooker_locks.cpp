#include "onlooker_locks.h"

#include "disk_table.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

TKRVOnlookerLocks::TKRVOnlookerLocks(TKRVDiskTableData& table)
    : TKRVProcessLocks(table), diskTable_(table) {}

TKRVLockAnswer TKRVOnlookerLocks::LockTable(TKRVLockID session, TKRVTableLockType type) {
  TKRVDiskPageManager& pages = diskTable_.DiskPages();
  if (type == TKRVTableLockType::Read && !pages.HoldOffCommits()) return TKRVLockAnswer::Busy;
  try {
    pages.CheckForCommitsOfOthers();
    if (!diskTable_.IsCurrent())
      throw EKRVException(errors::TableReplaced,
                          "The table was deleted or replaced by the program that changes the "
                          "database. Close the table and open it again");
  } catch (const EKRVException&) {
    UnlockTable(session, type, false);
    throw;
  }
  return TKRVLockAnswer::Locked;
}

void TKRVOnlookerLocks::UnlockTable(TKRVLockID, TKRVTableLockType type, bool) {
  if (type == TKRVTableLockType::Read) diskTable_.DiskPages().AllowCommits();
}

}  // namespace krv
