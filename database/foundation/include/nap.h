// The sleep of a thread between two tries to get a lock. Whoever lets go of that lock can end it at once, by the
// thread's futex: a word of memory on which the kernel lets threads sleep.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <utility>

namespace krv {

class TKRVNap {
 public:
  // It lives as long as the thread. Whoever keeps it for others to wake takes it back before that.
  static TKRVNap& OfThisThread();

  // Not at all when Wake was called since the last sleep.
  void Sleep(std::chrono::microseconds longest);
  void Wake();  // costs a system call only if the thread sleeps

  // The same between processes that have mapped one page of a file, at any of its words. Only the next sleep ends so,
  // which may come after the mapping is gone.
  void EndWithNotice(const uint32_t& word);
  static void SendNotice(const uint32_t& word);  // to one who sleeps

  // Whether somebody ended the last sleep.
  bool TakeCutShort() { return std::exchange(isCutShort_, false); }

 private:
  enum State : uint32_t { Awake, Asleep, Woken };
  std::atomic<uint32_t> state_ = Awake;
  bool isCutShort_ = false;
  const uint32_t* noticeAt_ = nullptr;
  uint32_t noticeWord_ = 0;
};

}  // namespace krv
