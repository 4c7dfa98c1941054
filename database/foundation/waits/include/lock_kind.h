// Reports this engine's own locks to the thread sanitizer. It then finds lock order inversions between two kinds of
// locks, even if no deadlock happens in the run. docs/architecture.md has the lock order. All locks of one kind count
// as a single one here: a thread that waits for a second one either releases the first, or the wait-for graph finds
// the deadlock.
#pragma once

#ifdef THREADS_ARE_WATCHED
#include <sanitizer/tsan_interface.h>

#include "forks.h"
#endif

namespace krv {

class TKRVLockKind {
 public:
#ifdef THREADS_ARE_WATCHED
  // This thread has taken a lock of this kind; it may hold others. A thread that only tries never waits.
  void Taken(bool byTrying = false) {
    if (process_.IsInherited()) return;
    const unsigned flags = __tsan_mutex_read_lock | (byTrying ? __tsan_mutex_try_lock : 0);
    __tsan_mutex_pre_lock(this, flags);
    __tsan_mutex_post_lock(this, flags, 0);
  }
  void Left() {
    if (process_.IsInherited()) return;
    __tsan_mutex_pre_unlock(this, __tsan_mutex_read_lock);
    __tsan_mutex_post_unlock(this, __tsan_mutex_read_lock);
  }

 private:
  // In a forked process, the sanitizer takes locks for held that were held only during the fork.
  const TKRVProcessMark process_;
#else
  void Taken(bool = false) {}
  void Left() {}
#endif
};

}  // namespace krv
