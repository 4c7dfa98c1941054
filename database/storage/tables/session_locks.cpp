/*
 * Keeps account of which session holds which table locks, edits which records and waits for the
 * table. Nothing here blocks: a caller that has to try again registers with Await, asks MustYield
 * and ends with EndWait. The checks for other holders and editors pass over sessions on the
 * calling thread. No method takes a lock of its own, so threads that share an object must be
 * serialised outside.
 */
#include "session_locks.h"

#include <algorithm>

namespace krv {
namespace {

constexpr uint8_t BitOf(TKRVTableLockType type) {
  return static_cast<uint8_t>(1 << static_cast<size_t>(type));
}

}  // namespace

void TKRVSessionLocks::Add(int32_t session, TKRVTableLockType type) {
  auto held = std::ranges::find(held_, session, &Held::session);
  if (held == held_.end()) held = held_.insert(held, Held{session, {}});
  held->thread = ThisThread();
  held->types |= BitOf(type);
  ++held->counts[static_cast<size_t>(type)];
}

// False means that the session has no such lock. The bit goes with the last of several equal
// locks, and the entry with its last bit: after two Adds of one type, the first Remove only lowers
// the count to 1.
bool TKRVSessionLocks::Remove(int32_t session, TKRVTableLockType type) {
  const auto held = std::ranges::find(held_, session, &Held::session);
  if (held == held_.end() || (held->types & BitOf(type)) == 0) return false;
  if (--held->counts[static_cast<size_t>(type)] > 0) return true;
  held->types &= static_cast<uint8_t>(~BitOf(type));
  if (held->types == 0) held_.erase(held);
  return true;
}

void TKRVSessionLocks::RemoveAll(int32_t session) {
  std::erase_if(held_, [=](const Held& held) { return held.session == session; });
  std::erase_if(records_, [=](const Record& record) { return record.session == session; });
}

bool TKRVSessionLocks::HasAny(int32_t session) const {
  const auto held = std::ranges::find(held_, session, &Held::session);
  return held != held_.end() && held->types != BitOf(TKRVTableLockType::Open);
}

bool TKRVSessionLocks::IsWrittenBesides(int32_t session) const {
  return std::ranges::any_of(held_, [=](const Held& held) {
    return held.session != session && (held.types & BitOf(TKRVTableLockType::Write)) != 0 &&
           held.thread != ThisThread();
  });
}

void TKRVSessionLocks::Await(int32_t session, TKRVTableLockType type) {
  const auto now = std::chrono::steady_clock::now();
  const auto own = std::ranges::find(waiting_, session, &Waiting::session);
  // Trying again renews only `seen`. A new `since` would cost the session its place before later
  // ones.
  if (own == waiting_.end())
    waiting_.push_back({session, type, now, now});
  else
    own->seen = now;
}

void TKRVSessionLocks::EndWait(int32_t session) {
  std::erase_if(waiting_, [=](const Waiting& writer) { return writer.session == session; });
}

bool TKRVSessionLocks::MustYield(int32_t session, TKRVTableLockType type) const {
  using std::chrono::microseconds, std::chrono::milliseconds, std::chrono::seconds;
  constexpr microseconds kPatience{200};
  constexpr milliseconds kForgotten{10};  // whoever the system lets wait, too
  constexpr seconds kTurn{1};
  const auto now = std::chrono::steady_clock::now();
  const auto own = std::ranges::find(waiting_, session, &Waiting::session);
  // Who isn't registered counts as the latest, and so comes behind all who wait for another type.
  const auto since = own == waiting_.end() ? now : own->since;
  return std::ranges::any_of(waiting_, [=](const Waiting& other) {
    if (other.session == session || other.type == type || other.since >= since) return false;
    // A waiting writer has precedence in every other second: after 0.4 s the quotient is 0 and
    // others yield, after 1.5 s it is 1 and they may go on. Other waiters count once they have
    // waited over 200 µs, if they tried within the last 10 ms.
    return other.type == TKRVTableLockType::Write
               ? (now - other.since) / kTurn % 2 == 0
               : now - other.since > kPatience && now - other.seen < kForgotten;
  });
}

void TKRVSessionLocks::AddRecord(int32_t session, TKRVRecordID record) {
  records_.push_back({session, ThisThread(), record});
}

void TKRVSessionLocks::RemoveRecord(int32_t session, TKRVRecordID record) {
  const auto found = std::ranges::find_if(records_, [&](const Record& locked) {
    return locked.session == session && locked.id == record;
  });
  // One entry goes for each call, so a record that was added twice stays locked until the second
  // removal.
  if (found != records_.end()) records_.erase(found);
}

bool TKRVSessionLocks::HasEditorBesides(int32_t session) const {
  return std::ranges::any_of(records_, [=](const Record& locked) {
    return locked.session != session && locked.thread != ThisThread();
  });
}

bool TKRVSessionLocks::IsRecordLocked(int32_t session, TKRVRecordID record) const {
  return std::ranges::any_of(records_, [&](const Record& locked) {
    return locked.id == record && locked.session != session && locked.thread != ThisThread();
  });
}

}  // namespace krv
