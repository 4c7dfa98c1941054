// For tests that wait for another process.
#pragma once

#include <chrono>
#include <thread>

namespace platform {

// Returns once the condition is met, or false after a time that only a fault takes, however busy the
// machine is.
template <typename Condition>
bool Await(Condition isMet) {
  using namespace std::chrono;
  for (const auto end = steady_clock::now() + minutes(5); steady_clock::now() < end;) {
    if (isMet()) return true;
    std::this_thread::sleep_for(milliseconds(5));
  }
  return false;
}

}  // namespace platform
