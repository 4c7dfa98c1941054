// The font server: its entries by themselves, and text that the graphics manager shows through
// them. The fonts' A is the box (100, 0) to (500, 700) and 600 wide.

#include <gmock/gmock.h>

#include <bit>
#include <vector>

#include "glyph_runs.h"
#include "raster_page.h"
#include "test_font_engine.h"

namespace {

using testing::ElementsAre, testing::Gt, testing::IsEmpty, testing::Ne, testing::Pair;

// Checks the font server by calling its entries directly and by drawing text through the graphics
// manager into small raster pages. The fixture starts the font engine, finds a font and builds
// runs from glyph entries that it keeps itself. Tests then compare statuses, places, bounds,
// outlines or pixels with numbers worked out from the simple shape of the A. Tests that draw on a
// page first start the graphics manager on the engine's binder and end it after their last page is
// gone.
constexpr OLMMatrix kIdentity = {1, 0, 0, 1, 0, 0};

class FontServer : public FontEngine {
 protected:
  void SetUp() override {
    for (const char* file : {"truetype.ttf", "masters.pfb"}) Install(file);
    ASSERT_TRUE(Start() && AddFolder(Fonts()));
    font = Find("TestTrueType");
  }

  // The run reads its glyphs from the member `glyphs` and doesn't own them. A test may therefore
  // edit an entry after making the run, but another call of Run replaces the entries under each
  // earlier run.
  OLMTextRun Run(const char* text, double size, double x = 0, double y = 0) {
    glyphs = GlyphsOfText(font, text);
    return RunOfGlyphs(font, size, glyphs, x, y);
  }

  // Leaves the places of the maps in `placed`, and `origin` where the server leaves it.
  int GetMaps(const OLMTextRun& run, uint32_t options, int32_t room = 8) {
    // Maps are kept only where they meet this box, so a test can tell how many glyphs of a line
    // remain: x from 0 to 100, y from -50 to 50.
    const OLMDeviceRect clip = {0, -50, 100, 50};
    void* lock = &placed;
    OLMMatrix remainder;
    // `room` goes in as the number of places available and comes back as the number used or
    // needed, so `placed` is sized before the call and again after it. Three glyphs offered 2
    // places leave a size of 3.
    placed.resize(room);
    const int status = server.GetGlyphMaps(&lock, &run, &kIdentity, &clip, &room, placed.data(),
                                           &origin, options, 0, 0, 0, &remainder);
    placed.resize(room);
    // The lock is given back whatever the status was, so no caller of GetMaps has to release
    // anything.
    server.ReleaseGlyphMaps(lock, &run);
    return status;
  }

  const OLMFontServer& server = *KJGetOLMFontServer();
  KJFontDict* font = nullptr;
  std::vector<KJGlyphEntry> glyphs;
  std::vector<OLMPlacedGlyphMap> placed;
  OLMFixedPoint origin = {};
};

// The sizes stand on both sides of each limit: without options 400 is the last size that gets
// maps, with anti-aliasing 100 is. Forbidding outlines keeps maps at 500, and allowing reduction
// as well adds the reduced bit to the status.
TEST_F(FontServer, MapsOrOutlinesAreChosenBySizeAndOptions) {
  const struct {
    double size;
    uint32_t options;
    int status;
  } cases[] = {
      {400, 0, OLMGlyphMaps1Bit},
      {401, 0, OLMGlyphMapsUseOutlines},
      {100, OLMGlyphsAntiAlias, OLMGlyphMaps4Bit},
      {101, OLMGlyphsAntiAlias | OLMGlyphsMayReduce, OLMGlyphMapsUseOutlines},
      {12, OLMGlyphsAntiAlias | OLMGlyphsColor, OLMGlyphMaps32Bit},
      {12, OLMGlyphsAntiAlias | OLMGlyphsColor | OLMGlyphsNoOversampling, OLMGlyphMaps4Bit},
      {12, OLMGlyphsPreferOutlines, OLMGlyphMapsUseOutlines},
      {500, OLMGlyphsNoOutlines, OLMGlyphMaps1Bit},
      {500, OLMGlyphsNoOutlines | OLMGlyphsMayReduce, OLMGlyphMaps1Bit | OLMGlyphMapsReduced},
  };
  // The distance of `c` from the start of the table names the failing row.
  for (const auto& c : cases)
    EXPECT_EQ(GetMaps(Run("A", c.size), c.options), c.status) << &c - cases;

  // Too little room is no failure: the status asks for more, and the count that comes back says
  // how much.
  EXPECT_EQ(GetMaps(Run("AAA", 12), 0, 2), OLMGlyphMapsNeedRoom);
  EXPECT_EQ(placed.size(), 3u);
  // The size is far too large for a map and outlines are forbidden, so neither way is left.
  EXPECT_EQ(GetMaps(Run("A", 32000), OLMGlyphsNoOutlines), OLMGlyphMapsFailed);
}

TEST_F(FontServer, AGlyphThatCantBeDrawnFailsAlone) {
  const OLMTextRun run = Run("AAA", 12);
  // The run was made before this change and sees it, because it points at these same entries.
  glyphs[1].glyph = 99;  // unknown
  EXPECT_EQ(GetMaps(run, 0), OLMGlyphMaps1Bit);
  EXPECT_EQ(placed.size(), 2u);

  const KJMatrix size = {ToFixed(12), 0, 0, ToFixed(12)};
  // Asks the engine itself, below the server, and reads how many rows each map has. The maps hang
  // on the entries' `spare` field and are read before the lock is released. A call that gives no
  // lock yields no rows, so `spare` isn't touched then.
  const auto makeMaps = [&](KJGlyphEntry* first, int32_t count) {
    void* lock = nullptr;
    const KJStatus status = KJGetGlyphMaps(font, first, count, &size, nullptr, KJMapsGrey, nullptr,
                                           nullptr, nullptr, &lock);
    std::vector<int> rows;
    for (int32_t i = 0; lock && i < count; ++i)
      rows.push_back(static_cast<const KJGlyphMap*>(first[i].spare)->rows);
    KJReleaseGlyphMapLocks(lock);
    return std::pair(status, rows);
  };
  // Among drawable glyphs the unknown one gets a map of 0 rows and the call succeeds, which is why
  // the server placed 2 maps above. Alone, it makes the whole call fail.
  EXPECT_THAT(makeMaps(glyphs.data(), 3), Pair(KJStatusOk, ElementsAre(Gt(0), 0, Gt(0))));
  EXPECT_THAT(makeMaps(&glyphs[1], 1), Pair(Ne(KJStatusOk), IsEmpty()));
}

TEST_F(FontServer, MapsArePlacedClippedAndAdvanced) {
  // At size 20 each A advances 12 and its ink begins 2 to the right, so the four maps would start
  // at 72, 84, 96 and 108. The last lies beyond the clip's edge at 100. The top is 20 - 14 = 6,
  // and the origin still moves by all four advances: 70 + 48 = 118.
  origin = {ToFixed(70), ToFixed(20)};
  ASSERT_EQ(GetMaps(Run("AAAA", 20), OLMGlyphsAdvance), OLMGlyphMaps1Bit);
  ASSERT_EQ(placed.size(), 3u);
  EXPECT_EQ(std::pair(placed[2].x, placed[2].y), std::pair(int16_t{96}, int16_t{6}));
  EXPECT_NEAR(FromFixed(origin.x), 118, 0.01);

  OLMTextRun run = Run("A", 20);
  run.flags = OLMRunGlyphEntries | OLMRunAbsolute | OLMRunFloatPositions;
  // With float positions the integer field carries the bits of a float, not a converted number.
  // The ink begins at 50 + 2 = 52.
  glyphs[0].x = std::bit_cast<int32_t>(50.0f);
  ASSERT_EQ(GetMaps(run, 0), OLMGlyphMaps1Bit);
  EXPECT_EQ(placed.at(0).x, 52);
  // Almost between two pixels, on both sides of 0.
  std::vector<int> tops;
  // The nearest whole rows are 13 and -24, which are 37 apart. Rounding must hold for negative
  // places too, and a small error in the fraction could tip either one to its other neighbour.
  for (const float y : {13.499999f, -23.500002f}) {
    glyphs[0].y = std::bit_cast<int32_t>(y);
    ASSERT_EQ(GetMaps(run, 0), OLMGlyphMaps1Bit);
    tops.push_back(placed.at(0).y);
  }
  EXPECT_EQ(tops[1], tops[0] - 37);
  // Beyond what 16 bits hold nothing shows.
  glyphs[0].x = std::bit_cast<int32_t>(40000.0f);
  EXPECT_EQ(GetMaps(run, 0), OLMGlyphMaps1Bit);
  EXPECT_TRUE(placed.empty());
  // The same run is sent to outlines once the caller also wants the origin advanced, rather than
  // being reported as done with nothing placed.
  EXPECT_EQ(GetMaps(run, OLMGlyphsAdvance), OLMGlyphMapsUseOutlines);
}

// Each larger glyph makes the engine ask for memory while it draws.
TEST_F(FontServer, APurgeOnDemandSparesTheGlyphThatIsBeingDrawn) {
  // Returns a copy of the map's bytes, which start right behind its header. The copy is needed
  // because the caller purges the engine's memory before it compares.
  const auto inkOf = [&](double size) {
    EXPECT_EQ(GetMaps(Run("V", size), OLMGlyphsAntiAlias), OLMGlyphMaps4Bit);
    const auto* map = reinterpret_cast<const uint8_t*>(placed.at(0).map + 1);
    return std::vector(map, map + placed[0].map->rowBytes * placed[0].map->rows);
  };
  for (double size = 20; size < 100; size += 8) {
    // The purge now runs from within the request for memory, in the middle of drawing.
    memory.beforeGrant = PurgeAll;
    const std::vector<uint8_t> drawn = inkOf(size);
    memory.beforeGrant = nullptr;
    // Empties the caches so that the second map is drawn afresh, this time undisturbed, instead of
    // being found again.
    PurgeAll();
    EXPECT_EQ(drawn, inkOf(size)) << size;
  }
}

// Text on a tall page that is scrolled by its port's matrix, and in a long line. It has glyphs with
// places of their own, one of them far off, and glyphs that follow one another. Outlines have a
// quarter more ink.
TEST_F(FontServer, TextHasTheSameInkHoweverFarItIsScrolled) {
  ASSERT_TRUE(OLMInitialize(binder));
  // The folder is added again after the file is installed, so that the engine finds the new font
  // in it.
  Install(Path(kDejaVuFolder) / "DejaVuSans.ttf");
  ASSERT_TRUE(AddFolder(Fonts()));
  ASSERT_TRUE(font = Find("DejaVuSans"));
  // Draws a line of n's that fills the page's width at any scroll and sums the darkness of its
  // pixels. With places, the port's matrix is scrolled and the glyphs lie equally far down;
  // without them, the line starts far to the left of the page.
  const auto inkOf = [&](int scroll, bool havePlaces) {
    constexpr int kWidth = 400, kHeight = 40;
    RasterPage page(binder, kWidth, kHeight);
    page->Scale(page.Port(), 1.5f, 1.5f);
    // The line must reach past the page's right edge, so it grows with the scroll: 6000 gives 1050
    // glyphs. An n at size 11 advances by more than 6 units, which makes this enough. The 40
    // placed glyphs, 7 units apart, span 280 units or 420 pixels on a page of 400.
    const size_t count = havePlaces ? 40 : static_cast<size_t>(scroll / 6 + 50);
    OLMTextRun run = Run(std::string(count, 'n').c_str(), 11);
    run.flags = OLMRunGlyphEntries;
    if (havePlaces) {
      run.flags |= OLMRunAbsolute | OLMRunFloatPositions;
      page->Translate(page.Port(), 0, static_cast<float>(-scroll));
      for (size_t i = 0; i < glyphs.size(); ++i) {
        glyphs[i].x = std::bit_cast<int32_t>(7 * static_cast<float>(i));
        // The first glyph lies far below the page and must not disturb the others. Its lost ink is
        // within the tolerance.
        glyphs[i].y = std::bit_cast<int32_t>(static_cast<float>(i == 0 ? 100000 : 20 + scroll));
      }
    }
    page->MoveTo(page.Port(), havePlaces ? 0 : static_cast<float>(-scroll), 20);
    page.Show(run);
    double ink = 0;
    for (int y = 0; y < kHeight; ++y)
      for (int x = 0; x < kWidth; ++x) ink += 255 - page.Row(y)[3 * x];
    return ink;
  };
  const double atTheStart = inkOf(0, false);
  // Port units are scaled by 1.5, so 6000 stays within 16 bits as pixels too, 30000 leaves them
  // only as 45000 pixels, and 38000 is beyond them in both. The tolerance of 0.06 is narrow enough
  // to notice a change from maps to outlines.
  for (const int scroll : {0, 6000, 30000, 38000, 150000}) {
    for (const bool havePlaces : {false, true}) {
      if (!havePlaces && scroll >= 40000) continue;
      EXPECT_NEAR(inkOf(scroll, havePlaces) / atTheStart, 1, 0.06) << scroll << ' ' << havePlaces;
    }
  }
  OLMTerminate();
}

// The same picture in units of a pixel and of parts of one, whose numbers leave 16.16 bits: those of
// 1/500 only as sums.
TEST_F(FontServer, FloatTextMayBeOfAnySizeAtAnyPlace) {
  ASSERT_TRUE(OLMInitialize(binder));
  constexpr int kAtPen = 0;  // the text begins at the current point
  // Divides each length by `unit` and scales the port by it, so the picture should be the same for
  // each unit. Returns the page as one digit per pixel, from 0 to 4, or a short message on an
  // error.
  const auto shown = [&](float unit, int flags, uint32_t mode, uint32_t options) {
    RasterPage page(binder, 90, 40);
    page->PortOptions(page.Port(), OLMOptionsAdd, options);
    page->Scale(page.Port(), unit, unit);
    const float dash = 6 / unit;
    page->SetLineWidth(page.Port(), 3 / unit);
    page->SetLineDash(page.Port(), dash / 2, 1, &dash);
    glyphs = GlyphsOfText(font, "AAA");
    for (size_t i = 0; i < glyphs.size(); ++i) {
      glyphs[i].x = std::bit_cast<int32_t>((50 + 10 * static_cast<float>(i)) / unit);
      glyphs[i].y = std::bit_cast<int32_t>(35 / unit);
    }
    OLMFloatTextRun run{};
    run.font = font;
    run.server = &server;
    run.data = glyphs.data();
    run.dataLength = static_cast<int32_t>(glyphs.size() * sizeof glyphs[0]);
    run.matrix = {30 / unit, 0, 0, 30 / unit, 0, 0};
    run.flags = static_cast<uint32_t>(OLMRunGlyphEntries | flags);
    // Each kind of run gets its place in one way only: from its origin, from the current point, or
    // from its glyphs. The current point is at 0 for the other two.
    if (flags == OLMRunRelative) run.originX = 40 / unit, run.originY = 35 / unit;
    if (flags == kAtPen)
      page->MoveTo(page.Port(), 40 / unit, 35 / unit);
    else
      page->MoveTo(page.Port(), 0, 0);
    ZEVError* error = page->ShowFloat(page.Port(), &run, mode, nullptr);
    // Showing text as a clip leaves no ink by itself, so the clip is filled to make it visible.
    if (mode & OLMShowClip && !error) page->FillClip(page.Port());
    int ink = 0;
    std::string rows;
    for (int y = 0; y < 40; ++y)
      for (int x = 0; x < 90; ++x) {
        const int coverage = 255 - page.Row(y)[3 * x];
        // The whole-number division counts only pixels that are fully black.
        ink += coverage / 255;
        rows += char('0' + (coverage + 32) / 64);
      }
    EXPECT_TRUE(error || ink > 160) << ink;
    return error ? "an error" : rows;
  };
  // At 1/1000 the start, 40 pixels, is already 40000 units. At 1/500 it is 20000, and only adding
  // two advances of 9000 brings the third A to 38000, past 32767.
  for (const int flags : {kAtPen, int{OLMRunRelative}, OLMRunAbsolute | OLMRunFloatPositions})
    for (const uint32_t mode : {OLMShowFill, OLMShowClip, OLMShowStroke})
      for (const uint32_t options : {0, int{OLMOptionTextAsOutlines}})
        for (const float unit : {0.001f, 0.002f}) {
          const std::string plain = shown(1, flags, mode, options);
          const std::string small = shown(unit, flags, mode, options);
          ASSERT_EQ(small.size(), plain.size());
          // Rounding moves the ends of dashes by a part of a pixel.
          int differing = 0;
          for (size_t i = 0; i < plain.size(); ++i)
            differing += std::abs(small[i] - plain[i]) > (mode == OLMShowStroke ? 1 : 0);
          EXPECT_LE(differing, mode == OLMShowStroke ? 6 : 0)
              << flags << ' ' << mode << ' ' << options << ' ' << unit;
        }
  OLMTerminate();
}

TEST_F(FontServer, BoundsAreToldOnTheDeviceAndInEms) {
  const OLMMatrix device = {2, 0, 0, 2, 0.5f, 0.5f};
  const auto boundsOf = [&](const OLMTextRun& run) {
    OLMDeviceRect box{};
    EXPECT_EQ(server.GetTextBounds(&run, &device, &box), 0);
    return std::vector<int>{box.x0, box.y0, box.x1, box.y1};
  };
  // An empty run has an inside-out box, so that joining it with another box leaves the other as it
  // is.
  EXPECT_THAT(boundsOf(Run("", 10)), ElementsAre(32767, 32767, -32768, -32768));
  const OLMTextRun run = Run("AA", 10, 5, 20);
  // The ink runs from 6 to 16 across and from 13 to 20 down, which the device matrix turns into
  // 12.5 to 32.5 and 26.5 to 40.5. The bounds leave 2.5 to 3.5 pixels around that.
  EXPECT_THAT(boundsOf(run), ElementsAre(9, 24, 35, 43));

  OLMRect ems;
  OLMMatrix matrix;
  ASSERT_EQ(server.GetRunOutlinePath(&run, &device, &ems, &matrix), 0);
  // In ems the run starts at (0.5, 2). The second A ends at 0.5 + 0.6 + 0.5 = 1.6 and the top is 2
  // - 0.7 = 1.3. As the box holds the run's origin, the matrix has only the size times the
  // device's scale, 10 * 2, and the device's own offset.
  EXPECT_NEAR(ems.x1, 1.6, 0.001);
  EXPECT_NEAR(ems.y0, 1.3, 0.001);
  EXPECT_EQ(std::pair(matrix.a, matrix.tx), std::pair(20.0f, 0.5f));
}

// An editor repaints the bounds of the text that it has changed.
TEST_F(FontServer, BoundsHoldAllInkAndLittleMore) {
  constexpr int kSide = 800, kMostBeside = 9;
  ASSERT_TRUE(OLMInitialize(binder));
  Install(Path(kDejaVuFolder) / "DejaVuSans.ttf");
  ASSERT_TRUE(AddFolder(Fonts()));
  const int32_t steps[] = {kjSyntheticBold, kjPolicyEnd};
  const KJFontPolicy policy = steps;
  KJSearchParam param = {KJTechnologyAny, KJScriptAny, KJTechnologyAny, nullptr,
                         nullptr,         nullptr,     "DejaVuSans"};
  KJFindOrFauxFontResult result{};
  // The second font is DejaVuSans with synthetic bold, whose ink is wider than the plain outlines.
  KJFontDict* const fonts[] = {Find("DejaVuSans"),
                               KJFindOrFauxFont(context, "Heavy", &policy, &param, &result)};
  for (KJFontDict* each : fonts) {
    ASSERT_TRUE(font = each);
    // The sizes lie on both sides of 100, where anti-aliased text changes from maps to outlines,
    // and the turns are in radians, so upright, slanted and nearly upside-down text are all
    // covered.
    for (const double size : {4.57, 6.4, 9.0, 13.7, 38.0, 99.0, 110.0, 150.0})
      for (const double turn : {0.0, 0.6, 1.57, 3.5})
        for (const uint32_t options : {0, +OLMOptionAntiAliasText}) {
          const OLMTextRun run = Run("MWjf", size);
          const auto sine = static_cast<float>(std::sin(turn)),
                     cosine = static_cast<float>(std::cos(turn));
          const OLMMatrix device = {cosine, sine, -sine, cosine, 400.4f, 400.7f};
          RasterPage page(binder, kSide, kSide);
          page->PortOptions(page.Port(), OLMOptionsSet, options);
          page->Concat(page.Port(), &device);
          page->MoveTo(page.Port(), 0, 0);
          ASSERT_FALSE(page->Show(page.Port(), &run, OLMShowFill, nullptr));
          // The box starts inside out, so the first dark pixel sets all four sides. The far sides
          // are one past the last dark pixel, as in the server's boxes.
          OLMDeviceRect ink = {kSide, kSide, 0, 0}, box;
          for (int16_t y = 0; y < kSide; ++y)
            for (int16_t x = 0; x < kSide; ++x)
              if (page.Row(y)[3 * x] < 255)
                ink = {std::min(ink.x0, x), std::min(ink.y0, y), std::max<int16_t>(ink.x1, x + 1),
                       std::max<int16_t>(ink.y1, y + 1)};
          ASSERT_EQ(server.GetTextBounds(&run, &device, &box), 0);
          // A negative distance means ink outside the bounds, which an editor would leave behind
          // on the screen; a large one means repainting too much.
          for (const int beside :
               {ink.x0 - box.x0, ink.y0 - box.y0, box.x1 - ink.x1, box.y1 - ink.y1})
            EXPECT_TRUE(beside >= 0 && beside <= kMostBeside)
                << beside << ": size " << size << ", turned by " << turn << ", options " << options;
        }
  }
  OLMTerminate();
}

// A host may draw text into a port of its own, which here writes its path down.
TEST_F(FontServer, OutlinesGoToAnyPortThatTakesAPath) {
  // The path is static because lambdas that become plain function pointers can't capture. It is
  // cleared since it would outlive one run of the test.
  static std::string path;
  path.clear();
  OLMPortMoveToProc* const moveTo = [](auto, float x, float y) {
    path += 'M' + std::to_string(std::lround(x)) + ',' + std::to_string(std::lround(y));
  };
  OLMPortLineToProc* const lineTo = [](auto, float x, float y) {
    path += 'L' + std::to_string(std::lround(x)) + ',' + std::to_string(std::lround(y));
  };
  OLMPortCurveToProc* const curveTo = [](auto...) { path += 'C'; };
  OLMPortClosePathProc* const closePath = [](auto) { path += 'Z'; };
  _t_ZEV procs;
  _t_ZEVStringInterface strings;
  _t_ZEVContainerInterface containers;
  ASSERT_TRUE(FetchZEV(binder, &procs) && FetchZEVStringInterface(binder, &strings) &&
              FetchZEVContainerInterface(binder, &containers));
  const auto offer = [&](const char* method, const char* name, auto* proc) {
    procs.ZEVRegisterProcAddress("OwnPort", method, name, reinterpret_cast<ZEVProc>(proc));
  };
  offer("MoveTo", "OLMPortMoveToProc", moveTo);
  offer("LineTo", "OLMPortLineToProc", lineTo);
  offer("CurveTo", "OLMPortCurveToProc", curveTo);
  offer("ClosePath", "OLMPortClosePathProc", closePath);
  ZEVStringAtom* name = strings.NewStringAtom("OwnPort");
  ZEVContainer* port = nullptr;
  // The port's data is the static path, so the function that disposes of it has nothing to do.
  ASSERT_FALSE(containers.NewFullContainer(
      &port, &path, name, [](void*) {}, name));
  containers.AddRef(port);

  const OLMTextRun run = Run("A", 10, 5, 20);
  void* outlines = nullptr;
  origin = {run.originX, run.originY};
  ASSERT_TRUE(server.NewOutlineIter(&run, &origin, &outlines));
  EXPECT_TRUE(server.AppendOutline(port, outlines, true));
  // At size 10 from (5, 20) the box spans 6 to 10 across and 13 to 20 down, since y grows
  // downwards here. The last side is left to the closing of the path.
  EXPECT_EQ(path, "M6,20L10,20L10,13L6,13Z");
  server.DeleteOutlineIter(&run, outlines);
  // The port goes before its name and its procedures, which it was made from.
  containers.Release(port);
  strings.DeleteStringAtom(name);
  procs.ZEVUnregisterInterface("OwnPort");
}

TEST_F(FontServer, RunsAreMadeAndCopied) {
  const OLMFixedMatrix matrix = {1, 2, 3, 4, 5, 6};
  OLMTextRun* made;
  ASSERT_TRUE(server.NewTextRun(font, &matrix, true, 2, 7, &made));
  EXPECT_EQ(std::tuple(made->server, made->flags, made->designCount, made->matrix.ty),
            std::tuple(&server, 0x21u, 2, 6));
  EXPECT_EQ(static_cast<const KJGlyphEntry*>(made->data)->glyph, 7u);
  server.FreeTextRun(made);

  std::string text = "AV";
  OLMTextRun run = Run("", 10);
  run.flags = OLMRunRelative;
  run.data = text.data();
  run.dataLength = 2;
  run.encoding = KJGetPreDefinedEncoding(KJEncodingWindows);
  const OLMTextRun* use;
  OLMTextRun* copy;
  // A run with a predefined encoding can be kept as it is, so no copy is made and there is nothing
  // to free.
  server.CopyTextRun(&server, &run, &use, &copy);
  EXPECT_TRUE(use == &run && !copy);

  KJEncoding* own = KJNewEncoding();
  KJSetTrueTypeEncoding(own, 3, 1, 0, -1);
  KJSetTrueTypeEncodingCodePage(own, 1252);
  run.encoding = own;
  // An encoding of the caller's own may be deleted at any time, so this run has to be copied.
  server.CopyTextRun(&server, &run, &use, &copy);
  ASSERT_TRUE(copy && use == copy);
  KJDeleteEncoding(own);
  // With the encoding deleted and the text overwritten, the advance of 12.5 can come only from
  // what the copy holds itself.
  text = "  ";
  GetMaps(*copy, OLMGlyphsAdvance);
  EXPECT_NEAR(FromFixed(origin.x), 12.5, 0.01);
  server.FreeTextRunCopy(&server, nullptr, copy);
}

TEST_F(FontServer, SplitRunsShareADesignVectorOfTheFontsLength) {
  font = Find("TestMM");
  OLMTextRun run = Run("AA", 10);
  KJFixed design[] = {ToFixed(500), ToFixed(700), 1, 2, 3, 4};
  run.designVector = design;
  // The font takes 2 design values. Of six given, the first two count, so the width is 700 and the
  // A advances 10. With one given, the second is filled in as 300 and the A advances 6.
  for (auto [count, width, advance] : {std::tuple{6, 700, 10.0}, std::tuple{1, 300, 6.0}}) {
    run.designCount = count;
    origin = {};
    void* list;
    ASSERT_EQ(server.SplitTextRun(&run, &origin, &list), OLMSplitDone);
    OLMTextRun *first, *second;
    uint32_t glyph;
    ASSERT_TRUE(server.NextSplitRun(list, &first, nullptr) &&
                server.NextSplitRun(list, &second, &glyph));
    // Two glyphs give two runs, and the third call reports the end. `first` is still read below,
    // so it must keep its value here.
    EXPECT_FALSE(server.NextSplitRun(list, &first, nullptr));
    EXPECT_EQ(glyph, glyphs[1].glyph);
    EXPECT_NEAR(FromFixed(second->originX), advance, 0.01);
    // The pointers themselves are equal: both runs use one vector, which is read before the list
    // is freed.
    EXPECT_EQ(first->designVector, second->designVector);
    EXPECT_EQ(std::pair(second->designCount, second->designVector[1]),
              std::pair(2, ToFixed(width)));
    server.FreeSplitRuns(list);
  }
}

// One test, since the graphics manager starts once in a process.
TEST_F(FontServer, TextReachesThePage) {
  ASSERT_TRUE(OLMInitialize(binder));
  // The ink in a row, from 0 to 4 for each pixel.
  const auto shown = [&](const OLMTextRun& run, uint32_t options, float scroll = 0) {
    RasterPage page(binder, 12, 12);
    page->PortOptions(page.Port(), OLMOptionsAdd, options);
    page->Translate(page.Port(), -scroll, 0);
    page->MoveTo(page.Port(), 0, 0);
    page.Show(run);
    std::string row;
    for (int x = 0; x < 12; ++x) row += char('0' + (255 - page.Row(5)[3 * x] + 32) / 64);
    return row;
  };
  // Row 5 crosses the A's, whose ink reaches from 2 to 9 down. They cover pixels 1 to 4 and 7 to
  // 10.
  EXPECT_EQ(shown(Run("AA", 10, 0, 9), 0), "044440044440");
  EXPECT_EQ(shown(Run("A", 10, 0.25, 9), 0), "044442000000");
  EXPECT_EQ(shown(Run("AA", 10, 0, 9), OLMOptionTextAsOutlines), "044440044440");
  // The ink begins at -45 + 100 = 55 hundredths of nothing here but at pixel 5, since 0.1 em of
  // 500 is 50.
  EXPECT_EQ(shown(Run("A", 500, -45, 9), 0), "000004444444");

  // The second run goes on where the first one ends.
  OLMTextRun first = Run("A", 10, 0, 9), second = RunOfGlyphs(font, 10, glyphs, 0, 0);
  first.next = &second;
  for (uint32_t options : {0, int{OLMOptionTextAsOutlines}})
    EXPECT_EQ(shown(first, options), "044440044440");

  // A line beyond the range of 16.16 numbers doesn't wrap around onto the page.
  const std::string spaces(655, ' ');
  // Only the A has ink, so a dark pixel could only be that glyph come round from beyond the range.
  EXPECT_EQ(shown(Run((spaces + "A").c_str(), 400, -10, 9), 0), "000000000000");
  OLMTerminate();
}

}  // namespace
