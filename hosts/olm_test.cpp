// The graphics manager as a host meets it: the binder's lookup function, and names.

#include "test_graphics_manager.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Starts are not counted. However often OLMInitialize is called in between, one OLMTerminate ends
// the manager, and after that it can start afresh, which the three rounds repeat. Ending it before
// any start, or after a start that answered 0, must do no harm.
TEST_F(GraphicsManager, StartsOnceUntilItEnds) {
  EXPECT_EQ(OLMGetVersion(), 0x40812);
  OLMTerminate();  // nothing yet

  EXPECT_EQ(OLMInitialize(nullptr), 0);
  EXPECT_EQ(OLMInitialize(find), 0);
  OLMTerminate();

  for (int round = 0; round < 3; ++round) {
    Start();
    // A second call while the manager runs answers 0. The single OLMTerminate after it still takes
    // the names away, as the failed lookup shows.
    EXPECT_EQ(OLMInitialize(find), 0);
    OLMTerminate();
    EXPECT_FALSE(find("OLMPortInterface", "Fill", "OLMPortFillProcV2"));
  }
  EXPECT_THAT(reports, IsEmpty());
}

TEST_F(GraphicsManager, LeavesNamesToWhoeverHasThem) {
  _t_ZEV binder;
  ASSERT_TRUE(FetchZEV(find, &binder));
  const auto other = reinterpret_cast<ZEVProc>(std::abort);
  // The name is taken before the manager starts, by an address that is easy to recognise later. It
  // is compared and not called.
  binder.ZEVRegisterProcAddress("OLMPortInterface", "GetPortType", "OLMPortGetPortTypeProc", other);
  EXPECT_EQ(OLMInitialize(find), 0);
  OLMTerminate();
  // The foreign entry must survive both the start and the end, while a name that nobody else
  // registered must be gone afterwards.
  EXPECT_EQ(find("OLMPortInterface", "GetPortType", "OLMPortGetPortTypeProc"), other);
  EXPECT_FALSE(find("OLMColorSpaceInterface", "GetFamily", "OLMColorSpaceGetFamilyProc"));
}

TEST_F(GraphicsManager, DrawsByNames) {
  Start();
  ZEVContainer* image = NewGrayImage(10, 10);
  ZEVContainer* port = NewPort(image);
  EXPECT_EQ(OLMPortInterface.GetPortType(port), 0);
  EXPECT_TRUE(OLMRasterPortInterface.IsRasterPort(port));
  EXPECT_FALSE(OLMRasterPortInterface.IsRasterPort(image));

  // The far edges are exclusive: a rectangle from 2 to 6 paints pixels 2 to 5. That is why the
  // checks below look at 1 and 6 for white, and at 2 and 5 for black.
  OLMPortInterface.Rect(port, 2, 2, 6, 6);
  const OLMDeviceRect corner = {0, 0, 3, 3}, far = {7, 7, 9, 9};
  // The rectangle from 0 to 3 shares just pixel (2, 2) with the path, which makes it a partial
  // hit. The one from 7 to 9 lies beyond the path's edge at 6.
  EXPECT_EQ(OLMRasterPortInterface.InFill(port, &corner), OLMHitPart);
  EXPECT_EQ(OLMRasterPortInterface.InFill(port, &far), OLMHitOutside);
  // The run is taken from the path as it stands before Fill, so it can repeat the same shape later
  // with another colour.
  OLMRun* run = OLMRasterPortInterface.CurrentFillRun(port, 0, 1);
  EXPECT_FALSE(OLMPortInterface.Fill(port));
  EXPECT_EQ(At(image, 1, 2), 255);
  EXPECT_EQ(At(image, 2, 2), 0);
  EXPECT_EQ(At(image, 5, 5), 0);
  EXPECT_EQ(At(image, 6, 5), 255);

  // The copy of the run stays valid after the fill, covers the same pixels, and belongs to the
  // client.
  const float white = 1;
  // White is set so that the second fill can be seen: pixel (2, 2) is 0 after Fill and must turn
  // back to 255.
  OLMPortInterface.SetColorServer(
      port, OLMNewPaintInterface.NewConstantServer(OLMImageInterface.GetColorSpace(image), &white),
      nullptr, 0);
  OLMRasterPortInterface.RunFill(port, run);
  memory.Free(run);
  EXPECT_EQ(At(image, 2, 2), 255);

  // The port keeps its image, even if the client releases it.
  EXPECT_EQ(OLMRasterPortInterface.GetImage(port, 0, -1, nullptr), image);
  EXPECT_EQ(OLMRasterPortInterface.GetImage(port, 1, -1, nullptr), nullptr);
  EXPECT_THAT(reports, IsEmpty());
}

TEST_F(GraphicsManager, KeepsTheErrorOfAPort) {
  Start();
  ZEVContainer* image = NewGrayImage(4, 4);
  ZEVContainer* port = NewPort(image);
  EXPECT_FALSE(OLMPortInterface.GetZEVError(port));
  // The null colour server is refused and leaves the port with an error. The port keeps its black
  // paint, which the last fill of this test relies on.
  OLMPortInterface.SetColorServer(port, nullptr, nullptr, 0);
  EXPECT_THAT(reports, ElementsAre("invalid container"));
  EXPECT_EQ(OLMPortInterface.GetError(port), 1);
  OLMPortInterface.SetError(port);
  EXPECT_EQ(OLMPortInterface.PeekError(port), 1);

  // Procs that return errors do nothing more; the earlier ones go on.
  OLMPortInterface.Rect(port, 0, 0, 4, 4);
  // Fill hands back the stored error instead of painting. Its text is still that of the refused
  // colour server, so the SetError call above has not replaced it.
  ZEVError* error = OLMPortInterface.Fill(port);
  EXPECT_EQ(TextOf(error), "invalid container");
  EXPECT_EQ(At(image, 0, 0), 255);
  ZEVError* kept = OLMPortInterface.GetZEVError(port);
  EXPECT_EQ(kept, error);
  // Fill and GetZEVError each gave out a reference, so the same error has to be released twice.
  errors.Release(error);
  errors.Release(kept);
  // The refused Fill left the rectangle in the path, so this earlier proc, which returns no error,
  // has something to paint.
  reinterpret_cast<OLMPortFillProc*>(find("OLMPortInterface", "Fill", "OLMPortFillProc"))(port);
  EXPECT_EQ(At(image, 0, 0), 0);
}

// The error itself is the binder's unknown one; the text after it is for the host's author.
TEST_F(GraphicsManager, SaysWhatItRefuses) {
  Start();
  ZEVContainer* gray = NewSpace(OLMFamilyGray);
  const auto newImage = [&](OLMIntRect bounds, int32_t bits) {
    return OLMNewImageInterface.NewAlloc(gray, &bounds, bits, 0, 0, nullptr, nullptr, nullptr,
                                         nullptr);
  };
  // Each case pairs a refused call with a word that the explanation must contain. A case may cause
  // no other report, because the loop below expects exactly two: the general error, then the
  // explanation.
  const struct {
    std::function<void()> refused;
    const char* reason;
  } cases[] = {
      {[&] {
         EXPECT_FALSE(newImage({0, 0, 4, 4}, 7));
       },
       "bits per pixel"},
      {[&] {
         EXPECT_FALSE(newImage({0, 0, 40000, 4}, 8));
       },
       "bounds"},
      {[&] { EXPECT_EQ(OLMUtilsInterface.SetUncalProfile(0, nullptr), 0); }, "colour engine"},
      {[&] {
         // An image 16,384 pixels wide can be made but is one pixel too wide for a port. The error
         // comes through the last argument, and the caller has to release it.
         ZEVError* error = nullptr;
         EXPECT_FALSE(
             OLMNewRasterPortInterface.NewImagePort(Keep(newImage({0, 0, 16384, 1}, 8)), &error));
         EXPECT_EQ(TextOf(error), "Unknown Hovan Error");
         errors.Release(error);
       },
       "16,383 pixels"},
      {[&] {
         ZEVContainer* port = NewPort(NewGrayImage(4, 4));
         // A new port has no current point, so a line has nowhere to start from.
         OLMPortInterface.LineTo(port, 1, 1);
         EXPECT_TRUE(OLMPortInterface.GetError(port));
       },
       "MoveTo"},
  };
  for (const auto& [refused, reason] : cases) {
    reports.clear();
    refused();
    EXPECT_THAT(reports, ElementsAre("Unknown Hovan Error", testing::HasSubstr(reason)));
  }
  // All handles have one type, so the compiler accepts a handle of the wrong kind.
  reports.clear();
  // The colour space stands where a colour server belongs. Here one report is expected, without
  // the general error before it.
  OLMPortInterface.SetColorServer(NewPort(NewGrayImage(4, 4)), gray, nullptr, 0);
  EXPECT_THAT(reports, ElementsAre(testing::HasSubstr("another type")));
}

// The proc's name serves both as the C++ type and as the string looked up, so the two cannot drift
// apart. The result is called unchecked: a name that isn't registered would give a null pointer.
#define EARLIER(Interface, Method, Proc) reinterpret_cast<Proc*>(find(#Interface, #Method, #Proc))

// The same page is drawn once through the earlier procs and once through the present ones, and the
// pixels must agree. Arguments that an earlier proc lacks must therefore have a fixed meaning.
TEST_F(GraphicsManager, EarlierProcsDrawAsThePresentOnes) {
  Start();
  const auto& p = OLMPortInterface;
  ZEVContainer *gray = NewSpace(OLMFamilyGray), *picture = NewGrayImage(2, 1);
  OLMImageInterface.InitBuffer(picture, 77);
  const float black = 0, white = 1;
  // This shifts the picture, two pixels wide and filled with 77, to columns 5 and 6.
  const OLMMatrix moved = {1, 0, 0, 1, 5, 0};
  const OLMRect group = {1, 0, 8, 1};
  const auto draw = [&](bool earlier) {
    ZEVContainer* page = NewGrayImage(8, 1);
    ZEVContainer* port = NewPort(page);
    // The earlier proc has no argument for extending. It must behave like OLMGradientExtendBoth,
    // or column 1, left of the gradient's start at 2, would differ between the two pages.
    OLMGradient* gradient =
        earlier ? EARLIER(OLMUtilsInterface, OLMGradientNew, OLMUtilsOLMGradientNew)(0, 2)
                : OLMUtilsInterface.OLMGradientNew(0, 2, OLMGradientExtendBoth);
    OLMUtilsInterface.OLMGradientSetColorStop(gradient, 0, 0, 0.5f, gray, &black);
    OLMUtilsInterface.OLMGradientSetColorStop(gradient, 1, 1, 0.5f, gray, &white);
    if (earlier) {
      ZEVContainer* paint =
          Keep(EARLIER(OLMNewPaintInterface, NewGradientServer, OLMNewGradientServerProcV3)(
              gradient, nullptr, 2, 0, 6, 0, 0, 0, 0));
      EARLIER(OLMPortInterface, StartTransparencyGroup, OLMPortStartTransparencyGroupProc)
      (port, &group, gray, 1, 0);
      EARLIER(OLMPortInterface, ShadingFill, OLMPortShadingFillProc)(port, paint);
      EARLIER(OLMPortInterface, Image, OLMPortImageProc)(port, picture, &moved, 0);
      const auto imageAbove =
          EARLIER(OLMRasterPortInterface, GetImage, OLMRasterPortGetImageProcV2);
      // The last argument counts outwards from the innermost group: 0 is the group's own image, 1
      // the page around it, and -1 the outermost image. With one group open, 2 finds nothing. The
      // proc without this argument answers as for 0.
      EXPECT_EQ(imageAbove(port, 0, 0),
                EARLIER(OLMRasterPortInterface, GetImage, OLMRasterPortGetImageProc)(port, 0));
      EXPECT_NE(imageAbove(port, 0, 0), page);
      EXPECT_EQ(imageAbove(port, 0, 1), page);
      EXPECT_EQ(imageAbove(port, 0, -1), page);
      EXPECT_FALSE(imageAbove(port, 0, 2));
    } else {
      ZEVContainer* paint =
          Keep(OLMNewPaintInterface.NewGradientServer(gradient, nullptr, 2, 0, 6, 0, 0, 0, 0, 0));
      p.StartTransparencyGroup(port, &group, gray, 1, 0);
      p.ShadingFill(port, paint);
      p.Image(port, picture, &moved, 0);
    }
    // The group draws into an image of its own, so the page must not be read before the group has
    // ended.
    EXPECT_FALSE(p.EndTransparencyGroup(port));
    OLMUtilsInterface.OLMGradientRelease(gradient);
    std::vector<int> row;
    for (int x = 0; x < 8; ++x) row.push_back(At(page, x, 0));
    return row;
  };
  const std::vector<int> row = draw(true);
  EXPECT_EQ(row, draw(false));
  // Two blank pages would be equal too, so known values are checked: column 0 lies outside the
  // group and stays white, column 1 has the gradient's extended black, and column 5 has the
  // picture.
  EXPECT_EQ(std::tuple(row[0], row[1], row[5]), std::tuple(255, 0, 77));

  // The earlier PortOptions answers with the options after the change.
  EXPECT_TRUE(EARLIER(OLMPortInterface, PortOptions, OLMPortOptionsProc)(
                  NewPort(picture), OLMOptionsAdd, OLMOptionAntiAliasPaths) &
              OLMOptionAntiAliasPaths);
  EXPECT_THAT(reports, IsEmpty());
}

TEST_F(GraphicsManager, WithoutMemoryForTheWholeOutlineAStrokeIsPaintedInPieces) {
  Start();
  // Paints one stroke on a new page while a single allocation, counted from 0, is refused. Returns
  // the pixels, or nothing if Stroke gave an error. The page and port are made beforehand, so just
  // what Stroke asks for is counted.
  const auto stroke = [&](int refusedAllocation, bool& wasRefused) {
    ZEVContainer* page = NewGrayImage(40, 40);
    ZEVContainer* port = NewPort(page);
    OLMPortInterface.SetLineWidth(port, 4);
    OLMPortInterface.SetLineJoin(port, 1);
    OLMPortInterface.SetLineCap(port, 1);
    OLMPortInterface.MoveTo(port, 5, 5);
    OLMPortInterface.LineTo(port, 33, 9);
    OLMPortInterface.CurveTo(port, 40, 40, 20, 10, 6, 33);
    int asked = 0;
    isRefused = [&] { return asked++ == refusedAllocation; };
    ZEVError* error = OLMPortInterface.Stroke(port);
    // The hook refers to local variables and must be gone before anything else allocates or the
    // function returns.
    isRefused = nullptr;
    // If Stroke asks three times, refusing number 2 gives 3 > 2, true, and refusing number 3 gives
    // 3 > 3, false. The loop below stops there. With -1 nothing is refused, yet this is true,
    // which lets the loop begin.
    wasRefused = asked > refusedAllocation;
    if (error) return errors.Release(error), std::vector<int>();
    std::vector<int> pixels;
    for (int i = 0; i < 40 * 40; ++i) pixels.push_back(At(page, i % 40, i / 40));
    return pixels;
  };
  bool wasRefused;
  const std::vector<int> whole = stroke(-1, wasRefused);
  int recovered = 0;
  for (int allocation = 0; wasRefused; ++allocation) {
    const std::vector<int> pixels = stroke(allocation, wasRefused);
    // An honest error is accepted, but a stroke that claims success must match the undisturbed one
    // pixel for pixel.
    if (pixels.empty()) continue;
    recovered += wasRefused;
    EXPECT_TRUE(pixels == whole) << allocation;
  }
  // Without this the test would also pass if every refused allocation ended in an error.
  EXPECT_GT(recovered, 0);
}

TEST_F(GraphicsManager, KeepsTheLatestColours) {
  Start();
  ZEVContainer* gray = NewSpace(OLMFamilyGray);
  const auto newGray = [&](float value) {
    return OLMNewPaintInterface.NewConstantServer(gray, &value);
  };
  ZEVContainer* first = newGray(0);
  // With the first one, this makes 32 different colours. Asking for the first again after each new
  // one must find the same server.
  for (int i = 1; i < 32; ++i) {
    EXPECT_NE(newGray(i / 40.0f), first);
    EXPECT_EQ(newGray(0), first);
  }
  ZEVContainer* second = newGray(1 / 40.0f);
  // Held, so that its address cannot go to a new server, which would make the last comparison
  // meaningless.
  Keep(first);
  newGray(0.9f);  // takes the place of the one made first
  // The place freed is that of the server made first, although it was asked for most often. The
  // second one, made next, is still found.
  EXPECT_EQ(newGray(1 / 40.0f), second);
  EXPECT_NE(newGray(0), first);
}

TEST_F(GraphicsManager, TellsWhatAPortKeeps) {
  Start();
  ZEVContainer* port = NewPort(NewGrayImage(10, 10));
  const OLMMatrix matrix = {2, 0, 0, 3, 1, 0};
  OLMPortInterface.GSave(port);
  OLMGStatePortInterface.SetMatrix(port, &matrix);
  EXPECT_EQ(OLMRasterPortInterface.CurrentGStateLevel(port), 2);
  OLMPoint point = {2, 1};
  // The point is changed in place: x becomes 2 * 2 + 1 = 5 and y becomes 3 * 1 = 3.
  EXPECT_EQ(OLMRasterPortInterface.MapPoint(port, &point), 1);
  EXPECT_EQ(point.x, 5);
  EXPECT_EQ(point.y, 3);

  const float dashes[] = {3, 0, 0, 2};
  OLMPortInterface.SetLineDash(port, 1, 4, dashes);
  int32_t count = 0, join = -1;
  const float* kept = nullptr;
  // Null stands for values that aren't wanted. The dashes are lent, not handed over, so they are
  // compared at once and not freed. Lengths of zero must come back unchanged.
  OLMGStatePortInterface.GetStrokeParams(port, nullptr, nullptr, &count, &kept, nullptr, &join,
                                         nullptr, nullptr);
  EXPECT_EQ(std::vector<float>(kept, kept + count), std::vector<float>(dashes, dashes + 4));
  EXPECT_EQ(join, OLMJoinMiter);

  OLMPortInterface.MoveTo(port, 0, 0);
  OLMPortInterface.LineTo(port, 1, 1);
  OLMPortInterface.ClosePath(port);
  std::string walk;
  // The points arrive in device space: x of 0 and 1 become 1 and 3 under the matrix. The callbacks
  // are plain function pointers and cannot capture, so the string travels as the last argument.
  OLMGStatePortInterface.IteratePathSegs(
      port,
      [](const OLMPoint* to, void* text) -> uint8_t {
        *static_cast<std::string*>(text) += "m" + std::to_string(static_cast<int>(to->x));
        return 1;
      },
      [](const OLMPoint* to, void* text) -> uint8_t {
        *static_cast<std::string*>(text) += "l" + std::to_string(static_cast<int>(to->x));
        return 0;
      },
      nullptr, nullptr, &walk);
  EXPECT_EQ(walk, "m1l3");

  // The present proc answers with the options before the change, so the added 0x2 appears in the
  // next call. The earlier proc differs in this.
  EXPECT_EQ(OLMPortInterface.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths), 0x200u);
  EXPECT_EQ(OLMPortInterface.PortOptions(port, OLMOptionsRead, 0), 0x202u);
  OLMRasterPortInterface.GRestoreAll(port);
  OLMMatrix now;
  OLMGStatePortInterface.GetMatrix(port, &now);
  EXPECT_EQ(now.a, 1);
  EXPECT_FALSE(OLMPortInterface.GetError(port));
}

TEST_F(GraphicsManager, DescribesImagesAndSpaces) {
  Start();
  ZEVContainer* rgb = NewSpace(OLMFamilyRGB);
  ZEVContainer* cmyk = NewSpace(OLMFamilyCMYK);
  const uint8_t table[] = {255, 0, 0, 0, 255, 0};
  ZEVContainer* indexed = Keep(OLMNewColorSpaceInterface.NewIndexedColorSpace(rgb, table, 2, 3, 0));
  EXPECT_EQ(OLMColorSpaceInterface.GetBaseCs(indexed), rgb);
  EXPECT_EQ(OLMColorSpaceInterface.GetBaseCs(rgb), rgb);
  EXPECT_EQ(OLMColorSpaceInterface.GetBaseFamily(indexed), OLMFamilyRGB);
  EXPECT_STREQ(OLMColorSpaceInterface.GetDeviceNColorant(cmyk, 2), "Yellow");
  EXPECT_EQ(OLMColorSpaceInterface.GetDeviceNColorant(cmyk, 4), nullptr);
  EXPECT_TRUE(OLMColorSpaceInterface.ColorSpaceEqual(rgb, NewSpace(OLMFamilyRGB)));
  EXPECT_TRUE(OLMColorSpaceInterface.ColorSpaceEqual(nullptr, nullptr));
  EXPECT_FALSE(OLMColorSpaceInterface.ColorSpaceEqual(rgb, nullptr));

  const uint8_t red[] = {0, 255, 0, 0};  // a byte to skip
  uint8_t ink[] = {9, 9, 9, 9, 9};
  // At 32 bits the first byte of an RGB pixel is skipped, so this is pure red. At 40 bits CMYK
  // gets a leading byte too, which is set to 0, followed by no cyan, full magenta and yellow, and
  // no black.
  EXPECT_EQ(OLMColorSpaceInterface.ConvertColors(rgb, cmyk, 1, red, 32, ink, 40), 1);
  EXPECT_THAT(ink, ElementsAre(0, 0, 255, 255, 0));
  // Three components of a byte each don't fit 16 bits.
  EXPECT_EQ(OLMColorSpaceInterface.ConvertColors(rgb, cmyk, 1, red, 16, ink, 32), 0);
  // Colours don't become indices, which need less room.
  EXPECT_EQ(OLMColorSpaceInterface.ConvertColors(rgb, indexed, 1, red, 32, ink, 8), 0);

  const uint8_t low[] = {1}, high[] = {1};
  const ImageChromaKey key = {low, high}, half = {low, nullptr};
  const OLMIntRect bounds = {-1, 0, 8, 2};
  const auto newImage = [&](int32_t bits, const ImageChromaKey* chromaKey) {
    return OLMNewImageInterface.NewAlloc(indexed, &bounds, bits, 0, 0, nullptr, chromaKey, nullptr,
                                         nullptr);
  };
  ZEVContainer* image = Keep(newImage(8, &key));
  // The bounds run from -1 to 8, so a row has 9 pixels of one byte, rounded up to 12. Two rows
  // make 24.
  EXPECT_EQ(OLMImageInterface.GetByteWidth(image), 12u);
  EXPECT_EQ(OLMImageInterface.GetBufferSize(image), 24u);
  EXPECT_EQ(OLMImageInterface.GetBounds(image)->x0, -1);
  EXPECT_EQ(OLMImageInterface.GetChromaKey(image)->high[0], 1);
  // A key needs both limits. With one missing, the image is made without a key.
  EXPECT_EQ(OLMImageInterface.GetChromaKey(Keep(newImage(8, &half))), nullptr);
  EXPECT_EQ(OLMImageInterface.GetBaseColorSpace(image), rgb);

  // Drawing finds the nearest colour of the table.
  const float green[] = {0, 1, 0};
  ZEVContainer* port = NewPort(image);
  OLMPortInterface.SetColorServer(port, OLMNewPaintInterface.NewConstantServer(rgb, green), nullptr,
                                  0);
  EXPECT_FALSE(OLMPortInterface.FillClip(port));
  // At counts from the image's left edge, not from x = 0, so 8 is the last of the nine columns.
  EXPECT_EQ(At(image, 8, 1), 1);

  // Pixels too small for the whole table do with its beginning.
  const uint8_t grays[] = {0, 0, 0, 255, 255, 255, 128, 128, 128};
  ZEVContainer* bits = Keep(OLMNewImageInterface.NewAlloc(
      Keep(OLMNewColorSpaceInterface.NewIndexedColorSpace(rgb, grays, 3, 3, 0)), &bounds, 1, 0, 0,
      nullptr, nullptr, nullptr, nullptr));
  OLMImageInterface.InitBuffer(bits, 0);
  port = NewPort(bits);
  const float gray[] = {0.5f, 0.5f, 0.5f};
  OLMPortInterface.SetColorServer(port, OLMNewPaintInterface.NewConstantServer(rgb, gray), nullptr,
                                  0);
  OLMPortInterface.Rect(port, 3, 0, 4, 1);
  EXPECT_FALSE(OLMPortInterface.Fill(port));
  // At reads a byte, here eight pixels. The painted x of 3 is column 4, because the bounds begin
  // at -1, and its bit is 0x80 >> 4 = 0x08. That pixel may have either value, but its neighbours
  // must stay 0.
  EXPECT_EQ(At(bits, 0, 0) & ~0x08, 0);

  EXPECT_THAT(reports, IsEmpty());
  EXPECT_EQ(newImage(7, &key), nullptr);
  EXPECT_FALSE(reports.empty());

  ZEVContainer* list = Keep(OLMNewImageListInterface.NewImageList(image));
  OLMImageListInterface.AddImage(list, image);
  EXPECT_EQ(OLMImageListInterface.GetNumImages(list), 1);
  EXPECT_EQ(OLMImageListInterface.GetNthImage(list, 0), image);
  EXPECT_EQ(OLMImageListInterface.GetNthImage(list, 1), nullptr);
}

// Calls a proc with zeros, except that `handle` stands where the first argument is one.
template <typename Result, typename... Arguments>
Result CallWith(ZEVContainer*, Result (*proc)(Arguments...)) {
  return proc(Arguments()...);
}
// For procs whose first parameter is a handle both templates fit, and the compiler prefers this
// one as the more specialised.
template <typename Result, typename... Arguments>
Result CallWith(ZEVContainer* handle, Result (*proc)(ZEVContainer*, Arguments...)) {
  return proc(handle, Arguments()...);
}

TEST_F(GraphicsManager, SurvivesMissingAndWrongArguments) {
  Start();
  ZEVContainer* image = NewGrayImage(4, 4);
  ZEVContainer* list = Keep(OLMNewImageListInterface.NewImageList(image));
  // Surviving is the test, so results aren't checked. They are still given back in the way their
  // type demands, or the calls would leak.
  const auto call = [&](ZEVContainer* handle, auto* proc) {
    using Result = decltype(CallWith(handle, proc));
    if constexpr (std::is_same_v<Result, ZEVContainer*>) {
      ZEVContainer* result = CallWith(handle, proc);  // new or lent
      // The pair is balanced, so a lent container ends with the count it came with.
      containers.AddRef(result);
      containers.Release(result);
    } else if constexpr (std::is_same_v<Result, ZEVError*>) {
      errors.Release(CallWith(handle, proc));
    } else if constexpr (std::is_same_v<Result, OLMRasterDevice*>) {
      OLMRasterDeviceInterface.Release(CallWith(handle, proc));
    } else if constexpr (std::is_same_v<Result, OLMGradient*>) {
      OLMUtilsInterface.OLMGradientRelease(CallWith(handle, proc));
    } else if constexpr (std::is_same_v<Result, OLMRun*>) {
      memory.Free(CallWith(handle, proc));
    } else {
      CallWith(handle, proc);
    }
  };
  // Null comes first, then one handle of each kind, so that procs meet handles of kinds they don't
  // expect.
  for (ZEVContainer* handle :
       {static_cast<ZEVContainer*>(nullptr), NewSpace(OLMFamilyRGB), image, list, NewPort(image)}) {
// The interface's list calls this once for each method. The proc's type name goes unused, since
// the member itself already carries the type.
#define CALL(method, proc) call(handle, interface.method);
#define CALL_ALL(Interface)            \
  {                                    \
    const auto& interface = Interface; \
    Interface##_PROCS(CALL)            \
  }
    ALL_INTERFACES(CALL_ALL)
#undef CALL_ALL
#undef CALL
  }
  EXPECT_EQ(OLMPortInterface.GetPortType(image), int32_t{OLMNoType});
}

// The order matters: the manager ends while the client still holds the port and image, then these
// are released, then the binder ends, and by then no memory may be left. The second round shows
// that all this can be repeated.
TEST_F(GraphicsManager, LetsGoOfObjectsThatOutliveIt) {
  for (int round = 0; round < 2; ++round) {
    Start();
    ZEVContainer* port = NewPort(NewGrayImage(200, 200));
    OLMPortInterface.MoveTo(port, 0, 0);
    OLMPortInterface.LineTo(port, 200, 100);
    OLMPortInterface.LineTo(port, 0, 200);
    EXPECT_FALSE(OLMPortInterface.Fill(port));
    OLMTerminate();
    errors.Release(OLMPortInterface.Fill(port));  // too late, but harmless
    while (!held.empty()) containers.Release(held.back()), held.pop_back();
    ZEVTerminate();
    EXPECT_EQ(blocks, 0);
    // The binder has ended, so the next round and whatever follows the test need a new lookup
    // function.
    find = ZEVInitialize(nullptr, nullptr, [](const char* text) { reports.push_back(text); });
  }
}

}  // namespace
