// Retrying with sleeps, for locks that other sessions hold.
#pragma once

#include <algorithm>
#include <chrono>
#include <functional>

#include "recursive_lock.h"

namespace krv {

// What RetryWithSleep does between two tries. Tests replace it, to count the time instead of
// spending it.
extern std::function<void(std::chrono::microseconds)> SleepBetweenTries;

// Calls `test` until it is true; false after `tries` times `delay`. The time counts, not the pauses
// alone: on a busy machine these take longer than planned, and tests take time too. Most locks are
// held for microseconds, so the first pauses are short. Long pauses would leave a contended lock
// idle.
template <class Test, class Sleep>
bool Retry(int tries, std::chrono::milliseconds delay, Test test, Sleep sleep) {
  using std::chrono::microseconds, std::chrono::steady_clock;
  if (test()) return true;
  const microseconds limit = tries * microseconds(delay);
  const microseconds longest = std::min(microseconds(delay), microseconds(4000));
  const auto start = steady_clock::now();
  microseconds pause = std::min(longest, microseconds(20)), slept{0};
  while (slept < limit && steady_clock::now() - start < limit) {
    sleep(pause);
    if (test()) return true;
    slept += pause;
    pause = std::min(longest, 2 * pause);
  }
  return false;
}

template <class Test>
bool RetryWithSleep(int tries, std::chrono::milliseconds delay, Test test) {
  return Retry(tries, delay, test, SleepBetweenTries);
}

// The same for a test that needs the locks of databases that the caller has: in the pauses, others get
// them.
template <class Test>
bool RetryUnlocked(int tries, std::chrono::milliseconds delay, Test test) {
  return Retry(tries, delay, test, [](std::chrono::microseconds pause) {
    const RecursiveLock::Unlocked others;
    SleepBetweenTries(pause);
  });
}

}  // namespace krv
