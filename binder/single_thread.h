// Avoids the cost of atomic operations, some 20 cycles each, while the process has one thread. The
// C library clears the flag before it starts a second one.
#pragma once

#include <sys/single_threaded.h>

#include <atomic>
#include <cstdint>

namespace binder {

inline bool HasOneThread() { return __libc_single_threaded; }

// fetch_add for reference counts.
inline int32_t AddTo(std::atomic<int32_t>& count, int32_t change, std::memory_order order) {
  if (!HasOneThread()) return count.fetch_add(change, order);
  const int32_t before = count.load(std::memory_order_relaxed);
  count.store(before + change, std::memory_order_relaxed);
  return before;
}

}  // namespace binder
