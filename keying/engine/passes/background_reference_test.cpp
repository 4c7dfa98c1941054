/*
 * Checks the search for the nearest pixel of a region against a plain search through all marked
 * pixels, then the passes that fill, shade and detail the background reference. The search runs on
 * random pictures and on their mirror images, which also shows how it decides between pixels
 * equally near. The passes run on small 8-bit pictures whose results can be worked out by hand
 * from the fixture's backing colour.
 */
#include <random>

#include "pass_test.h"
#include "region_spread.h"

namespace kvx {
namespace {

using testing::Each;
using testing::ElementsAre;

struct RegionSpreadTest : PassTest {};

TEST_F(RegionSpreadTest, FindsTheNearestPixelOfTheRegionAlsoInAMirror) {
  constexpr int kWidth = 130, kHeight = 44;
  struct Point {
    int x, y;
  };
  std::mt19937 random;
  // From one pixel in 3 to next to none: of 5720 pixels, a rarity of 100000 most likely marks no
  // pixel, which is the case of an empty region.
  for (const int rarity : {3, 40, 400, 100000}) {
    RegionPicture region(kWidth, kHeight), mirrored(kWidth, kHeight);
    std::vector<Point> marked;
    for (int i = 0; i < kWidth * kHeight; ++i) {
      if (random() % rarity) continue;
      const Point at{i % kWidth, i / kWidth};
      marked.push_back(at);
      region.Set(at.x, at.y);
      mirrored.Set(kWidth - 1 - at.x, at.y);
    }
    Words distance(kWidth, kHeight, 1);
    const PassContext pass = Context(region.image);
    const auto nearest = [&](const RegionPicture& picture) {
      const RegionSpread spread(pass, picture.image, distance.image);
      return std::vector<int>(spread.Nearest(), spread.Nearest() + kWidth * kHeight);
    };
    // The mirror goes first: both searches write the same distance image, and the checks below
    // need that of the region itself.
    const std::vector<int> inMirror = nearest(mirrored), places = nearest(region);
    for (int i = 0; i < kWidth * kHeight; ++i) {
      // Distances are counted in steps along rows and columns, not as the crow flies.
      const auto distanceTo = [&](const Point& at) {
        return std::abs(at.x - i % kWidth) + std::abs(at.y - i / kWidth);
      };
      // What the search reports for an empty region, here 174. Two pixels of the picture are at
      // most 129 + 43 = 172 apart.
      int least = kWidth + kHeight;
      for (const Point& at : marked) least = std::min(least, distanceTo(at));
      ASSERT_EQ(distance.values[i], least) << i << ", one in " << rarity;
      ASSERT_EQ(places[i] < 0, marked.empty());
      if (marked.empty()) continue;
      ASSERT_TRUE(region.Test(places[i] % kWidth, places[i] / kWidth));
      ASSERT_EQ(distanceTo({places[i] % kWidth, places[i] / kWidth}), least);
      // Place 133 is column 3 of row 1; its mirror is 133 + 129 - 6 = 256, column 126 of the same
      // row.
      const auto mirror = [](int place) { return place + kWidth - 1 - 2 * (place % kWidth); };
      // Stricter than the distance: of several nearest pixels, the search must choose the mirrored
      // one too.
      ASSERT_EQ(mirror(inMirror[size_t(mirror(i))]), places[i]) << i << ", one in " << rarity;
    }
  }
}

TEST_F(RegionSpreadTest, OfTwoPixelsAsNearTheOuterOneWins) {
  RegionPicture region(9, 1);
  for (const int x : {1, 3, 5, 7}) region.Set(x, 0);
  Words distance(9, 1, 1);
  const PassContext pass = Context(region.image);
  const RegionSpread spread(pass, region.image, distance.image);
  // Columns 1 and 3 are both one step away, and the one closer to the picture's edge is taken; for
  // column 6 that is 7, not 5.
  EXPECT_EQ(spread.Nearest()[2], 1);
  EXPECT_EQ(spread.Nearest()[6], 7);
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
    // The nearest colour alone would fail here: column 29 would take 169 from column 19, which is
    // 10 below the 179 that the slope has there.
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
  // Width plus height, as no pixel is clear.
  EXPECT_THAT(distance.values, Each(12));
  ComputeShadowChannel(Context(shot.image), reference.image, shadow.image);
  EXPECT_THAT(shadow.values, Each(0));
}

TEST_F(BackgroundReferenceTest, DarkerBackingIsShadow) {
  const Bytes reference(3, KEL_RGBA, {30, 60, 200, 15, 30, 100, 0, 0, 0, 60, 60, 255});
  Bytes shadow(4, 1, 1);
  ComputeShadowChannel(Context(reference.image), reference.image, shadow.image);
  // The sums are 290, 145, 0 and 375, against 290 for the backing: the last is brighter and has no
  // shadow.
  EXPECT_THAT(shadow.values, ElementsAre(0, 127, 255, 0));
}

TEST_F(BackgroundReferenceTest, ACleanPlateLendsItsDetail) {
  // The plate's backing has a dark seam; the light on the shot is half of that on the plate.
  const Bytes plate(3, KEL_RGBA, {40, 80, 200, 20, 40, 100, 0, 0, 0});
  const Bytes smooth(3, KEL_RGBA, {40, 80, 200, 40, 80, 200, 0, 0, 0});
  Bytes reference(3, KEL_RGBA, {20, 40, 100, 20, 40, 100, 20, 40, 100}), shadow(1, 0, {9, 9, 9});
  FinalBGRef(Context(plate.image), plate.image, smooth.image, reference.image, shadow.image);
  // In the seam the plate has half of its interpolation, so 20, 40, 100 is halved. The last pixel,
  // where the interpolation is black, keeps its colour.
  EXPECT_THAT(reference.values, ElementsAre(20, 40, 100, 10, 20, 50, 20, 40, 100));
  // The seam doesn't show in the shadow, and the last pixel keeps its 9.
  EXPECT_THAT(shadow.values, ElementsAre(127, 127, 9));
}

}  // namespace
}  // namespace kvx
