// A futex: a word of memory on which the kernel lets threads of this process sleep, until another one changes it and
// wakes them.
#pragma once

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdint>
#include <ctime>

namespace krv {

inline constexpr uint32_t kAnyKind = FUTEX_BITSET_MATCH_ANY;

inline timespec TimeOf(std::chrono::steady_clock::time_point moment) {
  const auto time = moment.time_since_epoch();
  const auto whole = std::chrono::floor<std::chrono::seconds>(time);
  return {.tv_sec = whole.count(), .tv_nsec = std::chrono::nanoseconds(time - whole).count()};
}

// Sleeps while the word has this value, until another thread wakes this one; it may also wake up early. WakeOne wakes
// only threads whose `kinds`, a set of bits, include one of its own.
inline void SleepWhile(const std::atomic<uint32_t>& word, uint32_t value, uint32_t kinds) {
  syscall(SYS_futex, &word, FUTEX_WAIT_BITSET_PRIVATE, value, nullptr, nullptr, kinds);
}
inline void SleepWhile(const std::atomic<uint32_t>& word, uint32_t value, uint32_t kinds,
                       std::chrono::steady_clock::time_point until) {
  const timespec limit = TimeOf(until);
  syscall(SYS_futex, &word, FUTEX_WAIT_BITSET_PRIVATE, value, &limit, nullptr, kinds);
}

inline void WakeOne(const std::atomic<uint32_t>& word, uint32_t kinds = kAnyKind) {
  syscall(SYS_futex, &word, FUTEX_WAKE_BITSET_PRIVATE, 1, nullptr, nullptr, kinds);
}

// Futexes in files that several processes have mapped. Waking a thread there doesn't need a change of the word.
//
// Sleeps until another thread wakes this one at either word, or one of them has another value. Returns false when the
// kernel can't wait for two words at once.
inline bool SleepWhileBoth(const std::atomic<uint32_t>& own, uint32_t value, const uint32_t* shared,
                           uint32_t sharedValue, std::chrono::steady_clock::time_point until) {
  struct futex_waitv words[2] = {};
  words[0].val = value;
  words[0].uaddr = reinterpret_cast<uintptr_t>(&own);
  words[0].flags = FUTEX_32 | FUTEX_PRIVATE_FLAG;
  words[1].val = sharedValue;
  words[1].uaddr = reinterpret_cast<uintptr_t>(shared);
  words[1].flags = FUTEX_32;
  const timespec limit = TimeOf(until);
  return syscall(SYS_futex_waitv, words, 2, 0, &limit, CLOCK_MONOTONIC) >= 0 || errno == EAGAIN ||
         errno == ETIMEDOUT || errno == EINTR;
}

inline void WakeOneOfAnyProcess(const uint32_t& shared) {
  syscall(SYS_futex, &shared, FUTEX_WAKE, 1, nullptr, nullptr, 0);
}

}  // namespace krv
