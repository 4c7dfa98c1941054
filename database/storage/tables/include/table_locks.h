// The locks that sessions have on one table and on its records. Each table has an object of one kind:
//
//   TKRVProcessLocks    the sessions of this process are alone: tables in memory, files of a single user
//   TKRVSharedLocks     other processes share the file, and find the locks there
//   TKRVOnlookerLocks   the file belongs to a single user elsewhere, and this process only reads it
//
// Callers hold the lock of the database. A session that has to wait releases it between two tries.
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

// Throws when a waiting session has to give up: ChangedByOtherConnection if its thread waits for itself, WaitInCircle
// on a deadlock. The session must then roll back its transaction.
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

  // Try until the `limit` is over, and then return false. Throw WaitInCircle on a deadlock with another session: this
  // one must then roll back its transaction. The wait for an editor also ends when that waits for this session.
  bool WaitForTable(TKRVLockID session, TKRVTableLockType type,
                    std::chrono::milliseconds limit = kLongestWait);
  bool WaitForEditor(TKRVLockID session, TKRVRecordID record);  // until nobody else has locked it
  // Locks the record, and the table with a lock of this type. The table lock is released between
  // tries, because the record's editor needs it to finish. Returns csOk, csTableLocked,
  // csRecordLocked, or csEditsAnother when the session edits a record already.
  TKRVCursorStatus WaitForRecord(TKRVLockID session, TKRVTableLockType type, TKRVRecordID record);

  // Lock a record while a user edits it. The results are those of WaitForRecord.
  virtual TKRVCursorStatus BeginEdit(const TKRVBaseSession& session, TKRVRecordID record) = 0;
  virtual void EndEdit(TKRVLockID session, TKRVRecordID record) = 0;

  // Questions, which change nothing.
  //
  // Whether no other session has a lock that excludes this one, or can get one while the caller holds the lock of the
  // database.
  virtual bool IsFree(TKRVLockID session, TKRVTableLockType type) const = 0;
  virtual std::vector<TKRVHolder> FindEditors(TKRVLockID session, TKRVRecordID record) = 0;
  bool IsRecordLocked(TKRVLockID session, TKRVRecordID record) {  // by somebody else
    return !FindEditors(session, record).empty();
  }
  // Whether no other session has locked a record, or can while this one has the lock of a transaction.
  virtual bool IsOnlyEditor(TKRVLockID session) = 0;

  // For a statement that releases its locks when another session edits the record. Returns true then, and reports the
  // editors to TKRVThreadWaits.
  bool HasToAwaitEditor(TKRVLockID session, TKRVRecordID record);

  // For a waiting session: call Await after each failed try, and EndWait at the end. Meanwhile, others may let the
  // session go first. With `mayGiveUp` false, this wait is the last choice as the victim of a deadlock.
  virtual TKRVThreadWaits::Answer Await(TKRVLockID session, TKRVTableLockType type,
                                        bool mayGiveUp = true) = 0;
  virtual void EndWait(TKRVLockID session) = 0;

  // For sessions that have a file alone with this process. HasLocks tells whether the session has locks besides those
  // of open tables; EndSession releases all its locks.
  virtual bool HasLocks(TKRVLockID /*session*/) const { return false; }
  virtual void EndSession(TKRVLockID /*session*/) {}

 protected:
  // Called after the last try. May throw the reason, when that says more than that the table is locked.
  virtual void Explain(TKRVLockID /*session*/, TKRVTableLockType /*type*/) const {}

  TKRVTableData& table_;

 private:
  TKRVLockAnswer AskForTable(TKRVLockID session, TKRVTableLockType type,
                             std::chrono::milliseconds limit);
};

// Scope guard with a table lock for one operation, during which its caller holds the lock of the database. If no
// other session's lock can be in the way, the table lock isn't taken. Only while records are tested may others use the
// database (TKRVTableData::TestCopies): they have to see the lock of a search. The lock of a transaction stays until its
// end.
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

  // Takes the lock also if nobody's is in the way, so that others see it. False if somebody waits for the table, who
  // would have to go first.
  bool Show() { return isHeld_ || (isHeld_ = locks_.WaitForTable(session_, type_, kOneTry)); }
  void Take(std::chrono::milliseconds limit);  // waits for its turn

  explicit operator bool() const { return !isRefused_; }
  void Require(int32_t code) const {  // raises `code` when the table stays locked
    if (isRefused_) Fail(code);
  }

 private:
  void Release() noexcept;
  [[noreturn]] static void Fail(int32_t code);

  TKRVTableLocks& locks_;
  const TKRVLockID session_;
  const TKRVTableLockType type_;
  bool isHeld_ = false, isRefused_ = false;
};

}  // namespace krv
