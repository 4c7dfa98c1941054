#include "termination_delay.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <thread>
#include <vector>

namespace platform {
namespace {

// The main thread sleeps and would take every signal.
class OtherThread {
 public:
  explicit OtherThread(auto work) {
    std::jthread thread([this, work] {
      work();
      isDone_ = true;
    });
    while (!isDone_) usleep(100);
  }

 private:
  std::atomic<bool> isDone_ = false;
};

// Of a process of its own, in which `work` runs beside the main thread.
int RunProcess(auto work) {
  const pid_t child = fork();
  if (child == 0) {
    OtherThread thread(work);
    _exit(0);
  }
  int status = 0;
  waitpid(child, &status, 0);
  return status;
}

std::atomic<int> calls, sender;
void Count(int, siginfo_t* info, void*) {
  sender = info->si_pid;
  ++calls;  // last, since others wait for it
}
void SetHandler(int signal, void (*handler)(int, siginfo_t*, void*)) {
  struct sigaction action = {};
  action.sa_sigaction = handler;
  action.sa_flags = SA_SIGINFO;
  sigaction(signal, &action, nullptr);
}
auto HandlerOf(int signal) {
  struct sigaction action;
  sigaction(signal, nullptr, &action);
  return action.sa_handler;
}
// A signal ends a single sleep.
void LetSignalsArrive() {
  for (int i = 0; i < 200; ++i) usleep(100);
}
void AwaitCalls(int count) {
  for (int i = 0; i < 10000 && calls < count; ++i) usleep(100);
}

TEST(TerminationDelay, KeepsTheProcessUntilTheWorkIsDone) {
  int pipes[2];
  ASSERT_EQ(pipe(pipes), 0);
  const int status = RunProcess([&] {
    const TerminationDelay outer;
    {
      const TerminationDelay inner;
      kill(getpid(), SIGTERM);
      LetSignalsArrive();
    }
    LetSignalsArrive();
    EXPECT_EQ(write(pipes[1], "x", 1), 1);
  });
  close(pipes[1]);
  char written = 0;
  EXPECT_EQ(read(pipes[0], &written, 1), 1);
  close(pipes[0]);
  EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGTERM) << status;
}

TEST(TerminationDelay, CallsTheHandlersOfTheProcessAfterwards) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "the thread sanitizer loses a signal now and then";
#endif
  const int status = RunProcess([] {
    SetHandler(SIGINT, Count);
    signal(SIGHUP, SIG_IGN);
    {
      const TerminationDelay delay;
      for (const int signal : {SIGINT, SIGINT, SIGHUP}) kill(getpid(), signal);
      LetSignalsArrive();
      if (calls != 0) _exit(1);
    }
    AwaitCalls(1);
    if (calls != 1 || sender != getpid()) _exit(2);
    if (HandlerOf(SIGHUP) != SIG_IGN || HandlerOf(SIGTERM) != SIG_DFL) _exit(3);
  });
  EXPECT_EQ(status, 0);
}

TEST(TerminationDelay, LeavesHandlersThatAreSetMeanwhile) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "the thread sanitizer loses a signal now and then";
#endif
  const int status = RunProcess([] {
    struct sigaction seen;
    {
      const TerminationDelay delay;
      kill(getpid(), SIGINT);
      LetSignalsArrive();
      sigaction(SIGTERM, nullptr, &seen);
      SetHandler(SIGINT, Count);
      SetHandler(SIGTERM, Count);
    }
    AwaitCalls(1);
    if (calls != 1) _exit(1);
    kill(getpid(), SIGTERM);
    AwaitCalls(2);
    if (calls != 2) _exit(2);
    // Programs put back what they found.
    sigaction(SIGTERM, &seen, nullptr);
    kill(getpid(), SIGTERM);
    usleep(1000000);
  });
  EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGTERM) << status;
}

TEST(TerminationDelay, EndsThoughThreadsWorkWithoutAPause) {
  const int status = RunProcess([] {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
      threads.emplace_back([i] {
        usleep(1000 * i);
        for (int round = 0; round < 500; ++round) {
          const TerminationDelay delay;
          usleep(4000);
        }
      });
    LetSignalsArrive();
    kill(getpid(), SIGTERM);
  });
  EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGTERM) << status;
}

TEST(TerminationDelay, HoldsInAChildThatWasMadeMeanwhile) {
  const int status = RunProcess([] {
    std::atomic<bool> isDelayed = false;
    std::jthread other([&] {
      const TerminationDelay delay;
      isDelayed = true;
      usleep(100000);
    });
    while (!isDelayed) usleep(100);
    const pid_t child = fork();
    if (child == 0) {
      SetHandler(SIGTERM, Count);
      {
        const TerminationDelay delay;
        kill(getpid(), SIGTERM);
        usleep(1000);
        if (calls != 0) _exit(1);
      }
      AwaitCalls(1);
      _exit(calls == 1 ? 0 : 2);
    }
    int result = 0;
    waitpid(child, &result, 0);
    if (result != 0) _exit(3);
  });
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace platform
