// A recursive lock that nobody holds while he waits for another one, or for anything else.
//
// A thread that works in one database may need another one: the first it leaves to others until it has
// both. So two threads never keep each other waiting, whatever order they come in.
#pragma once

#include <sys/single_threaded.h>

#include <array>
#include <atomic>
#include <cstddef>

namespace krv {

class RecursiveLock {
 public:
  RecursiveLock() = default;
  RecursiveLock(const RecursiveLock&) = delete;
  RecursiveLock& operator=(const RecursiveLock&) = delete;

  void lock() {
    if (owner_.load(std::memory_order_relaxed) != &held_) Take();
    ++depth_;
  }
  void unlock() {
    if (--depth_ == 0) Leave();
  }

  // While it lives, its thread has none of the locks that it had: others go on.
  class Unlocked {
   public:
    Unlocked();
    ~Unlocked();
    Unlocked(const Unlocked&) = delete;
    Unlocked& operator=(const Unlocked&) = delete;

   private:
    struct Held {
      RecursiveLock* lock;
      int depth;
    };
    std::array<Held, 8> locks_;  // more databases than one thread works in at once
    size_t count_ = 0;
  };

 private:
  // A program of one thread needs no atomic exchange, which would take longer than all else here.
  bool TryToTake() {
    int state = kFree;
    if (!__libc_single_threaded)
      return state_.compare_exchange_strong(state, kTaken, std::memory_order_acquire,
                                            std::memory_order_relaxed);
    if (state_.load(std::memory_order_relaxed) != kFree) return false;
    state_.store(kTaken, std::memory_order_relaxed);
    return true;
  }
  void Release() {
    if (__libc_single_threaded)
      state_.store(kFree, std::memory_order_relaxed);
    else if (state_.exchange(kFree, std::memory_order_release) == kAwaited)
      state_.notify_one();
  }
  void Take() {
    if (!TryToTake()) Wait();
    owner_.store(&held_, std::memory_order_relaxed);
    next_ = held_;
    held_ = this;
  }
  void Leave() {
    if (held_ == this)
      held_ = next_;
    else
      Unlink();
    owner_.store(nullptr, std::memory_order_relaxed);
    Release();
  }
  void Wait();
  void Unlink();

  static constexpr int kFree = 0, kTaken = 1, kAwaited = 2;  // the last: perhaps by others too
  std::atomic<int> state_ = kFree;
  std::atomic<const void*> owner_ = nullptr;  // the thread, known by its `held_`
  int depth_ = 0;
  RecursiveLock* next_ = nullptr;  // of those that the thread has

  static inline constinit thread_local RecursiveLock* held_ = nullptr;
};

}  // namespace krv
