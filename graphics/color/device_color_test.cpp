/*
 * Checks the device colour formulas against known values, against their own inverse, and against
 * each other. ExpectColor runs a single colour and Row a row of bytes. The later tests feed the
 * same colours to both ways and allow a small difference, so they notice when only one of the two
 * implementations is changed.
 */
#include "device_color.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <random>
#include <vector>

namespace olm {
namespace {

constexpr ColorFamily kGray = ColorFamily::Gray, kRgb = ColorFamily::RGB, kCmyk = ColorFamily::CMYK,
                      kLab = ColorFamily::Lab;
using Color = std::vector<float>;
using Bytes = std::vector<uint8_t>;

void ExpectColor(ColorFamily from, const Color& in, ColorFamily to, const Color& expected,
                 const UcrBgTables& tables = {}) {
  Color out(4);
  ConvertDeviceColor(from, to, in.data(), out.data(), tables);
  for (size_t c = 0; c < expected.size(); ++c) EXPECT_NEAR(out[c], expected[c], 1e-4) << c;
}

Bytes Row(ColorFamily from, const Bytes& in, int sourceBytes, ColorFamily to, int destinationBytes,
          const UcrBgTables& tables = {}) {
  // Filled with 99 so that a byte left unwritten shows up, above all an alpha byte, which has to
  // become 0.
  Bytes out(in.size() / sourceBytes * destinationBytes, 99);
  GetDeviceRowProc(from, to)(in.data(), sourceBytes, out.data(), destinationBytes,
                             static_cast<int>(in.size()) / sourceBytes, tables);
  return out;
}

TEST(DeviceColor, Formulas) {
  ExpectColor(kRgb, {1, 0, 0}, kGray, {0.3f});
  ExpectColor(kRgb, {0.2f, 0.4f, 0.6f}, kCmyk, {0.4f, 0.2f, 0, 0.4f});
  ExpectColor(kCmyk, {0.5f, 0, 0, 0.7f}, kRgb, {0, 0.3f, 0.3f});
  ExpectColor(kGray, {0.25f}, kCmyk, {0, 0, 0, 0.75f});
  ExpectColor(kLab, {100, 0, 0}, kRgb, {1, 1, 1});
  ExpectColor(kRgb, {1, 1, 1}, kLab, {100, 0, 0});

  // A table of zeros removes nothing, so each ink is 1 minus its component, while black is still
  // 0.4.
  const int16_t ucr[256] = {};
  ExpectColor(kRgb, {0.2f, 0.4f, 0.6f}, kCmyk, {0.8f, 0.6f, 0.4f, 0.4f}, {.ucr = ucr});
}

TEST(DeviceColor, LabAndBack) {
  for (const Color& rgb : {Color{0.2f, 0.5f, 0.9f}, {0.9f, 0.3f, 0.1f}, {0.5f, 0.5f, 0.5f}}) {
    Color lab(3), back(3);
    ConvertDeviceColor(kRgb, kLab, rgb.data(), lab.data(), {});
    ConvertDeviceColor(kLab, kRgb, lab.data(), back.data(), {});
    for (int c = 0; c < 3; ++c) EXPECT_NEAR(back[c], rgb[c], 0.01);
  }
}

TEST(DeviceColor, Rows) {
  // Red's share is 0.3 * 255 = 76.5, and the byte formula settles on 76.
  EXPECT_EQ(Row(kRgb, {255, 0, 0}, 3, kGray, 1), Bytes{76});
  // The leading 7 is an alpha byte. It is skipped, and the destination's own comes out as 0.
  EXPECT_EQ(Row(kRgb, {7, 0, 100, 200}, 4, kCmyk, 5), (Bytes{0, 200, 100, 0, 55}));
  EXPECT_EQ(Row(kGray, {10, 20}, 1, kRgb, 4), (Bytes{0, 10, 10, 10, 0, 20, 20, 20}));
  // Each ink has black added: 200, 100 and 300, the last held at 255, which leaves 55, 155 and 0.
  EXPECT_EQ(Row(kCmyk, {100, 0, 200, 100}, 4, kRgb, 3), (Bytes{55, 155, 0}));
  EXPECT_EQ(Row(kCmyk, {0, 0, 0, 0}, 4, kGray, 1), Bytes{255});
  EXPECT_EQ(Row(kLab, {255, 128, 128}, 3, kRgb, 3), (Bytes{255, 255, 255}));
  EXPECT_EQ(GetDeviceRowProc(kRgb, kRgb), nullptr);
  EXPECT_EQ(GetDeviceRowProc(kRgb, ColorFamily::DeviceN), nullptr);
}

TEST(DeviceColor, LabRowsAgreeWithSingleColors) {
  Bytes lab;
  // About 50,000 of the 2^24 Lab colours. The step is odd, so the last byte runs through all of
  // its 256 values.
  for (int i = 0; i < 1 << 24; i += 331)
    lab.insert(lab.end(), {uint8_t(i >> 16), uint8_t(i >> 8), uint8_t(i)});
  const Bytes rgb = Row(kLab, lab, 3, kRgb, 3);
  for (size_t i = 0; i < lab.size(); i += 3) {
    const float in[] = {lab[i] / 255.0f * 100, lab[i + 1] - 128.0f, lab[i + 2] - 128.0f};
    float out[3];
    ConvertDeviceColor(kLab, kRgb, in, out, {});
    // Half a step and a little for float error: the row must give the nearest byte, which checks
    // the thresholds of GammaTables.
    for (size_t c = 0; c < 3; ++c) ASSERT_NEAR(rgb[i + c], 255 * out[c], 0.501) << i;
  }
}

TEST(DeviceColor, RowsAgreeWithSingleColors) {
  const auto toBytes = [](ColorFamily family, const float* color, uint8_t* bytes) {
    for (int c = 0; c < DeviceComponents(family); ++c) {
      const float level = family != kLab ? color[c] * 255 : c ? color[c] + 128 : color[c] * 2.55f;
      bytes[c] = static_cast<uint8_t>(std::clamp(level + 0.5f, 0.0f, 255.0f));
    }
  };
  std::array<int16_t, 256> ucr;
  Bytes bg(256);
  for (size_t i = 0; i < 256; ++i) {
    ucr[i] = static_cast<int16_t>(i * i / 300);
    // The product wraps in a byte: entry 73 is 255 and entry 74 is 6. If rows and single colours
    // picked neighbouring entries, the tolerance of 1 would not hide it.
    bg[i] = static_cast<uint8_t>(i < 40 ? 0 : i * 7);  // with leaps
  }
  // A fixed seed, so that a failure comes back on the next run.
  std::mt19937 random(5);
  for (const ColorFamily from : {kGray, kRgb, kCmyk, kLab}) {
    for (const ColorFamily to : {kGray, kRgb, kCmyk, kLab}) {
      // Equal families are left out, as they have no row function to call.
      for (int round = 0; round < 2000 && from != to; ++round) {
        const int components = DeviceComponents(from);
        Bytes in(static_cast<size_t>(components));
        float color[4], out[4];
        for (int c = 0; c < components; ++c) {
          const uint8_t byte = in[static_cast<size_t>(c)] = static_cast<uint8_t>(random());
          color[c] = from != kLab ? byte / 255.0f : c ? byte - 128.0f : byte / 2.55f;
        }
        // From RGB to CMYK, odd rounds use the tables and even rounds the plain formula.
        const bool byTables = from == kRgb && to == kCmyk && round % 2;
        const UcrBgTables tables = byTables ? UcrBgTables{ucr.data(), bg.data()} : UcrBgTables{};
        ConvertDeviceColor(from, to, color, out, tables);
        uint8_t single[4];
        toBytes(to, out, single);
        const Bytes row = Row(from, in, components, to, DeviceComponents(to), tables);
        for (size_t c = 0; c < row.size(); ++c)
          ASSERT_NEAR(row[c], single[c], 1) << static_cast<int>(from) << static_cast<int>(to) << ' '
                                            << testing::PrintToString(in);
      }
    }
  }
}

TEST(DeviceColor, NaNDoesNotIndexTheTables) {
  const Bytes black(256, 51);
  // NaN comes first because comparisons with it are false: std::max then keeps it as the largest,
  // and it reaches the code that computes the index. Every entry is 51, and 51 / 255 = 0.2.
  const float in[] = {NAN, 0, 0};
  float out[4];
  ConvertDeviceColor(kRgb, kCmyk, in, out, {.bg = black.data()});
  EXPECT_EQ(out[3], 0.2f);
}

}  // namespace
}  // namespace olm
