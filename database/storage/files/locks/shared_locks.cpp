#include "shared_locks.h"

#include "krv_exception.h"

namespace krv {

TKRVLockAnswer TKRVSharedLocks::LockTable(int32_t session, TKRVTableLockType type) {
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

}  // namespace krv
