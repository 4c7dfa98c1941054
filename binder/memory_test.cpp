// The binder when memory runs out or is damaged.

#include <algorithm>
#include <string_view>
#include <thread>

#include "test_binder.h"

namespace binder {
namespace {

using Texts = std::vector<std::string>;

// A host with room for some blocks only. When they are used up, it purges the cache.
struct SmallHost {
  // Room counts blocks, not bytes. With none left, the call purges the cache until Free has raised
  // the room or nothing more can be purged, and then takes a block or returns null like malloc.
  static void* Allocate(size_t size) {
    if (!room && cache && !purges) {
      // The purge may allocate in its turn. Such a nested call must not start another purge, and
      // it gets null while the room is 0.
      purges = true;
      ZEVCachePurge* purge = cache->NewCachePurge();
      while (!room && cache->PurgeNextBlock(purge)) ++purged;
      cache->DeleteCachePurge(purge);
      purges = false;
    }
    if (!room) return nullptr;
    --room;
    return std::malloc(size);
  }
  static void* Reallocate(void* block, size_t size) { return std::realloc(block, size); }
  static void Free(void* block) {
    if (block) ++room;
    std::free(block);
  }
  static size_t BlockSize(void*) { return 0; }

  static inline size_t room, purged;
  static inline bool purges;
  static inline const _t_ZEVCacheInterface* cache;
};

TEST(HostWithoutMemory, MayPurgeTheCacheInItsProcs) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "two threads could wait for each other; this host has one";
#endif
  // The first pass gives two procs, so the binder builds its pools over the host's chunks. The
  // second gives all four, and its blocks come from the host directly.
  for (const bool givesBlocks : {true, false}) {
    SCOPED_TRACE(givesBlocks ? "chunks" : "every block");
    SmallHost::room = 100000;
    SmallHost::purged = 0;
    ZEVGetProcAddress* find =
        givesBlocks ? ZEVInitialize(SmallHost::Allocate, SmallHost::Free, nullptr)
                    : ZEVInitialize2(nullptr, nullptr, SmallHost::Allocate, SmallHost::Reallocate,
                                     SmallHost::Free, SmallHost::BlockSize, nullptr);
    const auto base = Fetch<_t_ZEV>(find);
    const auto strings = Fetch<_t_ZEVStringInterface>(find);
    const auto cache = Fetch<_t_ZEVCacheInterface>(find);
    static _t_ZEVContainerInterface containers;
    containers = Fetch<_t_ZEVContainerInterface>(find);
    SmallHost::cache = &cache;

    // Containers with long names of their own, which go with them.
    std::vector<ZEVCacheItem*> items;
    const auto name = [](const char* kind, int i) {
      return std::string(1000, '.') + kind + std::to_string(i);
    };
    for (int i = 0; i < 1000; ++i) {
      ZEVStringAtom* atom = strings.NewStringAtom(name("cached", i).c_str());
      ZEVContainer* container = nullptr;
      containers.NewContainer(&container);
      containers.RegisterInterface(container, atom);
      strings.DeleteStringAtom(atom);
      const uint64_t start = 0;
      cache.Attach(
          items.emplace_back(cache.NewCacheID()), container, 1,
          [](void* data, uint8_t) { containers.Release(static_cast<ZEVContainer*>(data)); },
          &start);
    }
    // From here on, a request to the host succeeds only once a purge has freed something.
    SmallHost::room = 0;
    for (int i = 0; i < 200; ++i)
      ASSERT_TRUE(base.ZEVRegisterProcAddress(name("new", i).c_str(), "Get", "Get", [] {})) << i;
    for (int i = 0; i < 200; ++i) EXPECT_TRUE(find(name("new", i).c_str(), "Get", "Get"));
    EXPECT_GT(SmallHost::purged, 100u);
    for (ZEVCacheItem* item : items) cache.Release(item);
    // The pointer leads to a local of this pass, and the shutdown must not purge through it.
    SmallHost::cache = nullptr;
    ZEVTerminate();
  }
}

TEST(HostWithoutMemory, OtherThreadsLeaveTheirRoom) {
  reports.clear();
  SmallHost::room = 20;
  const auto memory =
      Fetch<_t_ZEVMemoryInterface>(ZEVInitialize(SmallHost::Allocate, SmallHost::Free, Record));
  void* kept[4];
  // Each thread is joined before the next one starts. It ends with 20000 bytes still in use and
  // its larger blocks freed, and that freed memory must be open to the main thread.
  for (void*& block : kept)
    std::thread([&] {
      void* freed = memory.Alloc(60000);
      block = memory.Alloc(20000);
      memory.Free(freed);
      memory.Free(memory.Alloc(100000));
    }).join();
  std::vector<void*> blocks;
  while (void* block = memory.Alloc(60000)) blocks.push_back(block);
  // Of the 20 host blocks, four hold what the threads kept and one serves the binder: 20 - 4 - 1 =
  // 15.
  EXPECT_GE(blocks.size(), 15u) << "one chunk each for the threads and the binder are in use";
  EXPECT_EQ(reports, Texts{"Out of Memory"});
  blocks.push_back(memory.Alloc(20000));
  EXPECT_TRUE(blocks.back()) << "beside what the threads keep";
  for (void* block : blocks) memory.Free(block);
  for (void* block : kept) memory.Free(block);
  ZEVTerminate();
  EXPECT_EQ(SmallHost::room, 20u);
}

TEST_F(BinderTest, DamagedMemoryIsReportedNotThrown) {
  const auto memory = Fetch<_t_ZEVMemoryInterface>(find);
  void* blocks[] = {memory.Alloc(3000), memory.Alloc(20), memory.Alloc(3000), memory.Alloc(20)};
  memory.Free(blocks[0]);
  memory.Free(blocks[2]);
  void* elsewhere[2] = {};
  // A pointer to zeroed memory and a null replace the first two words of a freed block. The next
  // Alloc of that size must notice this and return null.
  void* written[2] = {elsewhere, nullptr};
  void* before[2];
  std::memcpy(before, blocks[2], sizeof before);
  std::memcpy(blocks[2], written, sizeof written);  // after it was freed
  EXPECT_EQ(memory.Alloc(3000), nullptr);
  EXPECT_EQ(Reports(), Texts{"corrupt heap"});
  // The saved words go back, so that the frees below and the shutdown find the heap as it was.
  std::memcpy(blocks[2], before, sizeof before);
  for (int i : {1, 3}) memory.Free(blocks[i]);
}

TEST_F(BinderTest, ReallocKeepsTheContentsOfSmallAndLargeBlocks) {
  const auto memory = Fetch<_t_ZEVMemoryInterface>(find);
  char* block = nullptr;
  size_t filled = 0;
  // The first call passes null and so acts as Alloc. The sizes then grow to 1 MiB and shrink to 5.
  for (const size_t size : {1, 24, 3000, 1 << 20, 70000, 5}) {
    block = static_cast<char*>(memory.Realloc(block, size));
    ASSERT_GE(memory.GetBlockSize(block), size);
    const size_t kept = std::min(filled, size);
    // From 70000 down to 5 bytes, five bytes of the value 70000 % 251 = 222 must remain.
    EXPECT_EQ(std::string_view(block, kept), std::string(kept, static_cast<char>(filled % 251)));
    filled = size;
    // Filling the whole reported size, which may exceed the requested one, shows that all of it
    // can be written.
    std::memset(block, static_cast<int>(filled % 251), memory.GetBlockSize(block));
  }
  memory.Free(block);
}

}  // namespace
}  // namespace binder
