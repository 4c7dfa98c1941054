/*
 * Gets locks on tables and records by asking again until the answer is no longer Busy or a time
 * limit ends. Longer waits are announced, so that threads waiting for each other are told so
 * instead of using up the limit. WaitForRecord joins both kinds: it takes the table first, then
 * the record, and gives the table back between tries. TKRVOperationLock keeps the outcome of one
 * table request.
 */
#include "table_locks.h"

#include <utility>

#include "native_errors.h"
#include "retry.h"
#include "table_data.h"

namespace krv {
namespace {

// Calls `lock` until it doesn't return Busy, or the limit is over. Returns its last answer.
TKRVLockAnswer WaitFor(std::chrono::milliseconds limit, auto lock) {
  TKRVLockAnswer answer;
  RetryUnlocked(limit, [&] {
    answer = lock();
    return answer != TKRVLockAnswer::Busy;
  });
  return answer;
}

// WaitFor for a `lock` that fails while others edit a record, and reports these editors. Returns Refused on a
// deadlock, when they wait for this thread.
TKRVLockAnswer WaitForEditors(auto lock) {
  bool isTold = false;
  // Ends an announced wait on every way out, also when `lock` throws. It refers to isTold, so it
  // sees the last value.
  const struct WaitEnd {
    const bool& isTold;
    ~WaitEnd() {
      if (isTold) TKRVThreadWaits::End();
    }
  } end{isTold};
  return WaitFor(kLongestWaitForEditor, [&] {
    if (isTold && TKRVThreadWaits::DoEditorsWait()) return TKRVLockAnswer::Refused;
    // An answer other than Busy on the first try restores false below, so End isn't called; after
    // an earlier Busy it stays true.
    const bool wasTold = std::exchange(isTold, true);  // also if this fails after it has told
    const TKRVLockAnswer answer = lock();
    if (answer == TKRVLockAnswer::Busy)
      TKRVThreadWaits::Pause();
    else
      isTold = wasTold;
    return answer;
  });
}

}  // namespace

// Any other answer returns normally, and the caller goes on waiting.
void RequireEnd(TKRVThreadWaits::Answer answer) {
  if (answer == TKRVThreadWaits::Answer::IsForItself)
    throw EKRVException(errors::ChangedByOtherConnection,
                        "Another connection of this program is in a transaction. End that first");
  if (answer == TKRVThreadWaits::Answer::IsInCircle)
    throw EKRVException(errors::WaitInCircle,
                        "This transaction and another one wait for each other's tables. Undo this "
                        "one with ROLLBACK and run it again");
}

bool TKRVTableLocks::WaitForTable(TKRVLockID session, TKRVTableLockType type,
                                  std::chrono::milliseconds limit) {
  return AskForTable(session, type, limit) == TKRVLockAnswer::Locked;
}

TKRVLockAnswer TKRVTableLocks::AskForTable(TKRVLockID session, TKRVTableLockType type,
                                           std::chrono::milliseconds limit) {
  struct Waiting {
    TKRVTableLocks& locks;
    const TKRVLockID session;
    bool isTold = false;
    ~Waiting() {
      if (isTold) locks.EndWait(session);
    }
  } waiting{*this, session};
  // The handler of a filter would wait for the scan that has called it.
  if (type != TKRVTableLockType::Open && type != TKRVTableLockType::Read) table_.RequireNoHandler();
  const TKRVLockAnswer last = WaitFor(limit, [&] {
    const TKRVLockAnswer answer = LockTable(session, type);
    if (answer == TKRVLockAnswer::Busy && limit > kOneTry) {
      // Set before Await, so that ~Waiting also ends the wait when Await or RequireEnd throws.
      waiting.isTold = true;
      RequireEnd(Await(session, type));
    }
    return answer;
  });
  if (last == TKRVLockAnswer::Busy && limit > kOneTry) Explain(session, type);
  return last;
}

// On csOk the session keeps both locks. Example: if LockRecord answers Busy, then Locked, the
// table is locked, unlocked and locked again, and status goes from csRecordLocked to csOk.
TKRVCursorStatus TKRVTableLocks::WaitForRecord(TKRVLockID session, TKRVTableLockType type,
                                               TKRVRecordID record) {
  TKRVCursorStatus status = csOk;
  WaitForEditors([&] {
    TKRVLockAnswer answer = AskForTable(session, type, kLongestWait);
    status = answer == TKRVLockAnswer::Refused ? csEditsAnother : csTableLocked;
    // AskForTable has already waited, so even a Busy table becomes Refused here, which stops the
    // outer loop. The caller learns the reason from status.
    if (answer != TKRVLockAnswer::Locked) return TKRVLockAnswer::Refused;
    try {
      answer = LockRecord(session, record);
      status = answer == TKRVLockAnswer::Refused ? csEditsAnother : csRecordLocked;
    } catch (...) {
      UnlockTable(session, type);
      throw;
    }
    if (answer == TKRVLockAnswer::Locked) {
      status = csOk;
      return answer;
    }
    HasToAwaitEditor(session, record);
    // Holding the table during the pause could keep out the very editors this waits for.
    UnlockTable(session, type);
    return answer;
  });
  // When a deadlock ends the loop before another try, this is still csRecordLocked from the last
  // one.
  return status;
}

// Takes no lock itself. False means that the limit is over or the editors wait for this thread.
bool TKRVTableLocks::WaitForEditor(TKRVLockID session, TKRVRecordID record) {
  return WaitForEditors([&] {
           return HasToAwaitEditor(session, record) ? TKRVLockAnswer::Busy : TKRVLockAnswer::Locked;
         }) == TKRVLockAnswer::Locked;
}

bool TKRVTableLocks::HasToAwaitEditor(TKRVLockID session, TKRVRecordID record) {
  std::vector<TKRVHolder> editors = FindEditors(session, record);
  if (editors.empty()) return false;
  TKRVThreadWaits::AwaitEditors(std::move(editors));
  return true;
}

void TKRVOperationLock::Take(std::chrono::milliseconds limit) {
  isHeld_ = locks_.WaitForTable(session_, type_, limit);
  // WaitForTable returns false for Busy and Refused alike, so a timeout counts as refused too.
  isRefused_ = !isHeld_;
}

void TKRVOperationLock::Release() noexcept {
  try {
    locks_.UnlockTable(session_, type_);
  } catch (const EKRVException&) {
    // The lock ends with the session at the latest.
  }
}

void TKRVOperationLock::Fail(int32_t code) {
  throw EKRVException(code, GetCursorStatusText(csTableLocked));
}

}  // namespace krv
