// The sleep of a thread between two tries to get a lock. A thread that releases the lock can wake it early, by a
// futex of the sleeping thread.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <utility>

namespace krv {

class TKRVNap {
 public:
  // The object lives as long as its thread. Code that registers it for others to wake must withdraw it before that.
  static TKRVNap& OfThisThread();

  // Returns at once when Wake was called since the last sleep.
  void Sleep(std::chrono::microseconds longest);
  void Wake();  // costs a system call only if the thread sleeps

  // Lets other processes end the next sleep, and only that, by SendNotice with the same word of a file that they have
  // mapped too. The mapping may be gone by the time of the sleep.
  void EndWithNotice(const uint32_t& word);
  static void SendNotice(const uint32_t& word);  // wakes one sleeping thread

  // Whether the last sleep was ended early, by Wake or a notice.
  bool TakeCutShort() { return std::exchange(isCutShort_, false); }

 private:
  enum State : uint32_t { Awake, Asleep, Woken };
  std::atomic<uint32_t> state_ = Awake;
  bool isCutShort_ = false;
  const uint32_t* noticeAt_ = nullptr;
  uint32_t noticeWord_ = 0;
};

}  // namespace krv
