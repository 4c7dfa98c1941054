// Eight threads use everything that may be shared, at the same time. Run it with PRESET=threads.

#include <array>
#include <atomic>
#include <thread>

#include "test_binder.h"

namespace binder {
namespace {

constexpr int kThreads = 8;
constexpr int kRounds = 2000;

void First() {}

class ThreadsTest : public BinderTest {
 protected:
  template <typename Work>
  static void OnThreads(Work work) {
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i) threads.emplace_back(work, i);
    for (std::thread& thread : threads) thread.join();
  }
};

TEST_F(ThreadsTest, NothingIsLost) {
  const auto memory = Fetch<_t_ZEVMemoryInterface>(find);
  const auto buffers = Fetch<_t_ZEVSharedBuffInterface>(find);
  ZEVStringAtom* implementation = strings.NewStringAtom("SharedImpl");
  ZEVStringAtom* interfaceName = strings.NewStringAtom("SharedInterface");
  ZEVStringAtom* get = strings.NewStringAtom("Get");
  std::atomic<int> ends = 0, dropped = 0;
  const auto count = [](void* counter) { ++*static_cast<std::atomic<int>*>(counter); };
  ZEVContainer* shared = nullptr;
  EXPECT_EQ(containers.NewFullContainer(&shared, &ends, implementation, count, interfaceName),
            nullptr);
  containers.AddRef(shared);
  base.ZEVRegisterProcAddress("SharedInterface", "Get", "Get", First);
  std::array<std::atomic<void*>, 64> exchanged{};  // blocks that one thread takes and another frees

  OnThreads([&](int thread) {
    const std::string own = "Interface" + std::to_string(thread);
    for (int round = 0; round < kRounds; ++round) {
      // Names that all threads make and drop, and interfaces that come and go.
      ZEVStringAtom* atom = strings.NewStringAtom(("name" + std::to_string(round % 3)).c_str());
      ASSERT_TRUE(atom);
      ASSERT_EQ(strings.GetCString(atom)[4], '0' + round % 3);
      ASSERT_TRUE(base.ZEVRegisterProcAddress(own.c_str(), "Get", "Get", First));
      ASSERT_EQ(find(own.c_str(), "Get", "Get"), First);
      base.ZEVUnregisterInterface(own.c_str());
      ASSERT_EQ(find(own.c_str(), "Get", "Get"), nullptr);

      // A container that all hold, and one of this thread's.
      containers.AddRef(shared);
      ZEVProc method = nullptr;
      ASSERT_EQ(containers.GetMethod(&method, shared, get, get, 1), nullptr);
      ASSERT_EQ(method, First);
      ASSERT_EQ(containers.GetInstance(shared, implementation), &ends);
      containers.Release(shared);
      ZEVContainer* mine = nullptr;
      ASSERT_EQ(containers.NewFullContainer(&mine, &dropped, atom, count, interfaceName), nullptr);
      containers.Release(mine);
      strings.DeleteStringAtom(atom);

      const size_t size = 1 + (thread * 977 + round * 131) % 3000;
      void* block = memory.Alloc(size);
      std::memset(block, thread, size);
      memory.Free(exchanged[(thread * 31 + round) % exchanged.size()].exchange(block));
      ZEVSharedBuff* buffer = buffers.NewBuffer(100, nullptr, nullptr);
      buffers.Release(buffer);
    }
  });
  EXPECT_EQ(ends, 0);
  EXPECT_EQ(dropped, kThreads * kRounds);
  EXPECT_EQ(base.ZEVGetUnregisterCount(), 1 + kThreads * kRounds);
  for (auto& block : exchanged) memory.Free(block);
  containers.Release(shared);
  EXPECT_EQ(ends, 1);
  for (ZEVStringAtom* atom : {implementation, interfaceName, get}) strings.DeleteStringAtom(atom);
}

// Clients keep a proc until the unregister count changes. They read the count before they look up
// the proc.
TEST_F(ThreadsTest, WithANewCountTheOldProcIsNoLongerFound) {
  const int32_t start = base.ZEVGetUnregisterCount();
  std::atomic<bool> ends = false;
  std::thread client([&] {
    while (!ends) {
      const auto count = static_cast<uintptr_t>(base.ZEVGetUnregisterCount() - start);
      // The address of a proc is how often it had been replaced, plus one.
      const auto proc = reinterpret_cast<uintptr_t>(find("Replaced", "Get", "Get"));
      ASSERT_TRUE(proc == 0 || proc > count) << proc << ' ' << count;
    }
  });
  for (uintptr_t round = 1; round <= 20 * kRounds; ++round) {
    base.ZEVRegisterProcAddress("Replaced", "Get", "Get", reinterpret_cast<ZEVProc>(round));
    base.ZEVUnregisterInterface("Replaced");
  }
  ends = true;
  client.join();
}

// Items that all threads use while their data is purged and built again.
TEST_F(ThreadsTest, CachedDataIsThereWhileItIsInUse) {
  const auto cache = Fetch<_t_ZEVCacheInterface>(find);
  std::array<ZEVCacheItem*, 40> items;
  for (ZEVCacheItem*& item : items) item = cache.NewCacheID();
  static std::atomic<int> live;
  live = 0;
  OnThreads([&](int thread) {
    for (int round = 0; round < kRounds / 4; ++round) {
      ZEVCacheItem* item = items[(thread * 7 + round) % items.size()];
      uint64_t start;
      int* data = static_cast<int*>(cache.MarkNoPurge(item, &start));
      if (!data) {
        int* built = new int(1);
        ++live;
        const auto end = [](void* ended, uint8_t) {
          delete static_cast<int*>(ended);
          --live;
        };
        data = static_cast<int*>(cache.Attach(item, built, 100000, end, &start));
        if (data != built) end(built, 0);  // another thread was first
      }
      ASSERT_EQ(*data, 1);
      cache.MarkPurge(item);
    }
  });
  for (ZEVCacheItem* item : items) cache.Release(item);
  EXPECT_EQ(live, 0);
  EXPECT_EQ(cache.CurrentCacheSize(), 0u);
}

}  // namespace
}  // namespace binder
