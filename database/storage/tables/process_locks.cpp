#include "process_locks.h"

#include <algorithm>

#include "table_data.h"

namespace krv {
namespace {

constexpr uint8_t BitOf(TKRVTableLockType type) {
  return static_cast<uint8_t>(1 << static_cast<size_t>(type));
}

constexpr std::optional<TKRVWaitingLine::Purpose> PurposeOf(TKRVTableLockType type) {
  if (type == TKRVTableLockType::Read) return TKRVWaitingLine::Purpose::Read;
  if (type == TKRVTableLockType::Write) return TKRVWaitingLine::Purpose::Write;
  return {};
}

}  // namespace

// Tables

bool TKRVProcessLocks::IsFree(int32_t session, TKRVTableLockType type) const {
  // Whoever waits for readers lets others have their turn to change something.
  if (type == TKRVTableLockType::Write && !table_.Database.MayChange(session)) return false;
  return std::ranges::none_of(held_, [=](const Held& held) {
    return held.session != session &&
           (held.types & kExcludedLocks[static_cast<size_t>(type)]) != 0 &&
           held.thread != ThisThread();
  });
}

// Who has locks already doesn't let others go first: they may be waiting for these.
bool TKRVProcessLocks::IsOthersTurn(int32_t session, TKRVTableLockType type) const {
  const auto purpose = PurposeOf(type);
  return purpose && line_.AreOthersFirst(session, *purpose) &&
         !table_.Database.HasTableLocks(session);
}

TKRVLockAnswer TKRVProcessLocks::LockTable(int32_t session, TKRVTableLockType type) {
  if (IsOthersTurn(session, type) || !IsFree(session, type)) return TKRVLockAnswer::Busy;
  auto held = std::ranges::find(held_, session, &Held::session);
  if (held == held_.end()) held = held_.insert(held, Held{session, {}});
  held->thread = ThisThread();
  held->types |= BitOf(type);
  ++held->counts[static_cast<size_t>(type)];
  return TKRVLockAnswer::Locked;
}

void TKRVProcessLocks::UnlockTable(int32_t session, TKRVTableLockType type, bool) {
  const auto held = std::ranges::find(held_, session, &Held::session);
  if (held == held_.end() || (held->types & BitOf(type)) == 0) return;
  if (--held->counts[static_cast<size_t>(type)] > 0) return;
  held->types &= static_cast<uint8_t>(~BitOf(type));
  if (held->types == 0) held_.erase(held);
}

// Sessions

bool TKRVProcessLocks::HasLocks(int32_t session) const {
  const auto held = std::ranges::find(held_, session, &Held::session);
  return held != held_.end() && held->types != BitOf(TKRVTableLockType::Open);
}

bool TKRVProcessLocks::IsWrittenBesides(int32_t session) const {
  return std::ranges::any_of(held_, [=](const Held& held) {
    return held.session != session && (held.types & BitOf(TKRVTableLockType::Write)) != 0 &&
           held.thread != ThisThread();
  });
}

void TKRVProcessLocks::EndSession(int32_t session) {
  std::erase_if(held_, [=](const Held& held) { return held.session == session; });
  std::erase_if(records_, [=](const Record& record) { return record.session == session; });
}

// Waiting

void TKRVProcessLocks::Await(int32_t session, TKRVTableLockType type) {
  // Nobody has to let a writer go first who waits for another one's transaction.
  if (type == TKRVTableLockType::Write && !table_.Database.MayChange(session)) {
    line_.Leave(session);
    table_.Database.Changers.Join(session, TKRVWaitingLine::Purpose::Change);
  } else if (const auto purpose = PurposeOf(type)) {
    line_.Join(session, *purpose);
  }
}

void TKRVProcessLocks::EndWait(int32_t session) {
  line_.Leave(session);
  table_.Database.Changers.Leave(session);
}

void TKRVProcessLocks::Explain(int32_t session, TKRVTableLockType type) const {
  if (type == TKRVTableLockType::Write && !table_.Database.MayChange(session))
    throw EKRVException(errors::ChangedByOtherConnection, kInTransactionForTooLong);
}

// Records

TKRVLockAnswer TKRVProcessLocks::LockRecord(int32_t session, TKRVRecordID record) {
  if (IsRecordLocked(session, record)) return TKRVLockAnswer::Busy;
  records_.push_back({session, ThisThread(), record});
  return TKRVLockAnswer::Locked;
}

void TKRVProcessLocks::UnlockRecord(int32_t session, TKRVRecordID record) {
  const auto found = std::ranges::find_if(records_, [&](const Record& locked) {
    return locked.session == session && locked.id == record;
  });
  if (found != records_.end()) records_.erase(found);
}

bool TKRVProcessLocks::IsRecordLocked(int32_t session, TKRVRecordID record) {
  return std::ranges::any_of(records_, [&](const Record& locked) {
    return locked.id == record && locked.session != session && locked.thread != ThisThread();
  });
}

bool TKRVProcessLocks::IsOnlyEditor(int32_t session) {
  return std::ranges::none_of(records_, [=](const Record& locked) {
    return locked.session != session && locked.thread != ThisThread();
  });
}

}  // namespace krv
