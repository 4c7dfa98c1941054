// Transparency groups, and clips that are no rectangles, on raster ports.

#include <cmath>
#include <ctime>
#include <random>

#include "test_canvas.h"

namespace {

using testing::ElementsAre;

// What is drawn between Begin and End goes into a group, which End puts on the page or on the
// group around it. The alpha and blending mode at Begin apply to the group as a whole, those set
// inside only to its contents. Tests compare rows of the page with known values or with the same
// drawing made without groups.
class Groups : public Canvas {
 protected:
  void Begin(bool isolated, bool knockout, ZEVContainer* space = nullptr) {
    // The bounds exceed every page on which Begin is used, so they never cut anything.
    const OLMRect everywhere = {-100, -100, 100, 100};
    Succeeds(draw.StartTransparencyGroup(port, &everywhere, space, isolated, knockout));
  }
  void End() { Succeeds(draw.EndTransparencyGroup(port)); }
  // The colour and the alpha stay set afterwards. A group begun next would take that alpha for
  // itself.
  void Paint(float gray, float alpha, float x0, float x1) {
    SetColor({gray});
    draw.SetAlpha(port, alpha, 0);
    FillRect(x0, 0, x1, 1);
  }
  void ExpectNear(const Row& actual, const Row& expected, int tolerance) {
    // A difference in size ends the helper here, before the loop could read past the shorter row.
    ASSERT_EQ(actual.size(), expected.size());
    for (size_t i = 0; i < actual.size(); ++i) EXPECT_NEAR(actual[i], expected[i], tolerance) << i;
  }
};

TEST_F(Groups, ArePaintedAsOneWithTheAlphaOutside) {
  for (const bool isolated : {true, false}) {
    NewPage(OLMFamilyGray, 4, 1);
    // The alpha is set before Begin, so it must count once for the group. Were it applied to each
    // fill, the pixel that both cover would be near 63 and not 127.
    draw.SetAlpha(port, 0.5f, 0);
    Begin(isolated, false);
    FillRect(0, 0, 2, 1);
    FillRect(1, 0, 3, 1);
    // Until End the page is untouched.
    EXPECT_THAT(RowOf(0), ElementsAre(255, 255, 255, 255));
    End();
    EXPECT_THAT(RowOf(0), ElementsAre(127, 127, 127, 255));
  }
}

// GSaves and GRestores within a group needn't pair.
TEST_F(Groups, EndInTheStateInWhichTheyBegan) {
  // A negative number stands for restores without a save inside the group. They mustn't undo the
  // state that was set up before it.
  for (const int saves : {-2, -1, 0, 1, 3}) {
    NewPage(OLMFamilyGray, 8, 1);
    draw.GSave(port);
    draw.Translate(port, 2, 0);
    draw.SetAlpha(port, 0.5f, 0);
    Begin(true, false);
    draw.GSave(port);
    draw.GRestore(port);
    for (int i = 0; i < saves; ++i) draw.GSave(port), draw.Translate(port, 1, 0);
    for (int i = 0; i > saves; --i) draw.GRestore(port);
    // Each extra save moved the origin by 1. This takes it back, so the fill lands on pixel 2 in
    // every round.
    draw.Translate(port, static_cast<float>(-std::max(saves, 0)), 0);
    FillRect(0, 0, 1, 1);
    End();
    // Shifted by 2, this is pixel 5. Its 127 shows that End brought back both the shift and the
    // alpha from before the group.
    FillRect(3, 0, 4, 1);
    draw.GRestore(port);
    // The outermost state has neither shift nor alpha, so pixel 7 becomes black.
    FillRect(7, 0, 8, 1);
    EXPECT_THAT(RowOf(0), ElementsAre(255, 255, 127, 255, 255, 127, 255, 0)) << saves;
  }
}

// A group that isn't isolated itself, but lies in an isolated one, has the colour space of that
// one.
TEST_F(Groups, OnlyIsolatedOnesTakeAnotherSpace) {
  NewPage(OLMFamilyRGB, 1, 1);
  Begin(true, true);
  // The gray space asked for here has to be ignored. If it were used, the red would come out as a
  // gray.
  Begin(false, false, Space(OLMFamilyGray));
  SetColor({1, 0, 0});
  FillRect(0, 0, 1, 1);
  End();
  End();
  EXPECT_THAT(RowOf(0), ElementsAre(255, 0, 0));
}

// A large page on which each small thing is a knockout group of its own.
TEST_F(Groups, TakeTheTimeOfWhatIsInThem) {
#ifdef __SANITIZE_ADDRESS__
  constexpr int kGroups = 5;  // large blocks of memory take their time
#else
  constexpr int kGroups = 200;
#endif
  // Clearing or merging the whole page for each of 200 groups would touch 7.2 billion pixels,
  // where the squares have 100 each.
  constexpr int kSide = 6000;
  NewPage(OLMFamilyRGB, kSide, kSide);
  const std::clock_t start = std::clock();
  const OLMRect everywhere = {0, 0, kSide, kSide};
  for (int i = 0; i < kGroups; ++i) {
    Succeeds(draw.StartTransparencyGroup(port, &everywhere, nullptr, 0, 1));
    SetColor({0, 0, 0});
    // The squares are 29 apart and 10 wide, so they don't touch. The last of 200 ends at 5781,
    // still on the page.
    const auto at = static_cast<float>(29 * i);
    FillRect(at, at, at + 10, at + 10);
    End();
  }
  // This is processor time, so waiting for other programs doesn't count.
  EXPECT_LT(std::clock() - start, 20 * CLOCKS_PER_SEC);
  // The second square starts at (29, 29), and (28, 28) lies just outside it. A pixel has three
  // bytes.
  EXPECT_EQ(At(page, 3 * 29, 29), 0);
  EXPECT_EQ(At(page, 3 * 28, 28), 255);
}

// A viewer has a port for each page, and each of them has had a group of its size.
TEST_F(Groups, ThatHaveEndedLeaveTheirMemoryToAllPorts) {
  constexpr int kSide = 1000;
  const OLMRect everywhere = {0, 0, kSide, kSide};
  // Large blocks may be mapped apart from the heap, so both kinds of memory are added.
  const auto used = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  size_t kept = 0;
  for (int i = 0; i < 10; ++i) {
    NewPage(OLMFamilyRGB, kSide, kSide);
    // Taken after the page is made, so that only what the group leaves behind is counted.
    const size_t before = used();
    Succeeds(draw.StartTransparencyGroup(port, &everywhere, nullptr, 0, 0));
    FillRect(0, 0, kSide, kSide);
    End();
    // If less is in use than before, the difference wraps around, but the unsigned sum still comes
    // out right.
    kept += used() - before;
  }
  // Ten groups may keep less than two of them need at four bytes a pixel: 8 million bytes, where
  // one for each port would be 40 million.
  EXPECT_LT(kept, size_t{2 * 4 * kSide * kSide});
  const size_t before = used();
  OLMUtilsInterface.FlushGlobalCaches();
  // The flush must free at least one group's 4 million bytes. The minimum keeps the subtraction
  // from wrapping below zero.
  EXPECT_LE(used(), before - std::min(before, size_t{4 * kSide * kSide}));
}

// Documents give the groups of small things the bounds of the page, and clip them.
TEST_F(Groups, HaveNoMorePixelsThanTheClipShows) {
  NewPage(OLMFamilyRGB, 500, 500);
  const OLMRect everywhere = {0, 0, 500, 500};
  draw.Rect(port, 20, 30, 24, 35);
  Succeeds(draw.Clip(port));
  draw.NewPath(port);
  Succeeds(draw.StartTransparencyGroup(port, &everywhere, nullptr, 0, 0));
  // The index -1 asks for the image of the innermost open group.
  const OLMIntRect& pixels =
      *OLMImageInterface.GetBounds(OLMRasterPortInterface.GetImage(port, 0, -1, nullptr));
  // A margin of one pixel around the clip is allowed on each side.
  EXPECT_GE(pixels.x0, 19);
  EXPECT_GE(pixels.y0, 29);
  EXPECT_LE(pixels.x1, 25);
  EXPECT_LE(pixels.y1, 36);
  End();
}

// The soft edge of a clip counts once, however deep the groups are in it.
TEST_F(Groups, AClipSoftensAnEdgeOnce) {
  for (const bool isolated : {true, false}) {
    for (const bool narrows : {false, true}) {  // by another clip within the groups
      Row direct;
      // Zero groups come first, because that row is what the others are compared with.
      for (const int groups : {0, 1, 2, 3}) {
        NewPage(OLMFamilyGray, 20, 1);
        draw.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
        // The clip is a slanted band. In the page's only row its left edge runs from about 6.3 to
        // 7.7 and its right one from 8.3 to 9.7, so several pixels are partly covered.
        draw.MoveTo(port, 2, -3);
        draw.LineTo(port, 12, 4);
        draw.LineTo(port, 14, 4);
        draw.LineTo(port, 4, -3);
        Succeeds(draw.Clip(port));
        draw.NewPath(port);
        for (int i = 0; i < groups; ++i) Begin(isolated, false);
        if (narrows) {
          // This cuts the band at a whole pixel, between its two slanted edges, and leaves the
          // left one soft.
          draw.Rect(port, 0, 0, 8, 1);
          Succeeds(draw.Clip(port));
          draw.NewPath(port);
        }
        FillRect(0, 0, 20, 1);
        for (int i = 0; i < groups; ++i) End();
        if (groups == 0) direct = RowOf(0);
        ExpectNear(RowOf(0), direct, 1);
      }
    }
  }
}

TEST_F(Groups, OnlyThoseThatAreNotIsolatedBlendWithThePage) {
  for (const bool isolated : {true, false}) {
    NewPage(OLMFamilyGray, 1, 1, 128);
    Begin(isolated, false);
    draw.SetBlendingMode(port, OLMBlendMultiply);
    Paint(0.5f, 1, 0, 1);
    End();
    // In an isolated group there is nothing to multiply with, so the gray arrives as 128.
    // Otherwise it meets the page's 128, and half of that is 64.
    EXPECT_THAT(RowOf(0), ElementsAre(isolated ? 128 : 64));
  }
}

// Groups that are neither isolated nor knockout change nothing, however deep, on any page.
TEST_F(Groups, PlainOnesLookAsIfTheyWereNotThere) {
  for (const int32_t family : {OLMFamilyGray, OLMFamilyRGB, OLMFamilyCMYK}) {
    for (const bool pageHasAlpha : {false, true}) {
      for (const float gamma : {1.0f, 2.0f}) {
        if (gamma != 1 && pageHasAlpha) continue;
        SCOPED_TRACE(testing::Message() << family << pageHasAlpha << gamma);
        const auto drawn = [&](int depth) {
          NewPage(family, 24, 1, 150, pageHasAlpha);
          draw.SetBlendingGamma(port, gamma);
          for (int i = 0; i < depth; ++i) Begin(false, false);
          // The two shapes overlap from 8 to 16, and the last two pixels stay blank. So each shape
          // alone, both together and the bare page are compared.
          Paint(0.2f, 0.6f, 0, 16);
          if (gamma == 1) draw.SetBlendingMode(port, OLMBlendMultiply);
          Paint(0.7f, 0.5f, 8, 22);
          for (int i = 0; i < depth; ++i) End();
          return RowOf(0);
        };
        // Without gamma or alpha on the page the bytes must be identical. In the other cases two
        // levels of rounding are allowed.
        const bool isExact = gamma == 1 && !pageHasAlpha;
        ExpectNear(drawn(1), drawn(0), isExact ? 0 : 2);
        ExpectNear(drawn(3), drawn(0), isExact ? 0 : 2);
      }
    }
  }
}

// The result doesn't depend on the page below, nor on soft or hard edges.
TEST_F(Groups, ArePaintedAsUsualInXorMode) {
  for (const bool isolated : {true, false}) {
    // The page is opaque under the group in both cases, and only the pixel beside it differs.
    for (const float opaque : {3.0f, 4.0f}) {
      for (const bool isSoft : {false, true}) {
        NewPage(OLMFamilyRGB, 4, 1, 0, true);
        SetColor({1, 1, 1});
        FillRect(0, 0, opaque, 1);
        if (isSoft) draw.PortOptions(port, OLMOptionsAdd, OLMOptionAntiAliasPaths);
        OLMRasterPortInterface.SetXORMode(port, 1);
        Begin(isolated, false);
        SetColor({0, 1, 0});
        // The soft edge lies within pixel 1, so pixel 0 is covered wholly either way.
        FillRect(0, 0, isSoft ? 1.5f : 2, 1);
        End();
        const Row row = RowOf(0);
        // Alpha comes first, so this is opaque green. Only the first pixel is compared.
        EXPECT_EQ(Row(row.begin(), row.begin() + 4), (Row{255, 0, 255, 0}));
      }
    }
  }
}

// The page may keep its alpha in the first or the last byte of a pixel.
TEST_F(Groups, ATranslucentGroupReachesPagesOfAnyOrder) {
  for (const uint32_t encoding : {0, +OLMEncodingAlphaLast, +OLMEncodingReversed}) {
    NewPage(OLMFamilyRGB, 20, 1, 0, true, encoding);
    Begin(false, false);
    SetColor({1, 0.6f, 0.2f});
    draw.SetAlpha(port, 0.4f, 0);
    FillRect(0, 0, 18, 1);
    End();
    // The colour isn't multiplied by the alpha: 1, 0.6 and 0.2 stay 255, 153 and 51 beside an
    // alpha of 102. Only the order of the bytes changes with the encoding.
    const Row row = RowOf(0), expected = encoding == OLMEncodingAlphaLast ? Row{255, 153, 51, 102}
                                         : encoding                       ? Row{51, 153, 255, 102}
                                                                          : Row{102, 255, 153, 51};
    // Four bytes a pixel make this pixel 16, inside the fill, and the next one pixel 18, the first
    // outside it.
    EXPECT_EQ(Row(row.begin() + 64, row.begin() + 68), expected);
    EXPECT_EQ(Row(row.begin() + 72, row.begin() + 76), (Row{0, 0, 0, 0}));
  }
}

// Each layer is rounded, so a difference of one level would add up.
TEST_F(Groups, ManyThinLayersGiveTheSameOnThePageAndInAGroup) {
  for (const int32_t family : {OLMFamilyGray, OLMFamilyRGB, OLMFamilyCMYK}) {
    for (const float gray : {0.1f, 0.45f, 0.8f}) {
      Row rows[2];
      for (const bool inGroup : {false, true}) {
        NewPage(family, 80, 1, 150);
        if (inGroup) Begin(false, false);
        for (int i = 0; i < 50; ++i) Paint(gray, 0.02f, 0, 80);
        for (int i = 0; i < 50; ++i) Paint(1 - gray, 0.06f, 4, 9);
        for (int i = 0; i < 50; ++i) {
          draw.SetAlpha(port, 0.3f, 0);
          // Each of these layers is a group of its own within the state's alpha of 0.3, so its
          // paint of 0.1 counts as about 0.03.
          Begin(false, false);
          Paint(gray, 0.1f, 7, 70);
          End();
        }
        if (inGroup) End();
        rows[inGroup] = RowOf(0);
      }
      // The rows must be equal without any tolerance, after up to 150 layers on a pixel.
      EXPECT_EQ(rows[0], rows[1]) << family << ' ' << gray;
    }
  }
}

TEST_F(Groups, InAKnockoutGroupEachShapeMeetsTheBackdrop) {
  for (const bool isolated : {true, false}) {
    for (const bool secondIsGroup : {false, true}) {
      NewPage(OLMFamilyGray, 4, 1, 200);
      Begin(isolated, true);
      Paint(0, 0.5f, 0, 2);
      // Paint left the alpha at 0.5. Without this the second shape, when it is a group, would be
      // dimmed twice.
      draw.SetAlpha(port, 1, 0);
      if (secondIsGroup) Begin(false, false);
      Paint(1, 0.5f, 1, 3);
      if (secondIsGroup) End();
      End();
      // On 200, half black gives 100 and half white 228. The second pixel has both shapes but
      // shows only the later one; white over the black would have given about 178.
      ExpectNear(RowOf(0), {100, 228, 228, 200}, 1);
    }
  }
}

// This holds with blending gamma, too.
TEST_F(Groups, AKnockoutGroupOfOneShapeLooksAsIfItWereNotThere) {
  // The fixed seed gives the same cases in every run.
  std::mt19937 random(4);
  const auto part = [&] { return static_cast<float>(random() % 21) / 20; };
  for (const int32_t family : {OLMFamilyGray, OLMFamilyRGB, OLMFamilyCMYK}) {
    for (int round = 0; round < 300; ++round) {
      // Every third round has no gamma, and the others have one from 1 to 3.
      const float gamma = round % 3 ? 1 + 2 * part() : 1, gray = part();
      const float alpha = std::max(part(), 0.1f);
      const auto blank = static_cast<uint8_t>(random() % 256);
      const auto drawn = [&](bool knockout, bool inGroup) {
        NewPage(family, 3, 1, blank);
        draw.SetBlendingGamma(port, gamma);
        if (inGroup) Begin(false, false);
        if (knockout) Begin(false, true);
        Paint(gray, alpha, 0, 2);
        if (knockout) End();
        if (inGroup) End();
        return RowOf(0);
      };
      SCOPED_TRACE(testing::Message() << family << ": " << gray << " at " << alpha << " on "
                                      << int(blank) << " with gamma " << gamma);
      // In four of every eight rounds the knockout group lies in a plain one. The reference is
      // drawn without either.
      ExpectNear(drawn(true, round & 4), drawn(false, false), 3);
    }
  }
  NewPage(OLMFamilyGray, 1, 1, 64);
  draw.SetBlendingGamma(port, 2.2f);
  Begin(false, true);
  Paint(0.75f, 0.2f, 0, 1);
  End();
  // The mix is made of powers: 0.8 * (64/255)^2.2 + 0.2 * 0.75^2.2 is about 0.144, whose root is
  // 0.415, or 106. Mixing the plain values would give 89.
  EXPECT_THAT(RowOf(0), ElementsAre(106));
}

TEST_F(Groups, AnIsolatedOneHasItsOwnColorsAndOnlyItsBounds) {
  NewPage(OLMFamilyRGB, 3, 1);
  // The bounds are widened to whole pixels, so the group has the pixels 0 and 1.
  const OLMRect bounds = {0.5f, 0, 1.5f, 9};
  Succeeds(draw.StartTransparencyGroup(port, &bounds, Space(OLMFamilyGray), 1, 1));
  int32_t keepsShape = 0;
  ZEVContainer* pixels = OLMRasterPortInterface.GetImage(port, 0, -1, &keepsShape);
  EXPECT_TRUE(keepsShape);
  // Three bytes are gray, alpha and the shape that a knockout group keeps.
  EXPECT_EQ(OLMImageInterface.GetBitsPerPixel(pixels), 24);
  EXPECT_EQ(OLMImageInterface.GetBounds(pixels)->x1, 2);
  // The index 0 gives the page itself, even while a group is open.
  EXPECT_EQ(OLMRasterPortInterface.GetImage(port, 0, 0, nullptr), page);
  SetColor({1, 0, 0});
  FillRect(0, 0, 3, 1);
  End();
  // Red becomes the gray 77. Both pixels of the group get it in full, although the bounds cover
  // only half of each, and the third stays white.
  ExpectNear(RowOf(0), {77, 77, 77, 77, 77, 77, 255, 255, 255}, 1);
}

// Groups share their memory with earlier ones, and little of it is touched.
TEST_F(Groups, GiveAClientPixelsThatStayItsOwn) {
  constexpr float kSide = 200;
  const OLMRect bounds = {0, 0, kSide, kSide};
  const auto paint = [&](float gray) {
    Succeeds(draw.StartTransparencyGroup(port, &bounds, nullptr, 1, 0));
    SetColor({gray, gray, gray});
    FillRect(0, 0, 20, 20);
  };
  NewPage(OLMFamilyRGB, kSide, kSide);
  // These groups leave used memory behind, which the next one may get.
  for (const float gray : {0.2f, 0.4f}) paint(gray), End();
  paint(0.6f);
  // The image is held beyond End, so later groups mustn't draw in its memory.
  ZEVContainer* pixels = Keep(OLMRasterPortInterface.GetImage(port, 0, -1, nullptr));
  End();
  for (const float gray : {0.8f, 1.0f}) paint(gray), End();
  EXPECT_EQ(At(pixels, 4 * 19, 19), 255);
  // 153 is the 0.6 of this group. Another value would come from one painted before or after it.
  EXPECT_EQ(At(pixels, 4 * 19 + 1, 19), 153);
  // Outside the fill the pixels must be clear, with no remains of earlier groups.
  for (const int at : {30, 199}) EXPECT_EQ(At(pixels, 4 * at, at), 0);
}

TEST_F(Groups, OutlastTheirStateAndNeedNotBeOpen) {
  NewPage(OLMFamilyGray, 2, 1);
  // An End without a group is allowed and changes nothing.
  End();
  Begin(true, false);
  // This restore comes without a save in the group. The group stays open all the same: the next
  // fill doesn't show on the page until End.
  draw.GRestore(port);
  FillRect(0, 0, 1, 1);
  EXPECT_EQ(Picture(0), "..");
  End();
  EXPECT_EQ(Picture(0), "#.");
  End();
  FillRect(1, 0, 2, 1);
  EXPECT_EQ(Picture(0), "##");
  Begin(false, true);  // the port ends with it
}

// Small fills reach the clip's rows through an index, a fill of the whole page from the top.
TEST_F(Groups, ARoundClipCutsSmallShapesAsItCutsALargeOne) {
  for (const uint32_t options : {0u, uint32_t{OLMOptionAntiAliasPaths}}) {
    const auto drawn = [&](float side, bool clipsAgain) {
      NewPage(OLMFamilyGray, 60, 60);
      draw.PortOptions(port, OLMOptionsAdd, options);
      // Forty points, 0.157 apart, go once around a circle of radius 27 in the middle of the page.
      for (int i = 0; i < 40; ++i)
        (i ? draw.LineTo : draw.MoveTo)(port, 30 + 27 * std::cos(i * 0.157f),
                                        30 + 27 * std::sin(i * 0.157f));
      Succeeds(draw.Clip(port));
      draw.NewPath(port);
      // The squares go from the last rows to the first, so the clip's rows aren't asked for in
      // rising order.
      for (float y = 60 - side; y >= 0; y -= side) {
        for (float x = 0; x < 60; x += side) {
          draw.GSave(port);
          draw.Rect(port, x, y, x + side, y + side);
          // The square either narrows the clip, which is then filled, or is filled as a path. The
          // save and restore around it keep one square's clip from cutting the next.
          if (clipsAgain) Succeeds(draw.Clip(port));
          Succeeds(clipsAgain ? draw.FillClip(port) : draw.Fill(port));
          draw.GRestore(port);
        }
      }
      std::vector<Row> rows;
      for (int y = 0; y < 60; ++y) rows.push_back(RowOf(y));
      return rows;
    };
    // 144 squares of side 5, or 400 of side 3, must give exactly the bytes of one fill, with no
    // seams between them.
    EXPECT_EQ(drawn(5, false), drawn(60, false));
    EXPECT_EQ(drawn(3, true), drawn(60, false));
  }
}

// The separations are those that Ghostscript prints, in an image for each ink or for all process inks.
TEST_F(Groups, InksOverprintAsInTheSeparationsOfGhostscript) {
  enum Place { OnPage, InGroup, InIsolatedGroup };
  // The printed values are cyan, magenta, yellow, black and gold, and the page starts with 51,
  // 102, 153, 25 and 255. In the case of cyan in a plain group only the first changes, to 127,
  // because with overprint mode 1 inks of zero leave theirs alone. With mode 0 the zeros are
  // printed, which gives white.
  const struct {
    const char* name;
    Place place;
    int32_t blendMode, overprintMode;
    std::vector<float> inks;  // one: of gold
    Row printed;
  } cases[] = {
      {"no ink", OnPage, OLMBlendDifference, 1, {0, 0, 0, 0}, {51, 102, 153, 25, 255}},
      {"multiplied", OnPage, OLMBlendMultiply, 1, {.5f, 0, 0, 0}, {153, 163, 214, 48, 255}},
      {"difference", OnPage, OLMBlendDifference, 1, {.5f, 0, 0, 0}, {179, 255, 255, 255, 255}},
      {"no ink", InIsolatedGroup, 0, 1, {0, 0, 0, 0}, {51, 102, 153, 25, 255}},
      {"white", InIsolatedGroup, 0, 0, {0, 0, 0, 0}, {0, 0, 0, 0, 0}},
      {"white", InGroup, 0, 0, {0, 0, 0, 0}, {0, 0, 0, 0, 255}},
      {"cyan", InIsolatedGroup, 0, 1, {.5f, 0, 0, 0}, {127, 0, 0, 0, 0}},
      {"cyan", InGroup, 0, 1, {.5f, 0, 0, 0}, {127, 102, 153, 25, 255}},
      {"gold", InIsolatedGroup, 0, 0, {.5f}, {0, 0, 0, 0, 127}},
      {"gold", InGroup, 0, 0, {.5f}, {51, 102, 153, 25, 127}},
  };
  const auto& spaces = OLMNewColorSpaceInterface;
  ZEVContainer* cmyk = Space(OLMFamilyCMYK);
  const float looks[] = {.1f, .3f, .9f, 0};
  ZEVContainer* gold = Keep(spaces.NewSeparationColorSpace("Gold", cmyk, looks, 1, 0, 0));
  for (const auto& c : cases) {
    for (const bool inPlates : {false, true}) {
      // Gold comes first in both layouts, so that the process inks follow from index 1.
      std::vector<ZEVContainer*> images = {NewImage(gold, 1, 1, {255})};
      if (!inPlates) images.push_back(NewImage(cmyk, 1, 1, {51, 102, 153, 25}, {.bits = 32}));
      for (uint32_t ink = 0; inPlates && ink < 4; ++ink)
        images.push_back(NewImage(Keep(spaces.NewSeparation3ColorSpace(cmyk, ink, 0)), 1, 1,
                                  {Bytes{51, 102, 153, 25}[ink]}));
      ZEVContainer* list = Keep(OLMNewImageListInterface.NewImageList(images[0]));
      for (size_t i = 1; i < images.size(); ++i) OLMImageListInterface.AddImage(list, images[i]);
      ZEVError* error = nullptr;
      port = Keep(OLMNewRasterPortInterface.NewCompositePort(list, &error));
      if (c.place != OnPage) Begin(c.place == InIsolatedGroup, false);
      // Overprint and blending are set after Begin, so they apply to the fill inside the group and
      // not to the group as a whole.
      draw.SetOverPrint(port, 1);
      draw.SetBlendingMode(port, c.blendMode);
      // A single value is an amount of gold, four are process inks, whose space carries the
      // overprint mode.
      ZEVContainer* space = c.inks.size() == 1
                                ? gold
                                : Keep(spaces.NewBaseColorSpace(OLMFamilyCMYK, 0, c.overprintMode));
      draw.SetColorServer(port, OLMNewPaintInterface.NewConstantServer(space, c.inks.data()),
                          nullptr, 0);
      FillRect(0, 0, 1, 1);
      if (c.place != OnPage) End();
      Row printed;
      // The inks are read from four images of one byte or from the four bytes of one image, and
      // gold is added last to match the order of the expected values.
      for (int ink = 0; ink < 4; ++ink)
        printed.push_back(inPlates ? At(images[size_t(ink) + 1], 0, 0) : At(images[1], ink, 0));
      printed.push_back(At(images[0], 0, 0));
      SCOPED_TRACE(testing::Message() << c.name << ", " << c.place << ", " << inPlates);
      ExpectNear(printed, c.printed, 2);
    }
  }
}

}  // namespace
