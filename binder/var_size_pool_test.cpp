#include "var_size_pool.h"

#include <cstring>
#include <random>
#include <vector>

#include "large_blocks.h"
#include "test_binder.h"

namespace binder {
namespace {

constexpr BlockSource kHeap(HostHeap::Allocate, HostHeap::Free);

class VarSizePoolTest : public testing::Test {
 protected:
  void* Allocate(size_t size) { return pool.Allocate(size, kHeap); }

  HostHeap heap;
  VarSizePool pool{3};
  LargeBlocks large;
};

TEST_F(VarSizePoolTest, ReportsSizesRoundedUp) {
  const struct {
    size_t asked, size;
  } cases[] = {{0, 28}, {1, 28}, {28, 28}, {30, 32}, {65024, 65024}};
  for (const auto& c : cases) {
    void* block = Allocate(c.asked);
    EXPECT_EQ(VarSizePool::BlockSize(block), c.size);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 16, 0u);
    EXPECT_EQ(VarSizePool::NumberOf(block), 3u);
    pool.Free(block);
  }
}

TEST_F(VarSizePoolTest, FitsBestAndKeepsWhatIsTooSmallToSplit) {
  void* blocks[] = {Allocate(400), Allocate(20),  Allocate(40),
                    Allocate(20),  Allocate(200), Allocate(20)};
  for (int i : {0, 2, 4}) pool.Free(blocks[i]);
  void* small = Allocate(28);
  EXPECT_EQ(small, blocks[2]);
  EXPECT_EQ(VarSizePool::BlockSize(small), 40u);
  EXPECT_EQ(Allocate(150), blocks[4]);
  EXPECT_EQ(Allocate(201), blocks[0]);
  for (int i = 0; i < 6; ++i) pool.Free(blocks[i]);
  EXPECT_EQ(heap.taken, 1);
}

TEST_F(VarSizePoolTest, KeepsOneEmptyChunk) {
  void* first = Allocate(65024);
  void* second = Allocate(65024);
  pool.Free(first);
  EXPECT_EQ(heap.returned, 0);
  pool.Free(second);
  EXPECT_EQ(heap.returned, 1);
  pool.Free(Allocate(100));
  EXPECT_EQ(heap.taken, 2);
}

TEST_F(VarSizePoolTest, MergesWhatIsFreedInAnyOrder) {
  std::mt19937 random(1);
  struct Block {
    unsigned char* data;
    size_t size;
    unsigned char mark;
  };
  std::vector<Block> blocks;
  for (int step = 0; step < 40000; ++step) {
    if (random() % 1000 < (step < 20000 ? 600 : 450)) {
      const size_t size = random() % (random() % 20 ? 300 : 30000);
      auto* data = static_cast<unsigned char*>(Allocate(size));
      ASSERT_TRUE(data);
      const auto mark = static_cast<unsigned char>(random());
      std::memset(data, mark, VarSizePool::BlockSize(data));
      blocks.push_back({data, VarSizePool::BlockSize(data), mark});
    } else if (!blocks.empty()) {
      std::swap(blocks[random() % blocks.size()], blocks.back());
      const Block block = blocks.back();
      blocks.pop_back();
      ASSERT_EQ(VarSizePool::BlockSize(block.data), block.size);
      for (size_t i = 0; i < block.size; ++i) ASSERT_EQ(block.data[i], block.mark);
      pool.Free(block.data);
    }
  }
  for (const Block& block : blocks) pool.Free(block.data);
  EXPECT_EQ(heap.taken, heap.returned + 1) << "all but the spare chunk are back";
}

TEST_F(VarSizePoolTest, ShortBlocksThatWereFreedMakeRoomForLongOnes) {
  std::vector<void*> blocks;
  void* last = Allocate(40);
  while (void* block = pool.Allocate(40, kExhaustedSource)) blocks.push_back(block);
  for (void* block : blocks) pool.Free(block);
  EXPECT_EQ(pool.Allocate(65024, kExhaustedSource), nullptr);
  void* longest = pool.Allocate(64000, kExhaustedSource);
  EXPECT_TRUE(longest);
  for (void* block : {longest, last}) pool.Free(block);
  EXPECT_TRUE(pool.Allocate(65024, kExhaustedSource));
}

TEST_F(VarSizePoolTest, NoticesDamage) {
  void* blocks[] = {Allocate(40), Allocate(40), Allocate(40)};
  pool.Free(blocks[0]);
  EXPECT_THROW(pool.Free(blocks[0]), VarSizePool::corrupt_heap);
  void* elsewhere[2] = {};
  void* written[2] = {elsewhere, elsewhere};
  std::memcpy(blocks[0], written, sizeof written);  // after it was freed
  EXPECT_THROW(pool.Free(blocks[1]), VarSizePool::corrupt_heap);
  EXPECT_THROW(Allocate(40), VarSizePool::corrupt_heap);
  EXPECT_TRUE(Allocate(40)) << "a damaged list is given up";
  pool.Free(blocks[2]);
  std::memcpy(blocks[2], written, sizeof written);
  pool.Forget();
}

TEST_F(VarSizePoolTest, LateFreesAreHarmless) {
  void* block = Allocate(100);
  pool.Forget();
  pool.Free(block);
  pool.Free(Allocate(100));
  EXPECT_EQ(heap.taken, 2);
  pool.Forget();
  EXPECT_EQ(heap.returned, 1) << "the first chunk stayed with its holder";
}

TEST_F(VarSizePoolTest, KeepsOneLargeBlock) {
  void* block = large.Allocate(100000, kHeap);
  EXPECT_FALSE(VarSizePool::IsOurs(block));
  EXPECT_EQ(LargeBlocks::BlockSize(block), 100000u);
  large.Free(block, kHeap);
  EXPECT_EQ(large.Allocate(70000, kHeap), block);
  EXPECT_EQ(LargeBlocks::BlockSize(block), 100000u);
  large.Free(block, kHeap);

  block = large.Allocate(200000, kHeap);
  EXPECT_EQ(heap.returned, 1) << "the kept one was too small";
  large.Free(block, kHeap);
  EXPECT_EQ(heap.returned, 2);
  EXPECT_EQ(large.Allocate(~size_t{0}, kHeap), nullptr);
}

}  // namespace
}  // namespace binder
