// Retrying with sleeps, for locks that other sessions hold.
#pragma once

#include <algorithm>
#include <chrono>
#include <functional>

#include "nap.h"
#include "recursive_lock.h"

namespace krv {

// The pause of RetryWithSleep between two tries: a nap (nap.h) that others may end. Tests replace it, to count the
// time instead of spending it.
extern std::function<void(std::chrono::microseconds)> SleepBetweenTries;

// How long to wait for other users before the caller reports that they are in the way. Editing a record may take
// minutes, so that wait is shorter.
inline constexpr std::chrono::milliseconds kLongestWait{90'000};
inline constexpr std::chrono::milliseconds kLongestWaitForEditor{1500};
inline constexpr std::chrono::milliseconds kOneTry{0};

// Calls `test` until it returns true; returns false when the `limit` is over. The elapsed time counts, and not only
// the planned pauses: these take longer on a busy machine, and tests take time too. A nap that was ended early isn't
// counted as a pause. The first pauses are short, as most locks are held for microseconds; long pauses would leave a
// contended lock idle.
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

// RetryWithSleep for a caller that holds the locks of databases. The pauses release these for other threads.
template <class Test>
bool RetryUnlocked(std::chrono::milliseconds limit, Test test) {
  return Retry(limit, test, [](std::chrono::microseconds pause) {
    const RecursiveLock::Unlocked others;
    SleepBetweenTries(pause);
  });
}

}  // namespace krv
