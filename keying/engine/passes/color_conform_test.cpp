/*
 * Checks the colour pass on grey ramps, a few chosen colours and random ones, and checks
 * AutoConformColors, which sets the sliders from a pair of samples. The pass only queues its rows,
 * so each run must be followed by workers.Finish() before the output is read. The sliders are
 * shared by the whole test, and each run takes them as they stand.
 */
#include <numeric>

#include "conform.h"
#include "pass_test.h"

namespace kvx {
namespace {

using testing::ElementsAre;

struct ColorConformTest : PassTest {
  // A grey ramp before a matte of the given opacity.
  std::vector<uint8_t> Ramp(uint8_t opacity) {
    Bytes ramp(256, 1, 3), matte(256, 1, 1), output(256, 1, 3);
    for (int i = 0; i < 256; ++i) ramp.SetPixel(i, 0, {uint8_t(i), uint8_t(i), uint8_t(i)});
    matte.Fill({opacity});
    ColorConformPass(Context(ramp.image), ramp.image, matte.image, output.image);
    // Without this the rows might still be unwritten when they are read below, and the pictures
    // would be destroyed under the workers.
    workers.Finish();
    std::vector<uint8_t> green(256);
    // Green stands for all three, which is why the tests of curves may set only the middle value
    // of a slider.
    for (int i = 0; i < 256; ++i) green[i] = output.Pixel(i, 0)[1];
    return green;
  }
};

TEST_F(ColorConformTest, FactorySettingsChangeNothing) {
  std::vector<uint8_t> same(256);
  std::iota(same.begin(), same.end(), 0);
  // From fully clear to fully opaque; 1 and 100 give fractions of clearness, which mustn't cost a
  // level either.
  for (const int opacity : {0, 1, 100, 255}) EXPECT_EQ(Ramp(opacity), same) << opacity;
}

TEST_F(ColorConformTest, CurvesStretchLiftAndBend) {
  // Levels are per cent: 50 takes 100 to 50, and 200 takes it to 200, while 200 would become 400
  // and is cut to 255.
  controls.SetLevelRaw(100, 50, 100);
  EXPECT_EQ(Ramp(255)[100], 50);
  controls.SetLevelRaw(100, 200, 100);
  EXPECT_EQ(Ramp(255)[100], 200);
  EXPECT_EQ(Ramp(255)[200], 255);
  controls.SetLevelRaw(100, 100, 100);
  // Twenty per cent of 255 is 51. Black goes back to 0 before the bend is tried, so that the bend
  // is seen alone.
  controls.SetBlackRaw(0, 20, 0);
  EXPECT_EQ(Ramp(255)[0], 51);
  controls.SetBlackRaw(0, 0, 0);
  // 0.17 of 255 is 43.35, hence pixel 43 below. A bend must leave white where it is.
  controls.SetGammaRaw(0, 50, 0);
  // The curve goes through one half at 0.5 - 0.33.
  EXPECT_NEAR(Ramp(255)[43], 127, 1);
  EXPECT_EQ(Ramp(255)[255], 255);
}

// Each output ramp must never fall from one grey to the next. Equal neighbours are allowed, since
// strong settings cut many greys to black or white.
TEST_F(ColorConformTest, NoSlidersMakeBrightPixelsDarkerThanOthers) {
  for (const int black : {-100, -40, 0, 40, 100}) {
    for (const int level : {0, 40, 100, 130, 200}) {
      for (const int gamma : {-100, -40, 0, 40, 100}) {
        controls.SetBlackRaw(0, black, 0);
        controls.SetLevelRaw(100, level, 100);
        controls.SetGammaRaw(0, gamma, 0);
        for (const int opacity : {128, 255})
          EXPECT_TRUE(std::ranges::is_sorted(Ramp(opacity)))
              << black << " " << level << " " << gamma;
      }
    }
  }
}

TEST_F(ColorConformTest, HueSaturationAndBrightness) {
  const Bytes shot(3, KEL_RGBA, {200, 100, 50, 0, 255, 40, 90, 90, 90});
  const Bytes matte(1, 0, {255, 255, 255});
  Bytes output(3, 1, 3);
  const auto run = [&](int hue, int saturation, int brightness) {
    controls.SetHueRaw(hue);
    controls.SetSaturationRaw(saturation);
    controls.SetBrightnessRaw(brightness);
    ColorConformPass(Context(shot.image), shot.image, matte.image, output.image);
    workers.Finish();
    return output.values;
  };
  // A hue of 600 is a full turn, so the 200 below is a third of one: red's value goes to green,
  // green's to blue and blue's to red.
  EXPECT_EQ(run(600, 0, 0), shot.values) << "a full turn";
  EXPECT_EQ(run(-600, 0, 0), shot.values);
  EXPECT_THAT(run(200, 0, 0), ElementsAre(50, 200, 100, 40, 0, 255, 90, 90, 90));
  // Without saturation, the components rise to the largest of the pixel, so 200, 100, 50 becomes
  // 200 throughout. The grey pixel has nothing to lose.
  EXPECT_THAT(run(0, -10000, 0), ElementsAre(200, 200, 200, 255, 255, 255, 90, 90, 90));
  // Twice as bright, counted from -1.
  EXPECT_THAT(run(0, 0, 69), ElementsAre(255, 200, 100, 0, 255, 80, 180, 180, 180));
}

TEST_F(ColorConformTest, AFullTurnChangesNoColour) {
  controls.SetHueRaw(600);
  Words shot(100, 40, 3), matte(100, 40, 1), output(100, 40, 3);
  uint32_t random = 1;
  // A fixed seed gives the same colours in every run. The upper half of the number is kept, and
  // the overflow of the unsigned product just wraps.
  for (uint16_t& value : shot.values) value = (random = random * 1664525 + 1013904223) >> 16;
  matte.Fill({65535});
  ColorConformPass(Context(shot.image), shot.image, matte.image, output.image);
  workers.Finish();
  // Equality is strict: the pass cuts fractions when it stores, so a result a hair below a whole
  // number would come out one level lower.
  EXPECT_EQ(output.values, shot.values);
}

TEST_F(ColorConformTest, OnePairOfSamplesMovesTheNearestPartOfTheCurve) {
  const struct {
    int from, to;
    int black, level, gamma;           // before
    int newBlack, newLevel, newGamma;  // after
  } cases[] = {
      {100, 100, 0, 100, 0, 0, 100, 0},     // nothing to do
      {230, 0, 39, 108, 22, -90, 108, 22},  // both ends: neither comes there alone
      {20, 60, 0, 100, 0, 21, 83, 0},       // the black end: its way to white gets longer
      {204, 102, 0, 100, 0, 0, 50, 0},      // the white end, where a bend would cut dark ones off
      {140, 120, 0, 100, 0, 0, 100, -12},   // the bend
  };
  // AutoConformColors starts from the sliders as they are, so each case sets them first. For 204
  // to 102 half is needed, and the level drops from 100 to 50.
  for (const auto& c : cases) {
    controls.SetFGSampleRaw(c.from, c.from, c.from);
    controls.SetBGSampleRaw(c.to, c.to, c.to);
    controls.SetBlackRaw(c.black, c.black, c.black);
    controls.SetLevelRaw(c.level, c.level, c.level);
    controls.SetGammaRaw(c.gamma, c.gamma, c.gamma);
    AutoConformColors(controls);
    EXPECT_EQ(controls.GetBlackRaw()[1], c.newBlack) << c.from;
    EXPECT_EQ(controls.GetLevelRaw()[1], c.newLevel) << c.from;
    EXPECT_EQ(controls.GetGammaRaw()[1], c.newGamma) << c.from;
  }
}

TEST_F(ColorConformTest, MatchedColoursMatch) {
  for (int from = 0; from < 256; from += 15) {
    for (int to = 0; to < 256; to += 15) {
      // Back to the start for every pair, or the sliders found for the last pair would be the
      // starting point of this one.
      controls.ResetBlack();
      controls.ResetLevel();
      controls.ResetGamma();
      controls.SetFGSampleRaw(from, from, from);
      controls.SetBGSampleRaw(to, to, to);
      AutoConformColors(controls);
      // Sliders move in whole steps, and one per cent of 255 is already 2.55 levels, so an exact
      // hit can't be expected.
      EXPECT_NEAR(Ramp(255)[from], to, 3) << from;
    }
  }
}

// A logarithm of deeper pixels has other steps.
TEST_F(ColorConformTest, HuesTurnAlikeWithEightAndSixteenBits) {
  const Bytes shot(3, KEL_RGBA, {200, 20, 0, 0, 90, 10, 149, 31, 218}),
      matte(1, 0, {255, 255, 255});
  Words deepShot(3, 1, 3), deepMatte(3, 1, 1), deepOutput(3, 1, 3);
  Bytes output(3, 1, 3);
  for (size_t i = 0; i < 9; ++i) deepShot.values[i] = uint16_t(shot.values[i] * 257);
  deepMatte.Fill({65535});
  // The turn of -49 must stay last: the black set for it remains in force and would change the
  // other hues.
  for (const int hue : {30, 100, -50, -49}) {
    controls.SetHueRaw(hue);
    if (hue == -49) controls.SetBlackRaw(19, -12, -27);  // leaves fractions of a level
    ColorConformPass(Context(shot.image), shot.image, matte.image, output.image);
    ColorConformPass(Context(deepShot.image), deepShot.image, deepMatte.image, deepOutput.image);
    workers.Finish();
    for (size_t i = 0; i < 9; ++i)
      EXPECT_NEAR(output.values[i], deepOutput.values[i] / 257.0, 2) << hue << " " << i;
  }
}

}  // namespace
}  // namespace kvx
