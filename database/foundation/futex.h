// A futex: a word of memory on which the kernel lets threads of this process sleep, until another one changes it and
// wakes them.
#pragma once

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <ctime>

namespace krv {

inline constexpr uint32_t kAnyKind = FUTEX_BITSET_MATCH_ANY;

// Not at all when the word has another value by now; perhaps not as long as it has this one. `kinds` are bits, of which
// whoever wakes the thread names one.
inline void SleepWhile(const std::atomic<uint32_t>& word, uint32_t value, uint32_t kinds) {
  syscall(SYS_futex, &word, FUTEX_WAIT_BITSET_PRIVATE, value, nullptr, nullptr, kinds);
}
inline void SleepWhile(const std::atomic<uint32_t>& word, uint32_t value, uint32_t kinds,
                       std::chrono::steady_clock::time_point until) {
  const auto time = until.time_since_epoch();
  const auto whole = std::chrono::floor<std::chrono::seconds>(time);
  const timespec limit{.tv_sec = whole.count(),
                       .tv_nsec = std::chrono::nanoseconds(time - whole).count()};
  syscall(SYS_futex, &word, FUTEX_WAIT_BITSET_PRIVATE, value, &limit, nullptr, kinds);
}

inline void WakeOne(const std::atomic<uint32_t>& word, uint32_t kinds = kAnyKind) {
  syscall(SYS_futex, &word, FUTEX_WAKE_BITSET_PRIVATE, 1, nullptr, nullptr, kinds);
}

}  // namespace krv
