// Retrying with sleeps, for locks that other sessions hold.
#pragma once

#include <algorithm>
#include <chrono>
#include <functional>
#include <mutex>

namespace krv {

// What RetryWithSleep does between two tries. Tests replace it, to count the time instead of
// spending it.
extern std::function<void(std::chrono::microseconds)> SleepBetweenTries;

// Calls `test` until it is true; false after `tries` times `delay`. The time counts, not the pauses
// alone: on a busy machine these take longer than planned, and tests take time too. Most locks are
// held for microseconds, so the first pauses are short. Long pauses would leave a contended lock
// idle.
template <class Test>
bool RetryWithSleep(int tries, std::chrono::milliseconds delay, Test test) {
  using std::chrono::microseconds, std::chrono::steady_clock;
  if (test()) return true;
  const microseconds limit = tries * microseconds(delay);
  const microseconds longest = std::min(microseconds(delay), microseconds(4000));
  const auto start = steady_clock::now();
  microseconds pause = std::min(longest, microseconds(20)), slept{0};
  while (slept < limit && steady_clock::now() - start < limit) {
    SleepBetweenTries(pause);
    if (test()) return true;
    slept += pause;
    pause = std::min(longest, 2 * pause);
  }
  return false;
}

// The same for a test that needs a lock, which the caller holds: between the tries, others get it.
template <class Test>
bool RetryUnlocked(std::recursive_mutex& lock, int tries, std::chrono::milliseconds delay,
                   Test test) {
  if (test()) return true;
  lock.unlock();
  const bool isDone = RetryWithSleep(tries, delay, [&] {
    lock.lock();
    if (test()) return true;
    lock.unlock();
    return false;
  });
  if (!isDone) lock.lock();
  return isDone;
}

}  // namespace krv
