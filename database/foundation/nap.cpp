#include "nap.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <ctime>

namespace krv {

TKRVNap& TKRVNap::OfThisThread() {
  static constinit thread_local TKRVNap nap;
  return nap;
}

// The kernel looks at the word again before the thread sleeps: a call of Wake just before isn't missed.
void TKRVNap::Sleep(std::chrono::microseconds longest) {
  using std::chrono::nanoseconds, std::chrono::seconds, std::chrono::steady_clock;
  uint32_t state = Awake;
  const auto end = steady_clock::now() + longest;
  if (state_.compare_exchange_strong(state, Asleep)) {
    for (nanoseconds left = longest; left.count() > 0 && state_.load() == Asleep;
         left = end - steady_clock::now()) {
      const auto whole = std::chrono::duration_cast<seconds>(left);
      const timespec limit{.tv_sec = whole.count(), .tv_nsec = (left - whole).count()};
      syscall(SYS_futex, &state_, FUTEX_WAIT_PRIVATE, Asleep, &limit, nullptr, 0);
    }
  }
  isCutShort_ = state_.exchange(Awake) == Woken;
}

void TKRVNap::Wake() {
  if (state_.exchange(Woken) == Asleep)
    syscall(SYS_futex, &state_, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}

}  // namespace krv
