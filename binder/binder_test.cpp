/*
 * Tests the exports over whole lifetimes: nested starts, starts on the host's memory, releases
 * after a restart, and starts that run out of memory. Each test starts and stops the binder
 * itself, because the state behind the exports is global and a run left open would turn the next
 * start into a nested one or a refusal. The blocks that HostHeap still lists show whether
 * everything was given back.
 */
#include "test_binder.h"

namespace binder {
namespace {

using Texts = std::vector<std::string>;

void* HostReallocate(void* block, size_t size) { return std::realloc(block, size); }
// Completes the set of four memory procs; with one missing, the binder would ignore the other
// three.
size_t HostBlockSize(void*) { return 0; }

TEST(Lifetime, InitialisationsNest) {
  EXPECT_EQ(ZEVGetVersion(), 65800);
  EXPECT_EQ(ZEVGetGetProcAddress(), nullptr);
  for (int round = 0; round < 2; ++round) {
    ZEVGetProcAddress* find = ZEVInitialize(nullptr, nullptr, nullptr);
    ASSERT_TRUE(find);
    // The 9 has no effect in a nested start: ZEVTerminate still returns the 1 that ZEVInitialize
    // passed on.
    EXPECT_EQ(ZEVInitialize3(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 9),
              find);
    EXPECT_EQ(ZEVTerminate(), 1);
    EXPECT_EQ(ZEVGetGetProcAddress(), find);
    EXPECT_EQ(Fetch<_t_ZEV>(find).ZEVIsMultiThreaded(), 1);
    ZEVTerminate();
    EXPECT_EQ(ZEVGetGetProcAddress(), nullptr);
    // A client may keep the look-up proc past the stop; it then finds nothing.
    EXPECT_EQ(find("ZEV", "ZEVReportError", "ZEVReportError"), nullptr);
    ZEVTerminate();  // one too many
  }
}

TEST(Lifetime, HostsMemoryIsUsedAndGivenBack) {
  reports.clear();
  HostHeap heap;
  ZEVGetProcAddress* find = ZEVInitialize(HostHeap::Allocate, HostHeap::Free, Record);
  EXPECT_FALSE(heap.blocks.empty());
  EXPECT_EQ(Fetch<_t_ZEV>(find).ZEVIsMultiThreaded(), 0);
  EXPECT_EQ(Fetch<_t_ZEV>(find).ZEVReportError, Record);
  // Refused although it brings no procs, and not counted, so the single ZEVTerminate below ends
  // the run.
  EXPECT_EQ(ZEVInitialize(nullptr, nullptr, Record), nullptr);
  EXPECT_EQ(reports, Texts{"ZEV already initialized with application-supplied memory allocators"});
  ZEVTerminate();
  EXPECT_TRUE(heap.blocks.empty());

  find = ZEVInitialize4(nullptr, nullptr, HostHeap::Allocate, HostReallocate, HostHeap::Free,
                        HostBlockSize, nullptr, nullptr, ZEVMultiThreaded, 5);
  EXPECT_EQ(Fetch<_t_ZEVMemoryInterface>(find).Alloc, HostHeap::Allocate);
  EXPECT_EQ(Fetch<_t_ZEV>(find).ZEVIsMultiThreaded(), 1);
  EXPECT_FALSE(heap.blocks.empty());
  EXPECT_EQ(ZEVTerminate(), 5);
  EXPECT_TRUE(heap.blocks.empty());

  // Three procs are none.
  find = ZEVInitialize2(nullptr, nullptr, HostHeap::Allocate, HostReallocate, HostHeap::Free,
                        nullptr, nullptr);
  EXPECT_NE(Fetch<_t_ZEVMemoryInterface>(find).Alloc, HostHeap::Allocate);
  EXPECT_TRUE(heap.blocks.empty());
  ZEVTerminate();
}

// Objects of an earlier run of the binder that clients release in a later run. An object is
// destroyed if the memory procs are the same, and left alone if they aren't.
TEST(Lifetime, LateReleasesAreHarmless) {
  HostHeap heap;
  const auto startWithHeap = [] {
    return ZEVInitialize2(nullptr, nullptr, HostHeap::Allocate, HostReallocate, HostHeap::Free,
                          HostBlockSize, nullptr);
  };
  // The later run uses malloc in the first round and the same host procs in the second.
  for (const bool isSameMemory : {false, true}) {
    int ends = 0;
    const auto end = [](void* counter) { ++*static_cast<int*>(counter); };
    ZEVGetProcAddress* find = startWithHeap();
    const auto errors = Fetch<_t_ZEVErrorInterface>(find);
    const auto buffers = Fetch<_t_ZEVSharedBuffInterface>(find);
    const auto cache = Fetch<_t_ZEVCacheInterface>(find);
    const auto progress = Fetch<_t_ZEVProgressInterface>(find);
    const auto filters = Fetch<_t_ZEVFilterInterface>(find);

    ZEVError* error = errors.NewError("late", "test", 1, &ends, end);
    ZEVSharedBuff* buffer = buffers.NewBuffer(sizeof ends, &ends, end);
    ZEVSharedBuff* own = buffers.NewBuffer(100, nullptr, nullptr);
    ZEVCacheItem* item = cache.NewCacheID();
    // The 10 bytes attached below are far under the cache's limit of 2000000, so no purge takes
    // them and the delete proc is left to the item's release.
    uint64_t start = 0;
    cache.Attach(
        item, &ends, 10, [](void* counter, uint8_t) { ++*static_cast<int*>(counter); }, &start);
    ZEVProgress* update = progress.NewClientProgress(&ends, nullptr, end);
    ZEVFilter *sink = nullptr, *filter = nullptr;
    ZEVFilterChainState* state = nullptr;
    filters.NewClientDataSink(&sink, &ends, nullptr, end);
    filters.NewIdentityFilter(&filter, sink);
    filters.GetChainState(&state, filter);

    ZEVTerminate();
    ASSERT_TRUE(isSameMemory ? startWithHeap() : ZEVInitialize(nullptr, nullptr, nullptr));
    errors.Release(error);
    buffers.Release(buffer);
    buffers.Release(own);
    cache.Release(item);
    progress.Release(update);
    filters.ResetChainState(state);
    filters.Release(filter);
    filters.Release(sink);
    // Five callbacks are due: those of the error, the first buffer, the cached data, the progress
    // object and the sink. The buffer named own has none.
    EXPECT_EQ(ends, isSameMemory ? 5 : 0);
    ZEVTerminate();
  }
}

TEST(Lifetime, AFailedStartLeavesNothingBehind) {
  HostHeap heap;
  // Static, so that the lambda below can use it without a capture and still convert to a plain
  // proc.
  static int left;
  int tries = 0;
  ZEVGetProcAddress* find = nullptr;
  // Each try may allocate one block more than the last. With left at 3, three allocations succeed,
  // and the fourth and all later ones return null.
  for (left = 0; !find && tries < 10000; left = ++tries) {
    const auto allocate = [](size_t size) {
      return left-- > 0 ? HostHeap::Allocate(size) : nullptr;
    };
    find = ZEVInitialize2(nullptr, nullptr, allocate, HostReallocate, HostHeap::Free, HostBlockSize,
                          nullptr);
    ASSERT_TRUE(find || heap.blocks.empty()) << "after " << tries << " blocks";
  }
  // Shows that starts failed at many different points. If the host's procs went unused, the first
  // try would succeed and tries would be 1.
  EXPECT_GT(tries, 100);
  ASSERT_TRUE(find);
  ZEVTerminate();
  EXPECT_TRUE(heap.blocks.empty());
}

}  // namespace
}  // namespace binder
