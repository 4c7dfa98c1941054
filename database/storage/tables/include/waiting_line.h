// The sessions of this process that wait in one database for what others take again and again: to read a table, to
// write it, or for the turn to change something in a transaction. Everyone sleeps on a futex of his own (nap.h), and
// whoever lets go of something wakes the one that is next.
//
// The next one still has to get there, and newcomers may be faster (barging). That is what makes many threads as fast
// as one: work goes on while the other one wakes up. But who still waits a moment after he was woken gets a hand-over:
// newcomers then stand back until he has been there.
//
// Asking changes nothing. A session is in the line once it has said so between two of its tries. The owner of the line
// has the lock under which all of it happens.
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
    const void* table = nullptr;  // whatever stands for it; none for the turn to Change a database
    bool operator==(const Aim&) const = default;
  };

  void Join(TKRVLockID session, Aim aim);  // again with each try
  void Leave(TKRVLockID session, Aim aim);
  void Leave(TKRVLockID session);  // if it is there

  bool AreOthersFirst(TKRVLockID session, Aim aim) const {
    return !waiting_.empty() && FindFirst(session, aim);
  }

  // What they wait for may be free now: wakes the first one that still tries. Of those who Read a table, each wakes the
  // next one when it leaves the line. Never this thread: it gives back what it couldn't use.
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
