#include "thread_number.h"

#include <gtest/gtest.h>

#include <thread>

namespace krv {
namespace {

TEST(ThreadNumber, TellsAtOnceThatAThreadHasEnded) {
  EXPECT_TRUE(IsThreadAlive(ThisThread()));
  for (int i = 0; i < 2000; ++i) {
    int ended = 0;
    std::thread([&] { ended = ThisThread(); }).join();
    ASSERT_FALSE(IsThreadAlive(ended)) << i;
  }
}

}  // namespace
}  // namespace krv
