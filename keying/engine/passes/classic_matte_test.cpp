/*
 * Puts small images through ClassicRender and pins the exact matte and colours. Render sets the
 * colour match, runs the pass and leaves the results in colors and matte, so each call replaces
 * what the one before it gave. Controls changed in a test stay in force for its later renders.
 */
#include "pass_test.h"

namespace kvx {
namespace {

using testing::ElementsAre;

struct ClassicMatteTest : PassTest {
  ClassicMatteTest() { controls.SetBackingColorRaw(30, 60, 200); }

  // A colour match that changes nothing makes it run step by step.
  void Render(const Bytes& shot, bool fast, const KelImg* cleanPlate = nullptr,
              const KelImg* garbage = nullptr, const KelImg* holdout = nullptr) {
    Bytes output(shot.image.width, shot.image.height, 3),
        opacity(shot.image.width, shot.image.height, 1);
    const ClassicImages images{shot.image, cleanPlate,     nullptr,     garbage,
                               holdout,    &opacity.image, output.image};
    controls.SetColorConform(!fast);
    ClassicRender(Context(shot.image), images);
    colors = output.values;
    matte = opacity.values;
  }

  // The first pixel is the backing colour and the second exactly half of it, which puts the
  // second's clearness at 127.5, between two whole levels.
  const Bytes shot{3, KEL_RGBA, {30,  60, 200, 15,  30,  100, 200, 150, 90, 110, 100,
                                 150, 60, 80,  170, 255, 255, 255, 90,  60, 160}};
  std::vector<uint8_t> colors, matte;
};

TEST_F(ClassicMatteTest, BothRendersKeyAlike) {
  Render(shot, true);
  EXPECT_THAT(matte, ElementsAre(0, 127, 255, 195, 91, 255, 150));
  // In the fourth pixel 255 - 195 = 60 is clear, so red loses 30 * 60 / 255, about 7, and green
  // about 14: 110 and 100 become 102 and 85. Blue ends at 95, lower than the 103 that such a
  // subtraction leaves.
  const std::vector<uint8_t> expected = {0,  0,  0,  0,  0,   0,   200, 150, 90, 102, 85,
                                         95, 40, 41, 41, 255, 255, 255, 77,  35, 61};
  EXPECT_EQ(colors, expected);
  Render(shot, false);
  EXPECT_THAT(matte, ElementsAre(0, 128, 255, 195, 92, 255, 150))
      << "clearness is cut to a component";
  EXPECT_EQ(colors, expected);
}

TEST_F(ClassicMatteTest, ControlsShapeMatteAndSpill) {
  controls.SetClassicMatteDensityRaw(120);
  controls.SetClassicBlackGlossRaw(10);
  controls.SetClassicWarmDensityRaw(70);
  controls.SetClassicCoolDensityRaw(40);
  controls.SetClassicVeilingRaw(100, 50, 80);
  controls.SetClassicWhiteBalanceRaw(110);
  controls.SetClassicGrayBalanceRaw(30);
  controls.SetClassicBlackBalanceRaw(20);
  controls.SetClassicGate1Raw(60);
  controls.SetClassicGate2Raw(0);
  controls.SetClassicReflectedRaw(100, 50, 180);
  Render(shot, true);
  EXPECT_THAT(matte, ElementsAre(0, 121, 255, 213, 99, 255, 164));
  EXPECT_THAT(colors, ElementsAre(3, 29, 35, 9, 12, 1, 200, 150, 90, 126, 91, 88, 51, 59, 54, 255,
                                  255, 255, 98, 46, 73));
}

TEST_F(ClassicMatteTest, ACleanPlateReplacesTheBackingColour) {
  // The second and the last plate pixels equal the shot, so these two become fully clear instead
  // of 127 and 150.
  const Bytes plate(3, KEL_RGBA, {30,  60, 200, 15,  30, 100, 30,  60, 200, 30, 60,
                                  200, 30, 60,  200, 30, 60,  200, 90, 60,  160});
  Render(shot, true, &plate.image);
  EXPECT_THAT(matte, ElementsAre(0, 0, 255, 195, 91, 255, 0));
}

TEST_F(ClassicMatteTest, GarbageAndHoldoutHaveTheLastWord) {
  // Garbage of 0 forces the matte to 0. Holdout is a floor for the matte: 91 rises to 100, while
  // 127 stays.
  const Bytes garbage(1, 0, {255, 255, 0, 255, 255, 255, 255});
  const Bytes holdout(1, 0, {255, 100, 0, 100, 100, 0, 0});
  Render(shot, true, nullptr, &garbage.image, &holdout.image);
  EXPECT_THAT(matte, ElementsAre(255, 127, 0, 195, 100, 255, 150));
  EXPECT_THAT(std::vector(colors.begin(), colors.begin() + 9),
              ElementsAre(30, 60, 200, 0, 0, 0, 0, 0, 0));
  Render(shot, false, nullptr, &garbage.image, &holdout.image);
  EXPECT_THAT(matte, ElementsAre(255, 128, 0, 195, 100, 255, 150));
}

TEST_F(ClassicMatteTest, ShrinkAndBlurFollowTheTrims) {
  Bytes block(30, 30, 3);
  block.Fill({30, 60, 200});
  for (int y = 8; y < 22; ++y)
    for (int x = 8; x < 22; ++x) block.SetPixel(x, y, {200, 150, 90});
  const auto at = [&](int x, int y) { return matte[y * 30 + x]; };

  // 35 means 3.5 pixels, halfway between windows of 3 and 4. The nearest clear row is 7: both
  // windows reach it from row 10, only the larger from row 11, neither from row 12.
  controls.SetClassicShrinkRaw(35);
  Render(block, false);
  EXPECT_EQ(at(15, 10), 0);
  EXPECT_EQ(at(15, 11), 128) << "half a pixel";
  EXPECT_EQ(at(15, 12), 255);
  EXPECT_EQ(at(18, 15), 128);

  // With the left trim alone still on, the windows reach only toward smaller x. From column 11
  // just the larger one touches the clear column 7.
  controls.SetTrimTop(0);
  controls.SetTrimRight(0);
  controls.SetTrimBottom(0);
  Render(block, false);
  EXPECT_EQ(at(15, 8), 255);
  EXPECT_EQ(at(21, 15), 255);
  EXPECT_EQ(at(11, 15), 128);

  controls.SetClassicShrinkRaw(0);
  controls.SetClassicBlurRaw(1);
  Render(block, false);
  // The square of 3 by 3 around column 7 holds three subject pixels of nine, and 255 / 3 = 85;
  // around column 8 it holds six.
  EXPECT_EQ(at(7, 15), 85);
  EXPECT_EQ(at(8, 15), 170);
  // Clearness is averaged and cut first, 2040 / 9 to 226, so the matte is 29 and not 255 / 9 = 28.
  EXPECT_EQ(at(7, 7), 255 - 255 * 8 / 9);
  EXPECT_EQ(at(15, 15), 255);
  EXPECT_EQ(colors[(15 * 30 + 15) * 3], 200);
  EXPECT_THAT(std::vector(&colors[(15 * 30 + 7) * 3], &colors[(15 * 30 + 8) * 3]),
              ElementsAre(66, 50, 30));
}

TEST_F(ClassicMatteTest, ATraceOfClearnessBlursNoSubjectInDeepPixels) {
  constexpr uint16_t kStep = 257;  // a level of 8 bits
  controls.SetBackingColorRaw(30 * kStep, 60 * kStep, 200 * kStep);
  controls.SetClassicBlurRaw(1);
  const auto leftOf = [&](uint16_t blue) {
    const Words row(3, KEL_RGBA,
                    {200 * kStep, 150 * kStep, 90 * kStep, 100 * kStep, 100 * kStep, blue,
                     100 * kStep, 100 * kStep, 100 * kStep});
    const Words output(3, 1, 3), opacity(3, 1, 1);
    ClassicRender(Context(row.image), {.foreground = row.image,
                                       .cleanPlate = nullptr,
                                       .background = nullptr,
                                       .garbage = nullptr,
                                       .holdout = nullptr,
                                       .matte = &opacity.image,
                                       .output = output.image});
    return output.values[0] / kStep;
  };
  // Here blue leads by 100, less than one 8-bit level of 257, so the grey neighbour must not pull
  // the subject's red below 200.
  EXPECT_EQ(leftOf(100 * kStep + 100), 200);
  EXPECT_LT(leftOf(120 * kStep), 180);
}

TEST_F(ClassicMatteTest, OutputsForHostsThatWantOneImage) {
  const Bytes background(3, KEL_RGBA, {10, 20, 30, 10, 20, 30, 10, 20, 30, 10, 20,
                                       30, 10, 20, 30, 10, 20, 30, 10, 20, 30});
  const auto render = [&](int channels, int choice, const KelImg* behind) {
    controls.SetOutBuff(choice);
    Bytes output(7, 1, channels);
    const ClassicImages images{shot.image, nullptr, behind,      nullptr,
                               nullptr,    nullptr, output.image};
    ClassicRender(Context(shot.image), images);
    return output.Pixel(3, 0);
  };
  EXPECT_THAT(render(4, 15, nullptr), ElementsAre(102, 85, 95, 195));
  EXPECT_THAT(render(3, 15, nullptr), ElementsAre(102, 85, 95));
  EXPECT_THAT(render(4, 16, nullptr), ElementsAre(195, 195, 195, 255));
  EXPECT_THAT(render(3, 16, nullptr), ElementsAre(195, 195, 195));
  // The background is added by clearness to colours already cut: 102 + 10 * 60 / 255 = 104.4,
  // which is cut to 104.
  EXPECT_THAT(render(4, 23, &background.image), ElementsAre(104, 89, 102, 255));
}

}  // namespace
}  // namespace kvx
