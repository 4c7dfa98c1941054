#include "test_binder.h"

namespace binder {
namespace {

using Texts = std::vector<std::string>;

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

// The host's callback may use the binder even when it hears that memory ran out.
TEST(OutOfMemory, IsReportedAndSurvived) {
  HostHeap heap;
  static bool exhausted;
  static ZEVGetProcAddress* find;
  exhausted = false;
  reports.clear();
  const auto allocate = [](size_t size) { return exhausted ? nullptr : HostHeap::Allocate(size); };
  const auto report = [](const char* text) {
    Record(text);
    EXPECT_TRUE(!find || find("ZEV", "ZEVReportError", "ZEVReportError"));
  };
  find = ZEVInitialize2(
      nullptr, nullptr, allocate, [](void*, size_t) -> void* { return nullptr; }, HostHeap::Free,
      [](void*) { return size_t{0}; }, report);
  const auto strings = Fetch<_t_ZEVStringInterface>(find);
  const auto containers = Fetch<_t_ZEVContainerInterface>(find);
  const auto errors = Fetch<_t_ZEVErrorInterface>(find);
  const auto factory = Fetch<_t_ZEVStreamFactoryInterface>(find);
  const auto streams = Fetch<_t_ZEVStreamInterface>(find);
  ZEVContainer* stream = nullptr;
  factory.NewPositionableMemoryStream(&stream);
  containers.AddRef(stream);
  char text[1000] = "stored";
  EXPECT_EQ(streams.Write(stream, text, 6), nullptr);

  exhausted = true;
  EXPECT_EQ(strings.NewStringAtom("new"), nullptr);
  ZEVContainer* container = nullptr;
  ZEVError* error = containers.NewContainer(&container);
  EXPECT_EQ(errors.GetID(error), 1);
  errors.Release(error);
  EXPECT_EQ(errors.GetID(error = errors.NewError("lost", "test", 7, nullptr, nullptr)), 1);
  errors.Release(error);
  errors.Release(error = streams.Write(stream, text, sizeof text));
  EXPECT_TRUE(error);
  EXPECT_EQ(streams.Seek(stream, 0), nullptr);
  EXPECT_EQ(streams.Read(stream, text, sizeof text), 6u) << "nothing of a write that failed";
  EXPECT_EQ(reports, Texts(4, "Out of Memory"));
  containers.Release(stream);
  find = nullptr;
  ZEVTerminate();
}

}  // namespace
}  // namespace binder
