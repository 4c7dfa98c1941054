// The lock of a connection. Threads that share a connection take turns: each statement, and each call of a data set,
// has it for itself.
//
// A connection belongs to the process that opened it. A forked process has a copy in its memory, but must not use it:
// both processes would write to the same file under the same locks.
#pragma once

#include <sys/single_threaded.h>

#include <atomic>
#include <condition_variable>
#include <mutex>

#include "forks.h"
#include "lock_kind.h"
#include "thread_number.h"

namespace krv {

// A recursive lock. It is fair: a waiting thread soon gets its turn, even beside one that takes the lock all the
// time. It comes first in the lock order (docs/architecture.md).
class TKRVConnectionLock {
 public:
  // Throws ConnectionInherited in a forked process. Throws ConnectionsInCircle on a deadlock, when threads wait for
  // each other's connections, unless `mayGiveUp` is false.
  void lock(bool mayGiveUp = true) {
    if (IsInherited()) Refuse();
    const int thread = ThisThread();
    if (holder_.load(std::memory_order_relaxed) != thread &&
        (impatient_.load(std::memory_order_relaxed) > 0 || !TryToTake(thread))) {
      Await(thread, mayGiveUp);
    }
    if (depth_++ == 0) kind_.Taken();
  }
  bool try_lock();  // false also in a forked process
  void unlock() {
    if (IsInherited() || --depth_ > 0) return;
    kind_.Left();
    holder_.store(0, std::memory_order_release);
    if (waiting_.load(std::memory_order_relaxed) > 0) WakeNext();
  }

  // Releases the connection for other threads, until Return. Returns false, and keeps it, when an operation around
  // this one holds it too.
  bool Leave();
  void Return() { lock(false); }

  bool IsInherited() const { return process_.IsInherited(); }
  void RequireOwn() const {  // throws ConnectionInherited
    if (IsInherited()) Refuse();
  }

  int Holder() const { return holder_.load(std::memory_order_relaxed); }  // 0: nobody

 private:
  bool TryToTake(int thread) {
    int nobody = 0;
    if (__libc_single_threaded && holder_.load(std::memory_order_relaxed) == nobody) {
      holder_.store(thread, std::memory_order_relaxed);
      return true;
    }
    return holder_.compare_exchange_strong(nobody, thread, std::memory_order_acquire,
                                           std::memory_order_relaxed);
  }
  [[noreturn]] static void Refuse();
  void WakeNext();
  void Await(int thread, bool mayGiveUp);

  static inline TKRVLockKind kind_;
  std::atomic<int> holder_ = 0;  // see ThisThread
  int depth_ = 0;
  const TKRVProcessMark process_;

  std::atomic<int> waiting_ = 0, impatient_ = 0;  // threads; impatient: for more than a moment
  std::mutex mutex_;
  std::condition_variable isFree_;
};

}  // namespace krv
