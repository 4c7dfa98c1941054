#include "waiting_line.h"

#include <algorithm>

namespace krv {

void TKRVWaitingLine::Join(TKRVLockID session, Aim aim) {
  const auto now = Clock::now();
  const auto own = std::ranges::find_if(waiting_, [=](const Waiting& waiting) {
    return waiting.session == session && waiting.aim == aim;
  });
  if (own == waiting_.end()) {
    waiting_.push_back(
        {session, aim, now, now, Clock::time_point::max(), &TKRVNap::OfThisThread()});
  } else {
    own->seen = now;
    own->nap = &TKRVNap::OfThisThread();
  }
}

void TKRVWaitingLine::Leave(TKRVLockID session) {
  for (;;) {
    const auto own = std::ranges::find(waiting_, session, &Waiting::session);
    if (own == waiting_.end()) return;
    Leave(session, Aim(own->aim));
  }
}

void TKRVWaitingLine::Leave(TKRVLockID session, Aim aim) {
  const auto isOwn = [=](const Waiting& waiting) {
    return waiting.session == session && waiting.aim == aim;
  };
  if (std::erase_if(waiting_, isOwn) > 0 && aim.purpose == Purpose::Read) Wake(aim);
}

void TKRVWaitingLine::Wake(Aim aim) {
  if (waiting_.empty()) return;
  const auto now = Clock::now();
  TKRVNap* const own = &TKRVNap::OfThisThread();
  Waiting* next = nullptr;
  for (Waiting& waiting : waiting_) {
    if (waiting.aim != aim || waiting.nap == own) continue;
    const bool isTrying = IsAwake(waiting, now);
    if (isTrying || !next) next = &waiting;
    if (isTrying) break;
  }
  if (!next) return;
  next->woken = std::min(next->woken, now);
  next->nap->Wake();
}

// Whether the session has tried lately. Others don't wait for a thread that the system doesn't run, or that waits for
// something else at the moment.
bool TKRVWaitingLine::IsAwake(const Waiting& waiting, Clock::time_point now) {
  return now - waiting.seen < std::chrono::milliseconds(10);
}

// Whether a newcomer has to let the other session go first. Readers don't exclude each other, and writers of tables
// find each other's locks.
bool TKRVWaitingLine::IsFirst(const Waiting& other, Aim newcomer, Clock::time_point now) {
  using std::chrono::milliseconds, std::chrono::seconds;
  constexpr milliseconds kMoment{1};
  if (other.aim.table != newcomer.table || now - other.woken < kMoment) return false;
  switch (other.aim.purpose) {
    case Purpose::Read:
      return newcomer.purpose == Purpose::Write && IsAwake(other, now);
    case Purpose::Write:
      // By turns, as the writer may wait for something else that the reader has.
      return newcomer.purpose == Purpose::Read && (now - other.since) / seconds(1) % 2 == 0;
    case Purpose::Change:
      return newcomer.purpose != Purpose::Read && IsAwake(other, now);
  }
  return false;
}

bool TKRVWaitingLine::FindFirst(TKRVLockID session, Aim aim) const {
  const auto now = Clock::now();
  const auto own = std::ranges::find(waiting_, session, &Waiting::session);
  const auto since = own == waiting_.end() ? now : own->since;
  return std::ranges::any_of(waiting_, [=](const Waiting& other) {
    return other.session != session && other.since < since && IsFirst(other, aim, now);
  });
}

}  // namespace krv
