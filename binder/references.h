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

  // True when this was the last one: the object ends now. What the client's procs add and drop
  // while it ends doesn't end it again. An object of other memory than today's is never ended,
  // since neither its own memory nor what its client kept there can be given back.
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
