#include "waiting_line.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace krv {
namespace {

using Purpose = TKRVWaitingLine::Purpose;
using Aim = TKRVWaitingLine::Aim;
constexpr TKRVLockID kFirst{1}, kSecond{2}, kThird{3};
constexpr Aim kRead{Purpose::Read}, kWrite{Purpose::Write}, kChange{Purpose::Change};

// Until the session comes first, as it does soon. Whoever pauses for long is forgotten.
bool IsServedNext(TKRVWaitingLine& line, TKRVLockID session, Aim aim, Aim newcomer) {
  for (int tries = 0; tries < 1000; ++tries) {
    line.Join(session, aim);
    if (line.AreOthersFirst(kThird, newcomer)) return true;
    std::this_thread::sleep_for(std::chrono::microseconds(100));
  }
  return false;
}

// Otherwise one that does nothing else would always have begun again when the other one looks.
TEST(WaitingLine, NewcomersStandBackForTheFirstOne) {
  for (const auto& [aim, newcomer] :
       {std::pair(kRead, kWrite), std::pair(kWrite, kRead), std::pair(kChange, kChange)}) {
    TKRVWaitingLine line;
    line.Join(kFirst, aim);
    EXPECT_FALSE(line.AreOthersFirst(kThird, newcomer)) << "who comes just now may be faster";
    EXPECT_TRUE(IsServedNext(line, kFirst, aim, newcomer));
    EXPECT_FALSE(line.AreOthersFirst(kFirst, aim));
    line.Join(kSecond, aim);
    line.Leave(kFirst);
    EXPECT_FALSE(line.AreOthersFirst(kThird, newcomer)) << "its moment as the first one begins now";
    EXPECT_TRUE(IsServedNext(line, kSecond, aim, newcomer));
    line.Leave(kSecond);
    EXPECT_FALSE(line.AreOthersFirst(kThird, newcomer)) << "asking has put it into the line";
  }
}

TEST(WaitingLine, WakesTheFirstThatWaitsForThat) {
  using std::chrono::steady_clock;
  constexpr std::chrono::seconds kLong{20};
  TKRVWaitingLine line;
  std::atomic<bool> isInLine = false;
  line.Join(kFirst, kWrite);  // this thread: it never wakes itself
  const auto start = steady_clock::now();
  std::thread other([&] {
    line.Join(kSecond, kWrite);
    isInLine = true;
    TKRVNap& nap = TKRVNap::OfThisThread();
    nap.Sleep(kLong);
    EXPECT_TRUE(nap.TakeCutShort());
  });
  while (!isInLine) std::this_thread::yield();
  line.Wake(kChange);
  line.Wake(kWrite);
  other.join();
  EXPECT_LT(steady_clock::now() - start, kLong);
  TKRVNap::OfThisThread().Sleep(std::chrono::microseconds(1));
  EXPECT_FALSE(TKRVNap::OfThisThread().TakeCutShort());
}

}  // namespace
}  // namespace krv
