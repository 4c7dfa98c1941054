#include "row_compositor.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "pixel_codec.h"
#include "row_painter.h"
#include "solid_painter.h"
#include "vector_width.h"

namespace olm {
namespace {

using Bytes = std::vector<uint8_t>;

PixelFormat Format(ColorFamily family, int bits, bool alpha, int encoding = 0) {
  const int components = family == ColorFamily::Gray ? 1 : family == ColorFamily::RGB ? 3 : 4;
  return {.family = family,
          .components = static_cast<int16_t>(components),
          .hasAlpha = alpha,
          .bitsPerPixel = static_cast<uint16_t>(bits),
          .encoding = static_cast<uint16_t>(encoding)};
}

const PixelFormat kFormats[] = {
    Format(ColorFamily::Gray, 8, false),
    Format(ColorFamily::Gray, 16, true),
    Format(ColorFamily::RGB, 24, false),
    Format(ColorFamily::RGB, 24, false, kReversed),
    Format(ColorFamily::RGB, 32, false),
    Format(ColorFamily::RGB, 32, false, kReversed),
    Format(ColorFamily::RGB, 32, true),
    Format(ColorFamily::RGB, 32, true, kAlphaLast),
    Format(ColorFamily::RGB, 32, true, kReversed),
    Format(ColorFamily::CMYK, 32, false, kReversed),
};

// Stretches of 0, of 255 and of noise, so that every shortcut is taken.
Bytes Noise(std::mt19937& random, int count) {
  Bytes bytes(static_cast<size_t>(count));
  unsigned kind = 0;
  for (size_t i = 0; i < bytes.size(); ++i) {
    if (i == 0 || random() % 40 == 0) kind = random() % 4;
    bytes[i] = kind == 0 ? 0 : kind == 1 ? 255 : static_cast<uint8_t>(random());
  }
  return bytes;
}

// Runs a comparison with each version of the kernels that this processor can run.
class RowCompositorByWidth : public testing::TestWithParam<VectorWidth> {
 protected:
  void SetUp() override {
    if (GetParam() > WidestVectors()) GTEST_SKIP() << "not on this processor";
    vectorWidth = GetParam();
  }
  void TearDown() override { vectorWidth = WidestVectors(); }
};
INSTANTIATE_TEST_SUITE_P(Widths, RowCompositorByWidth,
                         testing::Values(VectorWidth::Bits128, VectorWidth::Bits256,
                                         VectorWidth::Bits512));

TEST_P(RowCompositorByWidth, GivesTheBytesOfTheRowPainters) {
  std::mt19937 random(1);
  for (const PixelFormat& to : kFormats) {
    for (const PixelFormat& from : kFormats) {
      if (from.family != to.family) continue;
      for (int round = 0; round < 300; ++round) {
        const int count = 1 + round % 43;
        const bool isolated = random() % 2, hasBelow = to.hasAlpha && random() % 3 == 0;
        const bool hasCoverage = random() % 2;
        const Bytes source = Noise(random, count * from.bitsPerPixel / 8);
        const Bytes below = Noise(random, count);
        const uint8_t alpha = Noise(random, 1)[0];
        Bytes coverage = hasCoverage ? Noise(random, count) : Bytes(below.size(), alpha);
        Bytes actual = Noise(random, count * to.bitsPerPixel / 8), expected = actual;

        const PixelLayout layout = PixelLayout::Of(to);
        RowCompositor compositor(layout, to.components, RuleFor(layout, !isolated && !hasBelow));
        compositor.SetSource(PixelLayout::Of(from));
        compositor.Paint({actual.data(), source.data(), hasCoverage ? coverage.data() : nullptr,
                          hasBelow ? below.data() : nullptr, alpha, count});
        if (hasCoverage) MultiplyAlphaRow(coverage.data(), 1, &alpha, 0, coverage.data(), count);

        PixelPlanes color, device;
        const PixelCodec codec(to, false);
        PixelCodec(from, false).Read(source.data(), 0, count, color);
        codec.Read(expected.data(), 0, count, device);
        if (from.hasAlpha)
          MultiplyAlphaRow(coverage.data(), 1, color.alpha, 1, coverage.data(), count);
        const RowRules rules{
            .family = to.family, .components = to.components, .isolated = isolated};
        if (to.hasAlpha)
          PaintRowAlpha(rules, color, coverage.data(), hasBelow ? below.data() : nullptr, count,
                        device);
        else
          PaintRowOpaque(rules, color, coverage.data(), count, device);
        codec.Write(expected.data(), 0, count, device, nullptr, {});
        ASSERT_EQ(actual, expected) << &from - kFormats << " on " << &to - kFormats;
      }
    }
  }
}

// A row may end in a part of a vector, and one pixel is such a part.
TEST_P(RowCompositorByWidth, OneColorGivesTheSameInRowsAsPixelByPixel) {
  std::mt19937 random(2);
  const uint8_t colors[][4] = {{200, 100, 30, 9}, {77, 77, 77, 0}};
  for (const PixelFormat& format : kFormats) {
    for (const auto& color : colors) {
      const SolidPainter painter(format, color);
      const int count = 301, bytes = format.bitsPerPixel / 8;
      const Bytes coverage = Noise(random, count);
      Bytes actual = Noise(random, count * bytes), expected = actual;
      painter.PaintCoverage(actual.data(), coverage.data(), count);
      for (int i = 0; i < count; ++i) painter.PaintCoverage(&expected[i * bytes], &coverage[i], 1);
      EXPECT_EQ(actual, expected) << &format - kFormats;

      // The same coverage everywhere has a loop of its own on pixels with alpha.
      if (!format.hasAlpha) continue;
      const Rect16 bounds = {0, 0, 43, 7};
      const Bytes even(static_cast<size_t>(count), coverage[0] | 1);
      painter.PaintRun({format, bounds, actual.data(), static_cast<size_t>(43 * bytes)}, bounds,
                       *NewRectRun(bounds), even[0]);
      for (int i = 0; i < count; ++i) painter.PaintCoverage(&expected[i * bytes], &even[0], 1);
      EXPECT_EQ(actual, expected) << &format - kFormats;
    }
  }
}

}  // namespace
}  // namespace olm
