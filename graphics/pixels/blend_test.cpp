#include "blend.h"

#include <gtest/gtest.h>

#include <vector>

#include "alpha_tables.h"

namespace olm {
namespace {

enum {
  kMultiply = 1,
  kScreen,
  kDifference,
  kDarken,
  kLighten,
  kDodge,
  kBurn,
  kExclusion,
  kHardLight,
  kOverlay,
  kSoftLight,
  kHue,
  kSaturation,
  kColor,
  kLuminosity,
  kOverprint
};

using Color = std::vector<int>;

Color Blend(ColorFamily family, int mode, const Color& backdrop, const Color& source,
            int alpha = 255) {
  PixelPlanes s{}, b{};
  uint8_t a[PixelPlanes::kWidth] = {static_cast<uint8_t>(alpha)};
  for (size_t c = 0; c < source.size(); ++c) {
    s.component[c][0] = static_cast<uint8_t>(source[c]);
    b.component[c][0] = static_cast<uint8_t>(backdrop[c]);
  }
  BlendProc* proc = GetBlendProc(family, mode);
  if (proc) proc(s, b, alpha == 255 ? nullptr : a, static_cast<int>(source.size()), 1);
  Color result;
  for (size_t c = 0; c < source.size(); ++c) result.push_back(s.component[c][0]);
  return result;
}

TEST(AlphaTables, Round) {
  EXPECT_EQ(AlphaMulTable[128][255], 128);
  EXPECT_EQ(AlphaMulTable[1][1], 0);
  EXPECT_EQ(AlphaDivTable[1][2], 128);
  EXPECT_EQ(AlphaDivTable[127][255], 127);
  EXPECT_EQ(AlphaDivTable[5][5], 255);
  EXPECT_EQ(AlphaDivTable[9][0], 255);
}

TEST(Blend, OneComponent) {
  constexpr ColorFamily kGray = ColorFamily::Gray, kSpot = ColorFamily::Separation;
  const struct {
    ColorFamily family;
    int mode, backdrop, source, result;
  } cases[] = {
      {kGray, kMultiply, 255, 77, 77},   {kGray, kScreen, 0, 77, 77},
      {kGray, kDifference, 40, 100, 60}, {kSpot, kMultiply, 0, 77, 77},
      {kGray, kDodge, 1, 255, 255},      {kGray, kDodge, 0, 255, 0},
      {kGray, kDodge, 50, 100, 82},      {kGray, kBurn, 255, 0, 255},
      {kGray, kBurn, 254, 0, 0},         {kGray, kBurn, 200, 100, 115},
      {kSpot, kBurn, 50, 100, 82},       {kGray, kExclusion, 255, 255, 0},
      {kGray, kHardLight, 100, 127, 99}, {kGray, kHardLight, 100, 128, 101},
      {kGray, kOverlay, 127, 100, 99},   {kGray, kOverlay, 128, 100, 101},
      {kGray, kSoftLight, 100, 127, 99}, {kGray, kSoftLight, 64, 255, 128},
      {kSpot, kSoftLight, 100, 127, 99}, {kSpot, kSoftLight, 100, 126, 100},
      {kGray, kOverprint, 9, 255, 9},    {kGray, kOverprint, 9, 0, 0},
      {kSpot, kOverprint, 9, 0, 9},      {kSpot, kDifference, 40, 100, 100},
      {kGray, kHue, 40, 100, 100},       {ColorFamily::Lab, kMultiply, 40, 100, 100},
      {kGray, -1, 40, 100, 100},         {kGray, 17, 40, 100, 100},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Blend(c.family, c.mode, {c.backdrop}, {c.source}), Color{c.result})
        << "mode " << c.mode << " of " << c.source << " over " << c.backdrop;
}

TEST(Blend, SubtractiveColorsBlendAsTheirComplements) {
  for (const int mode : {kMultiply, kScreen, kDarken, kLighten, kDodge, kBurn, kDifference})
    for (int b = 0; b < 256; b += 15)
      for (int s = 0; s < 256; s += 15)
        EXPECT_EQ(Blend(ColorFamily::CMYK, mode, {b, b, b, b}, {s, s, s, s})[0],
                  255 - Blend(ColorFamily::RGB, mode, {255 - b, 0, 0}, {255 - s, 0, 0})[0])
            << mode << ": " << s << " over " << b;
}

TEST(Blend, TheBackdropsAlphaDecidesHowMuch) {
  EXPECT_EQ(Blend(ColorFamily::Gray, kMultiply, {0}, {201}, 0), Color{201});
  EXPECT_EQ(Blend(ColorFamily::Gray, kMultiply, {0}, {200}, 128), Color{100});
}

TEST(Blend, ThreeComponentsAtOnce) {
  const Color gray = {90, 90, 90}, red = {255, 0, 0}, blue = {20, 40, 200};
  const auto lum = [](const Color& c) { return (30 * c[0] + 59 * c[1] + 11 * c[2]) / 100; };
  EXPECT_EQ(Blend(ColorFamily::RGB, kHue, gray, {10, 10, 10}), gray);
  EXPECT_EQ(Blend(ColorFamily::RGB, kSaturation, red, gray), (Color{76, 76, 76}));
  for (const int mode : {kHue, kSaturation, kColor})
    EXPECT_NEAR(lum(Blend(ColorFamily::RGB, mode, blue, red)), lum(blue), 2) << mode;
  EXPECT_NEAR(lum(Blend(ColorFamily::RGB, kLuminosity, blue, red)), lum(red), 2);
  // Black stays the backdrop's, except for luminosity.
  EXPECT_EQ(Blend(ColorFamily::CMYK, kColor, {0, 0, 0, 70}, {10, 20, 30, 40})[3], 70);
  EXPECT_EQ(Blend(ColorFamily::CMYK, kLuminosity, {0, 0, 0, 70}, {10, 20, 30, 40})[3], 40);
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
    return Color{source.component[0][0], source.component[1][0], source.component[2][0],
                 source.component[3][0]};
  };
  EXPECT_EQ(paint(ColorFamily::CMYK, nullptr), (Color{99, 255, 7, 99}));
  EXPECT_EQ(paint(ColorFamily::RGB, nullptr), (Color{0, 99, 7, 0}));
  const uint8_t first[4] = {1, 0, 0, 1};
  EXPECT_EQ(paint(ColorFamily::CMYK, first), (Color{0, 99, 99, 0}));
}

}  // namespace
}  // namespace olm
