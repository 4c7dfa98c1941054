// The locks that sessions have on one table and on its records. Each table has an object of one kind:
//
//   TKRVProcessLocks    the sessions of this process are alone: tables in memory, files of a single user
//   TKRVSharedLocks     other processes share the file, and find the locks there
//   TKRVOnlookerLocks   the file belongs to a single user elsewhere, and this process only reads it
//
// Callers hold the lock of the database. Who has to wait leaves that to other threads between his tries.
#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

#include "cursor.h"
#include "record_buffer.h"
#include "retry.h"
#include "table_lock_type.h"
#include "thread_waits.h"

namespace krv {

class TKRVTableData;

// Throws when the one that waits has to give up: ChangedByOtherConnection if its thread waits for itself,
// WaitInCircle if several wait for each other. It has to undo its transaction.
void RequireEnd(TKRVThreadWaits::Answer answer);

class TKRVTableLocks {
 public:
  explicit TKRVTableLocks(TKRVTableData& table) : table_(table) {}
  virtual ~TKRVTableLocks() = default;
  TKRVTableLocks(const TKRVTableLocks&) = delete;
  TKRVTableLocks& operator=(const TKRVTableLocks&) = delete;

  // One try each. A session may lock a table again, and then unlocks it as often.
  virtual TKRVLockAnswer LockTable(TKRVLockID session, TKRVTableLockType type) = 0;
  virtual void UnlockTable(TKRVLockID session, TKRVTableLockType type, bool onlyIfHeld = false) = 0;
  virtual TKRVLockAnswer LockRecord(TKRVLockID session, TKRVRecordID record) = 0;
  virtual void UnlockRecord(TKRVLockID session, TKRVRecordID record) = 0;  // if it is locked

  // They try until the `limit` is over, and are false then. WaitInCircle when this session and another
  // one wait for each other: it has to undo its transaction. Who edits a record and waits for this session is waited
  // for no longer.
  bool WaitForTable(TKRVLockID session, TKRVTableLockType type,
                    std::chrono::milliseconds limit = kLongestWait);
  bool WaitForEditor(TKRVLockID session, TKRVRecordID record);  // until nobody else has locked it
  // Locks the record, and the table with a lock of this type. The table lock is released between
  // tries, because the record's editor needs it to finish. Returns csOk, csTableLocked,
  // csRecordLocked, or csEditsAnother when the session edits a record already.
  TKRVCursorStatus WaitForRecord(TKRVLockID session, TKRVTableLockType type, TKRVRecordID record);

  // Around the time in which a user edits a record. The answers are those of WaitForRecord.
  virtual TKRVCursorStatus BeginEdit(const TKRVBaseSession& session, TKRVRecordID record) = 0;
  virtual void EndEdit(TKRVLockID session, TKRVRecordID record) = 0;

  // Questions, which change nothing.
  //
  // Whether nobody else is in the way of such a lock, nor can be while the caller has the lock of the database.
  virtual bool IsFree(TKRVLockID session, TKRVTableLockType type) const = 0;
  virtual std::vector<TKRVHolder> FindEditors(TKRVLockID session, TKRVRecordID record) = 0;
  bool IsRecordLocked(TKRVLockID session, TKRVRecordID record) {  // by somebody else
    return !FindEditors(session, record).empty();
  }
  // Whether nobody else has locked a record, or can while the session has the lock of a transaction.
  virtual bool IsOnlyEditor(TKRVLockID session) = 0;

  // For a statement that gives up this try when another one edits the record, and has to tell for whom it waits:
  // see TKRVThreadWaits.
  bool HasToAwaitEditor(TKRVLockID session, TKRVRecordID record);

  // For a session that waits: between two tries, and at the end. Others may let it go first then. Of a circle of
  // waits, one that may not give up is the last to be told.
  virtual TKRVThreadWaits::Answer Await(TKRVLockID session, TKRVTableLockType type,
                                        bool mayGiveUp = true) = 0;
  virtual void EndWait(TKRVLockID session) = 0;

  // What the sessions of a process that are alone with a file have to know of each other: whether one has locks,
  // besides those of an open table, and that it ends, with its locks.
  virtual bool HasLocks(TKRVLockID /*session*/) const { return false; }
  virtual void EndSession(TKRVLockID /*session*/) {}

 protected:
  // After the last try: may raise what was in the way, when that says more than that the table is locked.
  virtual void Explain(TKRVLockID /*session*/, TKRVTableLockType /*type*/) const {}

  TKRVTableData& table_;

 private:
  TKRVLockAnswer AskForTable(TKRVLockID session, TKRVTableLockType type,
                             std::chrono::milliseconds limit);
};

// A lock of the table for one operation, during which its caller holds the database's lock: where nobody else's
// can be in the way, that is all it takes. Only filters may run other code, which needs a lock that others see.
// That of a transaction stays until its end.
class TKRVOperationLock {
 public:
  TKRVOperationLock(TKRVTableLocks& locks, const TKRVCursor& cursor, TKRVTableLockType type,
                    std::chrono::milliseconds limit = kLongestWait)
      : locks_(locks), session_(cursor.Session->LockID), type_(type) {
    if (cursor.IsFiltered() || !locks.IsFree(session_, type)) Take(limit);
  }
  ~TKRVOperationLock() {
    if (isHeld_ && type_ != TKRVTableLockType::Transaction) Release();
  }
  TKRVOperationLock(const TKRVOperationLock&) = delete;
  TKRVOperationLock& operator=(const TKRVOperationLock&) = delete;

  explicit operator bool() const { return !isRefused_; }
  void Require(int32_t code) const {  // raises `code` when the table stays locked
    if (isRefused_) Fail(code);
  }

 private:
  void Take(std::chrono::milliseconds limit);
  void Release() noexcept;
  [[noreturn]] static void Fail(int32_t code);

  TKRVTableLocks& locks_;
  const TKRVLockID session_;
  const TKRVTableLockType type_;
  bool isHeld_ = false, isRefused_ = false;
};

}  // namespace krv
