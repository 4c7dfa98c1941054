/*
 * Checks the arithmetic of the blend procs, of the two alpha tables and of overprinting on single
 * pixels, so that an expected value can be worked out by hand. Nearly every blending test goes
 * through one helper, which lays out a pixel in planes, looks up the proc for the colour family
 * and mode, and reads the result back from the source planes. The procs work in place: the source
 * is both input and output, and the backdrop is only read.
 */
#include "blend.h"

#include <gtest/gtest.h>

#include <vector>

#include "alpha_tables.h"

namespace olm {
namespace {

using enum BlendMode;
using Values = std::vector<int>;

// Backdrop and source need the same number of components, since the source's size bounds both
// loops. A combination without a proc returns the source unchanged, which is what the table's
// unsupported modes expect.
Values Blend(ColorFamily family, BlendMode mode, const Values& backdrop, const Values& source,
             int alpha = 255) {
  PixelPlanes s{}, b{};
  uint8_t a[PixelPlanes::kWidth] = {static_cast<uint8_t>(alpha)};
  for (size_t c = 0; c < source.size(); ++c) {
    s.component[c][0] = static_cast<uint8_t>(source[c]);
    b.component[c][0] = static_cast<uint8_t>(backdrop[c]);
  }
  const int components = static_cast<int>(source.size());
  BlendProc* proc = GetBlendProc(family, components, static_cast<int32_t>(mode));
  // Full alpha goes in as a null pointer, so the default tests the path without an alpha row;
  // other values test the weighted one.
  if (proc) proc(s, b, alpha == 255 ? nullptr : a, components, 1);
  Values result;
  for (size_t c = 0; c < source.size(); ++c) result.push_back(s.component[c][0]);
  return result;
}

// Products and quotients are rounded to nearest: 255 * 1 / 2 = 127.5 gives 128. Division by an
// alpha of 0 gives 255.
TEST(AlphaTables, Round) {
  EXPECT_EQ(AlphaMulTable[128][255], 128);
  EXPECT_EQ(AlphaMulTable[1][1], 0);
  EXPECT_EQ(AlphaDivTable[1][2], 128);
  EXPECT_EQ(AlphaDivTable[127][255], 127);
  EXPECT_EQ(AlphaDivTable[5][5], 255);
  EXPECT_EQ(AlphaDivTable[9][0], 255);
}

TEST(Blend, OneComponent) {
  constexpr ColorFamily kGray = ColorFamily::Gray, kSpot = ColorFamily::Separation,
                        kPlate = ColorFamily::CMYK;
  // Pairs such as 127 and 128 lie on both sides of a mode's switch. Hard light of 127 over 100
  // multiplies, 100 * 254 / 255 = 99 rounded down; 128 screens, 100 + 1 - 0 = 101.
  const struct {
    ColorFamily family;
    BlendMode mode;
    int backdrop, source, result;
  } cases[] = {
      {kGray, Multiply, 255, 77, 77},
      {kGray, Screen, 0, 77, 77},
      {kGray, Difference, 40, 100, 60},
      {kSpot, Multiply, 0, 77, 77},
      {kGray, ColorDodge, 1, 255, 255},
      {kGray, ColorDodge, 0, 255, 0},
      {kGray, ColorDodge, 50, 100, 82},
      {kGray, ColorBurn, 255, 0, 255},
      {kGray, ColorBurn, 254, 0, 0},
      {kGray, ColorBurn, 200, 100, 115},
      {kSpot, ColorBurn, 50, 100, 82},
      {kGray, Exclusion, 255, 255, 0},
      {kGray, HardLight, 100, 127, 99},
      {kGray, HardLight, 100, 128, 101},
      {kGray, Overlay, 127, 100, 99},
      {kGray, Overlay, 128, 100, 101},
      {kGray, SoftLight, 100, 127, 99},
      {kGray, SoftLight, 64, 255, 128},
      {kSpot, SoftLight, 100, 127, 99},
      {kSpot, SoftLight, 100, 126, 100},
      {kGray, Overprint, 9, 255, 9},
      {kGray, Overprint, 9, 0, 0},
      {kSpot, Overprint, 9, 0, 9},
      {kSpot, Difference, 40, 100, 100},
      {kGray, Hue, 40, 100, 40},
      {kGray, Luminosity, 40, 100, 100},
      {ColorFamily::Lab, Multiply, 40, 100, 100},
      {kGray, BlendMode(-1), 40, 100, 100},
      {kGray, BlendMode(17), 40, 100, 100},
      {kPlate, Difference, 40, 100, 195},
      {kPlate, Hue, 40, 100, 100},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Blend(c.family, c.mode, {c.backdrop}, {c.source}), Values{c.result})
        << "mode " << static_cast<int>(c.mode) << " of " << c.source << " over " << c.backdrop;
}

TEST(Blend, SubtractiveColorsBlendAsTheirComplements) {
  // For example, Difference of 105 over 45 becomes 150 over 210 in RGB, which gives 60, so 195
  // here. Steps of 15 reach both 0 and 255, where dodge and burn have their special cases.
  for (const BlendMode mode :
       {Multiply, Screen, Darken, Lighten, ColorDodge, ColorBurn, Difference})
    for (int b = 0; b < 256; b += 15)
      for (int s = 0; s < 256; s += 15)
        EXPECT_EQ(Blend(ColorFamily::CMYK, mode, {b, b, b, b}, {s, s, s, s})[0],
                  255 - Blend(ColorFamily::RGB, mode, {255 - b, 0, 0}, {255 - s, 0, 0})[0])
            << static_cast<int>(mode) << ": " << s << " over " << b;
}

TEST(Blend, TheBackdropsAlphaDecidesHowMuch) {
  EXPECT_EQ(Blend(ColorFamily::Gray, Multiply, {0}, {201}, 0), Values{201});
  // Multiplying by 0 gives 0, which counts for 128 / 255; the source keeps the rest: 200 * 127 /
  // 255 = 99.6, rounded to 100.
  EXPECT_EQ(Blend(ColorFamily::Gray, Multiply, {0}, {200}, 128), Values{100});
}

TEST(Blend, ThreeComponentsAtOnce) {
  const Values gray = {90, 90, 90}, red = {255, 0, 0}, blue = {20, 40, 200};
  const auto lum = [](const Values& c) { return (30 * c[0] + 59 * c[1] + 11 * c[2]) / 100; };
  EXPECT_EQ(Blend(ColorFamily::RGB, Hue, gray, {10, 10, 10}), gray);
  // A gray source has no saturation, so only red's luminosity is left: 30 * 255 / 100 = 76.
  EXPECT_EQ(Blend(ColorFamily::RGB, Saturation, red, gray), (Values{76, 76, 76}));
  for (const BlendMode mode : {Hue, Saturation, BlendMode::Color})
    EXPECT_NEAR(lum(Blend(ColorFamily::RGB, mode, blue, red)), lum(blue), 2)
        << static_cast<int>(mode);
  EXPECT_NEAR(lum(Blend(ColorFamily::RGB, Luminosity, blue, red)), lum(red), 2);
  // Black stays the backdrop's, except for luminosity.
  EXPECT_EQ(Blend(ColorFamily::CMYK, BlendMode::Color, {0, 0, 0, 70}, {10, 20, 30, 40})[3], 70);
  EXPECT_EQ(Blend(ColorFamily::CMYK, Luminosity, {0, 0, 0, 70}, {10, 20, 30, 40})[3], 40);
}

TEST(Overprint, ComponentsWithoutInkShowTheBackdrop) {
  const auto paint = [](ColorFamily family, const uint8_t* paints) {
    PixelPlanes source{}, backdrop{};
    const uint8_t colors[4] = {0, 255, 7, 0};
    for (int c = 0; c < 4; ++c) {
      source.component[c][0] = colors[c];
      backdrop.component[c][0] = 99;
    }
    OverprintRow(family, source, backdrop, nullptr, paints, 4, 1);
    return Values{source.component[0][0], source.component[1][0], source.component[2][0],
                  source.component[3][0]};
  };
  // Without flags the colour itself tells where ink is missing: 0 in CMYK, 255 in RGB.
  EXPECT_EQ(paint(ColorFamily::CMYK, nullptr), (Values{99, 255, 7, 99}));
  EXPECT_EQ(paint(ColorFamily::RGB, nullptr), (Values{0, 99, 7, 0}));
  // Flags override the colours: the first component keeps its 0, while 255 and 7 give way to the
  // backdrop.
  const uint8_t first[4] = {1, 0, 0, 1};
  EXPECT_EQ(paint(ColorFamily::CMYK, first), (Values{0, 99, 99, 0}));
}

}  // namespace
}  // namespace olm
