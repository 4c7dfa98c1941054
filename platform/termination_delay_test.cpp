#include "termination_delay.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace platform {
namespace {

TEST(TerminationDelay, KeepsTheProcessUntilTheWorkIsDone) {
  int pipes[2];
  ASSERT_EQ(pipe(pipes), 0);
  const pid_t child = fork();
  if (child == 0) {
    const TerminationDelay outer;
    {
      const TerminationDelay inner;
      kill(getpid(), SIGTERM);
    }
    _exit(write(pipes[1], "x", 1) == 1 ? 0 : 1);
  }
  int status = 0;
  waitpid(child, &status, 0);
  close(pipes[1]);
  char written = 0;
  EXPECT_EQ(read(pipes[0], &written, 1), 1);
  close(pipes[0]);
  EXPECT_EQ(status, 0);
}

TEST(TerminationDelay, LetsTheSignalHaveItsEffectAfterwards) {
  const pid_t child = fork();
  if (child == 0) {
    {
      const TerminationDelay delay;
      kill(getpid(), SIGTERM);
    }
    _exit(0);
  }
  int status = 0;
  waitpid(child, &status, 0);
  EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGTERM) << status;
}

}  // namespace
}  // namespace platform
