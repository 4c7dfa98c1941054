// A recursive lock that nobody holds while he waits for another one, or for anything else.
//
// A thread that works in one database may need another one: the first it leaves to others until it has
// both. So two threads never keep each other waiting, whatever order they come in.
#pragma once

#include <sys/single_threaded.h>

#include <array>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <span>

#include "lock_kind.h"

namespace krv {

class RecursiveLock {
  struct Held {
    RecursiveLock* lock;
    int depth, kept;
  };

 public:
  RecursiveLock() = default;
  RecursiveLock(const RecursiveLock&) = delete;
  RecursiveLock& operator=(const RecursiveLock&) = delete;

  void lock() {
    if (!IsOwn()) Take();
    ++depth_;
  }
  void unlock() {
    if (--depth_ == kept_) kept_ == 0 ? Leave() : EndLongKeeping();
  }

  // While it lives, its thread has none of the locks that it had: others go on.
  class Unlocked {
   public:
    Unlocked();
    ~Unlocked();
    Unlocked(const Unlocked&) = delete;
    Unlocked& operator=(const Unlocked&) = delete;

   private:
    friend RecursiveLock;
    std::array<Held, 9> locks_;  // more databases than one thread works in at once
    size_t count_ = 0;
  };

  // While it lives, its thread keeps the lock between two uses, too, unless these take more than a moment together.
  // Others would only come to find what the thread is in the middle of, and wait. Of those who wait, a thread that
  // is to change something is woken first, as mostly many more are there to read; but these, too, after a moment.
  enum class Purpose : uint8_t { Read, Change };

  // Is told before the lock is free, by the thread that leaves it. `isAwaited` says that another thread is going to take
  // it for sure, which then tells again. To be set by the lock's owner.
  class Watcher {
   public:
    virtual void BeforeRelease(bool isAwaited) noexcept = 0;

   protected:
    ~Watcher() = default;
  };
  void SetWatcher(Watcher* watcher) { watcher_ = watcher; }

  class Kept {
   public:
    Kept(RecursiveLock& lock, Purpose purpose);
    ~Kept();
    Kept(const Kept&) = delete;
    Kept& operator=(const Kept&) = delete;

   private:
    RecursiveLock* const lock_;  // null when the thread had it already
  };

 private:
  bool IsOwn() const { return owner_.load(std::memory_order_relaxed) == &held_; }

  // A program of one thread needs no atomic exchange, which would take longer than all else here.
  bool TryToTake() {
    uint32_t state = kFree;
    if (!__libc_single_threaded)
      return state_.compare_exchange_strong(state, kTaken, std::memory_order_acquire,
                                            std::memory_order_relaxed);
    if (state_.load(std::memory_order_relaxed) != kFree) return false;
    state_.store(kTaken, std::memory_order_relaxed);
    return true;
  }
  void Release() {
    if (watcher_) watcher_->BeforeRelease(sleepers_ > 0);
    if (__libc_single_threaded)
      state_.store(kFree, std::memory_order_relaxed);
    else if (state_.exchange(kFree) == kAwaited)
      WakeNext();
  }
  void Take(Purpose purpose = Purpose::Read) {
    if (TryToTake())
      Link();
    else
      Await(purpose);
  }
  void Link() {
    owner_.store(&held_, std::memory_order_relaxed);
    next_ = held_;
    held_ = this;
    kind_.Taken();
  }
  void Leave() {
    kind_.Left();
    if (held_ == this)
      held_ = next_;
    else
      Unlink();
    owner_.store(nullptr, std::memory_order_relaxed);
    Release();
  }
  void Await(Purpose purpose = Purpose::Read);
  void Sleep(Purpose purpose = Purpose::Read);
  bool Spin();
  void WakeNext();
  void Unlink();
  void BeginKeeping();
  void EndLongKeeping();
  static void TakeTogether(std::span<const Held> locks);

  static constexpr uint32_t kFree = 0, kTaken = 1, kAwaited = 2;  // the last: perhaps by others too
  std::atomic<uint32_t> state_ = kFree;
  std::atomic<int> sleepers_ = 0;             // threads that wait until they have it
  std::atomic<int> hurried_ = 0;              // of those: they are woken first
  std::atomic<bool> hasSpinner_ = false;      // one of them is awake, and about to take it
  std::atomic<const void*> owner_ = nullptr;  // the thread, known by its `held_`
  int depth_ = 0;
  int kept_ = 0;  // the part of `depth_` that is Kept: 1 or 0
  std::chrono::steady_clock::time_point keptSince_;
  RecursiveLock* next_ = nullptr;  // of those that the thread has
  Watcher* watcher_ = nullptr;

  static inline constinit thread_local RecursiveLock* held_ = nullptr;
  static inline TKRVLockKind kind_;
};

}  // namespace krv
