/*
 * Measures from outside, by the bytes that malloc counts as in use, whether freed blocks outlast a
 * frame, and checks that blocks given back are handed out again. The last test ends a child
 * process, in which lastUser still calls the allocator after std::exit.
 */
#include <gtest/gtest.h>
#include <malloc.h>

#include <cstdlib>

#include "host_callbacks.h"

namespace kvx {

// Ends after all other static objects.
struct LastUser {
  ~LastUser() {
    if (isAtWork) FreeKeptBytes(AllocateKeptBytes(1 << 20));
  }
  bool isAtWork = false;
};
// Priority 101 has this object constructed before those of ordinary priority, and destruction goes
// in reverse.
[[gnu::init_priority(101)]] LastUser lastUser;

size_t BytesInUse() { return mallinfo2().hblkhd + mallinfo2().uordblks; }

TEST(KeptMemory, OutlastsFramesOfOneSizeOnly) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "sanitizers have memory of their own";
#endif
  // A block that served the open frame may survive the first call, but not the second, which also
  // leaves 0 as the largest size.
  for (int i = 0; i < 2; ++i) EndKeptFrame();  // what other tests have left goes
  const size_t before = BytesInUse();
  const auto keptAfterFrame = [before](int blockBytes) {
    void* const block = AllocateKeptBytes(blockBytes);
    EXPECT_TRUE(block);
    FreeKeptBytes(block);
    EndKeptFrame();
    return BytesInUse() - before > (1 << 20);
  };
  EXPECT_FALSE(keptAfterFrame(64 << 20));
  EXPECT_TRUE(keptAfterFrame(64 << 20));
  EXPECT_TRUE(keptAfterFrame(64 << 20));
  // Taking 4 MB frees the waiting 64 MB, and the new block goes too, as the frame before was
  // larger.
  EXPECT_FALSE(keptAfterFrame(4 << 20));
  EXPECT_TRUE(keptAfterFrame(4 << 20));
  // So few bytes come from malloc, so this frame's largest kept block counts as 0.
  EXPECT_FALSE(keptAfterFrame(100));
}

TEST(KeptMemory, LargeBlocksServeTheNextFrame) {
  for (const int large : {200 << 10, 5 << 20}) {
    void* const first = AllocateKeptBytes(large);
    void* const second = AllocateKeptBytes(large);
    ASSERT_TRUE(first && second);
    EXPECT_NE(first, second);
    FreeKeptBytes(first);
    EXPECT_EQ(AllocateKeptBytes(large), first);
    FreeKeptBytes(second);
    FreeKeptBytes(first);

    void* const small = AllocateKeptBytes(100);
    void* const larger = AllocateKeptBytes(2 * large);  // of another frame size
    ASSERT_TRUE(small && larger);
    FreeKeptBytes(small);
    FreeKeptBytes(larger);
    FreeKeptBytes(nullptr);
  }
}

// As by a thread that is keying a frame.
TEST(KeptMemory, MayBeUsedToTheVeryEndOfTheProgram) {
  const auto end = [] {
    FreeKeptBytes(AllocateKeptBytes(1 << 20));
    lastUser.isAtWork = true;
    std::exit(0);
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

}  // namespace kvx
