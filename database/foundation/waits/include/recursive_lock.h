// A recursive mutex that needs no lock order. To avoid deadlock, a thread that has to wait, for another RecursiveLock
// or for anything else, releases all that it holds, and takes them together afterwards.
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

  // Scope guard that releases all RecursiveLocks of its thread, and takes them again at its end.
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

  // Scope guard around a part of a use that needs nothing of what the lock protects. It releases the lock, and takes it
  // again at its end. It is false if it can't: when the thread has other uses or locks around this one, as their work
  // may not expect changes, and at the beginning of a Kept.
  class Pause {
   public:
    explicit Pause(RecursiveLock& lock) : lock_(lock.IsOnlyUse() ? &lock : nullptr) {
      if (lock_) lock_->unlock();
    }
    ~Pause() {
      if (lock_) lock_->lock();
    }
    Pause(const Pause&) = delete;
    Pause& operator=(const Pause&) = delete;
    explicit operator bool() const { return lock_ != nullptr; }

   private:
    RecursiveLock* const lock_;
  };

  // A Pause without work of its own, if another thread waits. Returns whether the lock was released.
  bool GiveWay();

  // Why a thread waits for the lock. Writers are woken first, since most waiting threads are readers. A reader that
  // has waited for a moment counts like a writer.
  enum class Purpose : uint8_t { Read, Change };

  // Called by the thread that releases the lock, just before. `isAwaited` says that another thread waits: it is sure
  // to take the lock, and to call this again. SetWatcher needs the lock.
  class Watcher {
   public:
    virtual void BeforeRelease(bool isAwaited) noexcept = 0;

   protected:
    ~Watcher() = default;
  };
  void SetWatcher(Watcher* watcher) { watcher_ = watcher; }

  // Scope guard that holds the lock between the uses in its scope, too. Releasing it in between would only let other
  // threads in to find an unfinished operation, and wait again. After a millisecond, the next use that ends releases
  // the lock all the same.
  class Kept {
   public:
    Kept(RecursiveLock& lock, Purpose purpose);
    ~Kept();
    Kept(const Kept&) = delete;
    Kept& operator=(const Kept&) = delete;

    bool IsOf(const RecursiveLock& lock) const { return lock_ == &lock; }
    // Whether the next operation may share it: it began less than a millisecond ago, and no other thread waits.
    bool MayGoOn() const;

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
  bool IsOnlyUse();
  void BeginKeeping();
  bool IsKeptFor(std::chrono::microseconds time) const;
  void EndLongKeeping();
  static void TakeTogether(std::span<const Held> locks);

  static constexpr uint32_t kFree = 0, kTaken = 1, kAwaited = 2;  // kAwaited: others may sleep
  std::atomic<uint32_t> state_ = kFree;
  std::atomic<int> sleepers_ = 0;             // threads that wait until they have it
  std::atomic<int> hurried_ = 0;              // of the sleepers, those to wake first
  std::atomic<bool> hasSpinner_ = false;      // a waiting thread is awake and polls
  std::atomic<const void*> owner_ = nullptr;  // the thread: address of its `held_`
  int depth_ = 0;
  int kept_ = 0;  // the part of `depth_` that is a Kept's: 1 or 0
  std::chrono::steady_clock::time_point keptSince_;
  RecursiveLock* next_ = nullptr;  // in the list of the thread's locks
  Watcher* watcher_ = nullptr;

  static inline constinit thread_local RecursiveLock* held_ = nullptr;
  static inline TKRVLockKind kind_;
};

}  // namespace krv
