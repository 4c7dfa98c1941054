/*
 * Runs ComputeClearRegion on small pictures and compares the region, read back with '#' for a
 * clear pixel and '.' for any other, with the expected text. The fixture starts from a blue
 * backing without tolerance, shrinking or islands. A setting stays in force until the same test
 * replaces it, so the order of the expectations matters.
 */
#include "pass_test.h"

namespace kvx {
namespace {

struct ClearRegionTest : PassTest {
  ClearRegionTest() {
    controls.SetBackingColorRaw(30, 60, 200);
    controls.SetToleranceRaw(0, 0, 0);
    controls.SetOuterShrinkRaw(0);
    controls.SetIslands(0);
  }

  // The region of the first row as text.
  template <typename T>
  std::string Find(const Picture<T>& shot, const KelImg* plate = nullptr,
                   const KelImg* holdout = nullptr) {
    RegionPicture clear(shot.image.width, shot.image.height);
    KelImg crude = clear.image;
    crude.order = 0x04;
    ComputeClearRegion(Context(shot.image), shot.image, plate, holdout, clear.image, crude);
    std::string text;
    for (int x = 0; x < shot.image.width; ++x) text += clear.Test(x, 0) ? '#' : '.';
    return text;
  }

  // Clean backing, then a little redder, darker and redder, brighter; subject and black.
  const Bytes shot{
      3, KEL_RGBA, {30, 60, 200, 34, 60, 200, 15, 28, 100, 35, 62, 240, 200, 150, 90, 0, 0, 0}};
};

TEST_F(ClearRegionTest, ToleranceDecidesWhatIsClear) {
  // Even without tolerance the fourth pixel passes, though its blue is 40 above the backing's.
  // Tolerance then adds the second, 4 redder, and the third, close to half the backing: 15, 30,
  // 100.
  EXPECT_EQ(Find(shot), "#..#..");
  controls.SetToleranceRaw(5, 5, 10);
  EXPECT_EQ(Find(shot), "####..");
  controls.SetOuterMatteDensityRaw(200);
  controls.SetOuterMatteDensity2Raw(200);
  controls.SetOuterBlackGlossRaw(20);
  controls.SetOuterBlackGloss2Raw(20);
  EXPECT_EQ(Find(shot), "####.#") << "gloss takes black for a shadow of the backing";
}

TEST_F(ClearRegionTest, NearlyBlackPixelsHaveNoHue) {
  controls.SetToleranceRaw(5, 5, 10);
  // The third pixel is nearly a tenth of the backing, 3, 6, 20, and still isn't clear; the fourth,
  // about 0.15 of it, is.
  EXPECT_EQ(Find(Bytes(3, KEL_RGBA, {0, 0, 2, 0, 1, 10, 2, 5, 20, 4, 8, 30})), "...#");
}

TEST_F(ClearRegionTest, DeepPixelsAreJudgedAlike) {
  Words deep(6, 1, 3);
  // A factor of 257 takes 255 to 65535, so picture, backing and tolerance keep their proportions
  // and the answer stays that of 8 bits.
  for (size_t i = 0; i < deep.values.size(); ++i) deep.values[i] = shot.values[i] * 257;
  controls.SetBackingColorRaw(30 * 257, 60 * 257, 200 * 257);
  controls.SetToleranceRaw(5 * 257, 5 * 257, 10 * 257);
  EXPECT_EQ(Find(deep), "####..");
  controls.SetCleanPlate(1);
  EXPECT_EQ(Find(deep, &deep.image), "#####.") << "what the clean plate shows is backing";
}

TEST_F(ClearRegionTest, ACleanPlateTellsWhatIsBacking) {
  const Bytes plate(3, KEL_RGBA,
                    {30, 60, 200, 34, 60, 200, 30, 60, 200, 35, 62, 240, 30, 60, 200, 30, 60, 200});
  controls.SetToleranceRaw(5, 5, 10);
  controls.SetCleanPlate(1);
  EXPECT_EQ(Find(shot, &plate.image), "####..");
}

TEST_F(ClearRegionTest, HeldOutPixelsAreNeverClear) {
  // A holdout of 1 out of 255 is enough.
  const Bytes holdout(1, 0, {1, 0, 0, 0, 0, 0});
  controls.SetToleranceRaw(5, 5, 10);
  EXPECT_EQ(Find(shot, nullptr, &holdout.image), ".###..");
}

TEST_F(ClearRegionTest, GreyBackingsGoByDistance) {
  controls.SetMono(4);
  controls.SetBackingColorRaw(100, 100, 100);
  // The second pixel is off by 4, 0 and 3, the third by 20 in blue alone. Being brighter doesn't
  // excuse it here, as it does with a coloured backing.
  const Bytes grey(3, KEL_RGBA, {100, 100, 100, 104, 100, 97, 100, 100, 120});
  EXPECT_EQ(Find(grey), "#..");
  controls.SetToleranceRaw(5, 5, 5);
  EXPECT_EQ(Find(grey), "##.");
}

TEST_F(ClearRegionTest, IslandsGoAndEdgesShrink) {
  Bytes wide(30, 9, 3);
  wide.Fill({30, 60, 200});
  for (int y = 0; y < 9; ++y)
    for (int x = 10; x < 20; ++x) wide.SetPixel(x, y, {200, 150, 90});
  // A hole of one pixel in the subject, and below it specks of subject in the backing, three of
  // them on the frame's border. Removing islands must take both kinds.
  wide.SetPixel(15, 4, {30, 60, 200});
  for (const auto& [x, y] : {std::pair{5, 4}, {0, 4}, {25, 0}, {29, 8}})
    wide.SetPixel(x, y, {200, 150, 90});
  const auto row = [&](int y) {
    RegionPicture clear(30, 9);
    KelImg crude = clear.image;
    crude.order = 0x04;
    ComputeClearRegion(Context(wide.image), wide.image, nullptr, nullptr, clear.image, crude);
    std::string text;
    for (int x = 0; x < 30; ++x) text += clear.Test(x, y) ? '#' : '.';
    return text;
  };
  EXPECT_EQ(row(4), ".####.####.....#....##########");
  controls.SetIslands(8);
  EXPECT_EQ(row(4), "##########..........##########");
  for (const int edge : {0, 8}) EXPECT_EQ(row(edge), row(4));
  // The region loses columns 8, 9, 20 and 21 beside the subject, but nothing at the frame's edges.
  controls.SetOuterShrinkRaw(2);
  EXPECT_EQ(row(4), "########..............########");
}

}  // namespace
}  // namespace kvx
