// The reference count of objects that clients hold by plain pointers, and may drop at any time:
// also while the object ends, and after the binder stopped or started again.
#pragma once

#include <atomic>
#include <cstdint>
#include <limits>

#include "memory.h"
#include "single_thread.h"

namespace binder {

class References {
 public:
  void Add() { AddTo(count_, 1, std::memory_order_relaxed); }

  // Drops a reference. True when it was the last one: the caller then destroys the object.
  // References that the client's procs add and drop meanwhile no longer count. An object that was
  // allocated by other memory procs than the present ones is never destroyed, since neither its own
  // memory nor its client's can be freed.
  bool Drop() {
    if (memory_ != MemoryInUse() || AddTo(count_, -1, std::memory_order_acq_rel) != 1) return false;
    count_.store(std::numeric_limits<int32_t>::max() / 2, std::memory_order_relaxed);
    return true;
  }

 private:
  std::atomic<int32_t> count_ = 1;
  const uint32_t memory_ = MemoryInUse();
};

}  // namespace binder
