#include "recursive_lock.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace krv {

void RecursiveLock::Take() {
  if (!held_) {
    mutex_.lock();
  } else {
    using std::chrono::microseconds;
    for (microseconds pause{0}; !mutex_.try_lock();
         pause = std::min(2 * pause + microseconds(1), microseconds(500))) {
      const Unlocked others;
      std::this_thread::sleep_for(pause);
    }
  }
  owner_.store(&held_, std::memory_order_relaxed);
  next_ = held_;
  held_ = this;
}

void RecursiveLock::Leave() {
  RecursiveLock** link = &held_;
  while (*link != this) link = &(*link)->next_;
  *link = next_;
  owner_.store(nullptr, std::memory_order_relaxed);
  mutex_.unlock();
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
