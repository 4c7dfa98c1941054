// Retrying with sleeps, for locks that other sessions hold.
#pragma once

#include <algorithm>
#include <chrono>
#include <functional>

namespace krv {

// What RetryWithSleep does between two tries. Tests replace it, to count the time instead of
// spending it.
extern std::function<void(std::chrono::microseconds)> SleepBetweenTries;

// Calls `test` until it is true; false after `tries` times `delay` of waiting. Most locks are held
// for microseconds, so the first pauses are short. Long pauses would leave a contended lock idle.
template <class Test>
bool RetryWithSleep(int tries, std::chrono::milliseconds delay, Test test) {
  using std::chrono::microseconds;
  const microseconds limit = tries * microseconds(delay);
  const microseconds longest = std::min(microseconds(delay), microseconds(4000));
  microseconds pause = std::min(longest, microseconds(20)), waited{0};
  while (!test()) {
    if (waited >= limit) return false;
    SleepBetweenTries(pause);
    waited += pause;
    pause = std::min(longest, 2 * pause);
  }
  return true;
}

}  // namespace krv
