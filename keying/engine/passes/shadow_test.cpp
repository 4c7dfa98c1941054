/*
 * Casts a shadow on a row of four pixels and checks the colours, the matte and the shadow matte
 * against exact numbers. Cast always reads the same constant inputs, so the results of repeated
 * calls differ only by the controls set in between.
 */
#include "pass_test.h"

namespace kvx {
namespace {

using testing::Each;
using testing::ElementsAre;

struct ShadowTest : PassTest {
  void Cast() {
    ShadowPass(Context(shot.image), shot.image, matte.image, channel.image, output.image,
               outputMatte.image, shadowMatte.image);
  }

  // Unshadowed and deeply shadowed backing, half a shadow, and the subject.
  const Bytes shot{3, KEL_RGBA, {0, 0, 0, 0, 0, 0, 10, 20, 30, 200, 100, 50}};
  const Bytes matte{1, 0, {0, 0, 51, 255}};
  const Bytes channel{1, 0, {0, 255, 127, 255}};
  Bytes output{4, 1, 3}, outputMatte{4, 1, 1}, shadowMatte{4, 1, 1};
};

TEST_F(ShadowTest, ShadowsDarkenTheNewBackground) {
  controls.SetShadowTintRaw(10, 100, 0);
  Cast();
  // The half shadow leaves 128 / 255 of the light: of the transparency 204, 102 remains, and 255 -
  // 102 = 153.
  EXPECT_THAT(outputMatte.values, ElementsAre(0, 255, 153, 255));
  EXPECT_THAT(output.values, ElementsAre(0, 0, 0, 10, 100, 0, 13, 59, 30, 200, 100, 50));
  EXPECT_THAT(shadowMatte.values, ElementsAre(0, 255, 127, 255));
}

TEST_F(ShadowTest, StrengthAndLevelsShapeThem) {
  controls.SetModulateRaw(50);
  Cast();
  // At half strength the deepest shadow still lets 127.5 of 255 through, cut to 127, which gives
  // 128.
  EXPECT_THAT(outputMatte.values, ElementsAre(0, 128, 102, 255));
  EXPECT_THAT(shadowMatte.values, ElementsAre(0, 128, 64, 255 - 127));
  controls.SetModulateRaw(100);
  controls.SetShadowHiRaw(128);
  controls.SetShadowLoRaw(127);
  Cast();
  const std::vector<uint8_t> steepest = shadowMatte.values;
  // 200 is lowered to 127, one below the upper end, which gives the same table as before.
  controls.SetShadowLoRaw(200);  // the lower end stays below the other
  Cast();
  EXPECT_EQ(shadowMatte.values, steepest);
  controls.SetShadowLoRaw(0);
  Cast();
  EXPECT_EQ(shadowMatte.values[2], 0) << "the half shadow is light enough to vanish";
}

TEST_F(ShadowTest, WithoutStrengthAllPasses) {
  controls.SetModulateRaw(0);
  // A value that the pass has to overwrite, so that a shadow matte left untouched would fail the
  // test.
  shadowMatte.Fill({9});
  Cast();
  EXPECT_EQ(output.values, shot.values);
  EXPECT_EQ(outputMatte.values, matte.values);
  EXPECT_THAT(shadowMatte.values, Each(0));
}

}  // namespace
}  // namespace kvx
