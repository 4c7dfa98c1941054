/*
 * Lays small foregrounds over each kind of background, and tints a shot with the overlay,
 * comparing whole pixels with results worked out by hand. The composites are queued, so
 * workers.Finish() comes before their output is read; the overlay is read straight after its call.
 */
#include "pass_test.h"

namespace kvx {
namespace {

using testing::ElementsAre;

struct CompositeTest : PassTest {
  // With the matte below: an opaque pixel, an empty one, a half covered one, and a bright one
  // under an empty matte, whose sum may pass full scale.
  const Bytes processed{3, KEL_RGBA, {9, 20, 200, 0, 0, 0, 100, 50, 0, 250, 250, 250}};
  const Bytes matte{1, KEL_ARGB, {255, 0, 127, 0}};
  Bytes composite{4, 1, 4, KEL_BGRA};
};

TEST_F(CompositeTest, ASolidColourFillsWhatTheMatteLeaves) {
  controls.SetSolidBGColorRaw(10, 128, 255);
  CompositeSolid(Context(processed.image), processed.image, matte.image, composite.image);
  workers.Finish();
  // In the third pixel 128 is visible, so the colour dims to 5, 64, 128. Added to 100, 50, 0 that
  // is 105, 114, 128, stored here with blue first.
  EXPECT_THAT(composite.values, ElementsAre(200, 20, 9, 255, 255, 128, 10, 255, 128, 114, 105, 255,
                                            255, 255, 255, 255));
}

TEST_F(CompositeTest, ABackgroundOfAnotherPixelOrderKeepsItsColours) {
  // The two middle pixels repeat the solid colour of the test above, so their results do too. The
  // last adds 1, 2, 3 to 250 without reaching the limit.
  const Bytes background(4, KEL_ARGB, {0, 1, 2, 3, 0, 10, 128, 255, 0, 10, 128, 255, 0, 1, 2, 3});
  CompositeBackground(Context(processed.image), processed.image, matte.image, background.image,
                      composite.image);
  workers.Finish();
  EXPECT_THAT(composite.values, ElementsAre(200, 20, 9, 255, 255, 128, 10, 255, 128, 114, 105, 255,
                                            253, 252, 251, 255));
}

TEST_F(CompositeTest, RampAndCheckerboardSpanTheFrame) {
  const Words black(40, 40, 3), clear(40, 40, 1);
  Words output(40, 40, 4);
  PassContext pass = Context(black.image);
  // The picture is a part of the frame that begins at column 20 and row 16, so its last column is
  // 59 of 60 and falls short of white.
  pass.left = 20;
  pass.top = 16;
  pass.frameWidth = 60;
  CompositeRamp(pass, black.image, clear.image, output.image);
  workers.Finish();
  EXPECT_THAT(output.Pixel(0, 0), ElementsAre(21845, 21845, 21845, 65535));
  EXPECT_EQ(output.Pixel(39, 39)[0], 65535 * 59 / 60);

  CompositeChecker(pass, black.image, clear.image, output.image);
  workers.Finish();
  constexpr uint16_t kDark = 32767, kBright = 32767 + 21845;
  // The frame's squares begin at multiples of 16.
  EXPECT_EQ(output.Pixel(0, 0)[0], kDark);
  // Columns 31 and 32 of the frame lie on either side of a border between squares, and so do rows
  // 31 and 32.
  EXPECT_EQ(output.Pixel(11, 15)[2], kDark);
  EXPECT_EQ(output.Pixel(12, 15)[1], kBright);
  EXPECT_EQ(output.Pixel(11, 16)[0], kBright);
  EXPECT_EQ(output.Pixel(12, 16)[0], kDark);
}

TEST_F(CompositeTest, TheOverlayTintsRegionAndGarbage) {
  const Bytes shot(3, KEL_RGBA, {100, 200, 50, 100, 200, 50, 100, 200, 50});
  const Bytes garbage(1, 0, {255, 255, 0});
  RegionPicture region(3, 1);
  region.Set(1, 0);
  Bytes overlay(3, 1, 3);
  controls.SetOverlayRGBRaw(200, 0, 100);
  // 51 of 255 is a fifth of the way to the tint: 100 goes to 120, 200 to 160 and 50 to 60. The
  // second pixel is tinted for the region, the third for its garbage value of 0.
  controls.SetOverlayAlphaRaw(51);
  RenderForegroundOverlay(Context(shot.image), shot.image, &garbage.image, region.image,
                          overlay.image);
  EXPECT_THAT(overlay.values, ElementsAre(100, 200, 50, 120, 160, 60, 120, 160, 60));
  controls.SetOverlayAlphaRaw(255);
  // Inverted, the pixels outside the region change too, to an even grey, while full alpha replaces
  // the one inside by the tint.
  controls.SetInvertOverlay(1);
  RenderForegroundOverlay(Context(shot.image), shot.image, nullptr, region.image, overlay.image);
  EXPECT_THAT(overlay.values, ElementsAre(155, 155, 155, 200, 0, 100, 155, 155, 155));
}

}  // namespace
}  // namespace kvx
