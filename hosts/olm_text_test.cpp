// Text on raster ports, from a small font server.

#include <random>

#include "test_canvas.h"
#include "test_square_font.h"

namespace {

using testing::ElementsAre;

// Gives each test a gray page of 12 by 4 pixels and a font whose glyphs, as one-bit maps, are
// squares of 2 by 2 pixels, set 3 apart. Two glyphs at x = 1 thus look like ".##.##" in rows 0 and
// 1.
class Text : public Canvas {
 protected:
  Text() {
    font.draw = &draw;
    NewPage(OLMFamilyGray, 12, 4);
  }
  // Checked after every test, so a path that fails halfway must also unlock the font and give back
  // its iterators.
  ~Text() override {
    EXPECT_EQ(font.locks, 0);
    EXPECT_EQ(font.iterators, 0);
  }

  // Positions are given in pixels and stored as 16.16 fixed point. The run points to the fixture's
  // font and server, and tests chain runs by setting next.
  OLMTextRun Glyphs(int count, uint32_t flags = OLMRunAbsolute, int x = 1, int y = 0) {
    return {nullptr, &font, nullptr, &server,  "",      count, {kOne, 0, 0, kOne, 0, 0},
            nullptr, 0,     flags,   x * kOne, y * kOne};
  }
  void Show(const OLMTextRun& run, uint32_t mode = OLMShowFill) {
    Succeeds(draw.Show(port, &run, mode, nullptr));
  }

  SquareFont font;
  OLMFontServer server = SquareFont::Server();
};

TEST_F(Text, EveryKindOfMapIsPaintedAndClipsAlike) {
  // The page is five pixels wide. In the one-bit row the first glyph takes columns 1 and 2, and
  // the second is cut off after column 4.
  const std::pair<uint8_t, Row> kCases[] = {
      {OLMGlyphMaps1Bit, {255, 0, 0, 255, 0}},
      {OLMGlyphMaps4Bit, {255, 0, 119, 255, 0}},
      {OLMGlyphMaps8Bit, {255, 0, 155, 255, 0}},
      {OLMGlyphMaps8Bit | OLMGlyphMapsReduced, {255, 255, 0, 0, 155}},
      {OLMGlyphMapsUseOutlines, {255, 0, 0, 255, 0}},
  };
  for (const auto& [format, painted] : kCases) {
    for (const uint32_t mode : std::initializer_list<uint32_t>{OLMShowFill, OLMShowClip,
                                                               OLMShowClip | OLMShowClipAsRun}) {
      NewPage(OLMFamilyGray, 5, 4);
      font.format = format;
      draw.GSave(port);
      Show(Glyphs(2), mode);
      if (mode & OLMShowClip) {
        // Clipping alone paints nothing. Filling the clip must then give the same gray values as
        // painting the text directly, so a clip has to keep partial coverage.
        EXPECT_EQ(Picture(1), ".....");
        Succeeds(draw.FillClip(port));
      }
      EXPECT_EQ(RowOf(1), painted) << int{format} << ", mode " << mode;
      draw.GRestore(port);
      // The whole row turns black, which shows that GRestore has removed the clip of glyphs.
      FillRect(0, 1, 5, 2);
      EXPECT_EQ(Picture(1), "#####");
    }
  }
}

// Each pixel is inverted or not, so that showing a text again undoes it.
TEST_F(Text, XorModeInvertsWhateverAMapTouches) {
  for (const uint8_t format : {OLMGlyphMaps1Bit, OLMGlyphMaps4Bit, OLMGlyphMaps8Bit}) {
    NewPage(OLMFamilyGray, 5, 4);
    font.format = format;
    // The mode belongs to the port, so it has to be set again after each NewPage.
    OLMRasterPortInterface.SetXORMode(port, 1);
    for (const char* row : {".##.#", "....."}) {
      Show(Glyphs(2));
      EXPECT_EQ(Picture(1), row) << int{format};
    }
  }
}

TEST_F(Text, ColorMapsBringTheirColor) {
  NewPage(OLMFamilyRGB, 3, 1);
  font.format = OLMGlyphMaps32Bit;
  Show(Glyphs(1), OLMShowFill | OLMShowSolidHint);
  EXPECT_THAT(RowOf(0), ElementsAre(255, 255, 255, 10, 20, 30, 255, 255, 255));
  SetColor({0.1f});
  draw.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasText | OLMOptionHintedAdvances | 0x20);
  Show(Glyphs(1), OLMShowFill | OLMShowSolidHint);
  // The font notes the options of each request. The second request no longer asks for colour, in
  // spite of the hint, and passes on the two text options that were added to the port.
  EXPECT_THAT(font.options,
              ElementsAre(OLMGlyphsMayReduce | OLMGlyphsColor,
                          OLMGlyphsMayReduce | OLMGlyphsAntiAlias | OLMGlyphsHintedAdvances));
}

// The values of a colour map are those of black text on white.
TEST_F(Text, ColorMapsCoverEachComponentByItself) {
  font.format = OLMGlyphMaps32Bit;
  const struct {
    std::vector<float> page, text;
    // The map's 10, 20, 30 mean coverages of 245, 235, 225. In the last case red text on green
    // gives 245 for red, 255 - 235 = 20 for green, and 0 for blue, which neither colour has.
    Row painted;
  } kCases[] = {{{0, 0, 0}, {1, 1, 1}, {245, 235, 225}},
                {{1, 1, 0}, {0, 0, 0}, {10, 20, 0}},
                {{0, 1, 0}, {1, 0, 0}, {245, 20, 0}}};
  for (const auto& test : kCases) {
    NewPage(OLMFamilyRGB, 3, 1);
    SetColor(test.page);
    FillRect(0, 0, 3, 1);
    const Row below = RowOf(0);
    SetColor(test.text);
    draw.SetTransfer(port, nullptr, nullptr, nullptr, nullptr);  // as it is anyway
    Show(Glyphs(1), OLMShowFill | OLMShowSolidHint);
    Row expected = below;
    // The glyph's coloured column is pixel 1, three bytes in. The pixels beside it must keep the
    // page's colour.
    std::ranges::copy(test.painted, expected.begin() + 3);
    EXPECT_EQ(RowOf(0), expected);
  }
  // Where one coverage must do for all, a hint isn't passed on, and what comes nevertheless is grey.
  for (const int32_t family : {OLMFamilyRGB, OLMFamilyCMYK}) {
    font.options.clear();
    NewPage(family, 3, 1, 0, family == OLMFamilyRGB);
    Show(Glyphs(1), OLMShowFill | OLMShowSolidHint);
    EXPECT_THAT(font.options, ElementsAre(OLMGlyphsMayReduce));
    // The coverages 245, 235 and 225 become one: weighted by 0.3, 0.59 and 0.11 they give 236.9.
    // On the CMYK page, 7 is the black component of pixel 1.
    EXPECT_EQ(RowOf(0)[family == OLMFamilyRGB ? 4 : 7], 237);
  }
}

// The glyphs of joined scripts overlap like this. The second font's outlines run the other way.
TEST_F(Text, OverlapsOfTranslucentOutlinesDontShow) {
  SquareFont other;
  other.draw = &draw;
  other.isClockwise = false;
  font.format = other.format = OLMGlyphMapsUseOutlines;
  // The second square starts one pixel after the first, so both cover column 2. Painted one by
  // one, that column would be darker; joined in one path, the opposite directions could cancel and
  // leave a hole.
  OLMTextRun first = Glyphs(1), second = Glyphs(1, OLMRunAbsolute, 2);
  first.next = &second;
  second.font = &other;
  draw.SetAlpha(port, 0.4f, 0);
  for (const uint32_t mode : {+OLMShowFill, +OLMShowClip}) {
    Show(first, mode);
    if (mode == OLMShowClip) Succeeds(draw.FillClip(port));
    // The second mode paints over the result of the first, so the values get darker, but columns 1
    // and 2 must remain equal.
    EXPECT_EQ(Picture(0), ".+++........");
    EXPECT_EQ(RowOf(0)[1], RowOf(0)[2]);
  }
}

TEST_F(Text, RunsFollowOneAnotherAndMoveTheCurrentPoint) {
  for (const uint8_t format : {OLMGlyphMaps1Bit, OLMGlyphMapsUseOutlines}) {
    NewPage(OLMFamilyGray, 12, 4);
    font.format = format;
    // Without a flag a run starts at the current point and its origin of 50, 50 is ignored. A
    // relative run adds its origin to where the run before it ended.
    OLMTextRun first = Glyphs(1, 0, 50, 50), second = Glyphs(1, OLMRunRelative, 1, 2);
    first.next = &second;
    Show(first);  // without a current point: nowhere
    EXPECT_EQ(Picture(0), "............");
    draw.Translate(port, 1, 0);
    draw.MoveTo(port, 0, 0);
    // The first glyph stands at 1 and ends at 4, and the second at 5 in row 2, ending at 8.
    // OLMShowAdvance moves the current point there, so the next glyph takes columns 8 and 9.
    Show(first, OLMShowFill | OLMShowAdvance);
    Show(Glyphs(1, 0));
    EXPECT_EQ(Picture(0), ".##.........");
    EXPECT_EQ(Picture(2), ".....##.##..");
  }
}

// Showing text leaves the path alone, and with it the current point, in whatever form the glyphs
// come.
TEST_F(Text, ThePathStays) {
  for (const uint8_t format : {OLMGlyphMaps1Bit, OLMGlyphMapsUseOutlines}) {
    for (const uint32_t mode : {+OLMShowFill, +OLMShowStroke}) {
      NewPage(OLMFamilyGray, 12, 4);
      font.format = format;
      draw.Rect(port, 8, 0, 10, 4);
      draw.MoveTo(port, 0, 0);
      Show(Glyphs(1, OLMRunRelative, 1, 0), mode);
      Show(Glyphs(1, OLMRunRelative, 5, 0));
      // The second text is placed 5 from the old current point, which the first must not have
      // moved. The first four columns are left out because a stroked glyph looks different there.
      EXPECT_EQ(Picture(0).substr(4), ".##.....") << int{format} << ' ' << mode;
      Succeeds(draw.Fill(port));
      EXPECT_EQ(Picture(0).substr(4), ".##.##..") << int{format} << ' ' << mode;
    }
  }
}

TEST_F(Text, LongRunsGetMoreRoomOnce) {
  // Glyph 97 is the first on the page, at -290 + 97 * 3 = 1, followed by those at 4 and 7.
  Show(Glyphs(100, OLMRunAbsolute, -290));
  EXPECT_EQ(Picture(0), ".##.##.##...");
  font.alwaysNeedsRoom = true;
  const OLMTextRun run = Glyphs(100);
  EXPECT_NE(Failure(draw.Show(port, &run, OLMShowFill, nullptr)), "");
  // Each of the two texts asked twice. A font that still wants more room the second time ends in
  // an error, not in an endless loop.
  EXPECT_EQ(font.options.size(), 4u);
}

TEST_F(Text, AClipOfNoGlyphsOrOfAFailingFontLetsNothingThrough) {
  draw.GSave(port);
  // No glyphs make an empty clip, not a missing one, so the rectangle must leave no trace.
  Show(Glyphs(0), OLMShowClip);
  FillRect(0, 0, 12, 4);
  draw.GRestore(port);
  font.format = OLMGlyphMapsFailed;
  const OLMTextRun run = Glyphs(1);
  EXPECT_NE(Failure(draw.TextClip(port, &run, 0, nullptr)), "");
  // The present procs would stop at the port's error and prove nothing about the clip. The earlier
  // ones go on in spite of it, so the page stays white because of the clip alone.
  reinterpret_cast<OLMPortFillClipProc*>(
      find("OLMPortInterface", "FillClip", "OLMPortFillClipProc"))(port);
  const OLMMatrix inPlace = {1, 0, 0, 1, 0, 0};
  reinterpret_cast<OLMPortImageProc*>(find("OLMPortInterface", "Image", "OLMPortImageProc"))(
      port, NewImage(Space(OLMFamilyGray), 12, 4, Bytes(12 * 4)), &inPlace, 0);
  EXPECT_EQ(Picture(0), "............");
}

TEST_F(Text, OutlinesComeFromEitherEntryAndOnlyWhereTheyShow) {
  font.format = OLMGlyphMapsUseOutlines;
  const OLMMatrix twice = {2, 0, 0, 2, 0, 0};
  for (const uintptr_t marker : {uintptr_t{OLMFontServerMarker}, uintptr_t{0}}) {
    NewPage(OLMFamilyGray, 12, 4);
    server.marker = marker;
    const OLMTextRun run = Glyphs(2);
    // The matrix counts for this call alone: the glyphs double to columns 2 to 5 and 8 to 11, and
    // afterwards the port's own matrix is still the identity.
    Succeeds(draw.Show(port, &run, OLMShowFill, &twice));
    EXPECT_EQ(Picture(3), "..####..####");
    EXPECT_EQ(OLMGStatePortInterface.GetHVNMatrix(port)->a, 1);
  }
  font.format = OLMGlyphMaps1Bit;
  Show(Glyphs(1, OLMRunAbsolute, 32001));
  // Each round above made one iterator. The glyph at 32001, far off the page, must not add a
  // third.
  EXPECT_EQ(font.iteratorsMade, 2);
}

// The coordinates of font servers end at 32,767 pixels.
TEST_F(Text, ServersCountThePixelsOfALongLineFromNearItsStart) {
  for (const int start : {-30000, -60000}) {
    NewPage(OLMFamilyGray, 12, 4);
    // For -30000 these are 10,001 glyphs starting at -29997. The last stands at 3 and the one
    // before it at 0, and just these two are visible. At -60000 the start itself is out of the
    // server's range.
    OLMTextRun run = Glyphs(-start / kAdvance + 1, 0);
    font.options.clear();
    draw.MoveTo(port, static_cast<float>(start + 3), 0);
    Succeeds(draw.Show(port, &run, OLMShowFill, nullptr));
    EXPECT_EQ(Picture(0), "##.##.......") << start;
    // Falling back to outlines would also paint the right picture, so it is ruled out here.
    EXPECT_EQ(font.iteratorsMade, 0);
  }
}

// A slanted clip is made only where glyphs lie, so those must be sought within its bounds.
TEST_F(Text, GlyphsAreSoughtWhereTheClipIs) {
  draw.MoveTo(port, 5, 0);
  draw.LineTo(port, 7, 0);
  draw.LineTo(port, 5, 3);
  Succeeds(draw.Clip(port));
  draw.NewPath(port);
  Show(Glyphs(4));
  // The clip spans columns 5 to 7. A little room on either side is allowed, but not the whole
  // page.
  EXPECT_GE(font.clip.x0, 4);
  EXPECT_LE(font.clip.x1, 9);
}

// A font server that places glyphs on a grid needs their positions on the page, even if a group
// shows only a part of it.
TEST_F(Text, InAGroupTheDeviceIsThePage) {
  draw.Rect(port, 5, 0, 9, 4);
  Succeeds(draw.Clip(port));
  const OLMRect everywhere = {0, 0, 12, 4};
  Succeeds(draw.StartTransparencyGroup(port, &everywhere, nullptr, 0, 0));
  Show(Glyphs(3));
  // The clip lets the group begin at column 5. The server must nevertheless be told the page's
  // left edge, 0.
  EXPECT_EQ(font.deviceLeft, 0);
}

TEST_F(Text, StrokesAndBolderFonts) {
  const OLMMatrix large = {8, 0, 0, 8, -4, 4};
  OLMTextRun run = Glyphs(1);
  NewPage(OLMFamilyGray, 24, 24);
  draw.SetStrokeAdjust(port, 0);
  draw.SetLineWidth(port, 0.24f);
  Succeeds(draw.Show(port, &run, OLMShowStroke, &large));
  // The square spans 1 * 8 - 4 = 4 to 20. The line is 0.24 * 8 = 1.92 pixels wide and centred on
  // the edges, so it covers columns 3 and 4, and 19 and 20.
  EXPECT_EQ(Picture(12), "...##..............##...");

  font.format = OLMGlyphMapsUseOutlines;
  font.outlineStatus = OLMOutlinesStroked;
  run.matrix.a = run.matrix.d = 27 * kOne;  // makes a line of nearly 6 pixels
  for (const bool isClockwise : {true, false}) {
    NewPage(OLMFamilyGray, 24, 24);
    draw.SetStrokeAdjust(port, 0);
    font.isClockwise = isClockwise;
    Succeeds(draw.Show(port, &run, OLMShowFill, &large));
    // Half the line, nearly 3 pixels, is added outside 4 and 20, which gives columns 1 to 22. The
    // inside must stay filled whichever way the outline runs.
    EXPECT_EQ(Picture(12), ".######################.");
  }
}

TEST_F(Text, HitTests) {
  const OLMTextRun run = Glyphs(2);
  for (const uint8_t format : {OLMGlyphMaps1Bit, OLMGlyphMaps4Bit, OLMGlyphMapsUseOutlines}) {
    font.format = format;
    const auto hit = [&](OLMDeviceRect rect) {
      return OLMRasterPortInterface.InShow(port, &rect, &run, OLMShowFill);
    };
    EXPECT_EQ(hit({0, 0, 12, 4}), OLMHitWhole);
    // The ink ends at column 6 and row 2, both exclusive. A rectangle that holds all of it is a
    // whole hit, and one in the gap at column 3 is a miss.
    EXPECT_EQ(hit({1, 0, 6, 2}), OLMHitWhole) << "just the ink";
    EXPECT_EQ(hit({1, 0, 5, 2}), OLMHitPart);
    EXPECT_EQ(hit({2, 1, 3, 2}), OLMHitPart);
    EXPECT_EQ(hit({3, 0, 4, 4}), OLMHitOutside);
  }
  EXPECT_EQ(Picture(0), "............");
}

TEST_F(Text, HitsAreWhatIsPainted) {
  // A fixed seed gives the same rectangles in every run.
  std::mt19937 random(2);
  for (const uint8_t format : {OLMGlyphMaps1Bit, OLMGlyphMaps4Bit, OLMGlyphMaps8Bit}) {
    font.format = format;
    NewPage(OLMFamilyGray, 12, 4);
    draw.Rect(port, 0, 0, 8, 4);
    Succeeds(draw.Clip(port));
    draw.NewPath(port);
    draw.MoveTo(port, 0, 0);
    const OLMTextRun run = Glyphs(2);
    Succeeds(draw.Show(port, &run, OLMShowFill, nullptr));
    for (int round = 0; round < 200; ++round) {
      const auto x = static_cast<int16_t>(random() % 12), y = static_cast<int16_t>(random() % 4);
      const auto width = static_cast<int16_t>(1 + random() % 5);
      const OLMDeviceRect rect = {x, y, static_cast<int16_t>(x + width),
                                  static_cast<int16_t>(y + 1)};
      // A rectangle may reach past the right edge. substr stops at the end of the row, where
      // nothing is painted anyway.
      const std::string hit = Picture(y).substr(static_cast<size_t>(x), static_cast<size_t>(width));
      const bool isPainted = hit.find_first_not_of('.') != std::string::npos;
      EXPECT_EQ(OLMRasterPortInterface.InShow(port, &rect, &run, OLMShowFill),
                isPainted ? OLMHitPart : OLMHitOutside)
          << x << ',' << y;
    }
  }
}

// Servers lay out smoothed text in another way, and hinted text in yet another.
TEST_F(Text, HitTestsAskForTheLayoutThatIsPainted) {
  const OLMTextRun run = Glyphs(2);
  const OLMDeviceRect everywhere = {0, 0, 12, 4};
  for (const uint32_t options : {0, +OLMOptionAntiAliasText, +OLMOptionHintedAdvances,
                                 OLMOptionAntiAliasText | OLMOptionHintedAdvances}) {
    NewPage(OLMFamilyGray, 12, 4);
    draw.PortOptions(port, OLMOptionsAdd, options);
    font.options.clear();
    Show(run);
    // Takes the options of the painting and empties the list, so that the hit test's own requests
    // can be compared with them.
    const std::vector<uint32_t> shown = std::exchange(font.options, {});
    EXPECT_EQ(OLMRasterPortInterface.InShow(port, &everywhere, &run, OLMShowFill), OLMHitWhole);
    EXPECT_EQ(font.options, shown) << options;
  }
}

// Two glyphs at the ends of device space: all between them would take gigabytes.
TEST_F(Text, HitTestsOfLongTextsTakeLittleMemory) {
  OLMTextRun last = Glyphs(1, OLMRunAbsolute, 30000);
  last.originY = 30000 * kOne;
  OLMTextRun first = Glyphs(1, OLMRunAbsolute, -30000);
  first.originY = -30000 * kOne;
  first.next = &last;
  for (const uint8_t format : {OLMGlyphMaps1Bit, OLMGlyphMaps8Bit}) {
    font.format = format;
    // A map spanning both glyphs would be about 60,000 pixels each way, 3.6 billion bytes at 8
    // bits. The small rectangle lies inside that span but on neither glyph.
    const OLMDeviceRect mouse = {4, 1, 8, 3}, everywhere = {-32000, -32000, 32000, 32000};
    EXPECT_EQ(OLMRasterPortInterface.InShow(port, &mouse, &first, OLMShowFill), OLMHitOutside);
    EXPECT_EQ(OLMRasterPortInterface.InShow(port, &everywhere, &first, OLMShowFill), OLMHitWhole);
  }
}

// Each number must fit 16.16 fixed point, even where a unit spans many pixels, like a degree on a
// map.
TEST_F(Text, SmallFloatTextIsHandedOverLarger) {
  for (const float unit : {1.0f, 40000.0f, 1e7f}) {
    NewPage(OLMFamilyGray, 12, 4);
    // The matrix and position shrink as the port's scale grows, so the picture must stay the same.
    // As 16.16, 1 / 40000 is a mere 1.6 steps, and 1 / 1e7 would round to 0.
    OLMFloatTextRun run = {
        nullptr, &font, nullptr,        &server,      "", 1, {1 / unit, 0, 0, 1 / unit, 0, 0},
        nullptr, 0,     OLMRunAbsolute, 2.25f / unit, 0};
    font.format = OLMGlyphMapsUseOutlines;
    draw.Scale(port, unit, unit);
    Succeeds(draw.ShowFloat(port, &run, OLMShowFill, nullptr));
    // The square reaches from 2.25 to 4.25 and so touches columns 2, 3 and 4.
    EXPECT_EQ(Picture(0), "..###.......") << unit;
  }
}

TEST_F(Text, FloatRunsKeepTheirWholeDesignVectors) {
  float design[] = {1, 2, 3, 4, 0.5f};
  // The 9, 9 in the matrix must not move the glyphs. The first stands at 2 and ends at 5, and the
  // second, 2 further on, stands at 7.
  OLMFloatTextRun second = {nullptr, &font, nullptr,        &server, "", 1, {1, 0, 0, 1, 9, 9},
                            design,  1,     OLMRunRelative, 2,       0};
  OLMFloatTextRun first = second;
  first.next = &second;
  first.designCount = 5;
  first.flags = OLMRunAbsolute;
  Succeeds(draw.ShowFloat(port, &first, OLMShowFill, nullptr));
  EXPECT_EQ(Picture(0), "..##...##...");
  // All five values of the first run arrive, followed by the single one of the second, each turned
  // into 16.16 fixed point.
  EXPECT_THAT(font.design, ElementsAre(kOne, 2 * kOne, 3 * kOne, 4 * kOne, kOne / 2, kOne));
}

}  // namespace
