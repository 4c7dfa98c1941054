/*
 * Runs passes on pictures of a few pixels and compares the results with exact numbers. The
 * fixtures set the backing colour and the input, then the tests change controls or pixels step by
 * step, so an expectation holds for the settings made above it. For the subject region, a string
 * of # and dots is turned into pixels and the result is turned back into a string.
 */
#include "pass_test.h"

namespace kvx {
namespace {

using testing::ElementsAre;

struct RedCorrectionTest : PassTest {
  RedCorrectionTest() {
    controls.SetBackingColorRaw(30, 60, 200);
    shot.Fill({100, 50, 50});
    shot.SetPixel(2, 1, {140, 50, 50});
  }

  // Runs the pass over the whole picture, so output.Pixel read afterwards shows the same run as
  // the pixel returned.
  std::vector<uint8_t> Correct(int x, int y) {
    RedCorrectFG(Context(shot.image), shot.image, subject.image, output.image);
    return output.Pixel(x, y);
  }

  Bytes shot{5, 4, 3}, output{5, 4, 3};
  RegionPicture subject{5, 4, 0x20};
};

TEST_F(RedCorrectionTest, SpecksAreEvenedOut) {
  controls.SetCorrectionRaw(50, 25, 100);
  // At strength 0 the smaller distance counts: 0 up and 40 down give no contrast.
  EXPECT_THAT(Correct(2, 1), ElementsAre(140, 50, 50)) << "nothing around it is brighter";
  controls.SetFCStrengthRaw(100);
  // Now the larger distance counts, 40: 140 - 0.5 * 40 = 120, 50 + 0.25 * 40 = 60 and 50 + 40 =
  // 90.
  EXPECT_THAT(Correct(2, 1), ElementsAre(120, 60, 90));
  EXPECT_THAT(output.Pixel(1, 2), ElementsAre(80, 60, 90)) << "the speck is its neighbour";
  // Two columns or two rows away, the speck is outside the 3 by 3 window.
  EXPECT_THAT(output.Pixel(4, 1), ElementsAre(100, 50, 50));
  EXPECT_THAT(output.Pixel(2, 3), ElementsAre(100, 50, 50));
  subject.Set(2, 1);
  EXPECT_THAT(Correct(2, 1), ElementsAre(140, 50, 50));
  for (const int edge : {0, 3}) {
    shot.SetPixel(2, edge, {140, 50, 50});
    EXPECT_THAT(Correct(2, edge), ElementsAre(120, 60, 90)) << edge;
  }
}

TEST_F(RedCorrectionTest, TransparentPixelsLoseTheirTint) {
  Bytes processed(3, KEL_RGBA, {100, 20, 60, 100, 20, 60, 100, 20, 60, 100, 80, 60});
  const Bytes matte(1, 0, {0, 51, 255, 0});
  TransparencyBalance(Context(processed.image), matte.image, processed.image);
  // The first pixel lacks 60 - 20 = 40, and half of that moves. At opacity 51 four fifths of it
  // count, 32, and 16 move. The opaque pixel keeps its colours, and in the last one Q is not the
  // least.
  EXPECT_THAT(processed.values, ElementsAre(80, 40, 40, 84, 36, 44, 100, 20, 60, 100, 80, 60));
}

struct SubjectRegionTest : PassTest {
  std::string Find(const std::string& row, int rows = 1, int y = 0) {
    Bytes shot(static_cast<int>(row.size()), rows, 3);
    for (int v = 0; v < rows; ++v)
      for (size_t x = 0; x < row.size(); ++x)
        if (row[x] == '#') {
          shot.SetPixel(int(x), v, {200, 150, 90});
        } else {
          shot.SetPixel(int(x), v, {30, 60, 200});
        }
    RegionPicture subject(shot.image.width, rows, 0x20);
    controls.SetBackingColorRaw(30, 60, 200);
    ComputeSubjectRegion(Context(shot.image), shot.image, subject.image);
    std::string text;
    for (int x = 0; x < shot.image.width; ++x) text += subject.Test(x, y) ? '#' : '.';
    return text;
  }
};

TEST_F(SubjectRegionTest, KeepsTheInsideOfTheSubject) {
  controls.SetInnerShrinkRaw(0);
  EXPECT_EQ(Find("##..#####..####.#.."), "##..#####..####.#..");
  controls.SetInnerShrinkRaw(2);
  // The runs at the picture's edges lose 2 pixels at their inner end only. The run of four would
  // vanish, so its two middle pixels are put back.
  EXPECT_EQ(Find("####..#####..####.#..###"), "##......#.....##..#....#");
  controls.SetInnerShrinkRaw(10);
  EXPECT_EQ(Find("..#####.."), "....#....") << "the middle stays";
}

TEST_F(SubjectRegionTest, NoDarksTurnItInsideOut) {
  // A dark backing, a bright subject and a shadow.
  const Bytes shot(3, KEL_RGBA, {10, 20, 40, 220, 160, 120, 5, 10, 20});
  controls.SetBackingColorRaw(10, 20, 40);
  controls.SetInnerShrinkRaw(0);
  // Extreme settings are held: at 50 the level for P would be 30 * 0.5 / 40 * 255 = 95, but it is
  // capped at the backing's own 10.
  for (const int darks : {-500, -200, -50, -5, 0, 5, 50, 200, 500}) {
    controls.SetInnerBlackGlossRaw(darks);
    RegionPicture subject(3, 1, 0x20);
    ComputeSubjectRegion(Context(shot.image), shot.image, subject.image);
    EXPECT_FALSE(subject.Test(0, 0)) << darks;
    EXPECT_TRUE(subject.Test(1, 0)) << darks;
  }
}

}  // namespace
}  // namespace kvx
