#include <gtest/gtest.h>

#include "host_callbacks.h"

namespace kvx {

TEST(KeptMemory, LargeBlocksServeTheNextFrame) {
  constexpr int kLarge = 5 << 20;
  void* const first = AllocateKeptBytes(kLarge);
  void* const second = AllocateKeptBytes(kLarge);
  ASSERT_TRUE(first && second);
  EXPECT_NE(first, second);
  FreeKeptBytes(first);
  EXPECT_EQ(AllocateKeptBytes(kLarge), first);
  FreeKeptBytes(second);
  FreeKeptBytes(first);

  void* const small = AllocateKeptBytes(100);
  void* const larger = AllocateKeptBytes(2 * kLarge);  // of another frame size
  ASSERT_TRUE(small && larger);
  FreeKeptBytes(small);
  FreeKeptBytes(larger);
  FreeKeptBytes(nullptr);
}

}  // namespace kvx
