#include "kel_image.h"

#include <gtest/gtest.h>

#include <array>

namespace kvx {
namespace {

TEST(KelImageTest, AddressesFollowStridesAndSubsampling) {
  std::array<std::byte, 400> data;
  const KelImg small = MakeKelImg(data.data(), KEL_8_BIT, 4, 2, 3, 2, KEL_RGBA);
  EXPECT_EQ(small.rowStride, 14);
  EXPECT_EQ(PixelAddress(small, 1, 1), data.data() + 17);

  // Every second pixel of rows of 20.
  const KelImg half = MakeKelImg(data.data(), KEL_16_BIT, 10, 2, 4, 0, KEL_RGBA, 2);
  EXPECT_EQ(half.rowStride, 160);
  EXPECT_EQ(PixelAddress(half, 3, 1), data.data() + 48 + 160);
  const Pixels<uint16_t> pixels(half);
  EXPECT_EQ(reinterpret_cast<std::byte*>(pixels.Row(1) + 3 * pixels.step), data.data() + 48 + 160);
}

TEST(KelImageTest, RecordsThatDescribeNoImageAreTold) {
  int pixel;
  EXPECT_TRUE(IsImage(MakeKelImg(&pixel, KEL_FLOAT, 1, 1, 1, 0, 0)));
  const KelImg wrong[] = {MakeKelImg(nullptr, KEL_8_BIT, 1, 1, 3, 0, 0),
                          MakeKelImg(&pixel, 5, 1, 1, 3, 0, 0),
                          MakeKelImg(&pixel, KEL_8_BIT, 0, 1, 3, 0, 0),
                          MakeKelImg(&pixel, KEL_8_BIT, 1, -1, 3, 0, 0),
                          MakeKelImg(&pixel, KEL_8_BIT, 1, 1, 5, 0, 0),
                          MakeKelImg(&pixel, KEL_8_BIT, 1, 1, 3, -9, 0),
                          MakeKelImg(&pixel, KEL_FLOAT, 1 << 30, 1, 4, 0, 0)};
  for (const KelImg& image : wrong) EXPECT_FALSE(IsImage(image));
}

TEST(KelImageTest, ChannelsAreFoundInEveryOrder) {
  const struct {
    int order, channels;
    std::array<int, 4> rgba;
  } cases[] = {
      {KEL_RGBA, 4, {0, 1, 2, 3}}, {KEL_ARGB, 4, {1, 2, 3, 0}}, {KEL_ABGR, 4, {3, 2, 1, 0}},
      {KEL_BGRA, 4, {2, 1, 0, 3}}, {KEL_GRAB, 4, {1, 0, 3, 2}}, {9, 4, {0, 1, 2, 3}},
      {KEL_RGBA, 3, {0, 1, 2, 0}}, {KEL_ARGB, 3, {0, 1, 2, 0}}, {KEL_BGRA, 3, {2, 1, 0, 0}},
      {KEL_GRAB, 3, {1, 0, 2, 2}}, {KEL_RGBA, 1, {0, 0, 0, 0}}, {KEL_ARGB, 1, {0, 0, 0, 0}},
  };
  for (const auto& c : cases) {
    const ChannelOffsets at =
        GetChannelOffsets(MakeKelImg(nullptr, KEL_8_BIT, 1, 1, c.channels, 0, c.order));
    EXPECT_EQ((std::array{at.r, at.g, at.b, at.a}), c.rgba)
        << "order " << c.order << ", " << c.channels << " channels";
  }
}

TEST(KelImageTest, TheBackingDecidesTheRoles) {
  const KelImg argb = MakeKelImg(nullptr, KEL_8_BIT, 1, 1, 4, 0, KEL_ARGB);
  const std::array<int, 3> expected[] = {{1, 2, 3}, {1, 3, 2}, {3, 2, 1}, {1, 2, 3}};
  for (int colorIndex = 0; colorIndex < 4; ++colorIndex) {
    const RoleOffsets at = GetRoleOffsets(argb, colorIndex);
    EXPECT_EQ((std::array{at.p, at.q, at.s}), expected[colorIndex]) << colorIndex;
  }
}

TEST(KelImageTest, RegionsShareBytes) {
  std::array<uint8_t, 8> plane{};
  const Region clear(MakeKelImg(plane.data(), KEL_ONE_BIT, 4, 2, 1, 0, 0x40));
  const Region subject(MakeKelImg(plane.data(), KEL_ONE_BIT, 4, 2, 1, 0, 0x20));
  clear.Set(clear.Row(1), 2, true);
  subject.Set(subject.Row(1), 2, true);
  clear.Set(clear.Row(1), 2, false);
  EXPECT_FALSE(clear.Test(clear.Row(1), 2));
  EXPECT_TRUE(subject.Test(subject.Row(1), 2));
  EXPECT_EQ(plane[6], 0x20);
}

}  // namespace
}  // namespace kvx
