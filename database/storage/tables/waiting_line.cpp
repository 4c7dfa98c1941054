#include "waiting_line.h"

#include <algorithm>

namespace krv {

void TKRVWaitingLine::Join(TKRVLockID session, Aim aim) {
  const auto now = Clock::now();
  const auto own = std::ranges::find_if(waiting_, [=](const Waiting& waiting) {
    return waiting.session == session && waiting.aim == aim;
  });
  if (own == waiting_.end()) {
    const bool isFirst = std::ranges::find(waiting_, aim, &Waiting::aim) == waiting_.end();
    waiting_.push_back({session, aim, now, now, isFirst ? now : Clock::time_point::max(),
                        &TKRVNap::OfThisThread()});
  } else {
    own->seen = now;
    own->nap = &TKRVNap::OfThisThread();
  }
}

void TKRVWaitingLine::LeaveIf(auto condition) {
  if (std::erase_if(waiting_, condition) == 0) return;
  const auto now = Clock::now();
  for (auto waiting = waiting_.begin(); waiting != waiting_.end(); ++waiting)
    if (waiting->first == Clock::time_point::max() &&
        std::find_if(waiting_.begin(), waiting,
                     [=](const Waiting& other) { return other.aim == waiting->aim; }) == waiting)
      waiting->first = now;
}

void TKRVWaitingLine::Leave(TKRVLockID session) {
  if (waiting_.empty()) return;
  LeaveIf([=](const Waiting& waiting) { return waiting.session == session; });
}

void TKRVWaitingLine::Leave(TKRVLockID session, Aim aim) {
  LeaveIf([=](const Waiting& waiting) { return waiting.session == session && waiting.aim == aim; });
}

void TKRVWaitingLine::Wake(Aim aim) {
  TKRVNap* const own = &TKRVNap::OfThisThread();
  for (const Waiting& waiting : waiting_) {
    if (waiting.aim != aim || waiting.nap == own) continue;
    waiting.nap->Wake();
    if (aim.purpose != Purpose::Read) return;
  }
}

// Readers go together, and those who write tables find the others' locks.
bool TKRVWaitingLine::IsFirst(const Waiting& other, Aim newcomer, Clock::time_point now) {
  using std::chrono::milliseconds, std::chrono::seconds;
  constexpr milliseconds kMoment{1};
  if (other.aim.table != newcomer.table || now - other.first < kMoment) return false;
  // Nobody stands still for one whom the system doesn't let run.
  const bool isAwake = now - other.seen < milliseconds(10);
  switch (other.aim.purpose) {
    case Purpose::Read:
      return newcomer.purpose == Purpose::Write && isAwake;
    case Purpose::Write:
      // By turns, as the writer may wait for something else that the reader has.
      return newcomer.purpose == Purpose::Read && (now - other.since) / seconds(1) % 2 == 0;
    case Purpose::Change:
      return newcomer.purpose == Purpose::Change && isAwake;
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
