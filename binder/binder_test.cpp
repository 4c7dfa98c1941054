#include "test_binder.h"

namespace binder {
namespace {

using Texts = std::vector<std::string>;

void* HostReallocate(void* block, size_t size) { return std::realloc(block, size); }
size_t HostBlockSize(void*) { return 0; }

TEST(Lifetime, InitialisationsNest) {
  EXPECT_EQ(ZEVGetVersion(), 65800);
  EXPECT_EQ(ZEVGetGetProcAddress(), nullptr);
  for (int round = 0; round < 2; ++round) {
    ZEVGetProcAddress* find = ZEVInitialize(nullptr, nullptr, nullptr);
    ASSERT_TRUE(find);
    EXPECT_EQ(ZEVInitialize3(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 9),
              find);
    EXPECT_EQ(ZEVTerminate(), 1);
    EXPECT_EQ(ZEVGetGetProcAddress(), find);
    EXPECT_EQ(Fetch<_t_ZEV>(find).ZEVIsMultiThreaded(), 1);
    ZEVTerminate();
    EXPECT_EQ(ZEVGetGetProcAddress(), nullptr);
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

TEST(Lifetime, AFailedStartLeavesNothingBehind) {
  HostHeap heap;
  static int left;
  int tries = 0;
  ZEVGetProcAddress* find = nullptr;
  for (left = 0; !find && tries < 10000; left = ++tries) {
    const auto allocate = [](size_t size) {
      return left-- > 0 ? HostHeap::Allocate(size) : nullptr;
    };
    find = ZEVInitialize2(nullptr, nullptr, allocate, HostReallocate, HostHeap::Free, HostBlockSize,
                          nullptr);
    ASSERT_TRUE(find || heap.blocks.empty()) << "after " << tries << " blocks";
  }
  EXPECT_GT(tries, 100);
  ASSERT_TRUE(find);
  ZEVTerminate();
  EXPECT_TRUE(heap.blocks.empty());
}

void A() {}
void B() {}

using RegistryTest = BinderTest;

TEST_F(RegistryTest, FindsExactlyWhatIsRegistered) {
  EXPECT_TRUE(base.ZEVRegisterProcAddress("I", "Get", "GetProc", A));
  EXPECT_TRUE(base.ZEVRegisterProcAddress("I", "Get", "GetProcV2", B));
  EXPECT_EQ(find("I", "Get", "GetProc"), A);
  EXPECT_EQ(find("I", "Get", "GetProcV2"), B);
  for (auto [name, method, proc] : {std::tuple{"I", "Get", "GetProcV3"},
                                    {"i", "Get", "GetProc"},
                                    {"I", "Get ", "GetProc"},
                                    {"I", "GetProc", "Get"},
                                    {"J", "Get", "GetProc"}})
    EXPECT_EQ(find(name, method, proc), nullptr);

  EXPECT_FALSE(base.ZEVRegisterProcAddress("I", "Get", "GetProc", B));
  EXPECT_EQ(Reports(), Texts{"Unknown Hovan Error"});
  EXPECT_EQ(find("I", "Get", "GetProc"), A);
}

TEST_F(RegistryTest, UnregisteringCountsAlways) {
  EXPECT_EQ(base.ZEVGetUnregisterCount(), 1);
  base.ZEVUnregisterInterface("Unknown");
  EXPECT_EQ(base.ZEVGetUnregisterCount(), 2);
  EXPECT_TRUE(base.ZEVRegisterProcAddress("I", "Get", "GetProc", A));
  EXPECT_TRUE(base.ZEVRegisterProcAddress("I", "Set", "SetProc", A));
  base.ZEVUnregisterInterface("I");
  EXPECT_EQ(base.ZEVGetUnregisterCount(), 3);
  EXPECT_EQ(find("I", "Get", "GetProc"), nullptr);
  EXPECT_EQ(find("I", "Set", "SetProc"), nullptr);
  EXPECT_TRUE(base.ZEVRegisterProcAddress("I", "Get", "GetProc", B));
  EXPECT_EQ(find("I", "Get", "GetProc"), B);
}

using AtomTest = BinderTest;

TEST_F(AtomTest, EqualTextsAreOneAtom) {
  ZEVStringAtom* abc = strings.NewStringAtom("abc");
  ZEVStringAtom* again = strings.NewStringAtom("abc");
  ZEVStringAtom* upper = strings.NewStringAtom("ABC");
  ZEVStringAtom* none = strings.NewStringAtom(nullptr);
  EXPECT_EQ(abc, again);
  EXPECT_NE(abc, upper);
  EXPECT_STREQ(strings.GetCString(abc), "abc");
  EXPECT_STREQ(strings.GetCString(none), "");
  EXPECT_EQ(strings.GetCString(nullptr), nullptr);
  strings.AddRef(upper);
  for (ZEVStringAtom* atom : {abc, again, upper, upper, none}) strings.DeleteStringAtom(atom);
}

TEST(AtomLeak, IsReportedOnceAndLateReleasesAreHarmless) {
  reports.clear();
  HostHeap heap;
  ZEVGetProcAddress* find = ZEVInitialize(HostHeap::Allocate, HostHeap::Free, Record);
  const auto strings = Fetch<_t_ZEVStringInterface>(find);
  const auto errors = Fetch<_t_ZEVErrorInterface>(find);
  const auto memory = Fetch<_t_ZEVMemoryInterface>(find);
  ZEVStringAtom* atom = strings.NewStringAtom("left");
  ZEVError* error = errors.NewError("left too", "test", 0, nullptr, nullptr);
  void* block = memory.Alloc(10);
  ZEVTerminate();
  EXPECT_EQ(reports, (Texts{"left too", "string memory leak"}));

  EXPECT_STREQ(strings.GetCString(atom), "left");
  EXPECT_EQ(strings.NewStringAtom("new"), nullptr);
  ZEVInitialize(nullptr, nullptr, Record);
  ZEVStringAtom* next = strings.NewStringAtom("left");
  EXPECT_NE(next, atom);
  strings.DeleteStringAtom(atom);
  errors.Release(error);
  memory.Free(block);
  EXPECT_EQ(strings.NewStringAtom("left"), next);
  strings.DeleteStringAtom(next);
  strings.DeleteStringAtom(next);
  ZEVTerminate();
  EXPECT_EQ(reports.size(), 2u);
}

using ErrorTest = BinderTest;

TEST_F(ErrorTest, CoreErrorsAreSharedAndTheUnknownOneIsReported) {
  ZEVError* memory = errors.GetCoreError(ZEVErrorOutOfMemory);
  EXPECT_STREQ(strings.GetCString(errors.GetComponent(memory)), "HVN");
  EXPECT_EQ(errors.GetID(memory), 1);
  EXPECT_EQ(MessageOf(memory), "Out of Memory");
  EXPECT_EQ(MessageOf(errors.GetCoreError(ZEVErrorSilent)), "");
  EXPECT_EQ(Reports(), Texts{});

  ZEVError* unknown = errors.GetCoreError(ZEVErrorUnknown);
  EXPECT_EQ(errors.GetCoreError(7), unknown);
  EXPECT_EQ(Reports(), (Texts{"Unknown Hovan Error", "Unknown Hovan Error"}));
  errors.Release(unknown);
  errors.Release(unknown);
}

TEST_F(ErrorTest, ANewErrorIsReportedAndEndsItsInfoOnce) {
  int ends = 0;
  ZEVError* error =
      errors.NewError("no paper", "OLM", 12, &ends, [](void* info) { ++*static_cast<int*>(info); });
  EXPECT_EQ(Reports(), Texts{"no paper"});
  EXPECT_EQ(errors.GetID(error), 12);
  EXPECT_EQ(errors.GetErrorInfo(error), &ends);
  EXPECT_EQ(errors.AddRef(error), error);
  errors.Release(error);
  EXPECT_EQ(ends, 0);
  EXPECT_EQ(MessageOf(error), "no paper");
  EXPECT_EQ(ends, 1);
}

}  // namespace
}  // namespace binder
