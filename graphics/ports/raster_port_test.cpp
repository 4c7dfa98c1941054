/*
 * Drives raster ports from end to end: paths, clips, runs and colours go into a port, and each
 * test looks at the bytes that land in memory or at the answers to the port's queries. Page ties a
 * white grey image to a port that paints on it, and Picture turns the bytes into lines of text.
 * Tests that need other depths, several plates or a device that moves beneath its port build those
 * themselves. Fill, Clip and the saved states change what the next call meets, so the order of
 * calls within a test matters.
 */
#include "raster_port.h"

#include <gtest/gtest.h>

#include <string>

#include "constant_paint_server.h"
#include "device_manager.h"

namespace olm {
namespace {

// Filling the memory with 255 makes a white page at eight bits of grey. At one bit it sets every
// bit, which is white as well.
Ref<ImageObj> NewImage(int width, int height, ColorFamily family = ColorFamily::Gray,
                       int bits = 8) {
  const ImageLayout layout{.bounds = {0, 0, width, height}, .bitsPerPixel = bits};
  const auto image = New<ImageObj>(ColorSpace::NewBase(family, false), layout);
  image->InitBuffer(255);
  return image;
}

// '#' is black, '.' white, '+' between.
std::string Picture(const ImageObj& image) {
  // Takes one byte per pixel and counts columns from 0, so it suits eight-bit images whose left
  // edge is at 0. Rows are looked up by their y coordinate.
  const PixelRows rows = image.Rows();
  std::string text;
  for (int y = rows.bounds.top; y < rows.bounds.bottom; ++y) {
    for (int x = 0; x < rows.bounds.right; ++x) {
      const uint8_t gray = rows.Row(y)[x];
      text += gray == 0 ? '#' : gray == 255 ? '.' : '+';
    }
    text += '\n';
  }
  return text;
}

// The image must be declared before the port: members are initialised in order of declaration, and
// the port's initialiser uses the image. A test may replace or drop the port and still draw the
// image.
struct Page {
  explicit Page(int width = 8, int height = 6) : image(NewImage(width, height)) {}
  std::string Draw() const { return Picture(*image); }

  Ref<ImageObj> image;
  Ref<RasterPort> port = New<RasterPort>(image);
};

// DeviceGray has a single component, so the address of one float is enough for the paint server.
void SetGray(RasterPort& port, float gray) {
  port.SetColorServer(New<ConstantPaintServer>(ColorSpace::DeviceGray(), &gray), {}, false);
}

// Rect takes edges rather than a size: from 1, 1 to 5, 4 it blackens columns 1 to 4 and rows 1 to
// 3. Fill consumes the path, on which the shapes that follow rely.
TEST(RasterPort, FillsStrokesAndClips) {
  Page page;
  RasterPort& port = *page.port;
  port.Rect(1, 1, 5, 4);
  port.Fill();
  EXPECT_TRUE(port.GetGState()->Path().IsEmpty());
  EXPECT_EQ(page.Draw(),
            "........\n"
            ".####...\n"
            ".####...\n"
            ".####...\n"
            "........\n"
            "........\n");

  page.image->InitBuffer(255);
  port.GSave();
  port.Rect(0, 0, 3, 9);
  // Clip leaves the path in place, so EOFill blackens columns 0 to 2 of the whole page. The grey
  // rectangle after it begins at column 2 and is cut at 3, hence the single column of '+' in rows
  // 1 to 4.
  port.Clip();
  port.EOFill();  // the path is still there
  port.Rect(2, 1, 6, 5);
  SetGray(port, 0.5f);
  port.Fill();
  // Brings back both the wide clip and the black colour. Otherwise the line at x = 5 would be grey
  // and cut away.
  port.GRestore();
  port.MoveTo(5, 0.5f);
  port.LineTo(5, 5.5f);
  port.Stroke();
  EXPECT_EQ(page.Draw(),
            "###..#..\n"
            "##+..#..\n"
            "##+..#..\n"
            "##+..#..\n"
            "##+..#..\n"
            "###..#..\n");

  // Everything inside the clip, whatever the path.
  port.Rect(6, 2, 8, 3);
  port.Clip();
  port.FillClip();
  // A row of the picture takes nine characters with its line break, so row 2 begins at 18. Columns
  // 6 and 7 turn black and the rest of the row keeps what was painted before.
  EXPECT_EQ(page.Draw().substr(9 * 2, 8), "##+..###");
  // Drops the clip without a saved state. Only then can the white reach the whole page.
  port.InitClip();
  SetGray(port, 1);
  port.FillClip();
  EXPECT_EQ(page.Draw().find('#'), std::string::npos);
}

TEST(RasterPort, AntiAliasedEdges) {
  Page page;
  // Operation 2 sets the given option bits and 3 clears them.
  page.port->PortOptions(2, 0x2);
  page.port->Rect(1.5f, 1, 4, 3.25f);
  page.port->Fill();
  EXPECT_EQ(page.Draw(),
            "........\n"
            ".+##....\n"
            ".+##....\n"
            ".+++....\n"
            "........\n"
            "........\n");
  const PixelRows rows = page.image->Rows();
  // Column 1 is covered by half, which leaves 255 * 0.5 = 127.5 of the white, and row 3 by a
  // quarter, which leaves 191.25. Both are cut to whole numbers.
  EXPECT_EQ(rows.Row(1)[1], 127);
  EXPECT_EQ(rows.Row(3)[2], 191);

  // A run that was asked for before the option is of no use after it.
  page.image->InitBuffer(255);
  // Without the option a pixel is either in the run or not. If Fill used this run after the option
  // is set again, column 1 couldn't have the 127 of half coverage.
  page.port->PortOptions(3, 0x2);
  page.port->Rect(1.5f, 1, 4, 3.25f);
  EXPECT_EQ(page.port->CurrentFillRun()->bounds.left, 1);
  page.port->PortOptions(2, 0x2);
  page.port->Fill();
  EXPECT_EQ(rows.Row(1)[1], 127);
}

// The triangle holds the points right of and below 10 with x + y < 40. Whole means that the
// rectangle holds all that is visible of the shape, Part that it meets only some of it, and
// Outside that the two don't meet.
TEST(RasterPort, HitTests) {
  Page page(40, 40);
  RasterPort& port = *page.port;
  port.MoveTo(10, 10);
  port.LineTo(30, 10);
  port.LineTo(10, 30);
  port.ClosePath();
  EXPECT_EQ(port.InFill({0, 0, 40, 40}, FillRule::NonZero), HitResult::Whole);
  EXPECT_EQ(port.InFill({12, 12, 14, 14}, FillRule::NonZero), HitResult::Part);
  // Within the bounds of the triangle, but x + y is at least 56 there.
  EXPECT_EQ(port.InFill({28, 28, 30, 30}, FillRule::NonZero), HitResult::Outside);
  // As wide as the shape, but only across it.
  EXPECT_EQ(port.InFill({0, 15, 40, 18}, FillRule::NonZero), HitResult::Part);
  // The rectangle lies inside the triangle, away from its outline. The next one straddles the top
  // edge at y = 10.
  EXPECT_EQ(port.InStroke({12, 12, 14, 14}), HitResult::Outside);
  EXPECT_EQ(port.InStroke({15, 9, 16, 11}), HitResult::Part);

  port.GSave();
  // Under this clip the triangle shows only between x = 10 and 12, which the first rectangle holds
  // in full. The second lies in the triangle but beyond the clip.
  port.RunClip(NewRectRun({0, 12, 12, 40}).get());
  EXPECT_EQ(port.InFill({8, 8, 12, 32}, FillRule::NonZero), HitResult::Whole);
  EXPECT_EQ(port.InFill({13, 13, 15, 15}, FillRule::NonZero), HitResult::Outside);
  port.GRestore();

  // Only the tip of the shape is within the clip, whose bounds are much wider.
  port.GSave();
  // At y = 26 the triangle still reaches x = 40 - 26 = 14. A rectangle that ends at 16 therefore
  // holds the whole visible tip, and one that ends at 12 cuts it.
  port.RunClip(NewRectRun({0, 26, 40, 40}).get());
  EXPECT_EQ(port.InFill({8, 20, 16, 34}, FillRule::NonZero), HitResult::Whole);
  EXPECT_EQ(port.InFill({8, 20, 12, 34}, FillRule::NonZero), HitResult::Part);
  // InCache asks the same question of a ready run, so the intersection of path and clip has to
  // give the answers that InFill gave.
  const RunRef tip = RunIntersect(*port.CurrentFillRun(), *port.CurrentClipRun());
  EXPECT_EQ(port.InCache({8, 20, 16, 34}, *tip), HitResult::Whole);
  EXPECT_EQ(port.InCache({8, 20, 12, 34}, *tip), HitResult::Part);
  port.GRestore();

  // The triangle is still the current path and now becomes the clip. The last of the three
  // rectangles has a corner where x + y is 28 + 16 = 44, beyond the slanted edge at 40.
  port.Clip();
  EXPECT_EQ(port.ClipClassDev({11, 11, 13, 13}), ClipResult::Inside);
  EXPECT_EQ(port.ClipClassDev({28, 28, 30, 30}), ClipResult::Outside);
  EXPECT_EQ(port.ClipClassDev({11, 11, 28, 16}), ClipResult::Partly);
  // ClipClass takes user coordinates: doubled, 5.5 to 6.5 is the square from 11 to 13 that was
  // inside before. The clip itself stays where it is on the device.
  port.Scale(2, 2);
  EXPECT_EQ(port.ClipClass({5.5f, 5.5f, 6.5f, 6.5f}), ClipResult::Inside);
}

// On a map in degrees, all coordinates round to a unit or two.
TEST(RasterPort, ClipsAreFoundInSmallUnits) {
  Page page(40, 40);
  RasterPort& port = *page.port;
  port.Scale(1000, 1000);
  // On the device the clip runs from 10 to 30. The rectangle from 0.012 to 0.02 becomes 12 to 20
  // there, but would shrink to nothing if it were rounded before the matrix is applied.
  port.Rect(0.01f, 0.01f, 0.03f, 0.03f);
  port.Clip();
  EXPECT_EQ(port.ClipClass({0.012f, 0.012f, 0.02f, 0.02f}), ClipResult::Inside);
  EXPECT_EQ(port.ClipClass({0.001f, 0.001f, 0.005f, 0.005f}), ClipResult::Outside);
  EXPECT_EQ(port.ClipClass({0.012f, 0.012f, 0.04f, 0.02f}), ClipResult::Partly);
  // The scales multiply to 1000 * 0.000001 = 0.001. So 12000 to 20000 gives the same 12 to 20 as
  // before, and a million gives 1000, far off the page.
  port.Scale(1e-6f, 1e-6f);
  EXPECT_EQ(port.ClipClass({12000, 12000, 20000, 20000}), ClipResult::Inside);
  EXPECT_EQ(port.ClipClass({1e6f, 1e6f, 2e6f, 2e6f}), ClipResult::Outside);
}

// Shapes beside a page touch none of its pixels, wherever the page begins.
TEST(RasterPort, ShapesBesideThePageArentSeen) {
  for (const int16_t left : {-16383, 0}) {
    const ImageLayout layout{.bounds = {left, left, left + 8, left + 8}, .bitsPerPixel = 8};
    const auto image = New<ImageObj>(ColorSpace::NewBase(ColorFamily::Gray, false), layout);
    const auto port = New<RasterPort>(image);
    for (const bool antiAlias : {false, true}) {
      port->PortOptions(antiAlias ? OLMOptionsAdd : OLMOptionsClear, OLMOptionAntiAliasPaths);
      image->InitBuffer(255);
      const float edge = left;
      // A curve that bulges to the left, whose straight side lies on the very edge.
      port->MoveTo(edge, edge + 1);
      // With control points 9 to the left, the curve comes out to 0.75 * 9 = 6.75 beside the page
      // and closes along x = edge. A fill that rounded outward would mark column 0.
      port->CurveTo(edge - 9, edge + 1, edge - 9, edge + 7, edge, edge + 7);
      port->Fill();
      port->Rect(edge - 30, edge - 30, edge - 20, edge + 30);
      port->Fill();
      port->Rect(edge - 30, edge - 30, edge + 30, edge - 20);
      port->Fill();
      const std::span<const uint8_t> pixels = image->Rows().Memory();
      // All 8 * 8 pixels must still be white. The image is refilled for each setting, so a mark
      // can't come from an earlier round.
      EXPECT_EQ(std::ranges::count(pixels, 255), 64) << left << ' ' << antiAlias;
    }
  }
}

// An inverted page looks like any other.
TEST(RasterPort, PagesMayBeInverted) {
  for (const ColorFamily family : {ColorFamily::Gray, ColorFamily::RGB, ColorFamily::CMYK}) {
    const auto space = ColorSpace::NewBase(family, false);
    const auto draw = [&](bool isInverted) {
      const Vector<float> decode(2 * static_cast<size_t>(space->NumComponents()));
      Vector<float> pairs = decode;
      // Each component has a pair of decode values: 0, 1 when plain and 1, 0 when inverted. The
      // vector begins as zeros, so it is enough to set every second entry to 1, starting at index
      // 1 or at index 0.
      for (size_t i = isInverted ? 0 : 1; i < pairs.size(); i += 2) pairs[i] = 1;
      const auto image =
          New<ImageObj>(space, ImageLayout{.bounds = {0, 0, 20, 20},
                                           .bitsPerPixel = 8 * space->NumComponents(),
                                           .decode = pairs});
      const auto port = New<RasterPort>(image);
      port->PortOptions(OLMOptionsAdd, OLMOptionAntiAliasPaths);
      // The memory isn't filled beforehand. This white paint gives every pixel its first value by
      // way of the page's own decode.
      SetGray(*port, 1);
      port->FillClip();
      for (const float gray : {0.0f, 1.0f, 0.4f}) {
        SetGray(*port, gray);
        for (const float alpha : {1.0f, 0.5f, 0.3f}) {
          port->SetAlpha(alpha, false);
          // Edges at fractions, such as 3.9 and 14.7 for the grey 0.4, bring partial coverage
          // together with alpha. The result then depends on what the page held, so reading it has
          // to respect the inversion as much as writing.
          port->Rect(gray * 9 + 0.3f, alpha * 9, 15, gray * 5 + 12.7f);
          port->Fill();
        }
      }
      std::vector<int> pixels(image->Rows().Memory().begin(), image->Rows().Memory().end());
      // Turns the inverted bytes back, after which the two pages may differ by 1 through rounding.
      for (int& pixel : pixels) pixel = isInverted ? 255 - pixel : pixel;
      return pixels;
    };
    const std::vector<int> plain = draw(false), inverted = draw(true);
    for (size_t i = 0; i < plain.size(); ++i) ASSERT_NEAR(plain[i], inverted[i], 1) << i;
  }
  // Red is inverted while green and blue are not. A page whose components disagree is refused with
  // an exception.
  const float someOnly[] = {1, 0, 0, 1, 0, 1};
  EXPECT_THROW(New<RasterPort>(New<ImageObj>(
                   ColorSpace::NewBase(ColorFamily::RGB, false),
                   ImageLayout{.bounds = {0, 0, 2, 2}, .bitsPerPixel = 24, .decode = someOnly})),
               OLMInternalException);
}

// Shadows over a halftone in print.
TEST(RasterPort, TranslucentPaintDarkensPagesOfOneBit) {
  for (const bool highResolution : {false, true}) {
    for (const float below : {0.3f, 0.5f, 0.7f, 1.0f}) {
      for (const float alpha : {0.2f, 0.3f, 0.5f}) {
        const auto image = NewImage(64, 64, ColorFamily::Gray, 1);
        const auto port = New<RasterPort>(
            New<RasDev>(highResolution ? DeviceKind::HighResMemory : DeviceKind::LowResMemory,
                        image),
            nullptr);
        SetGray(*port, below);
        port->FillClip();
        // Dots of one bit are black or white, so alpha can only show as fewer white ones: 0.5
        // below and alpha 0.2 should leave 0.5 * 0.8 = 0.4 of them. Dithering both paints by the
        // same thresholds would miss that. At 0.5 over 0.5, each dot whose threshold let it turn
        // white would pass again, and half would stay white instead of a quarter.
        SetGray(*port, 0);
        port->SetAlpha(alpha, false);
        port->FillClip();
        int white = 0;
        for (const uint8_t byte : image->Rows().Memory()) white += std::popcount(byte);
        // 64 * 64 pixels make 4096 bits, and a set bit is white. The tolerance of 0.04 allows for
        // about 164 dots of grain in the pattern.
        EXPECT_NEAR(white / 4096.0, below * (1 - alpha), 0.04) << below << ' ' << alpha;
      }
    }
  }
}

TEST(RasterPort, OptionsOfTheDither) {
  // Paints a flat grey over the whole image and returns the raw bytes, so that differences come
  // from the dither that the kind of device and the options choose.
  const auto gray = [](ColorFamily family, int bits, DeviceKind kind, uint32_t options) {
    const auto image = NewImage(32, 8, family, bits);
    const auto port = New<RasterPort>(New<RasDev>(kind, image), nullptr);
    port->PortOptions(OLMOptionsAdd, options);
    SetGray(*port, 0.7f);
    port->FillClip();
    const std::span<const uint8_t> bytes = image->Rows().Memory();
    return std::vector<uint8_t>(bytes.begin(), bytes.end());
  };
  using enum DeviceKind;
  // The clustered pattern is the one that a high-resolution device has without asking, and a
  // low-resolution one has not.
  const auto clustered = gray(ColorFamily::Gray, 1, LowResMemory, OLMOptionClusteredDots);
  EXPECT_EQ(clustered, gray(ColorFamily::Gray, 1, HighResMemory, 0));
  EXPECT_NE(clustered, gray(ColorFamily::Gray, 1, LowResMemory, 0));

  // Compares each byte with the one two places on, which at 16 bits is the same byte of the next
  // pixel. In a flat paint without dither all pixels are alike, so nothing changes.
  const auto changes = [](const std::vector<uint8_t>& pixels) {
    return !std::equal(pixels.begin() + 2, pixels.end(), pixels.begin());
  };
  EXPECT_TRUE(changes(gray(ColorFamily::RGB, 16, LowResMemory, 0)));
  EXPECT_FALSE(changes(gray(ColorFamily::RGB, 16, LowResMemory, OLMOptionNoDither)));
}

// Lines on the border between two pixels.
TEST(RasterPort, OptionsTellWhichLinesAreHairlines) {
  // The line lies at x = 2, where pixels 1 and 2 meet, and runs from above the page to below it,
  // so that its ends don't matter. As a hairline it marks one column, otherwise both that it
  // touches. Stroke adjustment is off, since it could shift the line from the border.
  const auto line = [](float width, uint32_t options) {
    Page page(4, 1);
    page.port->PortOptions(OLMOptionsAdd, options);
    page.port->SetStrokeAdjust(false);
    page.port->SetLineWidth(width);
    page.port->MoveTo(2, -1);
    page.port->LineTo(2, 2);
    page.port->Stroke();
    return page.Draw();
  };
  // A width of 0.15 counts as a hairline unless the option forbids it. A width of 0.8, from 1.6 to
  // 2.4, counts as one only when the option asks for it.
  EXPECT_EQ(line(0.15f, 0), "..#.\n");
  EXPECT_EQ(line(0.15f, OLMOptionNoHairlines), ".##.\n");
  EXPECT_EQ(line(0.8f, 0), ".##.\n");
  EXPECT_EQ(line(0.8f, OLMOptionMoreHairlines), "..#.\n");
}

TEST(RasterPort, CachedRunsPaintAgain) {
  Page page;
  RasterPort& port = *page.port;
  port.MoveTo(1, 1);
  port.LineTo(5, 1);
  port.LineTo(1, 5);
  // A client asks for the size first and then has the run written into its own memory. Neither
  // call consumes the path, so Fill can still paint it for comparison.
  const size_t size = port.CurrentFillCacheSize(FillRule::NonZero, false);
  ASSERT_GT(size, 20u);
  // The bytes are read back as a Run, and a plain array of bytes promises no alignment for that.
  alignas(8) std::byte bytes[512];
  ASSERT_LE(size, sizeof bytes);
  port.CurrentFillCache(FillRule::NonZero, false, bytes);
  port.Fill();
  const std::string expected = page.Draw();
  page.image->InitBuffer(255);
  port.RunFill(*reinterpret_cast<const olm::Run*>(bytes));
  EXPECT_EQ(page.Draw(), expected);

  // For a path this far to the right no run is offered, which the size 0 tells.
  port.Translate(20000, 0);
  port.Rect(0, 0, 1, 1);
  EXPECT_EQ(port.CurrentFillCacheSize(FillRule::NonZero, false), 0u);
  EXPECT_ANY_THROW(port.RunClip(nullptr));
}

// Where the size is 0 clients fill the path itself, or nothing.
TEST(RasterPort, ASoftEdgeBeyondTheClipKeepsAPathFromBeingCached) {
  Page page;
  RasterPort& port = *page.port;
  port.PortOptions(OLMOptionsAdd, OLMOptionAntiAliasPaths);
  port.Rect(0, 0, 8, 4);
  port.Clip();
  port.NewPath();
  // Both rectangles go past the end of the clip at y = 4. With 5.5 the bottom edge covers row 5 by
  // half and no run is offered, neither within the clip nor for the whole path. With 5 all edges
  // fall between pixels.
  for (const float bottom : {5.5f, 5.0f}) {
    port.Rect(1, 1, 5, bottom);
    const bool isCached = bottom == 5;
    EXPECT_EQ(port.CurrentFillCacheSize(FillRule::NonZero, true) > 0, isCached);
    EXPECT_EQ(port.CurrentFillCacheSize(FillRule::NonZero, false) > 0, isCached);
    port.NewPath();
  }
}

// Cached runs may be painted under another clip. The run of the whole path may have been asked for
// before.
TEST(RasterPort, RunsCachedWithinTheClipEndThere) {
  for (const bool antiAlias : {false, true}) {
    for (const bool asksForWhole : {false, true}) {
      Page page;
      RasterPort& port = *page.port;
      if (antiAlias) port.PortOptions(OLMOptionsAdd, OLMOptionAntiAliasPaths);
      port.GSave();
      port.Rect(0, 0, 8, 3);
      port.Clip();
      port.NewPath();
      port.Rect(1, 1, 3, 5);
      // Once the run of the whole path has been asked for, it must not be handed out in place of
      // the clipped one.
      if (asksForWhole) port.CurrentFillCacheSize(FillRule::NonZero, false);
      std::vector<std::byte> bytes(port.CurrentFillCacheSize(FillRule::NonZero, true));
      ASSERT_GE(bytes.size(), olm::Run::kHeaderSize);
      port.CurrentFillCache(FillRule::NonZero, true, bytes.data());
      // With the clip gone, only the bytes themselves can end the paint at row 3, for the
      // rectangle goes down to 5.
      port.GRestore();
      port.RunFill(*reinterpret_cast<const olm::Run*>(bytes.data()));
      EXPECT_EQ(page.Draw(),
                "........\n"
                ".##.....\n"
                ".##.....\n"
                "........\n"
                "........\n"
                "........\n")
          << antiAlias << asksForWhole;
    }
  }
}

TEST(RasterPort, CachedStrokesAndClipsPaintAgain) {
  for (const bool isClip : {false, true}) {
    Page first, second;
    RasterPort& port = *first.port;
    if (isClip) port.PortOptions(OLMOptionsAdd, OLMOptionAntiAliasPaths);
    port.MoveTo(1, 1);
    port.LineTo(7, 2);
    port.LineTo(1, 5);
    if (isClip) port.Clip();
    std::vector<std::byte> bytes(isClip ? port.CurrentClipCacheSize()
                                        : port.CurrentStrokeCacheSize(false));
    ASSERT_GT(bytes.size(), olm::Run::kHeaderSize);
    isClip ? port.CurrentClipCache(bytes.data()) : port.CurrentStrokeCache(false, bytes.data());
    isClip ? port.FillClip() : port.Stroke();
    first.port = nullptr;  // the bytes owe nothing to the port
    // This port never had anti-aliasing set, so the soft edges of the clip can reach its page only
    // through the run.
    second.port->RunClip(reinterpret_cast<const olm::Run*>(bytes.data()));
    second.port->FillClip();
    EXPECT_EQ(second.Draw(), first.Draw());
  }
}

// The port itself makes only what its page shows of a clip.
TEST(RasterPort, AClipBeyondThePageIsKnownWhole) {
  const auto clipBy = [](RasterPort& port, float left, float right) {
    // A rectangle from y = -20 to 50 with a notch in its lower side, which rises to 30 halfway
    // between left and right.
    port.MoveTo(left, -20);
    port.LineTo(right, -20);
    port.LineTo(right, 50);
    port.LineTo((left + right) / 2, 30);
    port.LineTo(left, 50);
    port.Clip();
    port.NewPath();
  };
  for (const bool antiAlias : {false, true}) {
    Page small, large(300, 60);
    for (Page* page : {&small, &large}) {
      RasterPort& port = *page->port;
      if (antiAlias) port.PortOptions(OLMOptionsAdd, OLMOptionAntiAliasPaths);
      // Together the two clips leave x from 2.25 to 200.5. The small page shows just the first 8
      // columns and 6 rows of that.
      clipBy(port, -100, 200.5f);
      port.GSave();
      clipBy(port, 2.25f, 250);
    }
    // The rectangle keeps clear of every edge, as it ends at 25 above notches that rise to 30, but
    // it lies off the small page. With anti-aliasing the answer is the more careful Partly. The
    // next rectangle begins at 210, to the right of 200.5.
    EXPECT_EQ(small.port->ClipClassDev({20, -15, 190, 25}),
              antiAlias ? ClipResult::Partly : ClipResult::Inside);
    EXPECT_EQ(small.port->ClipClassDev({210, -15, 220, 25}), ClipResult::Outside);
    small.port->Rect(0, 0, 300, 60);
    EXPECT_EQ(small.port->InFill({30, 20, 40, 30}, FillRule::NonZero), HitResult::Part);
    small.port->NewPath();

    // The clip that a client caches can be used on any page.
    std::vector<std::byte> bytes(small.port->CurrentClipCacheSize());
    small.port->CurrentClipCache(bytes.data());
    Page copy(300, 60);
    copy.port->RunClip(reinterpret_cast<const olm::Run*>(bytes.data()));
    copy.port->FillClip();
    large.port->FillClip();
    EXPECT_EQ(copy.Draw(), large.Draw());

    // Back to the first clip alone, from -100 to 200.5, which holds the small page entirely.
    small.port->GRestore();
    small.port->FillClip();
    EXPECT_EQ(small.Draw().find_first_not_of("#\n"), std::string::npos);
  }
}

// The clip is made around the first paint, then in the rows around the next, and at last for the whole page.
TEST(RasterPort, AClipIsThereWhereverSomethingIsPainted) {
  const auto draw = [](bool isKnown, bool strokes) {
    constexpr int kHeight = 1600;
    Page page(40, kHeight);
    RasterPort& port = *page.port;
    port.PortOptions(OLMOptionsAdd, OLMOptionAntiAliasPaths);
    // A tall diamond, 50 wide at y = 800 and pointed at both ends just off the page.
    port.MoveTo(20, -5);
    port.LineTo(45, 800);
    port.LineTo(20, 1605);
    port.LineTo(-5, 800);
    port.Clip();
    port.NewPath();
    // Making the clip's run at once gives the reference for the round in which the paints
    // themselves bring it about.
    if (isKnown) port.CurrentClipRun();
    port.GetGState()->stroke.SetLineWidth(12);
    // The order matters: 420 lies near the first paint, 20 well above it and 1200 far below. At y
    // = 350 the diamond runs from about 9 to 31, so a paint from -10 to 50 is cut at both sides.
    for (const float y : {350.f, 420.f, 20.f, 1200.f}) {
      port.GSave();
      port.MoveTo(-10, y);
      port.LineTo(20, y + 15);
      port.LineTo(50, y);
      strokes ? port.Stroke() : port.Fill();
      port.GRestore();
    }
    const PixelRows rows = page.image->Rows();
    return std::vector(rows.base, rows.base + rows.rowBytes * kHeight);
  };
  for (const bool strokes : {false, true}) EXPECT_EQ(draw(false, strokes), draw(true, strokes));
}

TEST(RasterPort, AStrokeClipIsTheStroke) {
  // A dashed circle whose outline has far more points beyond the page than on it.
  Page stroke(40, 40), clip(40, 40);
  for (const bool isClip : {false, true}) {
    RasterPort& port = *(isClip ? clip : stroke).port;
    port.PortOptions(OLMOptionsAdd, OLMOptionAntiAliasPaths);
    // Dashes of 5 with gaps of 0.6 repeat every 5.6 pixels, so a page 40 high meets about seven
    // gaps. A gap is narrower than a pixel and leaves rows that are partly covered, shown as '+'.
    constexpr float kDashes[] = {5, 0.6f}, kRadius = 13000;
    port.SetLineDash(0, kDashes);
    port.SetLineWidth(20);
    port.MoveTo(20, 20);
    // Each curve makes half of the circle with handles of 4/3 of the radius: 0.75 * 4 / 3 = 1 puts
    // its farthest point one radius away. At 20, 20 the line runs straight down the page.
    port.CurveTo(20, 20 + 4 * kRadius / 3, 20 - 2 * kRadius, 20 + 4 * kRadius / 3, 20 - 2 * kRadius,
                 20);
    port.CurveTo(20 - 2 * kRadius, 20 - 4 * kRadius / 3, 20, 20 - 4 * kRadius / 3, 20, 20);
    if (isClip) {
      port.StrokePathClip();
      port.FillClip();
    } else {
      port.Stroke();
    }
  }
  EXPECT_NE(stroke.Draw().find("++++"), std::string::npos);  // gaps
  EXPECT_EQ(clip.Draw(), stroke.Draw());
}

TEST(RasterPort, ClipsWithoutEndStayRight) {
  Page page;
  for (int i = 0; i < 2500; ++i) {
    // Odd rounds keep what is left of 3, even ones what lies from row 1 down. After two rounds the
    // intersection no longer changes, so 2500 must give the same picture.
    page.port->Rect(-100, i % 2 ? -100 : 1, i % 2 ? 3 : 100, 100);
    page.port->Clip();
    page.port->NewPath();
  }
  page.port->FillClip();
  EXPECT_EQ(page.Draw(),
            "........\n"
            "###.....\n"
            "###.....\n"
            "###.....\n"
            "###.....\n"
            "###.....\n");
}

TEST(RasterPort, AClipReachesADeviceThatMoves) {
  Page page(4, 2);
  const auto device = New<RasDev>(DeviceKind::LowResMemory, page.image);
  // Takes the place of the port that Page made, so that the test holds the device and can move it
  // beneath the port.
  page.port = New<RasterPort>(device, nullptr);
  page.port->PortOptions(OLMOptionsAdd, OLMOptionAntiAliasPaths);
  // The clip ends at 53, far beyond the four columns of the page. It must not be cut to them for
  // good, since the device later shows columns 50 to 57.
  page.port->Rect(-10, -10, 53, 10);
  page.port->Clip();
  page.port->NewPath();
  const ImageLayout layout{.bounds = {50, 0, 58, 2}, .bitsPerPixel = 8};
  const auto elsewhere = New<ImageObj>(ColorSpace::DeviceGray(), layout);
  elsewhere->InitBuffer(255);
  ASSERT_TRUE(device->Reset(elsewhere));
  page.port->Rect(0, 0, 100, 2);
  page.port->Fill();
  const PixelRows rows = elsewhere->Rows();
  // Index 2 in a row that begins at 50 is pixel 52, the last within the clip. Index 3 is pixel 53,
  // the first outside.
  EXPECT_EQ(rows.Row(0)[2], 0);
  EXPECT_EQ(rows.Row(0)[3], 255);
}

// The device moves as when a page is painted in bands, of which only the first begins at the port's
// origin.
TEST(RasterPort, EverythingIsPaintedOnADeviceThatMoves) {
  void (*const kPaints[])(RasterPort&) = {
      [](RasterPort& port) { port.FillClip(); },
      [](RasterPort& port) {
        port.MoveTo(0, 5);
        port.LineTo(8, 5);
        // Four wide around y = 5, the line covers rows 3 to 6, of which the lower band shows 3 to
        // 5.
        port.SetLineWidth(4);
        port.Stroke();
      },
      [](RasterPort& port) {
        port.StartTransparencyGroup({0, 0, 8, 6}, nullptr, kGroupIsolated);
        port.FillClip();
        port.EndTransparencyGroup();
      },
  };
  for (const auto paint : kPaints) {
    const auto device = New<RasDev>(DeviceKind::LowResMemory, NewImage(8, 3));
    const auto port = New<RasterPort>(device, nullptr);
    const ImageLayout lower{.bounds = {0, 3, 8, 6}, .bitsPerPixel = 8};
    const auto band = New<ImageObj>(ColorSpace::DeviceGray(), lower);
    band->InitBuffer(255);
    // The port was made while the device showed rows 0 to 2. Now it shows 3 to 5, and a paint
    // still cut to the old rows would leave the band white.
    ASSERT_TRUE(device->Reset(band));
    paint(*port);
    EXPECT_EQ(band->Rows().Row(4)[4], 0);
  }
}

// Shared buffers come from the binder.
struct WithBinder : testing::Test {
  // ZEVInitialize runs first, as its result is the argument of the client's start, and the
  // destructor ends the two in reverse. ASSERT_TRUE can't stand in a constructor because it
  // returns a value of type void, so a failed start is only recorded.
  WithBinder() { EXPECT_TRUE(zev::ZEVClientInitialize(ZEVInitialize(nullptr, nullptr, nullptr))); }
  ~WithBinder() override {
    zev::ZEVClientTerminate();
    ZEVTerminate();
  }
};

TEST_F(WithBinder, ADeviceMovesToAnotherBuffer) {
  Page page(4, 1);
  const auto device = New<RasDev>(DeviceKind::LowResMemory, page.image);
  page.port = New<RasterPort>(device, nullptr);
  page.port->Rect(0, 0, 1, 1);
  page.port->Fill();
  zev::TZEVSharedBuffer band(6);
  std::fill_n(band.data(), 6, std::byte{'.'});
  // The last argument of ResetLite is the bytes from row to row. Seven pixels don't fit in 6
  // bytes, and two rows of 4 need 8 bytes where the buffer has 6.
  EXPECT_FALSE(device->ResetLite({0, 0, 7, 1}, band, 6)) << "rows too short";
  EXPECT_FALSE(device->ResetLite({0, 0, 4, 2}, band, 4)) << "too few rows";
  EXPECT_FALSE(device->ResetLite({16380, 0, 16386, 1}, band, 6)) << "farther than a page reaches";
  ASSERT_TRUE(device->ResetLite({1, 0, 3, 1}, band, 6));
  // The character '#' is 35, and the grey 35 / 255 is stored as the byte 35, so the band can be
  // read as text.
  SetGray(*page.port, '#' / 255.0f);
  page.port->FillClip();
  // The device is two pixels wide, and they land at the start of the buffer although its bounds
  // begin at 1. The other four bytes stay '.', and the old page keeps its picture.
  EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(band.data()), 6), "##....");
  EXPECT_EQ(page.Draw(), "#...\n");
}

TEST(RasterPort, SeveralDevicesAndTheScreen) {
  const Ref<ImageObj> images[] = {NewImage(4, 1), NewImage(8, 1)};
  RasterPort port(images);
  // One paint goes to both images, each cut to its own width: columns 2 and 3 on the first, 2 to 6
  // on the second.
  port.Rect(2, 0, 7, 1);
  port.Fill();
  EXPECT_EQ(Picture(*images[0]), "..##\n");
  EXPECT_EQ(Picture(*images[1]), "..#####.\n");
  // Devices count from 0. Asking for the image of one too many gives null, whereas setting a
  // profile there throws.
  EXPECT_EQ(port.GetImage(1, -1, nullptr), images[1]);
  EXPECT_FALSE(port.GetImage(2, -1, nullptr));
  EXPECT_THROW(port.SetDstProfile(nullptr, 2), OLMInternalException);

  // An ink without a plate looks like its alternate colour; once it has one, no other is painted.
  const float black[] = {0};
  const auto gold =
      ColorSpace::NewSeparation("Gold", ColorSpace::DeviceGray(), black, true, false, 0);
  const float full = 1;
  images[0]->InitBuffer(255);
  port.SetColorServer(New<ConstantPaintServer>(gold, &full), {}, false);
  port.Rect(0, 0, 1, 1);
  port.Fill();
  // From here on gold has a plate, and neither grey image is that plate, so the second pixel stays
  // white.
  port.DefineSpotColorPlate(gold);
  port.Rect(1, 0, 2, 1);
  port.Fill();
  EXPECT_EQ(Picture(*images[0]), "#...\n");

  EXPECT_FALSE(OLMCoreStartup(0x50812));
  ASSERT_TRUE(OLMCoreStartup(0x40812));
  EXPECT_THROW(RasDevManager(), OLMInternalException);
  {
    // Given no device, the port still has exactly one. The inner scope ends the port's life before
    // OLMCoreShutdown.
    RasterPort window(nullptr, nullptr);
    EXPECT_TRUE(window.GetImage(0, 0, nullptr));
    EXPECT_FALSE(window.GetImage(1, 0, nullptr));
  }
  OLMCoreShutdown();
}

TEST(RasterPort, InksKnockOutOneAnother) {
  const auto cmyk = ColorSpace::NewBase(ColorFamily::CMYK, false);
  const float full[] = {1, 1, 1, 1};
  const auto ink = [&](const char* name) {
    return ColorSpace::NewSeparation(name, cmyk, full, true, false, 0);
  };
  const auto gold = ink("Gold");
  const Ref<ImageObj> plates[] = {
      New<ImageObj>(cmyk, ImageLayout{.bounds = {0, 0, 1, 1}, .bitsPerPixel = 32}),
      New<ImageObj>(gold, ImageLayout{.bounds = {0, 0, 1, 1}, .bitsPerPixel = 8})};
  // On these plates 0 means no ink, unlike on the grey pages, where it is black.
  for (const Ref<ImageObj>& plate : plates) plate->InitBuffer(0);
  RasterPort port(plates);
  // Cyan and gold after a fill.
  const auto fill = [&] {
    port.FillClip();
    return std::pair(int{*plates[0]->Rows().base}, int{*plates[1]->Rows().base});
  };
  const auto paint = [&](const Ref<ColorSpace>& space, std::array<float, 4> color) {
    port.SetColorServer(New<ConstantPaintServer>(space, color.data()), {}, false);
    return fill();
  };
  // Without overprint a paint clears the inks that it doesn't use: after gold, the cyan of 0.2 *
  // 255 = 51 takes the gold back to 0.
  EXPECT_EQ(paint(gold, {1}), std::pair(0, 255));
  EXPECT_EQ(paint(cmyk, {0.2f}), std::pair(51, 0));
  // With overprint a paint leaves the other plate as it was, so the cyan of 51 survives the gold
  // and the gold survives the cyan of 102.
  port.SetOverPrint(true);
  EXPECT_EQ(paint(gold, {1}), std::pair(51, 255));
  EXPECT_EQ(paint(cmyk, {0.4f}), std::pair(102, 255));
  port.SetOverPrint(false);
  // None puts no ink on a plate and, even without overprint, clears none.
  EXPECT_EQ(paint(ink("None"), {1}), std::pair(102, 255));

  // A composite paints its members in turn, and only the first knocks out.
  struct Composite : PaintServer {
    explicit Composite(Ref<ColorSpace> space) : PaintServer(PaintKind::CompositeOfPaints, space) {}
    std::span<const Ref<PaintServer>> Members() const override { return members; }
    std::vector<Ref<PaintServer>> members;
  };
  const auto composite = New<Composite>(cmyk);
  const float tint[] = {0.2f, 0, 0, 0};
  for (const auto& space : {cmyk, gold})
    composite->members.push_back(New<ConstantPaintServer>(space, tint));
  // Both plates end at 51 only if the second member leaves the ink of the first alone. The members
  // also need the same path, so it may be dropped only after the last of them.
  port.SetColorServer(composite, {}, false);
  port.Rect(0, 0, 1, 1);
  port.Fill();
  EXPECT_TRUE(port.GetGState()->Path().IsEmpty());
  for (const Ref<ImageObj>& plate : plates) EXPECT_EQ(*plate->Rows().base, 51);

  // An option takes its plates from "All", so that it looks like its alternate colour.
  const auto all = ink("All");
  // As a plate colour, All inks every plate at 0.8 * 255 = 204. As its alternate colour it is a
  // CMYK paint like any other and knocks out the gold.
  EXPECT_EQ(paint(all, {0.8f}), std::pair(204, 204));
  port.PortOptions(OLMOptionsAdd, OLMOptionAllIsNoPlate);
  EXPECT_EQ(paint(all, {0.8f}), std::pair(204, 0));

  // Options and plates of the port apply to the colour of a saved state, too.
  port.GSave();
  // Options belong to the port, so GRestore doesn't bring back the one cleared here. The restored
  // colour has to be matched to the plates anew.
  port.PortOptions(OLMOptionsClear, OLMOptionAllIsNoPlate);
  port.GRestore();
  EXPECT_EQ(fill(), std::pair(204, 204));
  const auto silver = ink("Silver");
  EXPECT_EQ(paint(silver, {1}), std::pair(255, 0));
  port.GSave();
  // Silver now counts as a plate, but none of the images is that plate. The fill therefore lays
  // down no ink and only knocks out the other two.
  port.DefineSpotColorPlate(silver);
  port.GRestore();
  EXPECT_EQ(fill(), std::pair(0, 0));
}

TEST(GStatePort, StatesComeBack) {
  Page page;
  RasterPort& port = *page.port;
  port.MoveTo(1, 1);
  port.GSave();
  port.LineTo(2, 2);
  port.Scale(2, 2);
  port.SetBlendingMode(16);
  // The mode 17 is ignored without an exception, so 16 stays.
  port.SetBlendingMode(17);
  EXPECT_EQ(port.GetGState()->blendMode, 16);
  port.GRestore();
  EXPECT_EQ(port.GetGState()->Path().Points().size(), 1u);
  EXPECT_TRUE(port.GetMatrix().IsIdentity());
  port.GRestore();  // the first state stays
  EXPECT_EQ(port.GetGState()->blendMode, 0);

  // PortOptions returns the options from before the call: adding 0x8 to 0x200 answers 0x200, and
  // clearing it again answers 0x208. The last call shows that the refused one changed nothing.
  EXPECT_EQ(port.PortOptions(2, 0x8), 0x200u);
  EXPECT_EQ(port.PortOptions(3, 0x8), 0x208u);
  EXPECT_THROW(port.PortOptions(1, 0x40000), OLMBadParamException);
  EXPECT_EQ(port.PortOptions(0, 0), 0x200u);

  // The pair of zeros adds nothing to the pattern, so only two of the four numbers are kept.
  const float dashes[] = {0, 0, 3, 2};
  port.SetLineDash(0, dashes);
  EXPECT_EQ(port.GetGState()->stroke.dashes.size(), 2u);

  // A turn by 90 degrees takes 1, 0 to 0, 1, and the inverse brings it back.
  port.Rotate(90);
  FloatPoint point{1, 0};
  port.MapPoint(point);
  EXPECT_NEAR(point.y, 1, 1e-6);
  port.InverseMapPoint(point);
  EXPECT_NEAR(point.x, 1, 1e-6);
  EXPECT_THROW(
      port.SetAlphaServer(New<ConstantPaintServer>(ColorSpace::NewBase(ColorFamily::RGB, false),
                                                   std::array{0.f, 0.f, 0.f}.data()),
                          {}, false),
      OLMInternalException);
}

TEST(BasePort, Plates) {
  Page page;
  RasterPort& port = *page.port;
  const float black[] = {0, 0, 0, 1};
  const auto cmyk = ColorSpace::NewBase(ColorFamily::CMYK, false);
  const auto spot = [&](const std::string& name) {
    return ColorSpace::NewSeparation(name.c_str(), cmyk, black, true, true, 0);
  };
  // The list ends at 60 colours, so "Spot 60", the sixty-first, is left out without an error.
  for (int i = 0; i < 61; ++i) port.DefineSpotColorPlate(spot("Spot " + std::to_string(i)));
  port.DefineSpotColorPlate(spot("All"));
  EXPECT_EQ(port.SpotColors().size(), 60u);
  EXPECT_FALSE(port.SpotColors()[0]->HasAlpha());
  // Names are compared with their case. A colour space made anew is recognised by its name, not by
  // being the same object.
  EXPECT_TRUE(port.IsSpotColorPlate("Spot 7", true));
  EXPECT_FALSE(port.IsSpotColorPlate("spot 7", true));
  EXPECT_TRUE(port.IsSpotColorCs(*spot("Spot 7")));
  EXPECT_FALSE(port.IsSpotColorCs(*spot("Spot 60")) || port.IsSpotColorCs(*cmyk));
  EXPECT_TRUE(port.IsSpotColorPlate("All", true));
  port.PortOptions(OLMOptionsAdd, OLMOptionAllIsNoPlate);
  EXPECT_FALSE(port.IsSpotColorPlate("All", true));

  // Once a CMYK space is defined, its process inks count as colorants. Their indices begin at 0,
  // so Magenta is 1.
  port.DefineSpotColorPlate(cmyk);
  EXPECT_TRUE(port.IsColorantPlate("Cyan", false));
  EXPECT_EQ(port.GetColorantColorSpace("Magenta")->ProcessIndex(), 1);
  EXPECT_THROW(port.GetColorantColorSpace("Gold"), OLMInternalException);
}

}  // namespace
}  // namespace olm
