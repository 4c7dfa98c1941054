/*
 * Checks the binder's cache through its fetched procs: items get data with a size and a build
 * time, are marked in or out of use, and are purged or released. Data counts how it ended, so a
 * test can tell a purge from a release. The fixture's destructor releases what `items` still lists
 * and then expects an empty cache, so a test that releases an item itself must keep it out of
 * `items` or clear the list.
 */
#include <sys/wait.h>
#include <unistd.h>

#include <deque>

#include "test_binder.h"

namespace binder {
namespace {

// Cached data that records what became of it.
struct Data {
  int purged = 0, released = 0;
  static void End(void* data, uint8_t purged) {
    ++(purged ? static_cast<Data*>(data)->purged : static_cast<Data*>(data)->released);
  }
};

class CacheTest : public BinderTest {
 protected:
  ~CacheTest() override {
    for (ZEVCacheItem* item : items) cache.Release(item);
    EXPECT_EQ(cache.CurrentCacheSize(), 0u);
  }

  // New data that took `time` to build; its item is the last of `items`.
  Data& Attach(size_t size, uint64_t time) {
    // A deque doesn't move its elements when it grows at the end, so the references that tests
    // keep and the pointers in the cache stay valid.
    Data& data = all.emplace_back();
    ZEVCacheItem* item = items.emplace_back(cache.NewCacheID());
    uint64_t start;
    cache.GetCacheTime(&start);
    // The cache sees a build that began `time` nanoseconds ago, so an expensive item needs no
    // waiting.
    start -= time;
    EXPECT_EQ(cache.Attach(item, &data, size, Data::End, &start), &data);
    return data;
  }

  _t_ZEVCacheInterface cache = Fetch<_t_ZEVCacheInterface>(find);
  std::vector<ZEVCacheItem*> items;
  std::deque<Data> all;
};

constexpr uint64_t kSecond = 1000000000;

TEST_F(CacheTest, KeepsTheFirstDataAttached) {
  Data data, other;
  ZEVCacheItem* item = items.emplace_back(cache.NewCacheID());
  uint64_t start = 0;
  EXPECT_EQ(cache.MarkNoPurge(item, &start), nullptr);
  EXPECT_NE(start, 0u);
  EXPECT_EQ(cache.Attach(item, &data, 0, nullptr, &start), nullptr);
  EXPECT_EQ(cache.Attach(item, &data, 0, Data::End, &start), &data);
  // A size of 0 is counted as 1.
  EXPECT_EQ(cache.CurrentCacheSize(), 1u);
  EXPECT_EQ(cache.Attach(item, &other, 100, Data::End, &start), &data);
  cache.Add(item, 9, &start);
  // 1 + 9: the 100 of the refused second attachment was not added.
  EXPECT_EQ(cache.CurrentCacheSize(), 10u);
  cache.MarkPurge(item);
  cache.AddRef(item);
  cache.Release(item);
  EXPECT_EQ(data.released, 0);
  cache.Release(item);
  items.clear();
  EXPECT_EQ(data.released, 1);
  EXPECT_EQ(data.purged, 0);
}

TEST_F(CacheTest, PurgesTheCheapestFirstAndNothingInUse) {
  const Data& dear = Attach(100, kSecond);
  const Data& cheap = Attach(100, 1);
  const Data& marked = Attach(100, 0);
  cache.MarkNoPurge(items.back(), nullptr);
  items.push_back(cache.NewCacheID());

  ZEVCachePurge* purge = cache.NewCachePurge();
  EXPECT_EQ(cache.NewCachePurge(), nullptr);
  EXPECT_EQ(cache.PurgeNextBlock(purge), 1);
  EXPECT_EQ(cheap.purged, 1);
  EXPECT_EQ(dear.purged, 0);
  EXPECT_EQ(cache.PurgeNextBlock(purge), 1);
  EXPECT_EQ(dear.purged, 1);
  // What is left is one item in use and one without data.
  EXPECT_EQ(cache.PurgeNextBlock(purge), 0);
  cache.MarkPurge(items[2]);
  cache.DeleteCachePurge(purge);
  EXPECT_EQ(marked.purged, 0);

  purge = cache.NewCachePurge();
  EXPECT_EQ(cache.PurgeNextBlock(purge), 1);
  EXPECT_EQ(marked.purged, 1);
  cache.DeleteCachePurge(purge);
}

// The client drops an item as soon as its data goes.
TEST_F(CacheTest, AnItemMayBeReleasedWhileItIsPurged) {
  // A lambda with captures doesn't convert to a delete proc, so the one below reaches the procs
  // through a static.
  static _t_ZEVCacheInterface* procs;
  procs = &cache;
  uint64_t start = 0;
  for (int i = 0; i < 3; ++i) {
    ZEVCacheItem* item = cache.NewCacheID();
    cache.Attach(
        item, item, 10,
        [](void* data, uint8_t purged) {
          // This drops the last reference while PurgeNextBlock is still at work on the item.
          if (purged) procs->Release(static_cast<ZEVCacheItem*>(data));
        },
        &start);
  }
  ZEVCachePurge* purge = cache.NewCachePurge();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(cache.PurgeNextBlock(purge), 1);
  EXPECT_EQ(cache.PurgeNextBlock(purge), 0);
  cache.DeleteCachePurge(purge);
}

// A delete proc that uses its own item must not end it twice.
TEST_F(CacheTest, AnItemMayBeUsedWhileItEnds) {
  static _t_ZEVCacheInterface* procs;
  procs = &cache;
  static int ends;
  ends = 0;
  ZEVCacheItem* item = cache.NewCacheID();
  uint64_t start = 0;
  const auto end = [](void* data, uint8_t) {
    auto* own = static_cast<ZEVCacheItem*>(data);
    uint64_t now = 0;
    ++ends;
    // The count goes up here and back down below, which must not start a second end.
    procs->AddRef(own);
    EXPECT_EQ(procs->MarkNoPurge(own, &now), nullptr);
    EXPECT_EQ(procs->Attach(
                  own, own, 1, [](void*, uint8_t) {}, &now),
              nullptr);
    procs->MarkPurge(own);
    procs->Release(own);
  };
  cache.Attach(item, item, 10, end, &start);
  cache.Release(item);
  EXPECT_EQ(ends, 1);
}

// Items that become free during a purge take part in it, in the right order. Items in use aren't
// even looked at.
TEST_F(CacheTest, APurgeSeesWhatIsFreedMeanwhile) {
  const Data& dear = Attach(100, 100 * kSecond);
  const Data& cheap = Attach(100, kSecond);
  const Data& middle = Attach(100, 2 * kSecond);
  // Only `dear` is free when the purge opens. The others are freed in the order middle, cheap, yet
  // must go by build time: 1 s, 2 s, 100 s.
  for (ZEVCacheItem* item : {items[1], items[2]}) cache.MarkNoPurge(item, nullptr);
  ZEVCachePurge* purge = cache.NewCachePurge();
  cache.MarkPurge(items[2]);
  cache.MarkPurge(items[1]);
  for (const Data* next : {&cheap, &middle, &dear}) {
    EXPECT_EQ(next->purged, 0);
    EXPECT_EQ(cache.PurgeNextBlock(purge), 1);
    EXPECT_EQ(next->purged, 1);
  }
  cache.DeleteCachePurge(purge);
}

TEST_F(CacheTest, AProgramEndsWhateverItHolds) {
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  const auto endWithALock = [this] {
    cache.NewCachePurge();
    Data data;
    uint64_t start = 0;
    cache.Attach(cache.NewCacheID(), &data, 3000000, Data::End, &start);
    // std::exit runs the exit handlers but doesn't unwind the stack, so `data` is still there for
    // them.
    std::exit(3);
  };
  EXPECT_EXIT(endWithALock(), testing::ExitedWithCode(3), "");
}

// Cached data may belong to the thread that attaches it, as objects of the graphics manager do.
TEST_F(CacheTest, PurgesOnTheAttachingThreadButNotWhatItAttaches) {
  for (int i = 0; i < 20; ++i) Attach(100000, kSecond);
  EXPECT_EQ(cache.CurrentCacheSize(), 2000000u);
  // 20 * 100000 stays whole at 2000000; this one makes 2100000, and six older items go to reach
  // 1500000.
  const Data& cheapest = Attach(100000, 0);
  EXPECT_EQ(cache.CurrentCacheSize(), 1500000u);
  EXPECT_EQ(cheapest.purged, 0);
}

// Like a server that forks after it has loaded its data.
TEST_F(CacheTest, WorksOnAfterAFork) {
  for (int i = 0; i < 30; ++i) Attach(100000, kSecond);
  const pid_t child = fork();
  if (child == 0) {
    // A child stuck on a lock is killed by the signal, and WIFEXITED then fails in the parent.
    alarm(20);
    for (int i = 0; i < 30; ++i) Attach(100000, kSecond);
    // _exit skips the exit handlers and the fixture's destructor, which are left to the parent.
    _exit(cache.CurrentCacheSize() <= 2000000 ? 3 : 4);
  }
  int status = 0;
  EXPECT_EQ(waitpid(child, &status, 0), child);
  EXPECT_TRUE(WIFEXITED(status));
  EXPECT_EQ(WEXITSTATUS(status), 3);
}

TEST(LeftCacheItem, OutlastsTheBinder) {
  HostHeap heap;
  ZEVGetProcAddress* find = ZEVInitialize(HostHeap::Allocate, HostHeap::Free, nullptr);
  const auto cache = Fetch<_t_ZEVCacheInterface>(find);
  Data data;
  ZEVCacheItem* item = cache.NewCacheID();
  uint64_t start = 0;
  cache.Attach(item, &data, 10, Data::End, &start);
  ZEVTerminate();
  ASSERT_TRUE(ZEVInitialize(nullptr, nullptr, nullptr));
  // The item left over from the first binder doesn't count in the second one.
  EXPECT_EQ(cache.CurrentCacheSize(), 0u);
  cache.Release(item);
  EXPECT_EQ(data.released, 1);
  ZEVTerminate();
}

}  // namespace
}  // namespace binder
