/*
 * Checks how the matte and the processed foreground come out of small hand-made pictures, and how
 * levels are stretched. The fixture's Pull runs the pass with whatever the controls hold at that
 * moment and leaves both results as plain numbers, so a test sets its controls, pulls, and then
 * reads them. Many of the expected bytes can be worked out by hand from the rules in matte_rows.h.
 * The last part needs no fixture: it compares LevelStretch with a slow version of its rule.
 */
#include "level_stretch.h"
#include "pass_test.h"

namespace kvx {
namespace {

using testing::Each;
using testing::ElementsAre;

// PassTest's constructor has already reset the controls, so these two settings go on top of the
// factory ones. The backing's own channel comes last in the raw colour: red 30, green 60, blue
// 200.
struct MainMatteTest : PassTest {
  MainMatteTest() {
    controls.SetBackingColorRaw(30, 60, 200);
    controls.SetKernelRadiusRaw(0);
  }

  // The foreground takes the channels and order of the shot, so `processed` is laid out like the
  // shot, while `matte` has one number a pixel. The next Pull overwrites both.
  template <typename T>
  void Pull(const Picture<T>& shot, const Picture<T>& reference, const KelImg* clear = nullptr) {
    const int width = shot.image.width, height = shot.image.height;
    Picture<T> foreground(width, height, shot.image.channels, shot.image.order);
    Picture<T> opacity(width, height, 1);
    ComputeMatteAndPFG(Context(shot.image), shot.image, reference.image, clear, foreground.image,
                       opacity.image);
    workers.Finish();
    processed.assign(foreground.values.begin(), foreground.values.end());
    matte.assign(opacity.values.begin(), opacity.values.end());
  }

  std::vector<int> processed, matte;
};

TEST_F(MainMatteTest, ColoursGetTheirShareOfTheBacking) {
  // Clean backing, its shadow, an opaque subject, two mixtures, white and black.
  const Bytes shot(3, KEL_RGBA, {30,  60, 200, 15,  30,  100, 200, 150, 90, 110, 100,
                                 150, 60, 80,  170, 255, 255, 255, 0,   0,  0});
  Pull(shot, shot);
  // The shadow has half the backing's colour: its level of 127.5 is cut to 127, which leaves a
  // matte of 255 - 127 = 128.
  EXPECT_THAT(matte, ElementsAre(0, 128, 255, 195, 92, 255, 255));
  // Shares are rounded up before they are taken off. The second mixture has level 163, so the
  // backing's shares are 19.2, 38.4 and 127.8; 60, 80, 170 loses 20, 39 and 128 and becomes 40,
  // 41, 42.
  EXPECT_THAT(processed, ElementsAre(0, 0, 0, 0, 0, 0, 200, 150, 90, 102, 85, 102, 40, 41, 42, 255,
                                     255, 255, 0, 0, 0));

  controls.SetMatteDensityRaw(80);
  controls.SetBlackGlossRaw(20);
  controls.SetCoolDensityRaw(30);
  controls.SetWarmDensityRaw(50);
  // Percentages of the share that is taken off, by channel. Clean backing thus keeps 60 - 30 = 30
  // of green and 200 - 160 = 40 of blue.
  controls.SetVeilingRaw(100, 50, 80);
  Pull(shot, shot);
  EXPECT_THAT(matte, ElementsAre(0, 128, 255, 175, 75, 190, 255));
  EXPECT_THAT(processed, ElementsAre(0, 30, 40, 0, 15, 20, 200, 150, 90, 100, 90, 99, 38, 58, 57,
                                     247, 247, 214, 0, 0, 0));
}

TEST_F(MainMatteTest, NoGlossMakesTheSubjectClear) {
  // Before green: white, two tones of skin and the backing, which also is the reference.
  const Bytes shot(4, KEL_RGBA,
                   {255, 255, 255, 9, 250, 210, 200, 9, 180, 140, 120, 9, 36, 80, 50, 9});
  Bytes backing(4, 1, 4);
  backing.Fill({36, 80, 50, 9});
  controls.SetColorIndex(kGreenBacking);
  // With green last, this is the same colour as the pixel 36, 80, 50 above.
  controls.SetBackingColorRaw(36, 50, 80);
  // With a reference each pixel is measured against its own backing pixel; without one the levels
  // may come from LevelTables. Both ways must give the same matte.
  for (const bool byReference : {false, true}) {
    controls.SetScreenCorrect(byReference);
    for (int gloss = -500; gloss <= 0; gloss += 5) {
      controls.SetBlackGlossRaw(gloss);
      Pull(shot, backing);
      ASSERT_THAT(matte, ElementsAre(255, 255, 255, 0)) << gloss;
    }
  }
}

TEST_F(MainMatteTest, EveryBackingAndPixelOrderIsServed) {
  // The same subject edge before blue, green and red.
  const struct {
    int colorIndex;
    std::vector<uint8_t> argb;
  } cases[] = {{0, {7, 60, 80, 170}}, {1, {7, 60, 170, 80}}, {2, {7, 170, 80, 60}}};
  // In each case 170 stands in the backing's channel, so the fixture's one raw colour fits all
  // three. Alpha is written as 255 whatever the shot holds, here 7.
  for (const auto& c : cases) {
    controls.SetColorIndex(c.colorIndex);
    const Bytes shot(4, KEL_ARGB, c.argb);
    Pull(shot, shot);
    EXPECT_THAT(matte, ElementsAre(92)) << c.colorIndex;
    EXPECT_EQ(processed[0], 255);
    EXPECT_EQ(processed[1], c.colorIndex == 2 ? 42 : 40);
  }
  controls.SetColorIndex(0);
  // As 255 * 257 = 65535, this is the same edge in 16 bits. Levels are cut at finer steps there,
  // hence the tolerance of one 8-bit unit.
  controls.SetBackingColorRaw(30 * 257, 60 * 257, 200 * 257);
  const Words wide(3, KEL_RGBA, {60 * 257, 80 * 257, 170 * 257});
  Pull(wide, wide);
  EXPECT_NEAR(matte[0] / 257.0, 92, 1);
  EXPECT_NEAR(processed[0] / 257.0, 40, 1);
}

TEST_F(MainMatteTest, AReferencePictureReplacesTheBackingColour) {
  controls.SetCleanPlate(1);
  const Bytes shot(3, KEL_RGBA, {15, 30, 100, 15, 30, 100, 200, 150, 90});
  const Bytes plate(3, KEL_RGBA, {15, 30, 100, 30, 60, 200, 0, 0, 0});
  RegionPicture clear(3, 1);
  Pull(shot, plate, &clear.image);
  // The first two pixels are alike and differ only in their plate: one equals it, the other has
  // half of it. Before the fixture's backing colour both would give 128.
  EXPECT_THAT(matte, ElementsAre(0, 128, 255));
  EXPECT_THAT(processed, ElementsAre(0, 0, 0, 0, 0, 0, 200, 150, 90));

  clear.Set(2, 0);
  Pull(shot, plate, &clear.image);
  EXPECT_EQ(matte[2], 0);
  EXPECT_EQ(processed[6], 0);
  controls.SetCleanPlate(0);
  Pull(shot, plate, &clear.image);
  EXPECT_EQ(matte[2], 255) << "only the foreground is cleared without a reference";
  EXPECT_EQ(processed[6], 0);
}

TEST_F(MainMatteTest, GreyBackingsGoByDistance) {
  controls.SetMono(5);
  controls.SetBackingColorRaw(120, 120, 120);
  controls.SetMonoGlossRaw(400, 200, 200);
  const Bytes shot(3, KEL_RGBA, {120, 120, 120, 130, 120, 120, 120, 120, 20, 250, 250, 250});
  Pull(shot, shot);
  // The channel with the least level decides. Red 130 is 10 away, at gloss 4: 255 - 40 = 215, so
  // the matte is 40. Blue 20 is 100 away, at gloss 2, which gives 200. The last pixel's level
  // falls below 0 and counts as 0.
  EXPECT_THAT(matte, ElementsAre(0, 40, 200, 255));
}

TEST_F(MainMatteTest, ABackingWithoutItsColourHarmsNothing) {
  controls.SetBackingColorRaw(0, 0, 0);
  const Bytes shot(3, KEL_RGBA, {0, 0, 0, 255, 255, 255, 9, 0, 200});
  Pull(shot, shot);
  controls.SetBackingColorRaw(255, 255, 255);
  Pull(shot, shot);
  // No values are expected of black and white backings, as no channel stands out in them; the pass
  // just has to get through.
  EXPECT_EQ(matte.size(), 3u);

  // More of it is taken off than there can be.
  controls.SetBackingColorRaw(255, 60, 254);
  const Bytes brighter(3, KEL_RGBA, {10, 10, 255});
  Pull(brighter, brighter);
  EXPECT_THAT(processed, ElementsAre(0, 0, 0));
}

TEST_F(MainMatteTest, AnyNumberOfWorkersMakesTheSameBytes) {
  Bytes shot(150, 90, 3);
  uint32_t random = 5;
  for (uint8_t& value : shot.values) value = (random = random * 1664525 + 1013904223) >> 24;
  for (const int radius : {0, 1, 7, 100}) {
    controls.SetKernelRadiusRaw(radius);
    Pull(shot, shot);
    const auto expected = std::pair(processed, matte);
    // Pull uses the fixture's pool of three, so the pass is called directly here. The work planes
    // still have the size that Pull gave them.
    WorkerPool one(1);
    Bytes foreground(150, 90, 3), opacity(150, 90, 1);
    PassContext pass{controls, one, planes, 150, 90, 255};
    ComputeMatteAndPFG(pass, shot.image, shot.image, nullptr, foreground.image, opacity.image);
    one.Finish();
    EXPECT_TRUE(std::ranges::equal(foreground.values, expected.first)) << radius;
    EXPECT_TRUE(std::ranges::equal(opacity.values, expected.second)) << radius;
  }
}

// The rule, pixel by pixel.
template <typename Level>
Level StretchAt(const std::vector<Level>& levels, int width, int height, int radius, int x, int y,
                bool toZero, int64_t full) {
  // 64 bits, because the product below can pass 32 bits with the levels of 16-bit pictures.
  const int64_t level = levels[y * width + x];
  int64_t best = 0;
  for (const bool alongRow : {true, false}) {
    int64_t least = level, greatest = level;
    for (int d = -radius; d <= radius; ++d) {
      const int px = alongRow ? x + d : x, py = alongRow ? y : y + d;
      if (px < 0 || py < 0 || px >= width || py >= height) continue;
      least = std::min<int64_t>(least, levels[py * width + px]);
      greatest = std::max<int64_t>(greatest, levels[py * width + px]);
    }
    const int64_t low = toZero ? std::max<int64_t>(least, 0) : std::min(least, full);
    const int64_t high = toZero ? std::max<int64_t>(greatest, 0) : std::min(greatest, full);
    const int64_t range = greatest - least;
    // Maps the window's range onto the same range cut at 0 or at full scale. For a window from
    // -100 to 300, level 100 becomes 300 * 200 / 400 = 150 towards zero, and -100 + 355 * 200 /
    // 400 = 77 towards a full scale of 255. A flat window has no range to divide by and takes the
    // cut level.
    const int64_t moved = range ? low + (high - low) * (level - least) / range : low;
    // The row has to come first: it sets `best`, which the column's result is then compared with.
    best = alongRow ? moved : toZero ? std::max(best, moved) : std::min(best, moved);
  }
  return static_cast<Level>(best);
}

template <typename Level>
void CompareStretch(int full, int least, int greatest) {
  constexpr int kWidth = 70, kHeight = 23;
  std::vector<Level> levels(kWidth * kHeight);
  uint32_t random = 3;
  for (Level& level : levels) {
    random = random * 1664525 + 1013904223;
    const int64_t range = int64_t{greatest} - least + 1;
    // Smooth stretches as well as wild ones.
    level = static_cast<Level>(random >> 31 ? least + (random >> 8) % range : (random >> 8) % 9);
  }
  struct {
    const Level* Row(int y) { return levels->data() + y * kWidth; }
    const std::vector<Level>* levels;
  } source{&levels};
  for (const int radius : {0, 1, 2, 5, 40}) {
    // Starting at row 9 must not change a result: the rows above it still count in the window.
    for (const int first : {0, 9}) {
      LevelStretch<StretchTo::Zero, Level, decltype(source)> low(source, kWidth, kHeight, radius,
                                                                 first, full, nullptr);
      LevelStretch<StretchTo::FullScale, Level, decltype(source)> high(
          source, kWidth, kHeight, radius, first, full, nullptr);
      for (int y = first; y < kHeight; ++y) {
        const Level *lowRow = low.Row(y), *highRow = high.Row(y);
        for (int x = 0; x < kWidth; ++x) {
          ASSERT_EQ(lowRow[x], StretchAt(levels, kWidth, kHeight, radius, x, y, true, full));
          ASSERT_EQ(highRow[x], StretchAt(levels, kWidth, kHeight, radius, x, y, false, full));
        }
      }
    }
  }
}

TEST(LevelStretchTest, FollowsTheExtremesOfItsWindow) {
  // 32512 is kLevelLimit for 8-bit pixels, so these levels span all that may occur.
  CompareStretch<int16_t>(255, -32512, 32512);
  CompareStretch<int16_t>(255, -300, 400);
  CompareStretch<int32_t>(65535, -70000, 80000);
}

}  // namespace
}  // namespace kvx
