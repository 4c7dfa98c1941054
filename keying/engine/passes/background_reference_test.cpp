#include "pass_test.h"
#include "region_spread.h"

namespace kvx {
namespace {

using testing::Each;
using testing::ElementsAre;

// The rule for two raster passes over the picture, step by step.
std::vector<int> NearestByRaster(const RegionPicture& region, std::vector<int>& distances) {
  const int width = region.image.width, height = region.image.height, far = width + height;
  std::vector<int> lineSteps(width, far), linePlace(width, -1);
  std::vector<int> places(width * height), steps(width * height);
  for (const bool down : {true, false}) {
    for (int i = 0; i < height; ++i) {
      const int y = down ? i : height - 1 - i;
      for (int& step : lineSteps) step = std::min(step + 1, far);
      for (const bool rightward : {true, false}) {
        int across = far, from = -1;
        for (int j = 0; j < width; ++j) {
          const int x = rightward ? j : width - 1 - j;
          across = std::min(across + 1, far);
          if (region.Test(x, y)) across = 0, from = y * width + x;
          if (across < lineSteps[x]) lineSteps[x] = across, linePlace[x] = from;
        }
      }
      for (int x = 0; x < width; ++x) {
        const int at = y * width + x;
        if (!down && steps[at] < lineSteps[x]) lineSteps[x] = steps[at], linePlace[x] = places[at];
        steps[at] = lineSteps[x];
        places[at] = linePlace[x];
      }
    }
  }
  distances = steps;
  return places;
}

struct RegionSpreadTest : PassTest {};

TEST_F(RegionSpreadTest, FindsTheNearestPixelOfTheRegion) {
  uint32_t random = 7;
  for (const int rarity : {3, 40, 400, 100000}) {
    RegionPicture region(130, 45);
    for (int y = 0; y < 45; ++y) {
      for (int x = 0; x < 130; ++x) {
        random = random * 1664525 + 1013904223;
        if ((random >> 8) % rarity == 0) region.Set(x, y);
      }
    }
    Words distance(130, 45, 1);
    const PassContext pass = Context(region.image);
    const RegionSpread spread(pass, region.image, distance.image);
    std::vector<int> distances;
    const std::vector<int> places = NearestByRaster(region, distances);
    for (size_t i = 0; i < places.size(); ++i) {
      ASSERT_EQ(spread.Nearest()[i], places[i]) << i << ", one in " << rarity;
      ASSERT_EQ(distance.values[i], distances[i]) << i << ", one in " << rarity;
    }
  }
}

struct BackgroundReferenceTest : PassTest {
  BackgroundReferenceTest() { controls.SetBackingColorRaw(30, 60, 200); }
};

TEST_F(BackgroundReferenceTest, TheBackingContinuesBehindTheSubject) {
  // Brighter from left to right, with a subject in the middle.
  Bytes shot(60, 20, 3), reference(60, 20, 3);
  Words distance(60, 20, 1);
  RegionPicture clear(60, 20);
  for (int y = 0; y < 20; ++y) {
    for (int x = 0; x < 60; ++x) {
      const bool subject = x >= 20 && x < 40;
      shot.SetPixel(x, y, {30, 60, uint8_t(subject ? 0 : 150 + x)});
      if (!subject) clear.Set(x, y);
    }
  }
  InterpolateBGRef(Context(shot.image), shot.image, clear.image, distance.image, reference.image);
  EXPECT_THAT(reference.Pixel(5, 5), ElementsAre(30, 60, 155)) << "clear backing stays";
  int before = 0;
  for (int x = 18; x < 42; ++x) {
    const int key = reference.Pixel(x, 10)[2];
    EXPECT_GE(key, before) << x;
    EXPECT_NEAR(key, 150 + x, 8) << x;
    before = key;
  }
}

TEST_F(BackgroundReferenceTest, WithoutClearBackingTheColourIsThatOfTheControl) {
  const Bytes shot(8, 4, 3);
  Bytes reference(8, 4, 3), shadow(8, 4, 1);
  Words distance(8, 4, 1);
  const RegionPicture clear(8, 4);
  InterpolateBGRef(Context(shot.image), shot.image, clear.image, distance.image, reference.image);
  EXPECT_THAT(reference.Pixel(3, 2), ElementsAre(30, 60, 200));
  EXPECT_THAT(distance.values, Each(12));
  ComputeShadowChannel(Context(shot.image), reference.image, shadow.image);
  EXPECT_THAT(shadow.values, Each(0));
}

TEST_F(BackgroundReferenceTest, DarkerBackingIsShadow) {
  const Bytes reference(3, KEL_RGBA, {30, 60, 200, 15, 30, 100, 0, 0, 0, 60, 60, 255});
  Bytes shadow(4, 1, 1);
  ComputeShadowChannel(Context(reference.image), reference.image, shadow.image);
  EXPECT_THAT(shadow.values, ElementsAre(0, 127, 255, 0));
}

TEST_F(BackgroundReferenceTest, ACleanPlateLendsItsDetail) {
  // The plate's backing has a dark seam; the light on the shot is half of that on the plate.
  const Bytes plate(3, KEL_RGBA, {40, 80, 200, 20, 40, 100, 0, 0, 0});
  const Bytes smooth(3, KEL_RGBA, {40, 80, 200, 40, 80, 200, 0, 0, 0});
  Bytes reference(3, KEL_RGBA, {20, 40, 100, 20, 40, 100, 20, 40, 100}), shadow(1, 0, {9, 9, 9});
  FinalBGRef(Context(plate.image), plate.image, smooth.image, reference.image, shadow.image);
  EXPECT_THAT(reference.values, ElementsAre(20, 40, 100, 10, 20, 50, 20, 40, 100));
  EXPECT_THAT(shadow.values, ElementsAre(127, 127, 9));
}

}  // namespace
}  // namespace kvx
