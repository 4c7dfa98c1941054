/*
 * Checks DownsampleBitmap with a ramp that maps each index to itself, so that a resulting pixel is
 * the ramp index that was computed.
 */
#include "downsample.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

namespace olm {
namespace {

std::vector<uint8_t> Downsample(const std::vector<uint8_t>& bits, size_t rowBytes, int firstBit,
                                int width, int targetWidth, int targetHeight) {
  // Pixels start as 7, which no test expects, so one left unwritten shows up.
  std::vector<uint8_t> ramp(256), pixels(static_cast<size_t>(targetWidth * targetHeight), 7);
  std::iota(ramp.begin(), ramp.end(), 0);
  const std::vector<uint8_t> empty(static_cast<size_t>(targetWidth), 255);
  DownsampleBitmap(
      {bits.data(), rowBytes, firstBit, width, static_cast<int>(bits.size() / rowBytes)},
      {pixels.data(), static_cast<size_t>(targetWidth), targetWidth, targetHeight, 1, ramp.data(),
       empty.data()},
      {0, 0, targetWidth, targetHeight});
  return pixels;
}

TEST(Downsample, ShadesAreSharesOfSetBits) {
  using Bytes = std::vector<uint8_t>;
  // Each cell has 2 by 2 bits. One set bit gives 255 * 3 / 4 = 191, two give 127, and none keeps
  // the 255 of the empty row.
  EXPECT_EQ(Downsample({0x80, 0x10, 0x00, 0xFF}, 1, 0, 8, 4, 2),
            (Bytes{191, 191, 255, 255, 127, 127, 127, 127}));
  EXPECT_EQ(Downsample({0xFF, 0xFF}, 1, 0, 8, 2, 1), (Bytes{0, 0}));
  EXPECT_EQ(Downsample({0, 0}, 1, 0, 8, 2, 1), (Bytes{255, 255}));
  // Bits before the first one don't count.
  EXPECT_EQ(Downsample({0xE0, 0x00, 0xE0, 0x00}, 2, 3, 8, 2, 1), (Bytes{255, 255}));
}

}  // namespace
}  // namespace olm
