// Ports on windows, bitmaps and printers, and images shown on them.

#include <set>

#include "surfaces.h"
#include "test_graphics_manager.h"

namespace {

using testing::ElementsAre;

// Colours are written 0xRRGGBB. Fill takes them apart in that order and ColorAt returns them in
// it, so that a colour painted and a colour read can be compared directly.
constexpr SurfaceColor kBlack = 0, kWhite = 0xFFFFFF, kRed = 0xFF0000;
constexpr SurfaceDevice kPrinter = {SurfacePrinter, 600, 600, 1};

// Fixture for painting through a port and reading the result back pixel by pixel through a surface
// context, without going through the port again. Ports come from PortOn, paint from Fill, and
// results from ColorAt for one pixel or Cell for a block. Tests may change the desktop with
// SurfaceSetDesktop and still read it through the same member.
class DeviceContexts : public GraphicsManager {
 protected:
  DeviceContexts() {
    SurfaceSetDesktop(64, 48, 32);
    Start();
  }

  // The bitmap is 24 by 16, which bounds the coordinates and loops of the tests that use it. A
  // null device makes the context behave as a display; passing kPrinter brings in the printer
  // rules.
  static SurfaceContext* NewContext(int depth, const SurfaceDevice* device = nullptr,
                                    const SurfacePalette* palette = nullptr) {
    return SurfaceNewBitmapContext(SurfaceNewBitmap(24, 16, depth, palette), device);
  }
  ZEVContainer* PortOn(SurfaceContext* context) {
    ZEVError* error = nullptr;
    return Keep(OLMNewRasterPortInterface.NewBitmapPort(context, nullptr, &error));
  }
  ZEVContainer* PortOn(SurfaceWindow* window) {
    ZEVError* error = nullptr;
    // The fixture itself is the client value of a window port.
    // WindowsTakeTheirContextForEachOperation later finds it in the port's callback record.
    return Keep(OLMNewRasterPortInterface.NewWindowPort(window, this, &error));
  }
  // False when the port answers with an error.
  bool Fill(ZEVContainer* port, SurfaceColor color, OLMRect rect) {
    // Shifts bind tighter than the mask, so 0x205060 gives 32, 80 and 96, each divided by 255.
    const float rgb[] = {(color >> 16) / 255.f, (color >> 8 & 255) / 255.f, (color & 255) / 255.f};
    OLMPortInterface.SetColorServer(
        port, OLMNewPaintInterface.NewConstantServer(NewSpace(OLMFamilyRGB), rgb), nullptr, 0);
    OLMPortInterface.Rect(port, rect.x0, rect.y0, rect.x1, rect.y1);
    ZEVError* error = OLMPortInterface.Fill(port);
    errors.Release(error);
    return !error;
  }
  static SurfaceColor ColorAt(SurfaceContext* context, int x, int y) {
    SurfaceColor color = 0;
    // Describes the variable itself as an image of one pixel, 32 bits deep with rows of 4 bytes.
    // The lowest byte is blue, and the highest has to stay 0 for comparisons with the constants to
    // hold.
    const SurfacePixels pixel = {reinterpret_cast<uint8_t*>(&color), 4, 1, 1, 32, {}};
    EXPECT_TRUE(SurfaceReadPixels(context, {x, y}, &pixel));
    return color;
  }
  // Collects the 8 by 8 block with x from 3 to 10 and y from 5 to 12. A multiset drops the
  // positions, so a test can count or average the colours of a dither pattern without knowing how
  // it is laid out.
  static std::multiset<SurfaceColor> Cell(SurfaceContext* context) {
    std::multiset<SurfaceColor> colors;
    for (int i = 0; i < 64; ++i) colors.insert(ColorAt(context, 3 + i % 8, 5 + i / 8));
    return colors;
  }

  // This initializer runs before the constructor's body, so the context already exists when the
  // desktop gets its size and depth. Tests rely on it to show the desktop after later changes too.
  SurfaceContext* desktop = SurfaceNewWindowContext(SurfaceGetDesktopWindow());
};

TEST_F(DeviceContexts, EveryDepthIsPaintedWhereItShouldBe) {
  // Neither palette has the usual order: white is entry 1 in the first and entry 0 in the second.
  // Code that took an index for granted instead of looking up the colour would paint the wrong
  // one.
  const SurfaceColor odd[] = {0x00FF00, kWhite, kRed, kBlack}, inverse[] = {kWhite, kBlack};
  const SurfacePalette oddPalette = {odd, 4}, inversePalette = {inverse, 2};
  const struct {
    int depth;
    const SurfacePalette* palette;
  } kCases[] = {{1, nullptr},  {1, &inversePalette}, {4, nullptr},  {8, nullptr}, {8, &oddPalette},
                {15, nullptr}, {16, nullptr},        {24, nullptr}, {32, nullptr}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.depth);
    SurfaceContext* context = NewContext(c.depth, nullptr, c.palette);
    // One bit per pixel has no red, and a dithered red would fail the comparison of single pixels
    // below.
    const SurfaceColor color = c.depth == 1 ? kBlack : kRed;
    // The origin moves the rectangle by 2 and 1: x from 9 to 20 becomes 11 to 22, and y from 3 to
    // 5 becomes 4 to 6. These are the limits tested below.
    SurfaceSetViewportOrigin(context, {2, 1});
    EXPECT_TRUE(Fill(PortOn(context), color, {9, 3, 20, 5}));
    // Back to zero before reading, so that the coordinates given to ColorAt count from the corner
    // of the bitmap.
    SurfaceSetViewportOrigin(context, {0, 0});
    // The whole bitmap is compared, so paint outside the rectangle is noticed as well as paint
    // missing inside it. ASSERT stops at the first wrong pixel instead of reporting hundreds.
    for (int y = 0; y < 16; ++y)
      for (int x = 0; x < 24; ++x)
        ASSERT_EQ(ColorAt(context, x, y), x >= 11 && x < 22 && y >= 4 && y < 6 ? color : kWhite);
  }
}

// Each display has its brushes; printers dither as images are dithered.
TEST_F(DeviceContexts, SolidColorsAreRightOnAverage) {
  for (const SurfaceDevice* device : {static_cast<const SurfaceDevice*>(nullptr), &kPrinter}) {
    for (const int depth : {1, 4, 8, 16}) {
      for (const SurfaceColor color : {0x404040u, 0x707070u, 0xA0A0A0u, 0xE0E0E0u, 0xAA0000u,
                                       0x550055u, 0x205060u, 0xC08020u, 0x334D66u}) {
        // Grays are the multiples of 0x10101, such as 0x404040 = 0x40 * 0x10101. The others are
        // skipped, since black and white pixels can't average to a hue.
        if (depth == 1 && color % 0x10101 != 0) continue;  // no gray
        if (depth == 8 && color == 0xAA0000) continue;     // for displays with half steps
        SurfaceContext* context = NewContext(depth, device);
        EXPECT_TRUE(Fill(PortOn(context), color, {0, 0, 24, 16}));
        const std::multiset<SurfaceColor> cell = Cell(context);
        // Blue, green and red are averaged separately over the 64 pixels. For 0x404040 at one bit
        // the target is 64, and 16 white pixels give 16 * 255 / 64 = 63.75; the tolerance of 14
        // admits 13 to 19 of them.
        for (int shift = 0; shift < 24; shift += 8) {
          double sum = 0;
          for (const SurfaceColor shown : cell) sum += shown >> shift & 255;
          EXPECT_NEAR(sum / 64, color >> shift & 255, 14)
              << depth << " bits, " << std::hex << color << (device ? ", printer" : "");
        }
      }
    }
  }
}

TEST_F(DeviceContexts, ColorsThatTheDisplayHasAreSolid) {
  for (const int depth : {4, 8}) {
    SurfaceSetDesktop(64, 48, depth);
    for (const SurfaceColor color : {kWhite, 0xC0C0C0u, 0x808080u, kBlack, 0x008080u, 0xFF00FFu}) {
      EXPECT_TRUE(Fill(PortOn(SurfaceGetDesktopWindow()), color, {0, 0, 24, 16}));
      // All 64 pixels must have the very colour. An average, as in the test before, would also
      // accept a dithered mixture.
      EXPECT_EQ(Cell(desktop).count(color), 64u) << depth << ' ' << std::hex << color;
    }
  }
}

TEST_F(DeviceContexts, OnlyDisplaysMixWithWhatIsThere) {
  // Two stripes with a gap between them: x = 1 and x = 5 are inside the clip, x = 2 is outside.
  const SurfaceRect clip[] = {{0, 0, 2, 16}, {4, 0, 6, 16}};
  for (const SurfaceDevice* device : {static_cast<const SurfaceDevice*>(nullptr), &kPrinter}) {
    SurfaceContext* context = NewContext(24, device);
    ZEVContainer* port = PortOn(context);
    // The clip is selected after the port was made and must still hold, so a port can't rely on
    // the clip it found at its creation.
    SurfaceSelectClip(context, clip, 2, SurfaceClipCopy);
    EXPECT_TRUE(Fill(port, kRed, {0, 0, 24, 16}));
    EXPECT_THAT((std::vector{ColorAt(context, 1, 9), ColorAt(context, 2, 9)}),
                ElementsAre(kRed, kWhite));

    // One pixel in the second stripe, where the fill has just put red. Its bytes run blue, green,
    // red, hence 0 at index 0 and 255 at index 2. A printer has nothing to read back and yields
    // null.
    const OLMIntRect corner = {4, 2, 5, 3};
    ZEVContainer* copy = OLMRasterPortInterface.GetImageData(port, 0, &corner);
    ASSERT_EQ(copy == nullptr, device == &kPrinter);
    if (copy) {
      EXPECT_THAT((std::vector{At(copy, 0, 0), At(copy, 2, 0)}), ElementsAre(0, 255));
    }

    port = PortOn(context);
    OLMPortInterface.SetAlpha(port, 0.5f, 0);
    EXPECT_EQ(Fill(port, kBlack, {0, 0, 24, 16}), device != &kPrinter);
    // Half black over red leaves 255 * 0.5, cut to 0x7F. On the printer the refused fill must
    // leave the red untouched.
    EXPECT_EQ(ColorAt(context, 5, 9), device ? kRed : 0x7F0000);
  }

  // Printers refuse operations that have to read the page, and return an error.
  const OLMRect all = {0, 0, 24, 16};
  const float half = 0.5f;
  const std::function<void(ZEVContainer*)> mixes[] = {
      [&](ZEVContainer* port) { OLMPortInterface.SetBlendingMode(port, OLMBlendMultiply); },
      [&](ZEVContainer* port) {
        OLMPortInterface.SetAlphaServer(
            port, OLMNewPaintInterface.NewConstantServer(NewSpace(OLMFamilyGray), &half), nullptr,
            0);
      },
      [&](ZEVContainer* port) {
        errors.Release(OLMPortInterface.StartTransparencyGroup(port, &all, nullptr, 0, 0));
      },
  };
  for (const auto& mix : mixes) {
    // Emptied for each case, so that a report from the previous one can't satisfy the check at the
    // end.
    reports.clear();
    ZEVContainer* port = PortOn(NewContext(24, &kPrinter));
    mix(port);
    Fill(port, kBlack, all);
    // Called in every case, though only the last one tries to open a group. Whatever it returns is
    // released, and the text of the report below shows that the port failed for the intended
    // reason.
    errors.Release(OLMPortInterface.EndTransparencyGroup(port));
    EXPECT_TRUE(OLMPortInterface.GetError(port)) << &mix - mixes;
    EXPECT_THAT(reports, testing::Contains(testing::HasSubstr("what isn't a display")));
  }

  const SurfaceDevice plotter = {SurfacePrinter, 300, 300, 0};
  ZEVError* error = nullptr;
  // For this device the result is null and so is the error: a caller has to test the port, not
  // just the error.
  EXPECT_FALSE(OLMNewRasterPortInterface.NewBitmapPort(NewContext(1, &plotter), nullptr, &error));
  EXPECT_FALSE(error);
}

// Anti-aliasing would have to read the page: a host that turns it on for all its ports prints all the same.
TEST_F(DeviceContexts, PrintersPaintWithHardEdges) {
  for (const float size : {10.0f, 20000.0f}) {  // the first lies within the page
    SurfaceContext* context = NewContext(24, &kPrinter);
    ZEVContainer* port = PortOn(context);
    OLMPortInterface.PortOptions(port, OLMOptionsAdd,
                                 OLMOptionAntiAliasPaths | OLMOptionAntiAliasText);
    // The edges lie at half pixels, where anti-aliasing would leave pinks between red and white.
    // The larger size runs far beyond the page.
    EXPECT_TRUE(Fill(port, kRed, {2.5f, 3.5f, 2.5f + size, 3.5f + size}));
    OLMPortInterface.MoveTo(port, 2, 3);
    OLMPortInterface.LineTo(port, 2 + size, 3 + size);
    EXPECT_FALSE(OLMPortInterface.Stroke(port));
    for (int y = 0; y < 16; ++y)
      for (int x = 0; x < 24; ++x)
        ASSERT_THAT(ColorAt(context, x, y), testing::AnyOf(kRed, kWhite)) << x << ", " << y;
    // An empty page would pass the loop above, so one pixel well inside the square has to be red.
    EXPECT_EQ(ColorAt(context, 9, 6), kRed);
  }

  // A picture whose green is keyed out, at its own size, smaller, larger and both. Where it isn't reduced it
  // looks as on a screen.
  std::vector<uint8_t> pixels;
  // Every third pixel is pure green, the keyed colour. The others have full red, no green and a
  // blue of at most 9 * 2 * 4 = 72. Ink therefore has a green of 0 and paper one of 255, which the
  // check further down uses.
  for (int i = 0; i < 64; ++i)
    pixels.insert(pixels.end(), {uint8_t(i % 3 ? 255 : 0), uint8_t(i % 3 ? 0 : 255),
                                 uint8_t(i % 3 * 9 * (i % 5))});
  const uint8_t green[] = {0, 255, 0};
  const ImageChromaKey key = {green, green};
  const OLMIntRect bounds = {0, 0, 8, 8};
  ZEVContainer* picture =
      Keep(OLMNewImageInterface.NewImage(NewSpace(OLMFamilyRGB), &bounds, 24, NewBuffer(pixels), 24,
                                         0, nullptr, &key, nullptr, nullptr));
  // Scales across and down. At 0.6 the eight pixels cover 4.8; the last pair enlarges across to
  // 19.2 and reduces down to 4.
  for (const auto& [x, y] : {std::pair{0.6f, 0.6f}, {1.0f, 1.0f}, {2.0f, 2.0f}, {2.4f, 0.5f}}) {
    SurfaceContext* contexts[] = {NewContext(24, &kPrinter), NewContext(24)};
    for (SurfaceContext* context : contexts) {
      ZEVContainer* port = PortOn(context);
      OLMPortInterface.PortOptions(port, OLMOptionsAdd, OLMOptionSmoothImages);
      const OLMMatrix matrix = {x, 0, 0, y, 2, 2};
      EXPECT_FALSE(OLMPortInterface.Image(port, picture, &matrix, OLMImageInterpolate)) << x;
    }
    // Holds when at least one pixel of the block isn't white, so a picture that was never printed
    // doesn't pass.
    EXPECT_GT(Cell(contexts[0]).size(), Cell(contexts[0]).count(kWhite));
    for (int row = 0; row < 16; ++row)
      for (int column = 0; column < 24; ++column) {
        const SurfaceColor printed = ColorAt(contexts[0], column, row);
        const SurfaceColor shown = ColorAt(contexts[1], column, row);
        // Mixing ink with paper would give a green between 0 and 255, so either extreme shows that
        // the pixel was painted entirely or not at all.
        const bool isWhole = printed == kWhite || (printed >> 8 & 255) == 0;  // either paper or ink
        // Reduction in one direction is enough for the first rule, so 2.4 by 0.5 falls under it.
        // Only the pictures at scale 1 and 2 must match the screen exactly.
        ASSERT_TRUE(x < 1 || y < 1 ? isWhole : printed == shown)
            << x << ": " << column << ", " << row;
      }
  }
}

TEST_F(DeviceContexts, AClipOfSeveralRectanglesHoldsAtEveryDepth) {
  // The first two rectangles overlap, from 5 to 7 across and 4 to 9 down, and the third reaches
  // past the right edge at 24. The overlap must be painted like the rest.
  const SurfaceRect clip[] = {{0, 0, 7, 9}, {5, 4, 13, 16}, {17, 2, 30, 3}};
  const auto isInClip = [&](int x, int y) {
    return std::ranges::any_of(clip, [&](const SurfaceRect& r) {
      return x >= r.left && x < r.right && y >= r.top && y < r.bottom;
    });
  };
  for (const int depth : {1, 4, 8, 15, 16, 24, 32}) {
    SurfaceSetDesktop(24, 16, depth);
    SurfaceContext* context = SurfaceNewWindowContext(SurfaceGetDesktopWindow());
    SurfaceSelectClip(context, clip, std::size(clip), SurfaceClipCopy);
    // The origin moves what the port paints but not the clip already selected: the fill starts at
    // x = 3 and y = 1, while isInClip uses the rectangles as they stand.
    SurfaceSetViewportOrigin(context, {1, 1});
    EXPECT_TRUE(Fill(PortOn(context), kBlack, {2, 0, 30, 12}));
    for (int y = 0; y < 16; ++y)
      for (int x = 0; x < 24; ++x)
        ASSERT_EQ(ColorAt(desktop, x, y),
                  x >= 3 && y >= 1 && y < 13 && isInClip(x, y) ? kBlack : kWhite)
            << depth << " bits, at " << x << ", " << y;
  }
}

TEST_F(DeviceContexts, OpaqueColorsReplaceThoseThatTheScreenPaletteLacks) {
  constexpr SurfaceColor kNearlyWhite = 0xFAFAFA, kColors[] = {kNearlyWhite, kWhite, kBlack};
  const SurfacePalette palette = {kColors, std::size(kColors)};
  SurfaceBitmap* bitmap = SurfaceNewBitmap(24, 16, 8, &palette);
  SurfacePixels pixels;
  SurfaceGetBitmapPixels(bitmap, &pixels);
  // Index 0 is the near white, so the whole bitmap starts in a colour that is easily mistaken for
  // the white painted next.
  std::fill_n(pixels.base, pixels.rowBytes * pixels.height, 0);
  SurfaceContext* context = SurfaceNewBitmapContext(bitmap, nullptr);
  // The fill starts at x = 4 and the block read by Cell at x = 3, so one column of 8 pixels keeps
  // the old colour and the other 56 must be exactly white.
  EXPECT_TRUE(Fill(PortOn(context), kWhite, {4, 5, 24, 16}));
  EXPECT_EQ(Cell(context).count(kWhite), 56u);
  EXPECT_EQ(Cell(context).count(kNearlyWhite), 8u);
}

TEST_F(DeviceContexts, XorModeInvertsEachPixelThatASoftEdgeTouches) {
  for (const float gamma : {1.0f, 2.2f}) {
    ZEVContainer* port = PortOn(desktop);
    OLMPortInterface.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
    OLMPortInterface.SetBlendingGamma(port, gamma);
    OLMRasterPortInterface.SetXORMode(port, 1);
    // The first fill turns white into black and the second restores it, which also leaves the
    // desktop white for the next gamma. Red plays no part: combining its bits with white would
    // give cyan.
    for (const SurfaceColor expected : {kBlack, kWhite}) {
      // Pixel 0 is covered by three quarters, pixel 3 by half and pixel 4 not at all. Partly
      // covered pixels are inverted completely, whatever the gamma.
      EXPECT_TRUE(Fill(port, kRed, {0.25f, 0, 3.5f, 2}));
      EXPECT_THAT((std::vector{ColorAt(desktop, 0, 1), ColorAt(desktop, 1, 1),
                               ColorAt(desktop, 3, 1), ColorAt(desktop, 4, 1)}),
                  ElementsAre(expected, expected, expected, kWhite));
    }
  }
}

TEST_F(DeviceContexts, EveryOrderOfBytesIsShownInItsColors) {
  // The image doesn't start at zero, so showing it must keep its own coordinates: (8, 3) is its
  // last pixel and (9, 3) lies just outside.
  const OLMIntRect bounds = {2, 1, 9, 4};
  for (const int depth : {16, 24, 32}) {
    for (const int bits : {24, 32}) {
      for (const uint32_t encoding : {0, +OLMEncodingReversed}) {
        ZEVContainer* port = NewPort(
            Keep(OLMNewImageInterface.NewAlloc(NewSpace(OLMFamilyRGB), &bounds, bits, 0, encoding,
                                               nullptr, nullptr, nullptr, nullptr)));
        Fill(port, kBlack, {0, 0, 9, 9});
        // Red is the telling colour: if the bytes were taken in the wrong order it would come out
        // as another one, while black would look right either way.
        Fill(port, kRed, {8, 3, 9, 4});
        SurfaceContext* context = NewContext(depth);
        EXPECT_FALSE(OLMRasterPortInterface.PlatformDevice(port, context));
        EXPECT_THAT(
            (std::vector{ColorAt(context, 7, 3), ColorAt(context, 8, 3), ColorAt(context, 9, 3)}),
            ElementsAre(kBlack, kRed, kWhite));
      }
    }
  }
}

TEST_F(DeviceContexts, WindowsTakeTheirContextForEachOperation) {
  const SurfaceRect place = {10, 20, 30, 40};
  ZEVContainer* port = PortOn(SurfaceNewWindow(&place));
  // Coordinates count from the window's corner, so row 0 is row 20 of the desktop. The excess on
  // both sides must be cut off at x = 10 and x = 30.
  EXPECT_TRUE(Fill(port, kRed, {-5, -5, 99, 1}));
  EXPECT_THAT((std::vector{ColorAt(desktop, 9, 20), ColorAt(desktop, 10, 20),
                           ColorAt(desktop, 29, 20), ColorAt(desktop, 30, 20)}),
              ElementsAre(kWhite, kRed, kRed, kWhite));

  std::vector<int> actions;
  const OLMWindowRecord* record = OLMRasterPortInterface.SetWinDCProc(
      port,
      [](int32_t action, void* window, void** context, uint32_t*, void* data) {
        static_cast<std::vector<int>*>(data)->push_back(action);
        if (action == OLMContextRelease)
          return SurfaceDeleteContext(static_cast<SurfaceContext*>(*context));
        *context = SurfaceNewWindowContext(static_cast<SurfaceWindow*>(window));
        // An origin of its own proves that the port uses the context supplied here: x = -100 lands
        // at 5 in the window and at 15 on the desktop.
        SurfaceSetViewportOrigin(static_cast<SurfaceContext*>(*context), {105, 0});
      },
      &actions);
  ASSERT_EQ(record, OLMRasterPortInterface.GetCallbackData(port));
  // The record keeps the value that PortOn gave to NewWindowPort; the pointer to actions is what
  // the callback receives as its data.
  EXPECT_EQ(record->value, this);

  // A group that isn't isolated reads the window when it starts and paints it when it ends.
  const OLMRect everything = {-200, -200, 200, 200};
  EXPECT_FALSE(OLMPortInterface.StartTransparencyGroup(port, &everything, nullptr, 0, 0));
  OLMPortInterface.SetBlendingMode(port, OLMBlendMultiply);
  EXPECT_TRUE(Fill(port, 0x808080, {-100, 0, -99, 2}));
  // Painting inside the group doesn't reach the window yet, so the red of the first fill is still
  // there.
  EXPECT_EQ(ColorAt(desktop, 15, 20), kRed);
  EXPECT_FALSE(OLMPortInterface.EndTransparencyGroup(port));
  // Multiplying 0x808080 by the red of row 20 gives 0x800000, and by the white of row 21 gives
  // 0x808080.
  EXPECT_THAT((std::vector{ColorAt(desktop, 15, 20), ColorAt(desktop, 15, 21)}),
              ElementsAre(0x800000, 0x808080));
  // Two pairs of acquire and release, one for the start of the group and one for its end. The fill
  // between them needs no context.
  EXPECT_THAT(actions, ElementsAre(0, 1, 0, 1));

  ZEVContainer* other = NewPort(NewGrayImage(1, 1));
  // A port on an ordinary image has no window to take a context for: the call returns null and
  // leaves an error on the port.
  EXPECT_FALSE(OLMRasterPortInterface.SetWinDCProc(other, nullptr, nullptr));
  EXPECT_TRUE(OLMPortInterface.GetError(other));
}

TEST_F(DeviceContexts, WindowsFollowTheDesktopToAPalette) {
  ZEVContainer* port = PortOn(SurfaceGetDesktopWindow());
  EXPECT_TRUE(Fill(port, kRed, {0, 0, 64, 48}));
  SurfaceSetDesktop(64, 48, 8);
  EXPECT_TRUE(Fill(port, 0x1A0000, {0, 0, 64, 48}));  // a colour of the screen palette only
  EXPECT_EQ(Cell(desktop).count(0x1A0000), 64u);
  EXPECT_EQ(OLMImageInterface.GetBitsPerPixel(OLMRasterPortInterface.GetImage(port, 0, 0, nullptr)),
            8);

  const OLMRect everything = {0, 0, 64, 48};
  EXPECT_FALSE(OLMPortInterface.StartTransparencyGroup(port, &everything, nullptr, 0, 0));
  EXPECT_TRUE(Fill(port, 0x3366FF, {0, 0, 4, 48}));
  EXPECT_FALSE(OLMPortInterface.EndTransparencyGroup(port));
  // The strip covers x from 0 to 4, of which Cell sees only column 3: 8 pixels in the new colour,
  // and 56 that the group must leave as they were.
  EXPECT_EQ(Cell(desktop).count(0x3366FF), 8u);
  EXPECT_EQ(Cell(desktop).count(0x1A0000), 56u);
}

// The user changes the display in the middle of a page.
TEST_F(DeviceContexts, GroupsOutlastAChangeOfTheDisplay) {
  const OLMRect everything = {0, 0, 64, 48};
  ZEVContainer* port = PortOn(SurfaceGetDesktopWindow());
  for (const int32_t isolated : {0, 1}) {
    // Each depth differs from the one before it, also when the list starts again after 24, so the
    // display really changes in every pass. Black and white exist at all of them.
    for (const int depth : {8, 32, 1, 24}) {
      EXPECT_TRUE(Fill(port, kWhite, everything));
      EXPECT_FALSE(
          OLMPortInterface.StartTransparencyGroup(port, &everything, nullptr, isolated, 0));
      EXPECT_TRUE(Fill(port, kBlack, {0, 0, 4, 48}));
      // The change comes after the group was started and painted at the old depth, and before its
      // end has to paint it at the new one.
      SurfaceSetDesktop(64, 48, depth);
      EXPECT_FALSE(OLMPortInterface.EndTransparencyGroup(port));
      EXPECT_EQ(ColorAt(desktop, 2, 9), kBlack) << depth;
    }
  }
}

TEST_F(DeviceContexts, EachWindowHasItsOwnProfileAndPicture) {
  const SurfaceRect places[] = {{0, 0, 20, 20}, {20, 0, 40, 20}};
  ZEVContainer *first = PortOn(SurfaceNewWindow(&places[0])),
               *second = PortOn(SurfaceNewWindow(&places[1]));
  const auto profileOf = [&](ZEVContainer* port) {
    return OLMColorSpaceInterface.GetProfile(
        OLMImageInterface.GetColorSpace(OLMRasterPortInterface.GetImage(port, 0, 0, nullptr)));
  };
  const OLMCalRGB cal = {{0.95f, 1, 1.09f}, {}, {1, 0, 0, 0, 1, 0, 0, 0, 1}, {1, 1, 1}};
  ZEVContainer* profile = Keep(OLMNewColorProfileInterface.NewRGBProfile(&cal));
  EXPECT_TRUE(OLMRasterPortInterface.SetDstProfile(first, profile, 0));
  // At one bit the first window reports no profile, but at 24 the same one must be back, so it has
  // to be remembered through depths that can't use it.
  for (const int depth : {32, 16, 1, 24}) {
    SurfaceSetDesktop(64, 48, depth);
    EXPECT_EQ(profileOf(first), depth == 1 ? nullptr : profile)
        << depth;  // black and white are gray
    EXPECT_FALSE(profileOf(second)) << depth;
  }

  SurfaceSetDesktop(64, 48, 24);
  EXPECT_TRUE(Fill(first, kRed, {0, 0, 20, 20}) && Fill(second, kBlack, {0, 0, 20, 20}));
  const OLMIntRect corner = {0, 0, 1, 1};
  // This copy is taken before the second window is read and checked after it, so one window's data
  // must not overwrite the other's. Byte 2 is red: 255 in the first window and 0 in the black one.
  ZEVContainer* shown = OLMRasterPortInterface.GetImageData(first, 0, &corner);
  EXPECT_EQ(At(OLMRasterPortInterface.GetImageData(second, 0, &corner), 2, 0), 0);
  EXPECT_EQ(At(shown, 2, 0), 255);
}

// The callback draws while the first window is asked for its context, and while it is painted.
TEST_F(DeviceContexts, ACallbackMayDrawInAnotherWindow) {
  const SurfaceRect places[] = {{0, 0, 20, 20}, {20, 0, 40, 20}};
  ZEVContainer* first = PortOn(SurfaceNewWindow(&places[0]));
  // Static because the callbacks below are lambdas without captures, passed as plain functions,
  // and can't reach a local variable otherwise.
  static std::function<void()> drawInSecond;
  drawInSecond = [this, second = PortOn(SurfaceNewWindow(&places[1])), depth = 8]() mutable {
    // Alternates between 32 and 8, starting with 32, so each call also changes the display under
    // the first window's unfinished operation.
    SurfaceSetDesktop(64, 48, depth = 40 - depth);
    EXPECT_TRUE(Fill(second, kRed, {0, 0, 20, 20}));
    EXPECT_EQ(ColorAt(desktop, 30, 10), kRed);
  };
  OLMRasterPortInterface.SetWinDCProc(
      first,
      [](int32_t action, void* window, void** context, uint32_t*, void*) {
        if (action == OLMContextAcquire)
          *context = SurfaceNewWindowContext(static_cast<SurfaceWindow*>(window));
        else
          SurfaceDeleteContext(static_cast<SurfaceContext*>(*context));
        drawInSecond();
      },
      nullptr);
  OLMRasterPortInterface.SetCursorProc(
      first, [](int32_t, const OLMDeviceRect*, void*) { drawInSecond(); });
  EXPECT_TRUE(Fill(first, kBlack, {0, 0, 20, 20}));
  EXPECT_TRUE(Fill(first, kBlack, {0, 0, 20, 20}));
  // The function outlives the test, while the fixture and the port it captured don't.
  drawInSecond = nullptr;
}

TEST_F(DeviceContexts, ShowingAnImageLeavesItAsItWas) {
  const OLMIntRect bounds = {2, 1, 5, 2};
  ZEVContainer* image =
      Keep(OLMNewImageInterface.NewAlloc(Keep(OLMNewColorSpaceInterface.NewBaseColorSpace(1, 1, 0)),
                                         &bounds, 32, 0, 0, nullptr, nullptr, nullptr, nullptr));
  // Each pixel is alpha, red, green, blue: opaque blue, a fully transparent one whose colour bytes
  // are 9, and black at alpha 128.
  const std::vector<uint8_t> pixels = {255, 0, 0, 255, 0, 9, 9, 9, 128, 0, 0, 0};
  auto* base = static_cast<uint8_t*>(OLMImageInterface.PeekBaseAddr(image));
  std::ranges::copy(pixels, base);
  ZEVContainer* port = NewPort(image);

  SurfaceBitmap* bitmap = SurfaceNewBitmap(24, 16, 32, nullptr);
  SurfaceContext* printer = NewContext(24, &kPrinter);
  for (SurfaceContext* context : {SurfaceNewBitmapContext(bitmap, nullptr), printer, desktop}) {
    EXPECT_TRUE(Fill(PortOn(context), kRed, {0, 0, 24, 16}));
    EXPECT_FALSE(context == printer ? OLMRasterPortInterface.PlatformDevice(port, printer)
                 : context == desktop
                     ? OLMRasterPortInterface.PlatformBlit(port, SurfaceGetDesktopWindow())
                     : OLMRasterPortInterface.PlatformBitmap(port, bitmap));
    // The transparent pixel leaves the red beneath. The half transparent one is mixed with white
    // instead, 255 - 128 = 127 in all three channels, so the red doesn't show through. The pixel
    // at (2, 2) lies below the image.
    EXPECT_THAT((std::vector{ColorAt(context, 2, 1), ColorAt(context, 3, 1), ColorAt(context, 4, 1),
                             ColorAt(context, 2, 2)}),
                ElementsAre(0x0000FF, kRed, 0x7F7F7F, kRed));
  }
  // The bytes must be unchanged after all three ways of showing them, including the colour 9
  // hidden under alpha 0.
  EXPECT_TRUE(std::equal(pixels.begin(), pixels.end(), base));

  // A bitmap where a context is expected must be answered with an error, which the caller then has
  // to release.
  ZEVError* error = OLMRasterPortInterface.PlatformDevice(port, bitmap);
  EXPECT_TRUE(error);
  errors.Release(error);
}

}  // namespace
