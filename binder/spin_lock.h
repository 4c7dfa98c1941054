// A spin lock for critical sections of a few dozen instructions: uncontended, it costs half as much
// as a mutex.
#pragma once

#include <atomic>
#include <thread>

#include "single_thread.h"

namespace binder {

class SpinLock {
 public:
  void lock() {
    if (HasOneThread())
      taken_.store(true, std::memory_order_relaxed);
    else if (taken_.exchange(true, std::memory_order_acquire))
      Wait();
  }
  void unlock() { taken_.store(false, std::memory_order_release); }

 private:
  [[gnu::noinline]] void Wait() {
    int spins = 0;
    do {
      while (taken_.load(std::memory_order_relaxed))
        if (++spins % kPatience == 0) std::this_thread::yield();
    } while (taken_.exchange(true, std::memory_order_acquire));
  }

  static constexpr int kPatience = 500;
  std::atomic<bool> taken_ = false;
};

}  // namespace binder
