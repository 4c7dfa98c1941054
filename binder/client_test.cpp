// The glue that clients carry, against the real binder.

#include <dlfcn.h>
#include <unistd.h>

#include <filesystem>

#include "test_binder.h"
#include "zev_client.h"
#include "zev_holders.h"

// An interface of a client's.
typedef int32_t PaperGetWidthProc(ZEVContainer* paper);
typedef int32_t PaperGetHeightProcV2(ZEVContainer* paper);
// The order matters: Publish takes the second row for GetHeight.
#define PaperInterface_PROCS(PROC)  \
  PROC(GetWidth, PaperGetWidthProc) \
  PROC(GetHeight, PaperGetHeightProcV2)
ZEV_INTERFACE(PaperInterface)

namespace zev {
namespace {

using binder::BinderTest;
using Texts = std::vector<std::string>;

struct Paper {
  int32_t width, height;
};

// Set by the fixture, since a name must live in the binder.
const ZEVStringAtomRef* implementation;

// Inside this namespace the function hides the global type of the same name, so the name stands
// for the proc itself. The same goes for the next one.
int32_t PaperGetWidthProc(ZEVContainer* paper) {
  return static_cast<Paper*>(GetContainerInstance(paper, *implementation))->width;
}
int32_t PaperGetHeightProcV2(ZEVContainer* paper) {
  return static_cast<Paper*>(GetContainerInstance(paper, *implementation))->height;
}
// Stands in for the width proc in later publications. Its different result shows whether a call
// went through the old or the new procs.
int32_t Twice(ZEVContainer* paper) { return 2 * PaperGetWidthProc(paper); }

int lookups;
ZEVGetProcAddress* realFind;
// Handed to the glue in place of the binder's own lookup, so that a test can tell cached procs
// from fetched ones.
ZEVProc CountLookups(const char* interfaceName, const char* method, const char* proc) {
  ++lookups;
  return realFind(interfaceName, method, proc);
}

class ClientTest : public BinderTest {
 protected:
  ClientTest() {
    // Must come before the glue starts, because CountLookups calls through it. The atom below in
    // turn needs a running glue.
    realFind = find;
    EXPECT_TRUE(ZEVClientInitialize(CountLookups));
    implementation = &paperImpl.Emplace("PaperImpl");
  }
  ~ClientTest() override {
    // The atom is given back while the glue can still reach the binder.
    paperImpl.Terminate();
    ZEVClientTerminate();
  }

  // Publishes the interface with a GetWidth row of the caller's choice. The answer is false when
  // the name is already taken.
  bool Publish(ProcRow first = {"GetWidth", "PaperGetWidthProc",
                                reinterpret_cast<ZEVProc>(PaperGetWidthProc)}) {
    const ProcRow rows[] = {PaperInterface_PROCS(ZEV_PROC_ROW)};
    const ProcRow published[] = {first, rows[1]};
    return RegisterProcs(published, "PaperInterface");
  }
  // The delete proc sets the width to -1, which is how tests see that a container has ended. The
  // paper itself belongs to the test and must outlive the container.
  ZEVContainer* NewPaper(Paper& paper, const char* interfaceName = "PaperInterface") {
    return NewZEVFullContainer(&paper, ZEVStringAtomRef(interfaceName), *implementation,
                               [](void* p) { static_cast<Paper*>(p)->width = -1; });
  }

  Lasting<ZEVStringAtomRef> paperImpl;
};

using PaperHolder = TZEVContainerBase<_t_PaperInterface>;

// Covers the procs of a whole interface, as opposed to the methods of a container.
TEST_F(ClientTest, ProcsAreFetchedOnceUntilSomethingIsUnregistered) {
  EXPECT_THROW(GetInterfaceProcs<_t_PaperInterface>(), CZEVError);
  EXPECT_EQ(Reports(), Texts{"Missing Interface"});
  ASSERT_TRUE(Publish());
  const _t_PaperInterface* procs = GetInterfaceProcs<_t_PaperInterface>();
  EXPECT_EQ(procs->GetWidth, PaperGetWidthProc);
  // Reset, so that the count covers only what follows: none for the cached procs, then two after
  // the unregistration, one for each proc of the interface.
  lookups = 0;
  EXPECT_EQ(GetInterfaceProcs<_t_PaperInterface>(), procs);
  EXPECT_EQ(lookups, 0);
  ZEVClientUnregisterInterface("PaperInterface");
  ASSERT_TRUE(Publish({"GetWidth", "PaperGetWidthProc", reinterpret_cast<ZEVProc>(Twice)}));
  EXPECT_EQ(GetInterfaceProcs<_t_PaperInterface>()->GetWidth, Twice);
  EXPECT_EQ(lookups, 2);
  // The interface is still published, and a second registration under its name is refused.
  EXPECT_FALSE(Publish());
  EXPECT_EQ(Reports().size(), 1u);
}

TEST_F(ClientTest, HoldersShareMethodsThatAreRefilledInPlace) {
  ASSERT_TRUE(Publish());
  // Two containers with one signature share one table, so what a later holder refills must show
  // through both.
  Paper a4{210, 297}, a3{297, 420};
  const PaperHolder small(NewPaper(a4));
  const PaperHolder large(NewPaper(a3));
  EXPECT_EQ(small.Call<&_t_PaperInterface::GetWidth>(), 210);
  EXPECT_EQ(large.Call<&_t_PaperInterface::GetHeight>(), 420);

  ZEVClientUnregisterInterface("PaperInterface");
  // Making a holder asks for the table, whose stamp is now out of date. The fetch fails and leaves
  // the procs in the table as they were.
  EXPECT_THROW(PaperHolder{small.get()}, CZEVError);
  EXPECT_EQ(small.Call<&_t_PaperInterface::GetWidth>(), 210) << "the old methods stay";
  EXPECT_EQ(Reports(), Texts{"Missing ZEV Method"});

  ASSERT_TRUE(Publish({"GetWidth", "PaperGetWidthProc", reinterpret_cast<ZEVProc>(Twice)}));
  const PaperHolder again(small.get());
  // Twice gives 2 * 210 = 420 here. The next line gives 2 * 297 = 594 through a holder made before
  // the refill, so the table was changed in place.
  EXPECT_EQ(again.Call<&_t_PaperInterface::GetWidth>(), 420);
  EXPECT_EQ(large.Call<&_t_PaperInterface::GetWidth>(), 594);
}

TEST_F(ClientTest, HoldersOwnWhatTheyHold) {
  ASSERT_TRUE(Publish());
  Paper paper{1, 2};
  ZEVContainer* handle = nullptr;
  {
    PaperHolder holder(NewPaper(paper));
    PaperHolder copy = holder;
    // Gives up the first holder's reference. The copy has its own, so the width is still 1.
    holder = PaperHolder();
    EXPECT_EQ(paper.width, 1);
    // Takes the container out of the holder without ending it, so leaving the block must not run
    // the delete proc.
    handle = copy.Yield();
  }
  EXPECT_EQ(paper.width, 1) << "handed on";
  { const ZEVContainerRef last(handle); }
  EXPECT_EQ(paper.width, -1);
  // Null has no signature to find a table by.
  EXPECT_THROW(PaperHolder{nullptr}, HVNException);

  const ZEVStringAtomRef other("Other");
  const ZEVContainerRef kept(NewPaper(paper));
  // The container holds one instance, under another name. Find answers null for this, where Get
  // throws.
  EXPECT_EQ(FindContainerInstance(kept.get(), other), nullptr);
  EXPECT_THROW(GetContainerInstance(kept.get(), other), CZEVError);
}

TEST_F(ClientTest, ErrorsTravelAsExceptions) {
  try {
    Check(errors.NewError("no ink", "OLM", 3, nullptr, nullptr));
    FAIL();
  } catch (const CZEVError& failure) {
    // The copy must carry the error as well as the text, since both are asked of it below.
    const CZEVError copy = failure;
    EXPECT_STREQ(copy.what(), "no ink");
    EXPECT_EQ(errors.GetID(copy.Error()), 3);
    EXPECT_EQ(MessageOf(copy.NewReference()), "no ink");
  }
  // An exception made without an error still has a text to show.
  EXPECT_STREQ(CZEVError(nullptr).what(), "Invalid CZEVError");
  EXPECT_STREQ(CZEVError(ZEVErrorOutOfMemory).what(), "Out of Memory");
  EXPECT_EQ(Reports(), Texts{"no ink"});
}

TEST_F(ClientTest, StreamsAndBuffers) {
  const auto stream = CZEVPositionableStream::NewMemoryStream();
  Check(stream.Call<&_t_ZEVSimpleStreamInterface::Write>("abc", 3u));
  // From position 1 of the three bytes, two are left. The read has room for 10 and must report 2,
  // not the size of the buffer.
  Check(stream.Call<&_t_ZEVPositionableStreamInterface::Seek>(1, int32_t{ZEVSeekFromStart}));
  TZEVSharedBuffer buffer(10);
  uint32_t count = 0;
  Check(stream.Call<&_t_ZEVSimpleStreamInterface::Read>(&count, buffer.data(),
                                                        static_cast<uint32_t>(buffer.size())));
  EXPECT_EQ(count, 2u);
  const TZEVSharedBuffer copy = buffer;
  // Lets go of the first holder, after which the bytes must still be there for the copy.
  buffer = {};
  EXPECT_EQ(std::memcmp(copy.data(), "bc", 2), 0);

  EXPECT_EQ(CZEVSharedBuff::GetSize(nullptr), 0u);
  // The largest size there is, which no heap can serve.
  EXPECT_THROW(CZEVSharedBuff::NewBuffer(~size_t{0}), CZEVError);
  EXPECT_EQ(Reports(), Texts{"Out of Memory"});
}

// ---- Start and end ----

struct Part : LazyTerminate {
  // Logs its letter when it starts, the small letter when it is terminated and a dash when it is
  // unloaded, so one string shows the order of calls.
  explicit Part(char name, bool starts = true) : name(name), starts(starts) {}
  bool Initialize() override {
    log += name;
    return starts;
  }
  void Terminate() override { log += static_cast<char>(std::tolower(name)); }
  void Unload() override { log += '-'; }

  static inline std::string log;
  char name;
  bool starts;
};

TEST_F(BinderTest, ObjectsStartInOrderAndEndInReverse) {
  Part a('A'), b('B'), c('C', false);
  Part::log = "";
  LazyTerminate* failing[] = {&a, &b, &c};
  // Without a lookup proc the start fails before an object is touched; otherwise the log checked
  // below would hold more letters.
  EXPECT_FALSE(ZEVClientInitialize(nullptr, failing));
  EXPECT_FALSE(ZEVClientInitialize(find, failing));
  // A and B start and C fails, then B and A are terminated. C isn't, since it never started.
  EXPECT_EQ(Part::log, "ABCba");
  Part::log = "";
  LazyTerminate* working[] = {&a, &b};
  EXPECT_TRUE(ZEVClientInitialize(find, working));
  // A second start succeeds without starting the objects again, and one end is enough to undo
  // both. The second end does nothing, so the log holds each letter once.
  EXPECT_TRUE(ZEVClientInitialize(find, working));
  ZEVClientTerminate();
  ZEVClientTerminate();
  EXPECT_EQ(Part::log, "ABba");
}

TEST_F(BinderTest, AFailedStartGivesMethodTablesBack) {
  struct Failing : LazyTerminate {
    bool Initialize() override {
      // The temporary stream makes the glue fetch methods before the start fails.
      CZEVPositionableStream::NewMemoryStream();
      return false;
    }
  } failing;
  LazyTerminate* objects[] = {&failing};
  EXPECT_FALSE(ZEVClientInitialize(find, objects));
}  // nothing is left that the binder would report

TEST_F(BinderTest, TheFontEnginesFormAnswersWithNothing) {
  ASSERT_TRUE(ZEVClientInitialize(find, {}, ClientForm::FontEngine));
  // A missing interface is answered with null here, and isn't reported: the list below holds the
  // failed allocation alone.
  EXPECT_EQ(GetInterfaceProcs<_t_PaperInterface>(), nullptr);
  EXPECT_EQ(CZEVSharedBuff::NewBuffer(~size_t{0}), nullptr);
  EXPECT_EQ(Reports(), Texts{"Out of Memory"});
  Paper paper{1, 2};
  {
    const ZEVStringAtomRef name("PaperInterface");
    // The interface was never published, so no method can be found. The holder stays empty and
    // lets the container go at once, which the width shows while the holder is still in scope.
    const PaperHolder holder(NewZEVFullContainer(
        &paper, name, name, [](void* object) { static_cast<Paper*>(object)->width = -1; }));
    EXPECT_FALSE(holder);
    EXPECT_EQ(paper.width, -1);
  }
  ZEVClientTerminate();
}

TEST(LateClient, ReleasesAreHarmless) {
  // One round ends the glue by terminating it, the other by unloading it.
  for (const bool unloads : {false, true}) {
    // Not the fixture's heap and binder, because this test ends the binder itself.
    binder::HostHeap heap;
    ZEVGetProcAddress* find =
        ZEVInitialize(binder::HostHeap::Allocate, binder::HostHeap::Free, nullptr);
    ASSERT_TRUE(ZEVClientInitialize(find));
    {
      const ZEVStringAtomRef atom("late");
      const auto stream = CZEVPositionableStream::NewMemoryStream();
      const TZEVSharedBuffer buffer(100);
      const CZEVError error("late", "test");
      // The glue ends first, then the binder, and the four objects above are destroyed after both.
      // Their destructors must manage without a binder.
      unloads ? ZEVClientUnload() : ZEVClientTerminate();
      ZEVTerminate();
    }
    // After the end a lookup answers null instead of throwing.
    EXPECT_EQ(GetInterfaceProcs<_t_PaperInterface>(), nullptr);
  }
}

// Two libraries in one process, each with its own copy of the glue.
TEST_F(BinderTest, LibrariesDoNotShareTheGlue) {
  namespace fs = std::filesystem;
  const fs::path probe = fs::read_symlink("/proc/self/exe").parent_path() / "libclient_probe.so";
  // Loading one file twice gives the same library again, so the second one has to be a copy. The
  // process id keeps test runs that go on side by side apart.
  const fs::path twin = fs::path(testing::TempDir()) / ("twin" + std::to_string(getpid()) + ".so");
  fs::copy_file(probe, twin, fs::copy_options::overwrite_existing);

  struct Library {
    void* handle;
    const char* name;
  };
  // RTLD_GLOBAL offers the first library's symbols to the second. Glue that wasn't hidden would
  // then be shared, which is the case to rule out.
  const Library libraries[] = {{dlopen(probe.c_str(), RTLD_NOW | RTLD_GLOBAL), "First"},
                               {dlopen(twin.c_str(), RTLD_NOW | RTLD_GLOBAL), "Second"}};
  // A loaded library stays mapped after its file name is gone.
  fs::remove(twin);
  for (const auto& [handle, name] : libraries) {
    ASSERT_TRUE(handle) << dlerror();
    const auto initialize = reinterpret_cast<int32_t (*)(ZEVGetProcAddress*, const char*)>(
        dlsym(handle, "ProbeInitialize"));
    EXPECT_EQ(initialize(find, name), 1);
  }
  for (const auto& [handle, name] : libraries) {
    const auto get = reinterpret_cast<const char* (*)()>(find(name, "Get", "GetProc"));
    ASSERT_TRUE(get);
    // With shared glue, both would answer with the same name.
    EXPECT_STREQ(get(), name);
  }
  for (const auto& [handle, name] : libraries) {
    reinterpret_cast<void (*)()>(dlsym(handle, "ProbeTerminate"))();
    EXPECT_FALSE(find(name, "Get", "GetProc"));
    // True in the first round, when only First has ended, and false in the second.
    EXPECT_EQ(find("Second", "Get", "GetProc") != nullptr, handle == libraries[0].handle);
  }
  for (const auto& [handle, name] : libraries) dlclose(handle);
  // RTLD_NOLOAD loads nothing and answers null unless the library is still in the process.
  EXPECT_FALSE(dlopen(probe.c_str(), RTLD_NOW | RTLD_NOLOAD)) << "it can be unloaded";
}

}  // namespace
}  // namespace zev
