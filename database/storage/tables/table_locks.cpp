#include "table_locks.h"

#include "retry.h"
#include "table_data.h"

namespace krv {
namespace {

constexpr int kRecordTries = 15, kRecordDelayMs = 100;

// The last answer of `lock`, which is asked until it isn't Busy.
TKRVLockAnswer WaitFor(int tries, int delayMs, auto lock) {
  TKRVLockAnswer answer;
  RetryUnlocked(tries, std::chrono::milliseconds(delayMs), [&] {
    answer = lock();
    return answer != TKRVLockAnswer::Busy;
  });
  return answer;
}

}  // namespace

void RequireEnd(TKRVThreadWaits::Answer answer) {
  if (answer == TKRVThreadWaits::Answer::IsForItself)
    throw EKRVException(errors::ChangedByOtherConnection,
                        "Another connection of this program is in a transaction. End that first");
  if (answer == TKRVThreadWaits::Answer::IsInCircle)
    throw EKRVException(errors::WaitInCircle,
                        "This transaction and another one wait for each other's tables. Undo this "
                        "one with ROLLBACK and run it again");
}

bool TKRVTableLocks::WaitForTable(int32_t session, TKRVTableLockType type, int tries, int delayMs) {
  return AskForTable(session, type, tries, delayMs) == TKRVLockAnswer::Locked;
}

TKRVLockAnswer TKRVTableLocks::AskForTable(int32_t session, TKRVTableLockType type, int tries,
                                           int delayMs) {
  struct Waiting {
    TKRVTableLocks& locks;
    const int32_t session;
    bool isTold = false;
    ~Waiting() {
      if (isTold) locks.EndWait(session);
    }
  } waiting{*this, session};
  // It would wait for the scan that has called it.
  if (type != TKRVTableLockType::Open && type != TKRVTableLockType::Read) table_.RequireNoHandler();
  const TKRVLockAnswer last = WaitFor(tries, delayMs, [&] {
    const TKRVLockAnswer answer = LockTable(session, type);
    if (answer == TKRVLockAnswer::Busy && tries > 0) {
      waiting.isTold = true;
      RequireEnd(Await(session, type));
    }
    return answer;
  });
  if (last == TKRVLockAnswer::Busy && tries > 0) Explain(session, type);
  return last;
}

TKRVCursorStatus TKRVTableLocks::WaitForRecord(int32_t session, TKRVTableLockType type,
                                               TKRVRecordID record, bool isForEdit) {
  const int tableTries = isForEdit ? kRecordTries : 900;
  TKRVCursorStatus status = csOk;
  WaitFor(kRecordTries, kRecordDelayMs, [&] {
    TKRVLockAnswer answer = AskForTable(session, type, tableTries, 100);
    status = answer == TKRVLockAnswer::Refused ? csEditsAnother : csTableLocked;
    if (answer != TKRVLockAnswer::Locked) return TKRVLockAnswer::Refused;
    try {
      answer = LockRecord(session, record);
      status = answer == TKRVLockAnswer::Refused ? csEditsAnother : csRecordLocked;
    } catch (...) {
      UnlockTable(session, type);
      throw;
    }
    if (answer == TKRVLockAnswer::Locked)
      status = csOk;
    else
      UnlockTable(session, type);
    return answer;
  });
  return status;
}

bool TKRVTableLocks::WaitForEditor(int32_t session, TKRVRecordID record) {
  return WaitFor(kRecordTries, kRecordDelayMs, [&] {
           return IsRecordLocked(session, record) ? TKRVLockAnswer::Busy : TKRVLockAnswer::Locked;
         }) == TKRVLockAnswer::Locked;
}

void TKRVOperationLock::Take() {
  constexpr int kTries = 2250, kDelayMs = 40;
  isHeld_ = locks_.WaitForTable(session_, type_, kTries, kDelayMs);
  isRefused_ = !isHeld_;
}

void TKRVOperationLock::Fail(int32_t code) {
  throw EKRVException(code, GetCursorStatusText(csTableLocked));
}

}  // namespace krv
