#include "retry.h"

#include <gtest/gtest.h>

#include <thread>
#include <utility>

namespace krv {
namespace {

TEST(RetryWithSleep, CountsTheTimeOfTheTestsToo) {
  const auto sleep = std::exchange(SleepBetweenTries, [](auto) {});
  int tries = 0;
  EXPECT_FALSE(RetryWithSleep(std::chrono::milliseconds(100), [&] {
    ++tries;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return false;
  }));
  SleepBetweenTries = sleep;
  EXPECT_LE(tries, 6);
}

}  // namespace
}  // namespace krv
