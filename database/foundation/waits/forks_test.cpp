/*
 * Checks with a real fork that the child gets new shared data while the parent keeps its own, and
 * that several threads can hand over objects at once.
 */
#include "forks.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <barrier>
#include <thread>
#include <vector>

namespace krv {
namespace {

struct Shared {
  int value = 1;
};

TEST(Forks, AProcessBeginsAnewWithWhatItsThreadsShare) {
  OfThisProcess<Shared>().value = 2;
  const TKRVProcessMark mark;
  const pid_t child = fork();
  // The child reports by its exit code, as its memory is separate from the parent's.
  if (child == 0)
    _exit(OfThisProcess<Shared>().value == 1 && mark.IsInherited() &&
                  !TKRVProcessMark().IsInherited()
              ? 0
              : 1);
  int status = -1;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(OfThisProcess<Shared>().value, 2);
  EXPECT_FALSE(mark.IsInherited());
}

TEST(Forks, ThreadsLeaveObjectsAtTheSameTime) {
  constexpr int kThreads = 4, kObjects = 20'000;
  std::barrier start(kThreads);
  // Declared after the barrier, so that the threads are joined before it is destroyed.
  std::vector<std::jthread> threads;
  for (int i = 0; i < kThreads; ++i)
    threads.emplace_back([&] {
      start.arrive_and_wait();
      for (int object = 0; object < kObjects; ++object) KeepForever(new int);
    });
}

}  // namespace
}  // namespace krv
