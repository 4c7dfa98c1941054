/*
 * Checks how clicked colours are turned into keying controls. A test hands samples to a setup
 * function, which writes its result into the shared control table, and then reads the controls
 * back, either against exact numbers or through helpers that recompute what a matte would make of
 * a colour. The table is the only state that lasts from one setup call to the next, so tests of
 * several strokes rely on the order of their calls, and loops over independent cases reset the
 * controls first. The points of earlier strokes aren't kept there: the caller passes them again.
 */
#include "auto_setup.h"

#include <gmock/gmock.h>

#include <random>

#include "clear_model.h"

namespace kvx {
namespace {

using testing::ElementsAre;

// The googletest runner builds a new fixture for each test, so every test starts from default
// controls and the blue backing 40, 60, 200. The third channel is the backing's own in the
// formulas below.
class AutoSetupTest : public testing::Test {
 protected:
  AutoSetupTest() {
    controls.ResetAll();
    controls.SetBackingColor(40, 60, 200);
  }

  // The levels are computed from the controls as they are at the call, so a sample must be made
  // after the controls are set or reset, not kept from before.
  FlareSample Click(const Triple& color, double transparency, bool remove) const {
    return {color, transparency, FlareSampleModel(color, transparency, controls), remove};
  }

  // Must stay above `controls`, which is built from it: members are initialized in the order of
  // their declaration.
  ControlBlock block;
  ControlTable controls{block};
};

TEST_F(AutoSetupTest, SpillSamplesMoveTheParameterTheyDependOn) {
  // As blue as half the backing, and not much of the others: a middle level.
  const Triple murky = {30, 35, 110};
  const FlareLevels levels = FlareSampleModel(murky, 0.2, controls);
  // An assertion and not an expectation: outside this middle range the sample would no longer test
  // the control that the numbers below are about.
  ASSERT_GT(levels.level, 0.15);
  ASSERT_LT(levels.level, 0.95);

  FitFlareControls({Click(murky, 0.2, true)}, controls);
  EXPECT_EQ(controls.GetGrayBalance(), 20) << "a fifth of the way from 0 to 100";
  EXPECT_EQ(controls.GetWhiteBalance(), 100);
  EXPECT_EQ(controls.GetGate1(), 50);

  // Only this control has moved, so resetting it alone restores the start. The same click with
  // `remove` off must then give the mirrored value.
  controls.ResetGrayBalance();
  FitFlareControls({Click(murky, 0.2, false)}, controls);
  EXPECT_EQ(controls.GetGrayBalance(), -20);
}

// The sample is the backing colour itself at full transparency, so it must leave the gray balance
// at 29. The gate starts out of range to show that the fit still limits it when there is nothing
// to learn.
TEST_F(AutoSetupTest, SpillOnPlainBackingIsNoSample) {
  controls.SetGrayBalance(29);
  controls.SetGate1(-500);
  FitFlareControls({Click({40, 60, 200}, 1.0, true)}, controls);
  EXPECT_EQ(controls.GetGrayBalance(), 29);
  EXPECT_EQ(controls.GetGate1(), -400) << "brought back into its range";
}

// The share of backing that the main matte sees in a colour.
double BackingIn(const Triple& color, const ControlTable& controls) {
  // For each of the other two channels, `own` is the part of the colour that backing can't
  // explain. The backing itself gives 0 for both, whatever the gloss, and so a share of 200 / 200
  // = 1.
  const Triple backing = controls.GetBackingColorRaw();
  const double key = backing[2];
  double own[2];
  for (int i = 0; i < 2; ++i) {
    const double offset =
        (key - backing[i]) / key * controls.GetBlackGlossRaw() / 100 * controls.GetPixMax();
    own[i] = std::max((key * (color[i] - offset) - color[2] * (backing[i] - offset)) /
                          (key * (255 - offset) / 255 - (backing[i] - offset)),
                      0.0);
  }
  // The part that both channels have in common is charged by the matte density alone; the side
  // densities weigh only what one channel has beyond it.
  const double both = std::min(own[0], own[1]);
  const auto level = [&](double term, int side) {
    return (color[2] - controls.GetMatteDensityRaw() / 100.0 * term -
            side / 100.0 * (term - both)) /
           key;
  };
  // The channel that leaves less backing decides.
  return std::min(level(own[0], controls.GetWarmDensityRaw()),
                  level(own[1], controls.GetCoolDensityRaw()));
}

TEST_F(AutoSetupTest, SampledColoursBecomeOpaque) {
  // Each colour needs fresh controls, as the setup for the one before has already changed them.
  // The assertion makes sure that the colour is partly transparent at first, or the test would
  // pass without any work done.
  const Triple colors[] = {{60, 80, 160}, {20, 20, 60}, {120, 130, 190}, {90, 60, 150}};
  for (const Triple& color : colors) {
    controls.ResetAll();
    controls.SetBackingColor(40, 60, 200);
    ASSERT_GT(BackingIn(color, controls), 0.1);
    EXPECT_TRUE(MainOpaqueSetup(color, controls));
    EXPECT_NEAR(BackingIn(color, controls), 0, 0.02) << testing::PrintToString(color);
    EXPECT_THAT(controls.GetBackingColor(), ElementsAre(40, 60, 200));
  }
  EXPECT_FALSE(MainOpaqueSetup({200, 150, 100}, controls)) << "never was transparent";

  // Pale colours with 16 bits make the largest numbers there are.
  controls.ResetAll();
  // These are the 8-bit colours 140, 150, 230 and 170, 190, 235 times 257. Products such as 59110
  // * 60395, about 3.57 billion, no longer fit a signed 32-bit integer. By the formula of
  // BackingIn, with gloss and side densities at 0, the second channel has 105.6 of its own in
  // 8-bit terms, and 235 / 105.6 = 2.225 gives the 223.
  controls.SetPixMax(65535);
  controls.SetBackingColor(35980, 38550, 59110);
  EXPECT_TRUE(MainOpaqueSetup({43690, 48830, 60395}, controls));
  EXPECT_EQ(controls.GetMatteDensity(), 223);
}

TEST_F(AutoSetupTest, ClassicSamplesAreRememberedByBrightness) {
  // A single bright sample sets the density: 180 / 150 = 1.2, with 150 the larger of the other two
  // channels. The dark sample that follows goes to the gloss colour and leaves the first one
  // stored.
  ClassicOpaqueSetup({150, 100, 180}, controls);
  EXPECT_THAT(controls.GetClassicAutoDensityColor(), ElementsAre(150, 100, 180));
  EXPECT_THAT(controls.GetClassicAutoGlossColor(), ElementsAre(0, 0, 0));
  EXPECT_EQ(controls.GetClassicMatteDensity(), 120);
  ClassicOpaqueSetup({20, 30, 60}, controls);
  EXPECT_THAT(controls.GetClassicAutoGlossColor(), ElementsAre(20, 30, 60));
  EXPECT_LT(controls.GetClassicBlackGlossRaw(), 0);

  // Two colours that hardly differ in brightness: the settings are still on their way.
  controls.ResetAll();
  // The larger other channels are 70 and 76, so a line through both samples would rise by 50 / 6,
  // a density of 833. The expected 741 stops short of that.
  ClassicOpaqueSetup({70, 60, 100}, controls);
  ClassicOpaqueSetup({76, 70, 150}, controls);
  EXPECT_EQ(controls.GetClassicMatteDensity(), 741);
}

TEST_F(AutoSetupTest, ClassicSamplesLeaveTheBackingClear) {
  const Triple backings[] = {{40, 60, 200}, {10, 150, 190}, {100, 110, 130}, {5, 8, 60}};
  for (const Triple& backing : backings) {
    for (const int apart : {0, 3, 10, 30, 80}) {
      controls.ResetAll();
      controls.SetRaw(Control::BackingColor, backing);
      ClassicOpaqueSetup({backing[0] + apart, backing[1] + apart, backing[2]}, controls);
      ClassicOpaqueSetup({backing[0] / 3 + apart, backing[1] / 3, backing[2] / 3}, controls);
      // The control holds the gloss negated. `left` is what the classic matte still sees in the
      // backing after both samples; at least a fifth of the plain difference must remain, which is
      // 140 / 5 = 28 for the first backing.
      const double gloss = -controls.GetClassicBlackGlossRaw();
      const double left =
          backing[2] - gloss -
          controls.GetClassicMatteDensityRaw() / 100.0 * std::max(backing[0], backing[1]);
      EXPECT_GT(left, (backing[2] - std::max(backing[0], backing[1])) / 5.0)
          << testing::PrintToString(backing) << " " << apart;
    }
  }
}

TEST_F(AutoSetupTest, GreySamplesUseTheChannelThatChangesLeast) {
  controls.SetBackingColor(20, 20, 20);
  // The distances are 0, 128 and 64. The second channel gets by with the smallest gloss: 255 / 128
  // = 1.992, so 200 is the first whole value that brings 1 - gloss * distance to 0 or below. The
  // third would need 399.
  MonoOpaqueSetup({20, 148, 84}, controls);
  EXPECT_THAT(controls.GetMonoGlossRaw(), ElementsAre(100, 200, 100));
  MonoOpaqueSetup({20, 20, 20}, controls);
  EXPECT_THAT(controls.GetMonoGlossRaw(), ElementsAre(100, 200, 100)) << "the backing itself";

  controls.ResetMonoGloss();
  // The distance is 25 / 255, so the density must reach 1 / (1 - 0.098) = 1.109, rounded up to
  // 111.
  MonoNoiseSetup({20, 45, 20}, {20, 20, 20}, controls);
  EXPECT_THAT(controls.GetMonoDensityRaw(), ElementsAre(100, 111, 100));
  controls.ResetMonoDensity();
  // At the full distance of 255 a gloss of 100 leaves 1 - 1 = 0, which no density can lift to 1.
  // The gloss itself has to give way.
  MonoNoiseSetup({0, 255, 0}, {0, 0, 0}, controls);
  EXPECT_THAT(controls.GetMonoGlossRaw(), ElementsAre(100, 49, 100)) << "no density would do";
}

// Whether the mono matte sees a colour as backing.
bool IsMonoBacking(const Triple& color, const Triple& backing, const ControlTable& controls) {
  // Every channel has to reach 1. The backing itself, at a density of 100, reaches it exactly and
  // counts. Distances are divided by 255, so this holds for 8-bit controls only.
  for (int i = 0; i < 3; ++i) {
    const double apart = std::abs(color[i] - backing[i]) / 255.0;
    if (controls.GetMonoDensityRaw()[i] / 100.0 *
            (1 - controls.GetMonoGlossRaw()[i] / 100.0 * apart) <
        1)
      return false;
  }
  return true;
}

TEST_F(AutoSetupTest, OneClickClearsNoiseOnAnyGreyBackingAndNoMore) {
  const Triple black = {0, 0, 0}, grey = {120, 122, 118}, white = {250, 250, 250};
  for (const Triple& backing : {black, grey, white}) {
    for (const int gloss : {100, 300}) {
      for (const int apart : {6, 20, 60, 110}) {
        // White has no room above it, so its samples go darker. The farthest step is 110 + 20 =
        // 130, which keeps every colour within 0 to 255.
        const int way = backing == white ? -1 : 1;
        const auto away = [&](int by) {
          return Triple{backing[0] + way * by, backing[1] + way * by / 2, backing[2] + way * by};
        };
        controls.ResetMonoDensity();
        // Set anew for each case, as the setup may lower the gloss where density alone can't do
        // it.
        controls.SetMonoGlossRaw(gloss, gloss, gloss);
        MonoNoiseSetup(away(apart), backing, controls);
        EXPECT_TRUE(IsMonoBacking(away(apart), backing, controls)) << apart << " " << gloss;
        // Only 20 steps beyond the click the colour must be kept, so a setup that simply clears
        // everything fails here.
        EXPECT_FALSE(IsMonoBacking(away(apart + 20), backing, controls)) << apart << " " << gloss;
      }
    }
  }
}

TEST_F(AutoSetupTest, ShadowRangeKeepsItsWidth) {
  // Lo takes the clicked 230 and Hi ends at 255. The second call starts from that range: Hi takes
  // the clicked 40 and Lo ends at 0.
  HoldShadowSetup(230, controls);
  EXPECT_EQ(controls.GetShadowLo(), 230);
  EXPECT_EQ(controls.GetShadowHi(), 255);
  ShadowNoiseSetup(40, controls);
  EXPECT_EQ(controls.GetShadowHi(), 40);
  EXPECT_EQ(controls.GetShadowLo(), 0);
}

TEST_F(AutoSetupTest, CleanupFollowsNoiseAndDetail) {
  // A strength of 129 at full transparency already gives 1.29, more than the 1 that is needed.
  // From 100, a haze of 127 needs 100 * 255 / 127 = 200.8, hence 201.
  controls.SetCleanUp(129);
  NoiseCleanupSetup(255, controls);
  EXPECT_EQ(controls.GetCleanUp(), 129) << "was clear already";
  controls.SetCleanUp(100);
  NoiseCleanupSetup(127, controls);
  EXPECT_EQ(controls.GetCleanUp(), 201);
  EXPECT_EQ(controls.GetCUThreshold(), 0);

  // A transparency of 0 can't be cleared by any strength, so the value stays at 100. For 51 it
  // takes 100 * 255 / 51 = 500.
  ClassicNoiseSetup(0, controls);
  EXPECT_EQ(controls.GetClassicCleanUp(), 100);
  ClassicNoiseSetup(51, controls);
  EXPECT_EQ(controls.GetClassicCleanUp(), 500);
}

TEST_F(AutoSetupTest, RestoredDetailLeavesWhatIsCleanClean) {
  for (const int haze : {200, 225, 250}) {
    controls.ResetCleanUp();
    controls.ResetCUThreshold();
    NoiseCleanupSetup(haze, controls);
    // What the cleanup leaves of the foreground: 1 keeps it whole, 0 clears it. The clamp makes a
    // cleared pixel exactly 0, so the tests for equality are sound.
    const auto left = [&](int transparency) {
      const double removed =
          (transparency - controls.GetCUThreshold()) / 255.0 * controls.GetCleanUp() / 100;
      return 1 - std::clamp(removed, 0.0, 1.0);
    };
    ASSERT_EQ(left(haze), 0);
    const double thin = left(haze - 60);
    // The stroke touches the haze and plain backing as well as the detail. Repeating it 20 times
    // shows that small losses don't add up until the haze returns.
    for (int stroke = 0; stroke < 20; ++stroke)
      DetailCleanupSetup(std::array{haze - 90, haze - 60, haze, 255}, controls);
    EXPECT_EQ(left(haze), 0);
    EXPECT_GT(left(haze - 60), thin + 0.2);
    EXPECT_GT(left(haze - 90), 0.85);
  }
}

// Haze that came back would need a stroke against noise, which would thin the hair of the second stroke again.
TEST_F(AutoSetupTest, TwoStrokesOnHairBringNoHazeBackEither) {
  controls.SetCleanUp(112);
  controls.SetCUThreshold(0);
  for (const int hair : {100, 148}) DetailCleanupSetup(std::array{hair}, controls);
  // Hair at 148 is then almost untouched. With the threshold at 147, removing 0.9 at 222 takes a
  // strength of 0.9 * 255 / 75 = 3.06, or 306, so the strength has to rise along with the
  // threshold.
  EXPECT_GE(controls.GetCUThreshold(), 147);
  EXPECT_GE((222 - controls.GetCUThreshold()) / 255.0 * controls.GetCleanUp() / 100, 0.9);
}

TEST_F(AutoSetupTest, AStrokeAlongHairBringsNoHazeBackHoweverStrongTheCleanupIs) {
  for (const int strength : {150, 300, 500}) {
    controls.SetCleanUp(strength);
    controls.SetCUThreshold(0);
    const auto left = [&](int transparency) {
      return 1 - std::clamp((transparency - controls.GetCUThreshold()) / 255.0 *
                                controls.GetCleanUp() / 100,
                            0.0, 1.0);
    };
    // The samples form two groups, hair up to 90 and backing from 200. At a strength of 500 hair
    // at 60 was gone entirely, since 60 / 255 * 5 is over 1, and must come back above 0.9.
    for (int stroke = 0; stroke < 20; ++stroke)
      DetailCleanupSetup(std::array{0, 30, 60, 90, 200, 230, 255}, controls);
    EXPECT_GT(left(60), 0.9) << strength;
    EXPECT_GT(left(90), 0.7) << strength;
    EXPECT_EQ(left(200), 0) << strength;
  }
}

TEST_F(AutoSetupTest, ClassicNoiseGoesWhereDetailWasRestored) {
  // The noise at 80 lies below the detail restored at 90, so the later stroke must win: the
  // threshold has to end below 80. The 254 leaves one step of 255 for rounding.
  ClassicDetailSetup(std::array{90}, controls);
  ClassicNoiseSetup(80, controls);
  const double threshold = controls.GetClassicCUThreshold(),
               gain = controls.GetClassicCleanUp() / 100.0;
  EXPECT_GE((80 - threshold) * gain, 254);
}

TEST_F(AutoSetupTest, WithoutBoundsTheClearRegionIsTheUsualOne) {
  for (const int grown : {1, -1}) {
    controls.ResetTolerance();
    controls.ResetOuterMatteDensity();
    // Growth never lowers a limit, so a present gloss above -1 would win over the fitted one.
    // Starting at the usual -2 lets the fit show.
    controls.SetOuterBlackGlossRaw(-2);
    // Without points the fits return 0.02, -0.02 and 1. In whole numbers that is 5, -2 and 100,
    // and Rounded tries one step in the wanted direction first, which is accepted as there is
    // nothing to get wrong.
    ColorClearRegionSetup({}, {}, {}, grown > 0, controls);
    EXPECT_THAT(controls.GetToleranceRaw(), ElementsAre(5 + grown, 5 + grown, 10));
    EXPECT_EQ(controls.GetOuterMatteDensity(), 100 - grown);
    EXPECT_EQ(controls.GetOuterBlackGlossRaw(), -2 + grown);
  }
  // A step is now 257, so 0.02 * 65535 / 257 is again 5, plus one for growth. The third tolerance
  // is passed through by the setup.
  controls.FitPixelValues(65535);
  ColorClearRegionSetup({}, {}, {}, true, controls);
  EXPECT_THAT(controls.GetToleranceRaw(), ElementsAre(6 * 257, 6 * 257, 10 * 257))
      << "in steps that settings files hold";
}

// Whether the clear region takes a colour in, by the vote of its second channel.
bool IsClear(const Triple& color, const ControlTable& controls) {
  // Builds the vote from the same controls and scales as the fit does when it counts mistakes. A
  // change to one has to be made in the other.
  const Triple backing = controls.GetBackingColorRaw();
  const ClearSide side((backing[1] + controls.GetToleranceRaw()[1]) / 255.0, backing[2] / 255.0,
                       controls.GetOuterMatteDensityRaw() / 100.0,
                       controls.GetOuterBlackGlossRaw() / 100.0);
  return side.Vote(color[1] / 255.0, color[2] / 255.0) != 0;
}

TEST_F(AutoSetupTest, TheClearRegionTellsYesFromNo) {
  const Triple backing = controls.GetBackingColor();
  const Triple yes[] = {{44, 80, 190}, {38, 75, 170}, {38, 70, 215}};
  // All of these have more of the second channel than of the first, so PointsToExclude hands every
  // one to the channel that IsClear looks at.
  const Triple no[] = {{110, 130, 150}, {60, 100, 180}, {90, 120, 220}};
  std::vector<ClearPoint> in, out;
  for (const Triple& color : yes) in.push_back({color, backing});
  for (const Triple& color : no) out.push_back({color, backing});
  ColorClearRegionSetup(in, out, in, true, controls);
  for (const Triple& color : yes)
    EXPECT_TRUE(IsClear(color, controls)) << testing::PrintToString(color);
  for (const Triple& color : no)
    EXPECT_FALSE(IsClear(color, controls)) << testing::PrintToString(color);
}

TEST_F(AutoSetupTest, NoiseOfShotAndCleanPlateTakesNoSubjectIn) {
  uint32_t random = 1;
  const auto noisy = [&](const Triple& color) {
    Triple result;
    for (int i = 0; i < 3; ++i) {
      // Unsigned overflow wraps, so the sequence is the same on every platform. The top byte is
      // used because the low bits of such a generator repeat quickly; the result is noise from -10
      // to 10.
      random = random * 1664525 + 1013904223;
      result[i] = color[i] + int(random >> 24) % 21 - 10;
    }
    return result;
  };
  const Triple backing = controls.GetBackingColor();
  std::vector<ClearPoint> in;
  for (int i = 0; i < 100; ++i) in.push_back({noisy(backing), noisy(backing)});
  // No point is given to exclude, so only the penalties in the cost of NoiseFit hold back limits
  // that would take in dark hair.
  ColorClearRegionSetup(in, {}, in, true, controls);
  EXPECT_TRUE(IsClear({backing[0], backing[1] + 10, backing[2]}, controls));
  for (const Triple& hair : {Triple{50, 35, 30}, Triple{30, 22, 20}})
    EXPECT_FALSE(IsClear(hair, controls)) << testing::PrintToString(hair);
}

// The second click makes the region smaller, but not at the cost of the first.
TEST_F(AutoSetupTest, PointsTakenInStayWhenOthersAreRemoved) {
  const Triple backing = controls.GetBackingColor();
  uint32_t random = 5;
  const auto near = [&](int value, int range) {
    random = random * 1664525 + 1013904223;
    return value + int(random >> 24) % (2 * range) - range;
  };
  int lost = 0;
  for (int i = 0; i < 300; ++i) {
    // Braces evaluate from left to right, so the channels draw their random numbers in a fixed
    // order. near(45, 8) yields 37 to 52.
    const Triple yes = {near(45, 8), near(75, 12), near(175, 20)};
    const Triple no = {near(200, 40), near(150, 40), near(90, 40)};
    controls.ResetAll();
    controls.SetRaw(Control::BackingColor, backing);
    const std::vector<ClearPoint> in = {{yes, backing}}, out = {{no, backing}};
    ColorClearRegionSetup(in, {}, in, true, controls);
    // `in` is passed again, or the fit would know nothing of the first click. The single point to
    // remove bounds both channels, since PointsToExclude keeps the closest one even if it belongs
    // to the other channel.
    ColorClearRegionSetup(in, out, out, false, controls);
    lost += !IsClear(yes, controls);
    EXPECT_FALSE(IsClear(no, controls)) << testing::PrintToString(no);
  }
  EXPECT_EQ(lost, 0);
}

TEST_F(AutoSetupTest, ShadowsStayWhenBlackClothesAreRemoved) {
  const Triple backing = controls.GetBackingColor();
  std::vector<ClearPoint> shadow, clothes;
  for (int i = 0; i < 30; ++i) {
    // Shades from 0.3 to 0.59 of the backing, slightly lifted: the first is 22, 28, 70. The
    // clothes are nearly black, so both sets are dark and differ mainly in the blue that is left.
    const auto shade = [&](int value) { return int(value * (0.3 + 0.01 * i)) + 10 + i % 3; };
    shadow.push_back({{shade(backing[0]), shade(backing[1]), shade(backing[2])}, backing});
    clothes.push_back({{2 + i % 3, 2 + i % 2, 2}, backing});
  }
  ColorClearRegionSetup(shadow, {}, shadow, true, controls);
  ColorClearRegionSetup(shadow, clothes, clothes, false, controls);
  for (const ClearPoint& point : shadow) EXPECT_TRUE(IsClear(point.color, controls));
  for (const ClearPoint& point : clothes) EXPECT_FALSE(IsClear(point.color, controls));
}

// A colour that is clear stays so when the region grows, after any earlier strokes.
TEST_F(AutoSetupTest, GrowthTakesNothingFromTheRegion) {
  const Triple backing = controls.GetBackingColor();
  // The default seed and the algorithm are fixed by the standard, so all runs see the same
  // strokes.
  std::mt19937 random;
  const auto colorNear = [&](const Triple& color) {
    Triple result;
    for (size_t i = 0; i < 3; ++i)
      result[i] = std::clamp(color[i] + int(random() % 61) - 30, 0, 255);
    return result;
  };
  std::vector<Triple> shades;  // of the backing
  for (int i = 0; i < 300; ++i) {
    const double light = 0.3 + 0.003 * i;
    shades.push_back({int(backing[0] * light) + i % 7, int(backing[1] * light) + i % 11,
                      int(backing[2] * light)});
  }
  for (int session = 0; session < 100; ++session) {
    controls.ResetAll();
    controls.SetRaw(Control::BackingColor, backing);
    std::vector<ClearPoint> yes, no;
    for (int stroke = 0; stroke < 6; ++stroke) {
      // Two strokes out of three grow the region, on average. Points pile up in `yes` and `no`
      // over the session, while only the new one is passed as the latest stroke.
      const bool grows = random() % 3;
      const ClearPoint point{grows ? shades[random() % shades.size()] : colorNear({120, 90, 80}),
                             backing};
      (grows ? yes : no).push_back(point);
      std::vector<bool> before;
      for (const Triple& shade : shades) before.push_back(IsClear(shade, controls));
      ColorClearRegionSetup(yes, no, {&point, 1}, grows, controls);
      int lost = 0;
      // Strokes that shrink the region may drop shades, so losses count only when it grows. Up to
      // 3 of the 300 shades may change sides.
      for (size_t i = 0; i < shades.size(); ++i)
        lost += grows && before[i] && !IsClear(shades[i], controls);
      EXPECT_LE(lost, 3) << session << " " << stroke;
    }
  }
}

TEST_F(AutoSetupTest, GreyBackingsAreCutHalfWay) {
  const Triple white = {255, 255, 255};
  // The density is 100 / (1 - limit) without its fraction: 166 for the limit of 0.4. The other two
  // channels get 0 + 0.02, which gives 102.
  autoPrelim({{{204, 255, 255}, white}}, {{{102, 200, 255}, white}}, true, controls);
  // 0.2 may pass, 0.6 may not: full at 0.4. The other channels keep nothing out, and take in
  // little.
  EXPECT_THAT(controls.GetMonoRotoDensity(), ElementsAre(166, 102, 102));
  // Black on white is the full distance, so the limit passes 1 and the quotient would be of no
  // use; the fixed 150 takes its place.
  autoPrelim({{{0, 0, 0}, white}}, {}, true, controls);
  EXPECT_THAT(controls.GetMonoRotoDensity(), ElementsAre(150, 150, 150));
}

}  // namespace
}  // namespace kvx
