#include "waiting_line.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>

namespace krv {
namespace {

using Purpose = TKRVWaitingLine::Purpose;
using Aim = TKRVWaitingLine::Aim;
constexpr TKRVLockID kFirst{1}, kSecond{2}, kNewcomer{3};
constexpr Aim kRead{Purpose::Read}, kWrite{Purpose::Write}, kChange{Purpose::Change};

// Runs `work` in another thread, since a thread never wakes its own sessions.
void Elsewhere(auto work) { std::jthread(work).join(); }

// Without this, a thread that only takes the lock would always have it again when the other one
// looks.
TEST(WaitingLine, NewcomersStandBackForOneWhoWasWoken) {
  for (const auto& [aim, newcomer] :
       {std::pair(kRead, kWrite), std::pair(kWrite, kRead), std::pair(kChange, kChange)}) {
    TKRVWaitingLine line;
    line.Join(kFirst, aim);
    line.Join(kSecond, aim);
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    EXPECT_FALSE(line.AreOthersFirst(kNewcomer, newcomer)) << "nothing was free yet";
    bool isFirst = false;
    // Others no longer wait for a session that pauses for long.
    for (int tries = 0; tries < 1000 && !isFirst; ++tries) {
      line.Join(kFirst, aim);
      Elsewhere([&] { line.Wake(aim); });
      isFirst = line.AreOthersFirst(kNewcomer, newcomer);
      std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    EXPECT_TRUE(isFirst);
    EXPECT_FALSE(line.AreOthersFirst(kFirst, aim));
    line.Leave(kFirst);
    line.Leave(kSecond);
    EXPECT_FALSE(line.AreOthersFirst(kNewcomer, newcomer)) << "asking has put it into the line";
  }
}

// A thread that waits for something else by now would keep the others from being woken.
TEST(WaitingLine, WakesTheFirstThatStillTries) {
  TKRVWaitingLine line;
  std::mutex mutex;
  line.Join(kFirst, kWrite);
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  std::atomic<bool> isWoken = false, isOver = false;
  std::jthread other([&] {
    while (!isWoken && !isOver) {
      {
        const std::lock_guard lock(mutex);
        line.Join(kSecond, kWrite);
      }
      TKRVNap::OfThisThread().Sleep(std::chrono::milliseconds(5));
      isWoken = TKRVNap::OfThisThread().TakeCutShort();
    }
  });
  std::jthread waker([&] {
    while (!isWoken && std::chrono::steady_clock::now() < end) {
      const std::lock_guard lock(mutex);
      line.Wake(kWrite);
    }
    isOver = true;
  });
  other.join();
  EXPECT_TRUE(isWoken);
}

}  // namespace
}  // namespace krv
