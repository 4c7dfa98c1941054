/*
 * Checks the accounting, the limit, the detection of damage and the resizing, with a new manager
 * in each test. Errors are compared by their native codes.
 */
#include "memory_manager.h"

#include <gtest/gtest.h>

#include "test_files.h"

namespace krv {
namespace {

TEST(MemoryManager, CountsWhatIsInUseAndKeepsToItsLimit) {
  TKRVMemoryManager manager;
  std::byte* first = manager.GetMem(990);
  manager.MemoryLimit = 1000;
  // With 990 bytes in use, 11 more would pass the limit of 1000, while 10 reach it exactly.
  EXPECT_EQ(ErrorOf([&] { manager.GetMem(11); }), 30004);
  std::byte* second = manager.GetMem(10);
  EXPECT_EQ(manager.AllocatedSize(), 1000u);
  EXPECT_EQ(manager.GetMemSize(first), 990u);
  manager.FreeAndNillMem(first);
  manager.FreeAndNillMem(second);
  EXPECT_EQ(first, nullptr);
  EXPECT_EQ(manager.AllocatedSize(), 0u);
  EXPECT_EQ(ErrorOf([&] { manager.GetMem(0); }), 30286);
  manager.MemoryLimit = 0;
  // Without a limit the request gets as far as the allocation and fails there.
  EXPECT_EQ(ErrorOf([&] { manager.GetMem(SIZE_MAX); }), 30015);
}

TEST(MemoryManager, NoticesDamage) {
  TKRVMemoryManager manager;
  std::byte* block = manager.AllocMem(5);
  // Byte 5 is the first of the signature behind the block.
  block[5] = std::byte{1};
  EXPECT_EQ(ErrorOf([&] { manager.FreeAndNillMem(block); }), 30137);
  EXPECT_EQ(block, nullptr);
  EXPECT_EQ(ErrorOf([&] { manager.FreeAndNillMem(block); }), 30001);
  EXPECT_EQ(ErrorOf([&] { manager.ReallocMem(block, 8); }), 30014);

  alignas(16) std::byte foreign[64] = {};
  // The 16 bytes in front lie within the array, so the check can read them and finds no signature.
  std::byte* pointer = foreign + 32;
  EXPECT_EQ(ErrorOf([&] { manager.FreeAndNillMem(pointer); }), 30001);
  EXPECT_EQ(pointer, foreign + 32);
}

TEST(MemoryManager, MovesBlocksToOtherSizes) {
  TKRVMemoryManager manager;
  std::byte* block = manager.AllocMem(4);
  block[3] = std::byte{7};
  manager.ReallocMem(block, 8);
  EXPECT_EQ(block[3], std::byte{7});
  EXPECT_EQ(block[7], std::byte{0});
  manager.ReallocMem(block, 4);
  EXPECT_EQ(block[3], std::byte{7});
  // GetMem refuses size 0, but the error carries ReallocMem's code; the block stays valid.
  EXPECT_EQ(ErrorOf([&] { manager.ReallocMem(block, 0); }), 30014);
  manager.FreeAndNillMem(block);
}

}  // namespace
}  // namespace krv
