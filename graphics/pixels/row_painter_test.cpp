/*
 * Checks the row painters on rows of a single gray pixel, with results worked out by hand. Row
 * builds the planes from a Pixel and First reads them back, so an expectation compares colour,
 * alpha and shape at once. Each test wraps one painter in a lambda that makes new planes for every
 * call, because the painters may change their source as well as the device.
 */
#include "row_painter.h"

#include <gtest/gtest.h>

#include <initializer_list>

namespace olm {
namespace {

struct Pixel {
  // The defaults describe an opaque pixel, so Row({color}) is enough for a source.
  int color = 0, alpha = 255, shape = 255;
  bool operator==(const Pixel&) const = default;
};
std::ostream& operator<<(std::ostream& out, const Pixel& p) {
  return out << "{" << p.color << ", " << p.alpha << ", " << p.shape << "}";
}

PixelPlanes Row(const Pixel& pixel) {
  PixelPlanes planes{};
  planes.component[0][0] = static_cast<uint8_t>(pixel.color);
  planes.alpha[0] = static_cast<uint8_t>(pixel.alpha);
  planes.shape[0] = static_cast<uint8_t>(pixel.shape);
  return planes;
}
Pixel First(const PixelPlanes& planes) {
  return {planes.component[0][0], planes.alpha[0], planes.shape[0]};
}

// Leaves blend, overprint and gamma as RowRules sets them; a test adds what it needs.
RowRules Gray(bool isolated = true, bool knockout = false) {
  RowRules rules;
  rules.family = ColorFamily::Gray;
  rules.components = 1;
  rules.isolated = isolated;
  rules.knockout = knockout;
  return rules;
}

TEST(RowPainter, OpaquePixelsMix) {
  const auto paint = [](int color, int coverage, int old, const RowRules& rules = Gray()) {
    const uint8_t k = static_cast<uint8_t>(coverage);
    PixelPlanes source = Row({color}), device = Row({old});
    PaintRowOpaque(rules, source, &k, 1, device);
    return First(device).color;
  };
  EXPECT_EQ(paint(255, 128, 0), 128);
  EXPECT_EQ(paint(77, 255, 3), 77);
  EXPECT_EQ(paint(77, 0, 3), 3);

  RowRules multiply = Gray();
  multiply.blend = GetBlendProc(ColorFamily::Gray, 1, int(BlendMode::Multiply));
  // 128 * 128 / 255 is 64.25.
  EXPECT_EQ(paint(128, 255, 128, multiply), 64);

  RowRules overprint = Gray();
  overprint.overprint = true;
  // White means no ink here, so with overprint it leaves the 9 in place even at full coverage.
  EXPECT_EQ(paint(255, 255, 9, overprint), 9);

  // Half of white and half of black, in light: the code that stands for half the light.
  GammaTable gamma{};
  // A square law: the light of code i is (i / 255)^2. A threshold lies halfway between two codes,
  // at (i - 0.5)^2, so that Inverse rounds to the nearest one.
  for (int i = 0; i < 256; ++i) {
    gamma.forward[i] = static_cast<uint16_t>(i * i * 65535.0 / 65025);
    gamma.threshold[i] = i ? static_cast<uint16_t>((i - 0.5) * (i - 0.5) * 65535 / 65025) : 0;
  }
  RowRules linear = Gray();
  linear.gamma = &gamma;
  // 255 * sqrt(128 / 255) is 180.7, whereas mixing the codes would give 128.
  EXPECT_EQ(paint(255, 128, 0, linear), 181);
}

TEST(RowPainter, PixelsWithAlpha) {
  const auto paint = [](int color, int coverage, const Pixel& old, bool isolated = true) {
    const uint8_t k = static_cast<uint8_t>(coverage);
    PixelPlanes source = Row({color}), device = Row(old);
    PaintRowAlpha(Gray(isolated), source, &k, nullptr, 1, device);
    return First(device);
  };
  // On an empty pixel the colour arrives whole and only the alpha is 128. Without isolation, as in
  // the next line, the black below counts as opaque and halves the colour.
  EXPECT_EQ(paint(200, 128, {0, 0}), (Pixel{200, 128}));
  EXPECT_EQ(paint(200, 128, {0, 0}, false), (Pixel{100, 128}));
  EXPECT_EQ(paint(200, 128, {0, 255}), (Pixel{100, 255}));
  EXPECT_EQ(paint(200, 0, {7, 0}), (Pixel{7, 0}));
  // The alpha becomes 128 + 64 = 192, and white weighs 128 / 192 of 255, which is 170.
  EXPECT_EQ(paint(255, 128, {0, 128}), (Pixel{170, 192}));
}

TEST(RowPainter, PixelsWithShape) {
  const auto paint = [](int color, int shape, int coverage, const Pixel& old, bool knockout) {
    const uint8_t f = static_cast<uint8_t>(shape), k = static_cast<uint8_t>(coverage);
    PixelPlanes source = Row({color}), device = Row(old);
    PaintRowAlphaShape(Gray(true, knockout), source, &k, &f, nullptr, nullptr, 1, device);
    return First(device);
  };
  EXPECT_EQ(paint(200, 0, 0, {7, 8, 9}, false), (Pixel{7, 8, 9}));
  // Shape and alpha grow separately: a half transparent object still has full shape.
  EXPECT_EQ(paint(200, 255, 128, {0, 0, 0}, false), (Pixel{200, 128, 255}));
  // In a knockout group the new object replaces the old one where it lies, also with less alpha.
  EXPECT_EQ(paint(200, 255, 128, {50, 255, 255}, true), (Pixel{200, 128, 255}));
  // Without knockout the old colour shines through: 50 + 150 * 128 / 255 is 125.3.
  EXPECT_EQ(paint(200, 255, 128, {50, 255, 255}, false), (Pixel{125, 255, 255}));
  // Half the shape, all of it opaque, replaces half of the pixel: about 200 / 2 + 100 / 2, with
  // the alpha back at 127 + 128.
  EXPECT_EQ(paint(200, 128, 128, {100, 255, 255}, true), (Pixel{150, 255, 255}));
}

}  // namespace
}  // namespace olm
