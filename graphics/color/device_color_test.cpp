#include "device_color.h"

#include <gtest/gtest.h>

#include <cmath>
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

Bytes Row(ColorFamily from, const Bytes& in, int sourceBytes, ColorFamily to,
          int destinationBytes) {
  Bytes out(in.size() / sourceBytes * destinationBytes, 99);
  GetDeviceRowProc(from, to)(in.data(), sourceBytes, out.data(), destinationBytes,
                             static_cast<int>(in.size()) / sourceBytes, {});
  return out;
}

TEST(DeviceColor, Formulas) {
  ExpectColor(kRgb, {1, 0, 0}, kGray, {0.3f});
  ExpectColor(kRgb, {0.2f, 0.4f, 0.6f}, kCmyk, {0.4f, 0.2f, 0, 0.4f});
  ExpectColor(kCmyk, {0.5f, 0, 0, 0.7f}, kRgb, {0, 0.3f, 0.3f});
  ExpectColor(kGray, {0.25f}, kCmyk, {0, 0, 0, 0.75f});
  ExpectColor(kLab, {100, 0, 0}, kRgb, {1, 1, 1});
  ExpectColor(kRgb, {1, 1, 1}, kLab, {100, 0, 0});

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
  EXPECT_EQ(Row(kRgb, {255, 0, 0}, 3, kGray, 1), Bytes{76});
  EXPECT_EQ(Row(kRgb, {7, 0, 100, 200}, 4, kCmyk, 5), (Bytes{0, 200, 100, 0, 55}));
  EXPECT_EQ(Row(kGray, {10, 20}, 1, kRgb, 4), (Bytes{0, 10, 10, 10, 0, 20, 20, 20}));
  EXPECT_EQ(Row(kCmyk, {100, 0, 200, 100}, 4, kRgb, 3), (Bytes{55, 155, 0}));
  EXPECT_EQ(Row(kCmyk, {0, 0, 0, 0}, 4, kGray, 1), Bytes{255});
  EXPECT_EQ(Row(kLab, {255, 128, 128}, 3, kRgb, 3), (Bytes{255, 255, 255}));
  EXPECT_EQ(Row(kLab, {77, 1, 2}, 3, kGray, 1), Bytes{77});
  EXPECT_EQ(GetDeviceRowProc(kRgb, kRgb), nullptr);
  EXPECT_EQ(GetDeviceRowProc(kRgb, ColorFamily::DeviceN), nullptr);
}

TEST(DeviceColor, LabRowsAgreeWithSingleColors) {
  Bytes lab;
  for (int i = 0; i < 1 << 24; i += 331)
    lab.insert(lab.end(), {uint8_t(i >> 16), uint8_t(i >> 8), uint8_t(i)});
  const Bytes rgb = Row(kLab, lab, 3, kRgb, 3);
  for (size_t i = 0; i < lab.size(); i += 3) {
    const float in[] = {lab[i] / 255.0f * 100, lab[i + 1] - 128.0f, lab[i + 2] - 128.0f};
    float out[3];
    ConvertDeviceColor(kLab, kRgb, in, out, {});
    for (size_t c = 0; c < 3; ++c) ASSERT_NEAR(rgb[i + c], 255 * out[c], 0.501) << i;
  }
}

TEST(DeviceColor, NaNDoesNotIndexTheTables) {
  const Bytes black(256, 51);
  const float in[] = {NAN, 0, 0};
  float out[4];
  ConvertDeviceColor(kRgb, kCmyk, in, out, {.bg = black.data()});
  EXPECT_EQ(out[3], 0.2f);
}

}  // namespace
}  // namespace olm
