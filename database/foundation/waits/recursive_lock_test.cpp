#include "recursive_lock.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <chrono>
#include <mutex>
#include <optional>
#include <random>
#include <thread>
#include <vector>

namespace krv {
namespace {

constexpr auto kRead = RecursiveLock::Purpose::Read, kChange = RecursiveLock::Purpose::Change;

// State that threads hand on together with the lock. It is lost at the first release for which no other thread waits.
struct Baton final : RecursiveLock::Watcher {
  bool isTaken = false;
  void BeforeRelease(bool isAwaited) noexcept override { isTaken &= isAwaited; }
};

// Threads that take several locks in any order never deadlock, and each has exclusive use of what its locks protect.
TEST(RecursiveLock, ThreadsThatNeedSeveralEachInAnotherOrderAllComeToTheirEnd) {
  constexpr int kThreads = 6, kRounds = 3000;
  std::array<RecursiveLock, 3> locks;
  std::array<int, 3> counts = {};
  std::array<int, kThreads> expected = {};
  Baton baton;
  locks[0].SetWatcher(&baton);
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < kThreads; ++thread)
    threads.emplace_back([&, thread] {
      std::mt19937 random(static_cast<unsigned>(thread));
      const auto count = [&](size_t which) {
        if (which == 0) baton.isTaken = true;
        ++counts[which];
        ++expected[static_cast<size_t>(thread)];
      };
      for (int round = 0; round < kRounds; ++round) {
        const size_t first = random() % 3, second = random() % 3, third = random() % 3;
        std::optional<RecursiveLock::Kept> kept;
        if (round % 2) kept.emplace(locks[first], round % 4 == 1 ? kRead : kChange);
        {
          const std::lock_guard lock(locks[first]);
          count(first);
          const std::lock_guard both(locks[second]);
          count(first);
          const std::lock_guard all(locks[third]);
          count(second);
          if (round % 16 == 0) const RecursiveLock::Unlocked others;
          count(third);
        }
        if (round % 8 == 0) {
          const std::lock_guard use(locks[third]);
          count(third);
          const RecursiveLock::Pause pause(locks[third]);
        }
        const std::lock_guard again(locks[first]);
        count(first);
      }
    });
  threads.clear();
  EXPECT_FALSE(baton.isTaken);
  int sum = 0, all = 0;
  for (const int one : counts) sum += one;
  for (const int one : expected) all += one;
  EXPECT_EQ(sum, all);
}

// A long Kept lets others in between two uses, and so does a wait in the middle.
TEST(RecursiveLock, IsKeptBetweenTheStepsOfShortWorkOnly) {
  RecursiveLock lock;
  const auto isFree = [&] {
    std::atomic<bool> isTaken = false;
    std::jthread other([&] {
      const std::lock_guard guard(lock);
      isTaken = true;
    });
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(100);
    while (!isTaken && std::chrono::steady_clock::now() < end) std::this_thread::yield();
    const bool result = isTaken;
    const RecursiveLock::Unlocked others;
    other.join();
    return result;
  };
  const RecursiveLock::Kept kept(lock, kRead);
  { const std::lock_guard step(lock); }
  EXPECT_FALSE(isFree());
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  { const std::lock_guard step(lock); }
  EXPECT_TRUE(isFree());
}

// Sharing and waiting are tried often, as a thread may be stopped for longer than a Kept lasts.
TEST(RecursiveLock, AnOperationSharesAKeptUnlessAnotherThreadWaits) {
  using std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kLongest{1};
  constexpr int kMostTries = 1000;
  RecursiveLock lock;
  bool isShared = false;
  for (int i = 0; i < kMostTries && !isShared; ++i)
    isShared = RecursiveLock::Kept(lock, kRead).MayGoOn();
  EXPECT_TRUE(isShared);

  std::atomic<bool> isDone = false;
  std::jthread other([&] {
    while (!isDone) const std::lock_guard use(lock);
  });
  bool isAwaited = false;
  for (int i = 0; i < kMostTries && !isAwaited; ++i) {
    const auto start = steady_clock::now();
    const RecursiveLock::Kept kept(lock, kRead);
    while (kept.MayGoOn()) {
    }
    isAwaited = steady_clock::now() - start < kLongest;
  }
  isDone = true;
  EXPECT_TRUE(isAwaited);
}

// A Pause doesn't release a lock that callers hold, as they may expect that nothing changes.
TEST(RecursiveLock, APauseLetsOthersInWhereNobodyElseNeedsTheLock) {
  RecursiveLock lock, other;
  const auto isReleased = [&] { return static_cast<bool>(RecursiveLock::Pause(lock)); };
  {
    const std::lock_guard use(lock);
    EXPECT_TRUE(isReleased());
    const std::lock_guard within(lock);
    EXPECT_FALSE(isReleased());
  }
  {
    const std::lock_guard first(other), second(lock);
    EXPECT_FALSE(isReleased());
  }
  const RecursiveLock::Kept kept(lock, kRead);
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  const std::lock_guard use(lock);
  EXPECT_TRUE(isReleased());
}

}  // namespace
}  // namespace krv
