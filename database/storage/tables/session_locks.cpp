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
  held->thread = std::this_thread::get_id();
  held->types |= BitOf(type);
  ++held->counts[static_cast<size_t>(type)];
}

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
           held.thread != std::this_thread::get_id();
  });
}

void TKRVSessionLocks::Await(int32_t session) {
  if (std::ranges::find(waiting_, session, &Waiting::session) == waiting_.end())
    waiting_.push_back({session, std::chrono::steady_clock::now()});
}

void TKRVSessionLocks::EndWait(int32_t session) {
  std::erase_if(waiting_, [=](const Waiting& writer) { return writer.session == session; });
}

bool TKRVSessionLocks::IsAwaited(int32_t session) const {
  constexpr auto kTurn = std::chrono::seconds(1);
  return std::ranges::any_of(waiting_, [=](const Waiting& writer) {
    return writer.session != session &&
           (std::chrono::steady_clock::now() - writer.since) / kTurn % 2 == 0;
  });
}

void TKRVSessionLocks::AddRecord(int32_t session, TKRVRecordID record) {
  records_.push_back({session, std::this_thread::get_id(), record});
}

void TKRVSessionLocks::RemoveRecord(int32_t session, TKRVRecordID record) {
  const auto found = std::ranges::find_if(records_, [&](const Record& locked) {
    return locked.session == session && locked.id == record;
  });
  if (found != records_.end()) records_.erase(found);
}

bool TKRVSessionLocks::HasEditorBesides(int32_t session) const {
  return std::ranges::any_of(records_, [=](const Record& locked) {
    return locked.session != session && locked.thread != std::this_thread::get_id();
  });
}

bool TKRVSessionLocks::IsRecordLocked(int32_t session, TKRVRecordID record) const {
  return std::ranges::any_of(records_, [&](const Record& locked) {
    return locked.id == record && locked.session != session &&
           locked.thread != std::this_thread::get_id();
  });
}

}  // namespace krv
