/*
 * Lets real threads compete for connection locks, to check that a waiting thread gets its turn and
 * that a circle of waiting threads breaks up.
 */
#include "connection_lock.h"

#include <gtest/gtest.h>

#include <atomic>
#include <barrier>
#include <thread>

#include "krv_exception.h"
#include "native_errors.h"

namespace krv {
namespace {

TEST(ConnectionLock, LetsOthersInBesideAThreadThatAlwaysWantsIt) {
  TKRVConnectionLock connection;
  std::atomic<bool> isDone = false;
  std::thread busy([&] {
    while (!isDone) {
      // The inner guard only raises the depth to 2; the lock becomes free when the outer one ends,
      // just before the next round asks again.
      const std::lock_guard outer(connection), inner(connection);
      const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(50);
      while (std::chrono::steady_clock::now() < end) {
      }
    }
  });
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 50; ++i) {
    const std::lock_guard turn(connection);
  }
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
  isDone = true;
  busy.join();
}

TEST(ConnectionLock, MakesOneGiveUpOfThoseWhoWaitForEachOther) {
  TKRVConnectionLock connections[3];
  std::barrier areHeld(3);
  std::atomic<int> refusals = 0;
  std::thread threads[3];
  for (int i = 0; i < 3; ++i) {
    threads[i] = std::thread([&, i] {
      const std::lock_guard own(connections[i]);
      // Nobody goes on before all three hold their own lock, so 0 waits for 1, 1 for 2 and 2 for
      // 0.
      areHeld.arrive_and_wait();
      try {
        const std::lock_guard next(connections[(i + 1) % 3]);
      } catch (const EKRVException& error) {
        EXPECT_EQ(error.NativeError, errors::ConnectionsInCircle);
        ++refusals;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_GE(refusals, 1);
}

}  // namespace
}  // namespace krv
