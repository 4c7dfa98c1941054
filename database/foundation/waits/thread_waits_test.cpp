#include "thread_waits.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <semaphore>
#include <thread>

#include "nap.h"
#include "thread_number.h"

namespace krv {
namespace {

using Answer = TKRVThreadWaits::Answer;

// A thread that waits when it is told to.
class Waiter {
 public:
  // In a deadlock, the wait that comes last in the order gives up.
  explicit Waiter(int32_t place) : place_(place) {
    Do([this] { number_ = ThisThread(); });
  }
  ~Waiter() {
    Do([this] { ends_ = true; });
  }
  Answer Await(const Waiter& holder) {
    Answer answer = Answer::GoOn;
    Do([&] {
      answer = TKRVThreadWaits::Await({.kind = TKRVWaitOrder::Kind::Change, .who = place_},
                                      {TKRVHolder::Thread(holder.number_)});
    });
    return answer;
  }
  void End() { Do(TKRVThreadWaits::End); }

 private:
  void Do(std::function<void()> what) {
    what_ = std::move(what);
    isAsked_.release();
    isDone_.acquire();
  }

  const int32_t place_;
  int number_ = 0;
  bool ends_ = false;
  std::function<void()> what_;
  std::binary_semaphore isAsked_{0}, isDone_{0};
  std::jthread thread_{[this] {
    while (!ends_) {
      isAsked_.acquire();
      what_();
      isDone_.release();
    }
    TKRVThreadWaits::End();
  }};
};

TEST(ThreadWaits, OneOfACircleGivesUpOnceAllHaveLookedAgain) {
  Waiter first(1), second(2), last(3);
  EXPECT_EQ(first.Await(second), Answer::GoOn);
  EXPECT_EQ(second.Await(last), Answer::GoOn);
  EXPECT_EQ(last.Await(first), Answer::GoOn);
  EXPECT_EQ(last.Await(first), Answer::GoOn);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(first.Await(second), Answer::GoOn);
    EXPECT_EQ(second.Await(last), Answer::GoOn);
  }
  EXPECT_EQ(last.Await(first), Answer::IsInCircle);
}

// The first cycle is gone before all its threads have tried again, and another one has taken its
// place.
TEST(ThreadWaits, ACircleThatFollowsAnotherIsFoundToo) {
  Waiter first(1), second(2), last(3);
  first.Await(last);
  EXPECT_EQ(last.Await(first), Answer::GoOn);
  first.End();
  first.Await(second);
  second.Await(last);
  int looks = 0;
  while (last.Await(first) != Answer::IsInCircle && ++looks < 5) {
    first.Await(second);
    second.Await(last);
  }
  EXPECT_LT(looks, 5);
}

// The one that closes the circle has to give up. But first, the other one, which sleeps, has to try again.
TEST(ThreadWaits, ACircleIsFoundWithoutWaitingForThreadsThatSleep) {
  constexpr std::chrono::seconds kLong{5};
  std::atomic<int> first = 0;
  std::atomic<bool> isAsleep = false, isFound = false;
  const auto wait = [&](int32_t place, int holder) {
    while (!isFound && TKRVThreadWaits::Await({.kind = TKRVWaitOrder::Kind::Change, .who = place},
                                              {TKRVHolder::Thread(holder)}) == Answer::GoOn) {
      isAsleep = true;
      TKRVNap::OfThisThread().Sleep(kLong);
    }
    TKRVThreadWaits::End();
  };
  const auto start = std::chrono::steady_clock::now();
  TKRVNap* nap = nullptr;
  std::jthread other([&, last = ThisThread()] {
    nap = &TKRVNap::OfThisThread();
    first = ThisThread();
    wait(1, last);
  });
  while (!isAsleep) std::this_thread::yield();
  wait(2, first);
  isFound = true;
  nap->Wake();
  other.join();
  EXPECT_LT(std::chrono::steady_clock::now() - start, kLong);
}

}  // namespace
}  // namespace krv
