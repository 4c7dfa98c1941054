#include "nap.h"

#include "futex.h"

namespace krv {

TKRVNap& TKRVNap::OfThisThread() {
  static constinit thread_local TKRVNap nap;
  return nap;
}

// The kernel looks at the word again before the thread sleeps: a call of Wake just before isn't missed.
void TKRVNap::Sleep(std::chrono::microseconds longest) {
  using std::chrono::steady_clock;
  uint32_t state = Awake;
  const auto end = steady_clock::now() + longest;
  if (state_.compare_exchange_strong(state, Asleep))
    while (state_.load() == Asleep && steady_clock::now() < end)
      SleepWhile(state_, Asleep, kAnyKind, end);
  isCutShort_ = state_.exchange(Awake) == Woken;
}

void TKRVNap::Wake() {
  if (state_.exchange(Woken) == Asleep) WakeOne(state_);
}

}  // namespace krv
