/*
 * Checks the image functions on tiny pictures whose components are written out, so that every
 * expected value can be worked out by hand. Several tests feed the result of one call to the next,
 * so their steps can't be reordered.
 */
#include "image_utils.h"

#include <gmock/gmock.h>

#include <cmath>
#include <vector>

#include "picture.h"

namespace kvx {
namespace {

using testing::ElementsAre;

using Bytes = Picture<uint8_t>;
using Words = Picture<uint16_t>;
using Floats = Picture<float>;

TEST(ImageUtilsTest, CopiesKeepColoursAcrossOrdersAndDepths) {
  const Bytes rgb(3, KEL_RGBA, {10, 20, 255});
  // The alpha of 7 must survive copies from sources that have none.
  Bytes argb(4, KEL_ARGB, {7, 0, 0, 0});
  kvxImgUtils::Copy(rgb.image, argb.image);
  EXPECT_THAT(argb.values, ElementsAre(7, 10, 20, 255));

  Words wide(3, KEL_BGRA, {0, 0, 0});
  kvxImgUtils::Copy(argb.image, wide.image);
  // Blue comes first here; each value is the 8-bit one times 257.
  EXPECT_THAT(wide.values, ElementsAre(65535, 5140, 2570));

  Floats real(3, KEL_RGBA, {0, 0, 0});
  kvxImgUtils::Copy(wide.image, real.image);
  // 2570 / 65535 and 10 / 255 are the same fraction, so exact equality of floats holds.
  EXPECT_THAT(real.values, ElementsAre(10 / 255.0f, 20 / 255.0f, 1.0f));
  real.values[0] = -3;
  // Negative numbers and NaN have to end as 0 in an integer picture.
  real.values[1] = NAN;
  kvxImgUtils::Copy(real.image, wide.image);
  EXPECT_THAT(wide.values, ElementsAre(65535, 0, 0));

  const Bytes grey(1, KEL_ARGB, {90});
  kvxImgUtils::Copy(grey.image, argb.image);
  EXPECT_THAT(argb.values, ElementsAre(7, 90, 90, 90));
  kvxImgUtils::ExpandGrey(grey.image, argb.image);
  EXPECT_THAT(argb.values, ElementsAre(255, 90, 90, 90));
}

TEST(ImageUtilsTest, ScalesByTheNearestPixel) {
  const Bytes small(1, 0, {1, 2, 3});
  Bytes large(7, 1, 1);
  kvxImgUtils::ScaleTo(small.image, large.image);
  // Column x reads source column x * 3 / 7, rounded down: 0, 0, 0, 1, 1, 2, 2.
  EXPECT_THAT(large.values, ElementsAre(1, 1, 1, 2, 2, 3, 3));
}

TEST(ImageUtilsTest, TheBoxOfAMatteHasABorder) {
  Bytes matte(8, 6, 1);
  EXPECT_EQ(kvxImgUtils::BoundingBox(matte.image), (ImgRect{-1, -1, 2, 2}));
  matte.SetPixel(3, 2, {1});
  EXPECT_EQ(kvxImgUtils::BoundingBox(matte.image), (ImgRect{2, 1, 5, 4}));
  matte.SetPixel(1, 3, {1});
  matte.SetPixel(6, 4, {1});
  // Set pixels span columns 1 to 6 and rows 2 to 4, before the border.
  EXPECT_EQ(kvxImgUtils::BoundingBox(matte.image), (ImgRect{0, 1, 8, 6}));
}

TEST(ImageUtilsTest, ColoursAreDividedByAlpha) {
  Bytes pixels(4, KEL_RGBA, {100, 50, 25, 128, 9, 9, 9, 0, 200, 1, 0, 100});
  EXPECT_TRUE(kvxImgUtils::LumaPremul(pixels.image));
  EXPECT_THAT(pixels.values, ElementsAre(199, 99, 49, 128, 255, 255, 255, 0, 255, 2, 0, 100));
  Bytes opaque(3, KEL_RGBA, {1, 2, 3});
  EXPECT_FALSE(kvxImgUtils::LumaPremul(opaque.image));
}

TEST(ImageUtilsTest, GarbageAndHoldoutMerge) {
  const Bytes garbage(1, 0, {255, 51, 0});
  Bytes processed(3, KEL_RGBA, {100, 50, 25, 100, 50, 25, 100, 50, 25});
  Bytes matte(1, KEL_ARGB, {255, 255, 255});
  kvxImgUtils::ApplyGarbage(garbage.image, processed.image);
  kvxImgUtils::ApplyGarbage(garbage.image, matte.image);
  EXPECT_THAT(processed.values, ElementsAre(100, 50, 25, 20, 10, 5, 0, 0, 0));
  EXPECT_THAT(matte.values, ElementsAre(255, 51, 0));

  // The soft edge of a holdout brings as much of the shot back as it adds to the alpha.
  const Bytes shot(3, KEL_RGBA, {1, 2, 3, 200, 100, 50, 200, 100, 50});
  const Bytes holdout(1, 0, {255, 153, 51});
  kvxImgUtils::ApplyHoldout(shot.image, holdout.image, processed.image, matte.image);
  // In the second pixel alpha rises from 51 to 153, half of what was missing to 255, so red goes
  // halfway from 20 to 200.
  EXPECT_THAT(processed.values, ElementsAre(100, 50, 25, 110, 55, 27, 40, 20, 10));
  EXPECT_THAT(matte.values, ElementsAre(255, 153, 51));
}

TEST(ImageUtilsTest, OutlinesFollowTheEdgeOfAMatte) {
  Bytes matte(3, 5, 1);
  matte.SetPixel(0, 0, {200});
  std::vector<float> segments;
  kvxImgUtils::OutlineSegments(matte.image, segments);
  // Only the cell at (0, 0) has a set corner, its top left, which yields the right and the bottom
  // side.
  EXPECT_THAT(segments, ElementsAre(1, 0, 1, 2, 1, 2, 0, 2));
}

}  // namespace
}  // namespace kvx
