#include "session_locks.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

namespace krv {
namespace {

// Otherwise a writer that does nothing else would always have the table when a reader looks.
TEST(SessionLocks, WhoHasWaitedLongestComesFirst) {
  using Type = TKRVTableLockType;
  constexpr int32_t kReader = 1, kWriter = 2, kLaterReader = 3;
  TKRVSessionLocks locks;
  EXPECT_FALSE(locks.IsAwaited(kWriter, Type::Write));
  bool isAwaited = false;
  for (int tries = 0; tries < 1000 && !isAwaited;
       ++tries) {  // whoever pauses for long is forgotten
    locks.Await(kReader, Type::Read);
    isAwaited = locks.IsAwaited(kWriter, Type::Write);
    std::this_thread::sleep_for(std::chrono::microseconds(100));
  }
  EXPECT_TRUE(isAwaited);
  locks.Await(kWriter, Type::Write);
  EXPECT_FALSE(locks.IsAwaited(kReader, Type::Read));
  EXPECT_TRUE(locks.IsAwaited(kLaterReader, Type::Read));
  locks.EndWait(kReader);
  EXPECT_FALSE(locks.IsAwaited(kWriter, Type::Write));
}

}  // namespace
}  // namespace krv
