#include "thread_waits.h"

#include <gtest/gtest.h>

#include <functional>
#include <semaphore>
#include <thread>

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

}  // namespace
}  // namespace krv
