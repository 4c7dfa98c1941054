/*
 * Checks that codes survive the way through the samples and back, for light and for ink, and that
 * functions which don't rise from 0 to 1 are refused. Power supplies the functions; its offset is
 * their value at 0.
 */
#include "linearization_table.h"

#include <gtest/gtest.h>

#include <cmath>

#include "interp_function.h"

namespace olm {
namespace {

Ref<Function> Power(float exponent, float offset = 0) {
  return New<InterpFunction>(FunctionSignature{},
                             OLMInterpFunctionParams{&offset, nullptr, exponent});
}

TEST(LinearizationTable, CodesComeBack) {
  // The offset 0.00005 is within the 0.0001 that Build tolerates at 0. The sample of code 0 is
  // then about 3, and must still come back as 0.
  for (const auto& [exponent, offset] : {std::pair{1.0f, 0.0f}, {2.2f, 0.0f}, {0.45f, 0.00005f}}) {
    LinearizationTable table;
    table.SetFunction(Power(exponent, offset));
    ASSERT_TRUE(table.IsValid()) << exponent;
    for (int code = 0; code < 256; ++code) {
      // Where the function is flat, neighbouring codes are a single step apart.
      const GammaTable &light = *table.SamplesFor(ColorFamily::RGB),
                       &ink = *table.SamplesFor(ColorFamily::CMYK);
      const int tolerance = exponent > 2 && code < 8 ? 1 : 0;
      EXPECT_NEAR(light.Inverse(light.forward[code]), code, tolerance) << exponent;
      EXPECT_NEAR(ink.Inverse(ink.forward[255 - code]), 255 - code, tolerance) << exponent;
      EXPECT_EQ(ink.forward[255 - code], 65535 - light.forward[code]);
    }
    for (const ColorFamily family : {ColorFamily::RGB, ColorFamily::CMYK}) {
      EXPECT_EQ(table.SamplesFor(family)->Inverse(0), 0);
      EXPECT_EQ(table.SamplesFor(family)->Inverse(65535), 255);
    }
    EXPECT_FALSE(table.SamplesFor(ColorFamily::Lab));
  }
}

TEST(LinearizationTable, OnlyFunctionsThatRiseFromZeroToOne) {
  LinearizationTable table;
  // The first starts at 0.01, above what is tolerated at 0; the second is constant, as its
  // exponent is 0.
  for (const Ref<Function>& bad : {Ref<Function>(Power(1.0f, 0.01f)), Ref<Function>(Power(0.0f))}) {
    table.SetFunction(bad);
    EXPECT_FALSE(table.IsValid());
    EXPECT_FALSE(table.GetFunction());
  }
  // A refusal must not keep a later function from being accepted.
  const Ref<Function> good = Power(2.0f);
  table.SetFunction(good);
  EXPECT_TRUE(table.IsValid());
  EXPECT_EQ(table.GetFunction(), good);
  table.SetFunction(nullptr);
  EXPECT_FALSE(table.IsValid());
}

}  // namespace
}  // namespace olm
