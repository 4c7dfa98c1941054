// Scope guard that locks a table for reading while it is copied, so that the copy never has half of
// a transaction.
#pragma once

#include <exception>

#include "cursor.h"
#include "krv_exception.h"
#include "native_errors.h"

namespace krv {

class TTableReadLock {
 public:
  // Throws (CopyTableLocked) when others have been changing the table for too long.
  explicit TTableReadLock(TKRVLocalCursor& cursor) : cursor_(cursor) {
    if (!cursor.LockTable(TKRVTableLockType::Read))
      throw EKRVException::CreateFmt(errors::CopyTableLocked,
                                     "Cannot copy table '%s'. Table is locked", cursor.TableName);
  }
  ~TTableReadLock() {
    try {
      cursor_.UnlockTable(TKRVTableLockType::Read);
    } catch (const std::exception&) {
      // The lock ends with the session at the latest.
    }
  }
  TTableReadLock(const TTableReadLock&) = delete;

 private:
  TKRVLocalCursor& cursor_;
};

}  // namespace krv
