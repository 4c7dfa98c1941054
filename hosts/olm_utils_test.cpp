// The utilities: runs, gradients and the display.

#include "surfaces.h"
#include "test_graphics_manager.h"

namespace {

using testing::ElementsAre;

// Start() runs before each test body. utils is bound earlier, but as a reference it shows whatever
// Start() puts into the interface.
class Utilities : public GraphicsManager {
 protected:
  Utilities() { Start(); }

  _t_OLMUtilsInterface& utils = OLMUtilsInterface;
};

// a covers columns 0 to 2 of row 0, and b covers columns 2 and 3 of both rows. They share only the
// pixel (2, 0); together they cover 0 to 3 in row 0 and 2 to 3 in row 1.
TEST_F(Utilities, CombineAndMoveRuns) {
  ZEVContainer* image = NewGrayImage(8, 2);
  ZEVContainer* port = NewPort(image);
  const auto runOf = [&](float left, float top, float right, float bottom) {
    OLMPortInterface.NewPath(port);
    OLMPortInterface.Rect(port, left, top, right, bottom);
    return OLMRasterPortInterface.CurrentFillRun(port, 0, 0);
  };
  OLMRun *a = runOf(0, 0, 3, 1), *b = runOf(2, 0, 4, 2);
  OLMRun *common = utils.IntersectRuns(a, b), *both = utils.UnionRuns(a, b);
  EXPECT_EQ(utils.GetRunSize(common), 20u);
  // The shared pixel starts at x 2, so this shift would put it at 32769, which a signed 16-bit
  // coordinate can't hold. The refusal must leave the run usable, as it is moved again next.
  EXPECT_FALSE(utils.TranslateRun(common, 32767, 0, 1));
  OLMRun* moved = utils.TranslateRun(common, 4, 1, 1);
  // With a last argument of 1 the old run stays at x 2 and a new one is returned; with 0 the run
  // itself moves and comes back, so it is released only once.
  EXPECT_EQ(utils.GetRunBounds(common)->x0, 2);
  EXPECT_EQ(utils.TranslateRun(both, 1, 0, 0), both);

  OLMRasterPortInterface.RunFill(port, moved);
  OLMRasterPortInterface.RunFill(port, both);
  std::string picture;
  // The union now lies one column further right, in 1 to 4 and in 3 to 4, and the moved pixel
  // follows in row 1 at 2 + 4 = 6.
  for (int i = 0; i < 16; ++i) picture += At(image, i % 8, i / 8) ? '.' : '#';
  EXPECT_EQ(picture, ".####......##.#.");
  for (OLMRun* run : {a, b, common, both, moved}) utils.ReleaseRun(run);
}

TEST_F(Utilities, GradientsReadBackAndOutliveTheirCaller) {
  OLMGradient* gradient = utils.OLMGradientNew(OLMGradientLinear, 2, OLMGradientExtendBoth);
  const float black = 0, red[] = {1, 0, 0};
  ZEVContainer* rgb = NewSpace(OLMFamilyRGB);
  EXPECT_TRUE(utils.OLMGradientSetColorStop(gradient, 0, 0, 0.5f, NewSpace(OLMFamilyGray), &black));
  EXPECT_TRUE(utils.OLMGradientSetColorStop(gradient, 1, 0.75f, 0.5f, rgb, red));
  ZEVContainer* paint =
      Keep(OLMNewPaintInterface.NewGradientServer(gradient, nullptr, 0, 0, 4, 0, 0, 0, 0, 0));
  // The paint still holds the gradient after this release, which is why the calls below may go on
  // using the pointer.
  EXPECT_TRUE(utils.OLMGradientRelease(gradient));

  int16_t stops[2] = {0, 9};
  float position, values[3];
  ZEVContainer* space;
  EXPECT_TRUE(utils.OLMGradientGetInfo(gradient, nullptr, stops, nullptr));
  // An index past the end, here 300 with 2 stops, yields the last stop.
  EXPECT_TRUE(utils.OLMGradientGetColorStop(gradient, 300, &position, nullptr, &space, values));
  EXPECT_THAT(stops, ElementsAre(2, 9));
  EXPECT_TRUE(position == 0.75f && space == rgb && values[0] == 1);

  ZEVContainer* resources = Keep(OLMResourcePortInterface.NewPort());
  EXPECT_FALSE(OLMPortInterface.ShadingFill(resources, paint));
  EXPECT_TRUE(OLMResourcePortInterface.MarksProcessPlates(resources));
}

std::string told;
template <char kName>
void Tell() {
  told += kName;
}

TEST_F(Utilities, MonitorsHearOfANewDesktopOnce) {
  OLMMonitorProc* const monitors[] = {Tell<'a'>, Tell<'b'>, Tell<'c'>, Tell<'d'>, Tell<'e'>};
  for (OLMMonitorProc* monitor : monitors) EXPECT_TRUE(utils.RegisterMonitorProc(monitor));
  // Five procs fill the table, so a sixth is refused. Without b, the others are told in the order
  // of their registration.
  EXPECT_FALSE(utils.RegisterMonitorProc(Tell<'f'>));
  utils.UnregisterMonitorProc(monitors[1]);

  ZEVError* error = nullptr;
  const SurfaceRect corner = {0, 0, 1, 1};
  ZEVContainer* port =
      Keep(OLMNewRasterPortInterface.NewWindowPort(SurfaceNewWindow(&corner), nullptr, &error));
  EXPECT_FALSE(OLMPortInterface.FillClip(port));
  EXPECT_EQ(told, "");
  SurfaceSetDesktop(9, 9, 24);
  utils.ResetDrawWindow(port, SurfaceGetDesktopWindow());
  EXPECT_FALSE(OLMPortInterface.FillClip(port));
  const OLMIntRect far = {8, 8, 20, 20};
  EXPECT_EQ(At(OLMRasterPortInterface.GetImageData(port, 0, &far), 0, 0), 0);
  EXPECT_EQ(told, "acde");
  for (OLMMonitorProc* monitor : monitors) utils.UnregisterMonitorProc(monitor);

  static OLMUtilsUnregisterMonitorProc* unregister;
  unregister = utils.UnregisterMonitorProc;
  // A lambda converts to a proc only without captures, so it reaches the function through the
  // static pointer. It removes b while the procs are being told: b, the next in line, must then be
  // skipped, and c must still hear.
  OLMMonitorProc* const letNextGo = [] { unregister(Tell<'b'>); };
  for (OLMMonitorProc* monitor : {letNextGo, monitors[1], monitors[2]})
    EXPECT_TRUE(utils.RegisterMonitorProc(monitor));
  SurfaceSetDesktop(10, 10, 24);
  EXPECT_FALSE(OLMPortInterface.FillClip(port));
  EXPECT_EQ(told, "acdec");
  for (OLMMonitorProc* monitor : {letNextGo, monitors[2]}) unregister(monitor);
}

TEST_F(Utilities, DescribeContextsAndBitmaps) {
  SurfaceColor descending[256];
  // Entry 0 is white and entry 255 black. The 8-bit case with this ramp therefore expects no
  // palette entries but a decode array.
  for (int i = 0; i < 256; ++i) descending[i] = (255 - i) * 0x010101;
  const SurfacePalette ramp = {descending, 256};
  const struct {
    SurfaceBitmap* bitmap;
    int width, format, bits;
    uint32_t entries;
    bool inverted;
  } kCases[] = {
      {nullptr, 0, 0x101, 24, 0, false},
      {SurfaceNewBitmap(5, 1, 1, nullptr), 5, 0, 1, 0, false},
      {SurfaceNewBitmap(5, 1, 8, &ramp), 5, 0, 8, 0, true},
      {SurfaceNewBitmap(5, 1, 8, nullptr), 5, 1, 8, 246, false},
      {SurfaceNewBitmap(5, 1, 15, nullptr), 5, 0x101, 24, 0, false},
  };
  for (const auto& c : kCases) {
    DCImageRecord record;
    ASSERT_TRUE(utils.WinInitImage(nullptr, c.bitmap, &record));
    EXPECT_EQ(std::tuple(record.bounds.x1, record.format, record.bitsPerPixel,
                         record.paletteEntries, record.decode != nullptr),
              std::tuple(c.width, c.format, c.bits, c.entries, c.inverted));
    memory.Free(record.palette);
    if (!c.bitmap) continue;
    ZEVContainer* image = Keep(OLMRasterDeviceInterface.WinInitImageObj(nullptr, c.bitmap));
    OLMImageInterface.InitBuffer(image, 0);
    EXPECT_FALSE(OLMImageInterface.PeekBaseAddr(image));
  }
}

}  // namespace
