// The queue of this process's sessions that wait in one database for a lock which is taken again and again: to read a
// table, to write it, or the turn to change something in a transaction. Each session sleeps on its own futex (nap.h),
// and the thread that releases a lock wakes the next session.
//
// Newcomers may take the lock before the woken session gets there (barging). That makes many threads as fast as one:
// work goes on while the other thread wakes up. But a session that still waits a moment after it was woken gets a
// hand-over: newcomers let it go first until it has had the lock.
//
// Queries change nothing: a session is in the queue once it has called Join, between two of its tries. Callers hold
// the lock of the queue's owner.
#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

#include "nap.h"
#include "session_ids.h"

namespace krv {

class TKRVWaitingLine {
 public:
  enum class Purpose : uint8_t { Read, Write, Change };
  struct Aim {
    Purpose purpose;
    const void* table = nullptr;  // identifies the table; null: the turn to Change a database
    bool operator==(const Aim&) const = default;
  };

  void Join(TKRVLockID session, Aim aim);  // again with each try
  void Leave(TKRVLockID session, Aim aim);
  void Leave(TKRVLockID session);  // if it is there

  bool AreOthersFirst(TKRVLockID session, Aim aim) const {
    return !waiting_.empty() && FindFirst(session, aim);
  }

  // Call this when the lock may be free: it wakes the first session that still tries. Readers of a table wake one
  // another, as each wakes the next one when it leaves the queue. Sessions of this thread aren't woken: it has
  // released the lock since it couldn't use it.
  void Wake(Aim aim);

 private:
  using Clock = std::chrono::steady_clock;
  struct Waiting {
    TKRVLockID session;
    Aim aim;
    Clock::time_point since, seen;
    Clock::time_point woken;  // for the first time
    TKRVNap* nap;
  };

  static bool IsAwake(const Waiting& waiting, Clock::time_point now);
  static bool IsFirst(const Waiting& other, Aim newcomer, Clock::time_point now);
  bool FindFirst(TKRVLockID session, Aim aim) const;

  std::vector<Waiting> waiting_;  // in the order in which they came
};

}  // namespace krv
