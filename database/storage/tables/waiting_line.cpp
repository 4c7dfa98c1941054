#include "waiting_line.h"

#include <algorithm>

namespace krv {

void TKRVWaitingLine::Join(TKRVLockID session, Purpose purpose) {
  const auto now = Clock::now();
  const auto own = std::ranges::find(waiting_, session, &Waiting::session);
  if (own == waiting_.end())
    waiting_.push_back({session, purpose, now, now});
  else
    own->seen = now;
}

void TKRVWaitingLine::Leave(TKRVLockID session) {
  std::erase_if(waiting_, [=](const Waiting& waiting) { return waiting.session == session; });
}

// Readers go together, and those who write tables find the others' locks.
bool TKRVWaitingLine::IsFirst(const Waiting& other, Purpose newcomer, Clock::time_point now) {
  using std::chrono::microseconds, std::chrono::milliseconds, std::chrono::seconds;
  const auto waited = now - other.since;
  // Nobody stands still for one whom the system doesn't let run.
  const bool isAwake = now - other.seen < milliseconds(10);
  switch (other.purpose) {
    case Purpose::Read:
      return newcomer == Purpose::Write && isAwake && waited > microseconds(200);
    case Purpose::Write:
      // By turns, as the writer may wait for something else that the reader has.
      return newcomer == Purpose::Read && waited / seconds(1) % 2 == 0;
    case Purpose::Change:
      return newcomer == Purpose::Change && isAwake && waited > milliseconds(20);
  }
  return false;
}

bool TKRVWaitingLine::FindFirst(TKRVLockID session, Purpose purpose) const {
  const auto now = Clock::now();
  const auto own = std::ranges::find(waiting_, session, &Waiting::session);
  const auto since = own == waiting_.end() ? now : own->since;
  return std::ranges::any_of(waiting_, [=](const Waiting& other) {
    return other.session != session && other.since < since && IsFirst(other, purpose, now);
  });
}

}  // namespace krv
