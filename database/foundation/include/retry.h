// Retrying with sleeps, for locks that other sessions hold.
#pragma once

#include <algorithm>
#include <chrono>
#include <functional>

#include "nap.h"
#include "recursive_lock.h"

namespace krv {

// What RetryWithSleep does between two tries: a nap (nap.h) that others may end. Tests replace it, to count the
// time instead of spending it.
extern std::function<void(std::chrono::microseconds)> SleepBetweenTries;

// How long others are waited for before the user is told that they are in the way. Who edits a record may do so
// for minutes: there it is shorter.
inline constexpr std::chrono::milliseconds kLongestWait{90'000};
inline constexpr std::chrono::milliseconds kLongestWaitForEditor{1500};
inline constexpr std::chrono::milliseconds kOneTry{0};

// Calls `test` until it is true; false when the `limit` is over. The time counts, not the pauses
// alone: on a busy machine these take longer than planned, and tests take time too; a nap that
// somebody ended took less. Most locks are held for microseconds, so the first pauses are short. Long
// pauses would leave a contended lock idle.
template <class Test, class Sleep>
bool Retry(std::chrono::milliseconds limit, Test test, Sleep sleep) {
  using std::chrono::microseconds, std::chrono::steady_clock;
  if (test()) return true;
  constexpr microseconds kLongestPause{4000};
  const auto start = steady_clock::now();
  microseconds pause{20}, slept{0};
  while (slept < limit && steady_clock::now() - start < limit) {
    sleep(pause);
    const bool isPlanned = !TKRVNap::OfThisThread().TakeCutShort();
    if (test()) return true;
    if (!isPlanned) continue;
    slept += pause;
    pause = std::min(kLongestPause, 2 * pause);
  }
  return false;
}

template <class Test>
bool RetryWithSleep(std::chrono::milliseconds limit, Test test) {
  return Retry(limit, test, SleepBetweenTries);
}

// The same for a test that needs the locks of databases that the caller has: in the pauses, others get
// them.
template <class Test>
bool RetryUnlocked(std::chrono::milliseconds limit, Test test) {
  return Retry(limit, test, [](std::chrono::microseconds pause) {
    const RecursiveLock::Unlocked others;
    SleepBetweenTries(pause);
  });
}

}  // namespace krv
