/*
 * Manages the table and record locks that sessions and threads of one process hold on a table. An
 * entry in held_ stands for one session on one thread, with a bit and a count for each type of
 * lock, and it hinders only other sessions on other threads. LockTable and LockRecord don't wait
 * but answer Busy; Await then puts the session in line and names the threads that hold it up, and
 * releasing a lock wakes those in line. A write lock also takes the database's turn to change, and
 * gives it back when unlocked. There is no mutex in here, so callers such as the cursor hold the
 * lock of the database.
 */
#include "process_locks.h"

#include <algorithm>

#include "native_errors.h"
#include "table_data.h"
#include "thread_number.h"

namespace krv {
namespace {

// Turns a type into its bit for Held::types and kExcludedLocks, so the type with value 2 becomes
// 4.
constexpr uint8_t BitOf(TKRVTableLockType type) {
  return static_cast<uint8_t>(1 << static_cast<size_t>(type));
}

// Only readers and writers have a waiting line. For other types the result is empty, and callers
// have to check for that.
constexpr std::optional<TKRVWaitingLine::Purpose> PurposeOf(TKRVTableLockType type) {
  if (type == TKRVTableLockType::Read) return TKRVWaitingLine::Purpose::Read;
  if (type == TKRVTableLockType::Write) return TKRVWaitingLine::Purpose::Write;
  return {};
}

}  // namespace

// Tables

bool TKRVProcessLocks::IsFree(TKRVLockID session, TKRVTableLockType type) const {
  // A writer also needs the turn to change the database.
  if (type == TKRVTableLockType::Write && !table_.Database.MayChange(session)) return false;
  return std::ranges::none_of(held_,
                              [=](const Held& held) { return IsInTheWay(held, session, type); });
}

// A lock held on the calling thread is never in the way, even if it belongs to another session:
// the thread would be waiting for itself.
bool TKRVProcessLocks::IsInTheWay(const Held& held, TKRVLockID session, TKRVTableLockType type) {
  return held.session != session && (held.types & kExcludedLocks[static_cast<size_t>(type)]) != 0 &&
         held.thread != ThisThread();
}

// Whether a session that is about to open the table has to let another one go first, which waits for exclusive use.
// Not if the session has the table open already, or if anybody has had it open for long, which may take any time.
bool TKRVProcessLocks::IsWantedAlone(TKRVLockID session) const {
  constexpr auto kLong = std::chrono::seconds(1);
  if (!table_.Database.IsAwaitedAlone(session, table_.Name)) return false;
  const auto now = Clock::now();
  return std::ranges::none_of(held_, [&](const Held& held) {
    return held.session == session || held.thread == ThisThread() || now - held.since > kLong;
  });
}

// Whether sessions that have waited longer go first. A session or thread that has locks already doesn't let them: they
// may be waiting for these.
bool TKRVProcessLocks::IsOthersTurn(TKRVLockID session, TKRVTableLockType type) const {
  if (type == TKRVTableLockType::Open)
    return IsWantedAlone(session) && !table_.Database.HasTableLocks(session) &&
           !table_.Database.Turn.IsOwn(session);
  const auto purpose = PurposeOf(type);
  return purpose && table_.Database.Line.AreOthersFirst(session, {*purpose, this}) &&
         !table_.Database.HasTableLocks(session);
}

TKRVLockAnswer TKRVProcessLocks::LockTable(TKRVLockID session, TKRVTableLockType type) {
  // Even a free lock is refused while others that came earlier should go first.
  if (IsOthersTurn(session, type) || !IsFree(session, type)) return TKRVLockAnswer::Busy;
  const int thread = ThisThread();
  auto held = std::ranges::find_if(
      held_, [=](const Held& own) { return own.session == session && own.thread == thread; });
  // The time is that of the entry's first lock, and later locks don't renew it. IsWantedAlone uses
  // it to see who has had the table for long.
  if (held == held_.end()) held = held_.insert(held, Held{session, thread, Clock::now()});
  held->types |= BitOf(type);
  // Locks of one type add up. After two read locks, the first unlock only lowers the count to 1,
  // and the second one clears the bit.
  ++held->counts[static_cast<size_t>(type)];
  // Taken for each write lock, even a repeated one, to match UnlockTable, which releases it each
  // time.
  if (type == TKRVTableLockType::Write)
    table_.Database.Turn.Take(session, TKRVChangeTurn::Use::TableLock);
  return TKRVLockAnswer::Locked;
}

// Another thread may have taken the lock for the session.
void TKRVProcessLocks::UnlockTable(TKRVLockID session, TKRVTableLockType type, bool) {
  // Looks for an entry of the session that has this type, and prefers the one of the calling
  // thread. If there is none, unlocking does nothing.
  auto held = held_.end();
  for (auto other = held_.begin(); other != held_.end(); ++other)
    if (other->session == session && (other->types & BitOf(type)) != 0 &&
        (held == held_.end() || other->thread == ThisThread()))
      held = other;
  if (held == held_.end()) return;
  if (type == TKRVTableLockType::Write)
    table_.Database.Turn.Release(session, TKRVChangeTurn::Use::TableLock);
  if (--held->counts[static_cast<size_t>(type)] > 0) return;
  held->types &= static_cast<uint8_t>(~BitOf(type));
  // An entry without locks must go, or its age would still count in IsWantedAlone.
  if (held->types == 0) held_.erase(held);
  // Comes after the removal, so that those who wake up find the lock gone.
  WakeWaiting(BitOf(type));
}

// Wakes sessions that wait until nobody has a lock of these types.
void TKRVProcessLocks::WakeWaiting(uint8_t types) {
  // These are the two types with a waiting line, so PurposeOf has a value for them.
  for (const auto type : {TKRVTableLockType::Read, TKRVTableLockType::Write})
    if ((types & kExcludedLocks[static_cast<size_t>(type)]) != 0)
      table_.Database.Line.Wake({*PurposeOf(type), this});
}

// Sessions

bool TKRVProcessLocks::HasLocks(TKRVLockID session) const {
  // Having the table merely open doesn't count as a lock here. Locks of other sessions on this
  // thread do count, as the thread is what would have to wait.
  return std::ranges::any_of(held_, [=](const Held& held) {
    return (held.session == session || held.thread == ThisThread()) &&
           held.types != BitOf(TKRVTableLockType::Open);
  });
}

void TKRVProcessLocks::EndSession(TKRVLockID session) {
  // Entries of all threads go at once. Which types they had isn't collected, so all bits are set
  // and both readers and writers are woken.
  if (std::erase_if(held_, [=](const Held& held) { return held.session == session; }) > 0)
    WakeWaiting(~uint8_t{0});
  std::erase_if(records_, [=](const Record& record) { return record.session == session; });
}

// Waiting

TKRVThreadWaits::Answer TKRVProcessLocks::Await(TKRVLockID session, TKRVTableLockType type,
                                                bool mayGiveUp) {
  // While a writer waits for another session's transaction, it isn't in the table's queue: readers needn't let it go
  // first.
  if (type == TKRVTableLockType::Write && !table_.Database.MayChange(session)) {
    table_.Database.Line.Leave(session, {TKRVWaitingLine::Purpose::Write, this});
    return table_.Database.Turn.Await(session);
  }
  if (const auto purpose = PurposeOf(type)) table_.Database.Line.Join(session, {*purpose, this});
  // There is no line for exclusive use. It is announced under the table's name instead, and
  // IsWantedAlone then holds back sessions that want to open the table.
  if (type == TKRVTableLockType::Exclusive) table_.Database.AwaitAlone(session, table_.Name);
  std::vector<TKRVHolder> holders;
  // The same test as in IsFree, so the wait is tied to exactly those threads whose locks caused
  // the refusal.
  for (const Held& held : held_)
    if (IsInTheWay(held, session, type)) holders.push_back(TKRVHolder::Thread(held.thread));
  using enum TKRVWaitOrder::Kind;
  return TKRVThreadWaits::Await(mayGiveUp ? Change : MustGoOn, std::move(holders));
}

void TKRVProcessLocks::EndWait(TKRVLockID session) { table_.Database.EndWait(session); }

// Throws only if a writer is held up by another session's transaction. In other cases it returns,
// and the caller reports an error of its own.
void TKRVProcessLocks::Explain(TKRVLockID session, TKRVTableLockType type) const {
  if (type == TKRVTableLockType::Write && !table_.Database.MayChange(session))
    throw EKRVException(errors::ChangedByOtherConnection, kInTransactionForTooLong);
}

// Records

TKRVCursorStatus TKRVProcessLocks::BeginEdit(const TKRVBaseSession& session, TKRVRecordID record) {
  // The lock is tried only when the wait for the other editor has succeeded, and it can still be
  // refused. Both failures give csRecordLocked.
  const bool isLocked = WaitForEditor(session.LockID, record) &&
                        LockRecord(session.LockID, record) == TKRVLockAnswer::Locked;
  return isLocked ? csOk : csRecordLocked;
}

TKRVLockAnswer TKRVProcessLocks::LockRecord(TKRVLockID session, TKRVRecordID record) {
  if (IsRecordLocked(session, record)) return TKRVLockAnswer::Busy;
  // Each successful call adds an entry, and UnlockRecord removes one, so calls have to come in
  // pairs.
  records_.push_back({session, ThisThread(), record});
  return TKRVLockAnswer::Locked;
}

void TKRVProcessLocks::UnlockRecord(TKRVLockID session, TKRVRecordID record) {
  // The thread isn't compared, so a session can unlock a record on another thread than the one
  // that locked it.
  const auto found = std::ranges::find_if(records_, [&](const Record& locked) {
    return locked.session == session && locked.id == record;
  });
  if (found == records_.end()) return;
  records_.erase(found);
  TKRVThreadWaits::WakeAfterEdit();
}

// An empty result means that there is nobody to wait for: the record is free, or it is locked only
// by this session or this thread.
std::vector<TKRVHolder> TKRVProcessLocks::FindEditors(TKRVLockID session, TKRVRecordID record) {
  std::vector<TKRVHolder> editors;
  for (const Record& locked : records_)
    if (locked.id == record && locked.session != session && locked.thread != ThisThread())
      editors.push_back(TKRVHolder::Thread(locked.thread));
  return editors;
}

// Looks at all locked records of the table, not at a certain one. It is also true if no record is
// locked at all.
bool TKRVProcessLocks::IsOnlyEditor(TKRVLockID session) {
  return std::ranges::none_of(records_, [=](const Record& locked) {
    return locked.session != session && locked.thread != ThisThread();
  });
}

}  // namespace krv
