#include "nap.h"

#include "futex.h"

namespace krv {

TKRVNap& TKRVNap::OfThisThread() {
  static constinit thread_local TKRVNap nap;
  return nap;
}

// The kernel compares the word with Asleep before the thread sleeps, so that a call of Wake just before isn't missed.
void TKRVNap::Sleep(std::chrono::microseconds longest) {
  using std::chrono::steady_clock;
  uint32_t state = Awake;
  const auto end = steady_clock::now() + longest;
  const uint32_t* const noticeAt = std::exchange(noticeAt_, nullptr);
  bool isNoticed = false;
  if (state_.compare_exchange_strong(state, Asleep))
    while (state_.load() == Asleep && !isNoticed && steady_clock::now() < end) {
      if (noticeAt && SleepWhileBoth(state_, Asleep, noticeAt, noticeWord_, end))
        isNoticed = steady_clock::now() < end;
      else
        SleepWhile(state_, Asleep, kAnyKind, end);
    }
  isCutShort_ = state_.exchange(Awake) == Woken || isNoticed;
}

void TKRVNap::EndWithNotice(const uint32_t& word) {
  noticeAt_ = &word;
  noticeWord_ = __atomic_load_n(&word, __ATOMIC_RELAXED);
}

void TKRVNap::SendNotice(const uint32_t& word) { WakeOneOfAnyProcess(word); }

void TKRVNap::Wake() {
  if (state_.exchange(Woken) == Asleep) WakeOne(state_);
}

}  // namespace krv
