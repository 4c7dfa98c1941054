// The library's start and end as clients meet them: objects that outlive it, starts that the binder or
// the memory disturbs, and the state of the host's thread.

#include <cfenv>
#include <cstring>
#include <set>
#include <utility>

#include "olm_eps.h"
#include "test_canvas.h"

namespace {

// Some tests here end the library themselves while containers still wait in `held`, so the moment
// of their release is part of what is tested. Heap supplies binders whose blocks can be told
// apart.
class Lifetime : public Canvas {
 protected:
  ZEVContainer* NewList() {
    ZEVContainer* stream = nullptr;
    Succeeds(streams.NewPositionableMemoryStream(&stream));
    return Keep(OLMDisplayListPortInterface.NewPort(stream, 0, 0));
  }

  // One of a host's two memories, which knows its own blocks.
  template <int kNumber>
  struct Heap {
    // The binder takes plain function pointers, so these procs are static members or a lambda
    // without captures, and their state has to be static too.
    static ZEVGetProcAddress* StartBinder() {
      return ZEVInitialize2(nullptr, nullptr, Allocate, Reallocate, Free, malloc_usable_size,
                            [](const char* text) { reports.push_back(text); });
    }
    // The insertion yields an iterator to the stored address, so a block is recorded and returned
    // in one expression.
    static void* Allocate(size_t size) { return *blocks.insert(std::malloc(size)).first; }
    static void* Reallocate(void* block, size_t size) {
      // The old address leaves the set before realloc may free it. If the block stays in place,
      // the same address is simply entered again.
      blocks.erase(block);
      return *blocks.insert(std::realloc(block, size)).first;
    }
    static void Free(void* block) {
      // Freeing null is allowed, but erasing it would find nothing and be reported as a foreign
      // block.
      if (!block) return;
      EXPECT_EQ(blocks.erase(block), 1u) << "a block of other memory";
      std::free(block);
    }
    static void FreeAll() {
      // The exchange empties the set before the first block is freed, so no address of a freed
      // block stays recorded.
      for (void* block : std::exchange(blocks, {})) std::free(block);
    }
    // Every kNumber has its own set, which is what makes Heap<0> and Heap<1> separate memories.
    static inline std::set<void*> blocks;
  };
};

// The objects are released after the library has ended, or after it has been started again.
TEST_F(Lifetime, ObjectsMayOutliveTheLibrary) {
  for (const bool startsAgain : {false, true}) {
    ZEVContainer* list = NewList();
    draw.Rect(list, 1, 0, 3, 1);
    Succeeds(draw.Fill(list));
    Keep(OLMMultiPlexPortInterface.NewPort(list));
    const OLMRect bounds = {0, 0, 4, 1};
    const OLMPoint steps = {4, 1};
    Keep(OLMNewPaintInterface.NewPatternServer(list, nullptr, &bounds, &steps, nullptr, nullptr, 0,
                                               0));
    Keep(OLMNewPaintInterface.NewMeshShadingServer(
        Space(OLMFamilyGray), OLMMeshFreeForm,
        OLMNewDataSourceInterface.NewFloatStreamMeshDataSource(NewStream(std::vector<float>(12))),
        nullptr, nullptr, nullptr, nullptr, 0, 0));
    // The list, the multiplexing port and the two paints are still in `held` here, so their
    // release below comes after this end.
    OLMTerminate();
    if (startsAgain) {
      Start();
      // The list recorded columns 1 and 2 before the end and records column 4 after the restart.
      // Playing it on a page of six pixels must show both parts: ".##.#.".
      draw.Rect(list, 4, 0, 5, 1);
      Succeeds(draw.Fill(list));
      NewPage(OLMFamilyGray, 6, 1);
      OLMDisplayListPortInterface.PlayDisplayList(list, port, nullptr);
      EXPECT_EQ(Picture(0), ".##.#.");
    }
    while (!held.empty()) containers.Release(held.back()), held.pop_back();
    // Without a restart the releases ran while the library was ended. It is started only now, so
    // that the next pass can make its objects.
    if (!startsAgain) Start();
  }
}

// Clients hold gradients, devices and runs by plain pointers. They release them after the binder
// has started again: with other memory, which must leave the objects alone, then with the objects'
// own memory, which frees them.
TEST_F(Lifetime, PointersMayOutliveTheirMemory) {
  // The order matters: the library ends before its binder does, and `find` holds the new binder
  // before the library starts again.
  const auto restart = [&](auto startBinder) {
    OLMTerminate();
    ZEVTerminate();
    find = startBinder();
    Start();
  };
  restart(Heap<0>::StartBinder);
  OLMGradient* gradient = OLMUtilsInterface.OLMGradientNew(0, 2, OLMGradientExtendBoth);
  const float black = 0;
  OLMUtilsInterface.OLMGradientSetColorStop(gradient, 0, 0, 0.5f, Space(OLMFamilyGray), &black);
  OLMRasterDevice* device = OLMRasterDeviceInterface.NewRasterDev(NewGrayImage(4, 4), 1);
  OLMRun* run = OLMRasterPortInterface.CurrentClipRun(NewPort(NewGrayImage(4, 4)));
  ASSERT_TRUE(gradient && device && run);
  while (!held.empty()) containers.Release(held.back()), held.pop_back();

  // The containers are gone by now, so only the three plain pointers remain. The foreign memory
  // has to come first, because the pass with the objects' own memory frees them.
  for (const bool isOwnMemory : {false, true}) {
    restart(isOwnMemory ? Heap<0>::StartBinder : Heap<1>::StartBinder);
    // Counted after the restart, so that blocks which come and go with it don't blur the
    // comparison below.
    const size_t blocks = Heap<0>::blocks.size();
    if (isOwnMemory) {
      // The first pass has already released both objects once, so they get a reference again
      // before their second release.
      OLMUtilsInterface.OLMGradientAddRef(gradient);
      OLMRasterDeviceInterface.AddRef(device);
    }
    OLMUtilsInterface.OLMGradientRelease(gradient);
    OLMRasterDeviceInterface.Release(device);
    OLMUtilsInterface.ReleaseRun(run);
    // Heap<0> must lose blocks in the pass with its own memory, and must not shrink while Heap<1>
    // is in use.
    EXPECT_EQ(Heap<0>::blocks.size() < blocks, isOwnMemory);
  }
  OLMTerminate();
  ZEVTerminate();
  Heap<0>::FreeAll();  // objects with handles of an earlier binder are never ended
  Heap<1>::FreeAll();
}

TEST_F(Lifetime, TheLibraryAsksTheBinderOnlyForWhatItUses) {
  // Static, because the lambda below is passed as a plain function pointer and can't capture a
  // local variable.
  static ZEVGetProcAddress* binder;
  binder = find;
  OLMTerminate();
  EXPECT_TRUE(OLMInitialize([](const char* interfaceName, const char* method, const char* proc) {
    // Only this one name is answered with null; other requests go on to the real binder. The start
    // must succeed all the same.
    return std::strcmp(proc, "ZEVAssertNoObjects") == 0 ? nullptr
                                                        : binder(interfaceName, method, proc);
  }));
}

TEST_F(Lifetime, AnEPSClientIsReleasedOnceWhereverMemoryEnds) {
  bool isMade = false;
  for (int room = 0; !isMade; ++room) {
    int releases = 0, left = room;
    // `room` is the number of requests granted before the first refusal: with 2, `left` goes 2, 1,
    // 0 and the third is refused. The loop adds one at a time until a client can be made.
    isRefused = [&] { return left-- <= 0; };
    ZEVContainer* client = OLMNewEPSClientInterface.NewEPSClient(
        &releases, nullptr, nullptr, [](void* count) { ++*static_cast<int*>(count); });
    // The lambda refers to `left`, which ends with this pass, and the release below should meet no
    // refusals.
    isRefused = nullptr;
    isMade = client;
    if (client) containers.Release(client);
    // If the making fails, NewEPSClient itself has to call the release proc; otherwise the release
    // above does. Either way the count is one.
    EXPECT_EQ(releases, 1) << room;
  }
}

TEST_F(Lifetime, TheHostsRoundingModeReachesNoPixel) {
  std::vector<Row> expected;
  // The first mode is the usual rounding to nearest, so its rows become the standard for the two
  // others.
  for (const int mode : {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD}) {
    std::fesetround(mode);
    NewPage(OLMFamilyGray, 40, 40);
    draw.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
    RadialShadingCoords circles{};
    circles.x0 = 13.3f, circles.y0 = 17.7f, circles.r0 = 2.1f;
    circles.x1 = 20.1f, circles.y1 = 19.3f, circles.r1 = 17.9f;
    Failure(draw.ShadingFill(
        port, OLMNewPaintInterface.NewRadialShadingServer(
                  Space(OLMFamilyGray), &circles, NewFunctionList({NewBlend({0.1f}, {0.9f}, 1.3f)}),
                  nullptr, nullptr, nullptr, 0)));
    draw.SetLineWidth(port, 3.3f);
    draw.MoveTo(port, 1.1f, 2.3f);
    draw.CurveTo(port, 11.7f, 39.1f, 27.9f, -13.3f, 38.7f, 31.9f);
    Failure(draw.Stroke(port));
    draw.MoveTo(port, 21.3f, 2.7f);
    // Nine points form a zigzag: y is 13.1 at odd steps and 2.9 at even ones, while x runs from
    // 21.3 to 34.9.
    for (int i = 1; i < 9; ++i) draw.LineTo(port, 21.3f + 1.7f * float(i), i % 2 ? 13.1f : 2.9f);
    Failure(draw.Fill(port));
    // This has to be checked before the next line sets the mode back, after which the pixels are
    // read and compared under ordinary rounding.
    EXPECT_EQ(std::fegetround(), mode) << "the host keeps it";
    std::fesetround(FE_TONEAREST);
    std::vector<Row> rows;
    for (int y = 0; y < 40; ++y) rows.push_back(RowOf(y));
    if (expected.empty()) expected = rows;
    EXPECT_TRUE(rows == expected);
  }
}

TEST_F(Lifetime, NothingTrapsInAHostThatAsksForTraps) {
  NewPage(OLMFamilyGray, 40, 40);
  draw.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
  constexpr float kFar = std::numeric_limits<float>::max(), kInfinite = INFINITY, kNone = NAN;
  // From here on such an operation raises SIGFPE, which ends the whole test program instead of
  // failing one expectation. Underflow and inexact results stay untrapped.
  feenableexcept(FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW);
  for (const float x : {3.3f, kFar, kInfinite, kNone}) {
    draw.SetAlpha(port, x, 0);
    SetColor({x});
    draw.MoveTo(port, x, 1);
    draw.LineTo(port, 20, x);
    draw.CurveTo(port, 1, x, 2, 3, 4, 5);
    draw.ClosePath(port);
    Failure(draw.Fill(port));
  }
  // The traps belong to the thread and would outlast this test, so they are switched off before
  // the fixture is taken down.
  fedisableexcept(FE_ALL_EXCEPT);
}

TEST_F(Lifetime, ProcsMeetOtherPortsAndFarDistances) {
  NewPage(OLMFamilyGray, 4, 1);
  OLMUtilsInterface.ResetDrawWindow(port, &port);
  EXPECT_FALSE(draw.GetError(port));
  OLMRun* run = OLMRasterPortInterface.CurrentClipRun(port);
  // Moving a run by the largest or smallest 32-bit number can't give coordinates that fit, so the
  // proc has to answer false. The run stays the caller's and is released once afterwards.
  for (const int32_t far : {INT32_MAX, INT32_MIN})
    EXPECT_FALSE(OLMUtilsInterface.TranslateRun(run, far, far, 1));
  OLMUtilsInterface.ReleaseRun(run);
}

}  // namespace
