/*
 * Runs CleanupPass on three equal colours whose mattes are opaque, nearly clear and clear, and
 * checks how much foreground and matte it takes away.
 */
#include "pass_test.h"

namespace kvx {
namespace {

using testing::ElementsAre;

struct CleanupTest : PassTest {
  void Clean() {
    CleanupPass(Context(shot.image), shot.image, matte.image, output.image, outputMatte.image);
  }

  const Bytes shot{3, KEL_RGBA, {200, 100, 50, 200, 100, 50, 200, 100, 50}};
  const Bytes matte{1, 0, {255, 25, 0}};
  Bytes output{3, 1, 3}, outputMatte{3, 1, 1};
};

TEST_F(CleanupTest, NearlyTransparentPixelsFade) {
  Clean();
  // The second pixel's transparency is 230, so 200 * 25 / 255 = 19.6 is left of its red, cut to
  // 19.
  EXPECT_THAT(output.values, ElementsAre(200, 100, 50, 19, 9, 4, 0, 0, 0));
  EXPECT_THAT(outputMatte.values, ElementsAre(255, 3, 0));
}

TEST_F(CleanupTest, GainAndThresholdDecideHowMuch) {
  controls.SetCleanUpRaw(0);
  Clean();
  EXPECT_EQ(output.values, shot.values);
  EXPECT_EQ(outputMatte.values, matte.values);
  controls.SetCleanUpRaw(100);
  controls.SetCUThresholdRaw(255);
  Clean();
  EXPECT_EQ(output.values, shot.values);
  // Of the transparency 230, 102 lies above the threshold; 102 * 25 / 255 = 10 is added to it, and
  // 255 - 240 = 15.
  controls.SetCUThresholdRaw(128);
  Clean();
  EXPECT_THAT(outputMatte.values, ElementsAre(255, 15, 0));
}

TEST_F(CleanupTest, TransparencyGrowsIntoTheSubject) {
  controls.SetCUShrinkRaw(5);
  Clean();
  // Half of the way from 230 to 255.
  EXPECT_THAT(output.Pixel(1, 0), ElementsAre(10, 5, 2));
}

}  // namespace
}  // namespace kvx
