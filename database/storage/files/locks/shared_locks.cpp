#include "shared_locks.h"

#include "krv_exception.h"

namespace krv {

TKRVLockAnswer TKRVSharedLocks::LockTable(TKRVLockID session, TKRVTableLockType type) {
  const bool mayHaveChanged = !manager_.KeepsWritersOut(SlotOf(session), file_);
  const TKRVLockAnswer answer = manager_.LockTable(SlotOf(session), type, file_);
  if (answer != TKRVLockAnswer::Locked || !mayHaveChanged) return answer;
  try {
    file_.Pages().CheckForCommitsOfOthers();
  } catch (const EKRVException&) {
    manager_.UnlockTable(SlotOf(session), type, file_);
    throw;
  }
  return answer;
}

TKRVCursorStatus TKRVSharedLocks::BeginEdit(const TKRVBaseSession& session, TKRVRecordID record) {
  const auto type =
      session.InTransaction ? TKRVTableLockType::Transaction : TKRVTableLockType::Edit;
  return WaitForRecord(session.LockID, type, record);
}

// A transaction may have begun or ended since: its own lock stays to its end.
void TKRVSharedLocks::EndEdit(TKRVLockID session, TKRVRecordID record) {
  UnlockRecord(session, record);
  UnlockTable(session, TKRVTableLockType::Edit, true);
}

}  // namespace krv
