// Tells the thread sanitizer of this engine's own locks, so that it finds threads which take two kinds of locks in
// opposite order, also where they don't meet. docs/architecture.md has the order. Locks of one kind are a single one
// here: who waits for a second one lets go of the first, or is found by the wait-for graph.
#pragma once

#ifdef THREADS_ARE_WATCHED
#include <sanitizer/tsan_interface.h>

#include "forks.h"
#endif

namespace krv {

class TKRVLockKind {
 public:
#ifdef THREADS_ARE_WATCHED
  // One of them, by this thread, which may have others. Who only tries never waits.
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
  // In one that is forked off, the sanitizer takes locks for taken that were so for the fork only.
  const TKRVProcessMark process_;
#else
  void Taken(bool = false) {}
  void Left() {}
#endif
};

}  // namespace krv
