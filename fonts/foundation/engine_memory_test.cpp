/*
 * Runs the heap, the pools, engine locals and atoms on a counting test host. The fixture starts
 * the engine on that host and, after each test, ends it and expects no live block, so a test
 * needn't free what termination should return.
 */
#include "engine_memory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>

#include "atom.h"
#include "fixed_size_pool.h"
#include "font_keys.h"
#include "small_block_heap.h"
#include "test_host_memory.h"

namespace kerjet {
namespace {

class EngineMemory : public testing::Test {
 protected:
  void SetUp() override { InitEngineMemory(host.Procs()); }
  void TearDown() override {
    TerminateEngineMemory();
    EXPECT_EQ(host.liveBlocks, 0);
  }
  TestHostMemory host;
};

TEST_F(EngineMemory, BlocksKeepTheirBytesAndEmptyChunksReturnAtOnce) {
  std::mt19937 random(1);
  std::vector<std::pair<uint8_t*, size_t>> blocks(300);
  for (int round = 0; round < 20000; ++round) {
    auto& [block, size] = blocks[random() % blocks.size()];
    // About one request in eight may reach 8999 bytes; the others stay below 200. This moves
    // blocks between small and large sizes.
    const size_t newSize = random() % (random() % 8 ? 200 : 9000);
    block = static_cast<uint8_t*>(KJRealloc(block, newSize));
    ASSERT_EQ(reinterpret_cast<uintptr_t>(block) % alignof(std::max_align_t), 0u);
    const size_t kept = std::min(size, newSize);
    // A block is filled with the low byte of its size, 44 for 300 bytes, so the old size tells
    // what the kept bytes must be.
    ASSERT_EQ(std::count(block, block + kept, uint8_t(size)), ptrdiff_t(kept));
    std::memset(block, uint8_t(newSize), size = newSize);
  }
  if (SmallBlockHeap::kCarves) {
    EXPECT_LT(host.liveBlocks, 100);
  }
  for (auto [block, size] : blocks) KJFree(block);
  EXPECT_EQ(host.liveBlocks, 0);
}

TEST_F(EngineMemory, RefusalsLeaveBlocksAlone) {
  // So near the maximum that adding even a small header could wrap round to a tiny size.
  EXPECT_EQ(KJMalloc(SIZE_MAX - 8), nullptr);
  auto* block = static_cast<char*>(KJMalloc(4));
  std::strcpy(block, "abc");
  host.grantsLeft = 0;
  EXPECT_EQ(KJRealloc(block, 100000), nullptr);
  EXPECT_THROW(Vector<char>(100000), std::bad_alloc);
  EXPECT_STREQ(block, "abc");
  KJFree(block);
}

TEST_F(EngineMemory, PoolsReturnEmptyBlocks) {
  static constinit KJFixedSizePool pool(20);
  std::vector<void*> elements(2000);
  // Overwrites all 20 bytes, which would destroy any bookkeeping that the pool kept inside an
  // element in use.
  for (void*& element : elements) std::memset(element = pool.Alloc(), 0xFF, 20);
  // Frees in mixed order, so many blocks are partly empty at the same time.
  std::ranges::shuffle(elements, std::mt19937(2));
  for (void* element : elements) pool.Free(element);
  EXPECT_EQ(host.liveBlocks, 0);
}

TEST_F(EngineMemory, LocalsEndWithTheEngine) {
  static constinit EngineLocal<Vector<int>> numbers;
  numbers->push_back(1);
  TerminateEngineMemory();
  EXPECT_EQ(numbers.IfMade(), nullptr);
}

TEST_F(EngineMemory, AtomsAreUnique) {
  // The std::string has its own storage, so equality shows that the text was mapped to the
  // constant's address.
  EXPECT_EQ(InternString(std::string("fontbbox")), key::fontbbox);
  EXPECT_EQ(InternString(""), atom::kEmpty);
  EXPECT_FALSE(InternString(static_cast<const char*>(nullptr)));
  EXPECT_FALSE(FindAtom("Sample"));
  const Atom sample = InternString("Sample");
  // Longer than a 4096-byte block of the atom pool. The 5000 numbers after it force the table to
  // grow, and the address of "Sample" must survive that.
  const Atom huge = InternString(std::string(5000, 'x'));
  for (int i = 0; i < 5000; ++i) InternString(std::to_string(i));
  EXPECT_EQ(FindAtom("Sample"), sample);
  EXPECT_EQ(huge.view().size(), 5000u);
  // The argument points into the text of another atom, which must be compared by content and not
  // taken as an atom itself.
  EXPECT_EQ(InternString(sample.c_str() + 1), InternString("ample"));
}

}  // namespace
}  // namespace kerjet
