/*
 * Waits for a lock in a way that keeps threads with several locks from blocking one another for
 * good. A thread that holds none blocks on the state; otherwise it tries repeatedly and gives up
 * its other locks during the pauses, so what they guard may change meanwhile.
 */
#include "recursive_lock.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace krv {

void RecursiveLock::Wait() {
  using std::chrono::microseconds;
  if (!held_) {
    while (state_.exchange(kAwaited, std::memory_order_acquire) != kFree)
      state_.wait(kAwaited, std::memory_order_relaxed);
    return;
  }
  constexpr microseconds kLongest{500};
  // The pauses double from 1 to 256 microseconds and then stay at 500.
  for (microseconds pause{1}; !TryToTake(); pause = std::min(2 * pause, kLongest)) {
    const Unlocked others;
    std::this_thread::sleep_for(pause);
  }
}

void RecursiveLock::Unlink() {
  RecursiveLock* above = held_;
  while (above->next_ != this) above = above->next_;
  above->next_ = next_;
}

RecursiveLock::Unlocked::Unlocked() {
  while (held_ && count_ < locks_.size()) {
    RecursiveLock& lock = *held_;
    locks_[count_++] = {&lock, lock.depth_};
    lock.depth_ = 0;
    lock.Leave();
  }
}

RecursiveLock::Unlocked::~Unlocked() {
  while (count_ > 0) {
    const Held& held = locks_[--count_];
    held.lock->Take();
    held.lock->depth_ = held.depth;
  }
}

}  // namespace krv
