#include "pixel_transfer.h"

#include <gtest/gtest.h>

#include <vector>

namespace olm {
namespace {

struct Pixels : PixelRows {
  Pixels(int bits, const Rect16& at, int encoding = 0, bool alpha = false)
      : bytes(static_cast<size_t>((at.right - at.left) * (at.bottom - at.top) * 4)) {
    format = {.family = bits >= 24 ? ColorFamily::RGB : ColorFamily::Gray,
              .components = static_cast<int16_t>(bits >= 24 ? 3 : 1),
              .hasAlpha = alpha,
              .bitsPerPixel = static_cast<uint16_t>(bits),
              .encoding = static_cast<uint16_t>(encoding)};
    bounds = at;
    base = bytes.data();
    rowBytes = (static_cast<size_t>(at.right - at.left) * bits + 7) / 8;
  }
  std::vector<uint8_t> bytes;
};

TEST(TransferPixels, BetweenDepthsAndWithAlpha) {
  const Rect16 bounds{0, 0, 2, 1};
  Pixels from(24, bounds), to(32, bounds);
  from.bytes = {1, 2, 3, 4, 5, 6};
  const RunRef second = NewRectRun({1, 0, 9, 9});
  ASSERT_TRUE(TransferPixels(to, from, *second, bounds, 0, 0, 255));
  EXPECT_EQ(to.bytes, (std::vector<uint8_t>{0, 0, 0, 0, 0, 4, 5, 6}));
  ASSERT_TRUE(TransferPixels(to, from, *second, bounds, 1, 0, 128));
  EXPECT_EQ(to.bytes, (std::vector<uint8_t>{0, 0, 0, 0, 0, 2, 3, 4}));

  Pixels group(32, bounds, kReversed, true), page(32, bounds, kReversed);
  group.bytes = {200, 100, 50, 128, 9, 9, 9, 0};
  ASSERT_TRUE(TransferPixels(page, group, *NewRectRun(bounds), bounds, 0, 0, 255));
  EXPECT_EQ(page.bytes, (std::vector<uint8_t>{100, 50, 25, 0, 0, 0, 0, 0}));

  ASSERT_TRUE(TransferPixels(to, page, *second, bounds, 1, 0, 255));  // another byte order
  EXPECT_EQ(to.bytes, (std::vector<uint8_t>{0, 0, 0, 0, 0, 25, 50, 100}));
  EXPECT_FALSE(TransferPixels(to, Pixels(8, bounds), *second, bounds, 0, 0, 255));
  EXPECT_FALSE(TransferPixels(Pixels(4, bounds), Pixels(4, bounds), *second, bounds, 0, 0, 255));
}

TEST(TransferImage, PixelsOfAnySizeToAnyPlace) {
  for (const int bits : {1, 2, 4, 8, 24}) {
    Pixels from(bits, {0, 0, 40, 2}), to(bits, {5, 5, 45, 8});
    for (size_t i = 0; i < from.bytes.size(); ++i)
      from.bytes[i] = static_cast<uint8_t>(i * 37 + 11);
    const auto get = [&](const Pixels& pixels, int x, int y) {
      unsigned value = 0;
      for (int i = 0; i < bits; ++i) {
        const size_t bit = static_cast<size_t>(x - pixels.bounds.left) * bits + i;
        value = value << 1 | (pixels.Row(y)[bit / 8] >> (7 - bit % 8) & 1);
      }
      return value;
    };
    ASSERT_TRUE(TransferImage(to, from, {3, 0, 40, 2}, 8, 6));
    for (int y = 5; y < 8; ++y)
      for (int x = 5; x < 45; ++x)
        EXPECT_EQ(get(to, x, y), x >= 8 && y >= 6 ? get(from, x - 5, y - 6) : 0u)
            << bits << " bits at " << x << ", " << y;
  }
}

}  // namespace
}  // namespace olm
