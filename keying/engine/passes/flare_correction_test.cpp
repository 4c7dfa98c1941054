/*
 * Runs FlareCorrectPass on tiny pictures and compares the bytes it writes with known ones, with
 * the input, or with a second run. The fixture supplies a row of seven pixels, a blue backing and
 * an output of matching size. Controls are set before a run, and workers.Finish() comes before the
 * output is read, since a pass may leave its rows to the workers.
 */
#include "pass_test.h"

namespace kvx {
namespace {

using testing::ElementsAre;

struct FlareCorrectionTest : PassTest {
  FlareCorrectionTest() { controls.SetBackingColorRaw(30, 60, 200); }

  // Clean backing, black, a subject without flare, and subjects with more and less of it.
  const Bytes shot{3, KEL_RGBA, {30,  60, 200, 0,   0,  0,  200, 150, 90, 100, 110,
                                 150, 60, 80,  170, 15, 20, 90,  90,  60, 160}};
  Bytes output{7, 1, 3};
};

TEST_F(FlareCorrectionTest, TheBackingsLightBecomesThatOfTheSurroundings) {
  const Bytes clearMatte(7, 1, 1);
  FlareCorrectPass(Context(shot.image), shot.image, clearMatte.image, nullptr, output.image);
  workers.Finish();
  EXPECT_THAT(output.values, ElementsAre(128, 128, 128, 0, 0, 0, 200, 150, 90, 127, 129, 128, 122,
                                         123, 123, 58, 41, 57, 149, 87, 108));

  // The reflected colour is what clean backing now turns into: the first pixel becomes 100, 50,
  // 180 instead of 128, 128, 128, even with the matte at half. Black and the subject without flare
  // come out the same under both settings.
  controls.SetReflectedRaw(100, 50, 180);
  controls.SetWhiteBalanceRaw(80);
  controls.SetGrayBalanceRaw(30);
  controls.SetBlackBalanceRaw(40);
  controls.SetGate1Raw(30);
  controls.SetGate2Raw(70);
  controls.SetFlareStrengthRaw(90);
  const Bytes halfMatte(1, 0, {127, 127, 127, 127, 127, 127, 127});
  FlareCorrectPass(Context(shot.image), shot.image, halfMatte.image, nullptr, output.image);
  workers.Finish();
  EXPECT_THAT(output.values, ElementsAre(100, 50, 180, 0, 0, 0, 200, 150, 90, 130, 105, 141, 111,
                                         72, 155, 50, 16, 81, 148, 63, 145));
}

TEST_F(FlareCorrectionTest, LessSuppressionDiscoloursNoSubject) {
  // Blue leads in all three backings but exceeds red or green in none of these pixels, so all 36
  // combinations must return them byte for byte.
  const Bytes subject(3, KEL_RGBA, {255, 255, 255, 128, 128, 128, 200, 150, 120, 60, 60, 60});
  const Bytes matte(1, 0, {255, 128, 128, 255});
  Bytes corrected(4, 1, 3);
  for (const Triple& backing : {Triple{70, 130, 200}, {130, 150, 190}, {40, 50, 100}}) {
    controls.SetBackingColorRaw(backing[0], backing[1], backing[2]);
    for (const int white : {100, 60, 50}) {
      for (const int grey : {0, -50}) {
        for (const int black : {0, -50}) {
          controls.SetWhiteBalanceRaw(white);
          controls.SetGrayBalanceRaw(grey);
          controls.SetBlackBalanceRaw(black);
          FlareCorrectPass(Context(subject.image), subject.image, matte.image, nullptr,
                           corrected.image);
          workers.Finish();
          EXPECT_EQ(corrected.values, subject.values)
              << testing::PrintToString(std::tuple(backing, white, grey, black));
        }
      }
    }
  }
}

TEST_F(FlareCorrectionTest, TheClearRegionPasses) {
  const Bytes matte(7, 1, 1);
  RegionPicture clear(7, 1);
  // Without this mark the pixel would become 122, 123, 123, as in the first test.
  clear.Set(4, 0);
  FlareCorrectPass(Context(shot.image), shot.image, matte.image, &clear.image, output.image);
  workers.Finish();
  EXPECT_THAT(output.Pixel(4, 0), ElementsAre(60, 80, 170));
  EXPECT_THAT(output.Pixel(0, 0), ElementsAre(128, 128, 128));
}

TEST_F(FlareCorrectionTest, DarkPixelsAmongThemselvesFareAsAmongOthers) {
  Bytes dark(64, 64, 3), result(64, 64, 3), mixed(64, 64, 3), expected(64, 64, 3);
  const Bytes matte(64, 64, 1);
  for (int i = 0; i < 4096; ++i)
    dark.SetPixel(i % 64, i / 64, {uint8_t(i & 15), uint8_t(i >> 4 & 15), uint8_t(i >> 8)});
  // Assigning the values may move their storage, so the image is pointed at it again.
  mixed.values = dark.values;
  mixed.image.data = mixed.values.data();
  // A bright first pixel in every row keeps rows from being dark throughout; the other pixels must
  // not notice.
  for (int y = 0; y < 64; ++y) mixed.SetPixel(0, y, {200, 150, 90});
  FlareCorrectPass(Context(dark.image), dark.image, matte.image, nullptr, result.image);
  workers.Finish();
  FlareCorrectPass(Context(dark.image), mixed.image, matte.image, nullptr, expected.image);
  workers.Finish();
  for (int i = 0; i < 4096; ++i) {
    if (i % 64 == 0) continue;
    ASSERT_EQ(result.Pixel(i % 64, i / 64), expected.Pixel(i % 64, i / 64)) << i;
  }
}

TEST_F(FlareCorrectionTest, ABackingWithoutItsColourHarmsNothing) {
  const Bytes matte(7, 1, 1);
  // With equal components the backing has no hue to tell it from the subject, at either end of the
  // range.
  for (const int level : {0, 255}) {
    controls.SetBackingColorRaw(level, level, level);
    FlareCorrectPass(Context(shot.image), shot.image, matte.image, nullptr, output.image);
    workers.Finish();
    EXPECT_THAT(output.Pixel(1, 0), ElementsAre(0, 0, 0));
  }
}

}  // namespace
}  // namespace kvx
