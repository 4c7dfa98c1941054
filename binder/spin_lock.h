// A spin lock for critical sections of a few dozen instructions: uncontended, it costs half as much
// as a mutex.
#pragma once

#include <atomic>
#include <thread>

namespace binder {

class SpinLock {
 public:
  void lock() {
    for (int spins = 0; taken_.exchange(true, std::memory_order_acquire);) {
      while (taken_.load(std::memory_order_relaxed))
        if (++spins % kPatience == 0) std::this_thread::yield();
    }
  }
  void unlock() { taken_.store(false, std::memory_order_release); }

 private:
  static constexpr int kPatience = 500;
  std::atomic<bool> taken_ = false;
};

}  // namespace binder
