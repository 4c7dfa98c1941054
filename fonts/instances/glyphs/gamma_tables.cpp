// The curves of 32-bit maps are given by a few fixed rows and a rule. In the first set row 0 is the
// power 2.2, row 2 the identity and row 15 a curve through five points for each channel; the other
// rows are blends of those. The second set is the first raised to the power 1 / 2.2, except for its
// row 15, which has points of its own.

#include "gamma_tables.h"

#include <algorithm>
#include <cmath>

#include "engine_settings.h"

namespace kerjet {
namespace {

// clang-format off
constexpr uint8_t kGreyGamma[2][13][kCoverageLevels] = {
    {
        {0, 1, 2, 3, 4, 5, 6, 7, 7, 8, 9, 10, 11, 12, 13, 14, 15},
        {0, 1, 2, 4, 5, 6, 7, 7, 8, 9, 10, 11, 12, 13, 14, 15, 15},
        {0, 1, 3, 4, 6, 7, 7, 8, 9, 10, 11, 12, 13, 14, 15, 15, 15},
        {0, 2, 3, 5, 7, 7, 8, 9, 10, 11, 12, 13, 14, 15, 15, 15, 15},
        {0, 2, 4, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 15, 15, 15, 15},
        {0, 2, 4, 6, 7, 9, 10, 11, 12, 13, 14, 15, 15, 15, 15, 15, 15},
        {0, 2, 4, 6, 7, 9, 10, 11, 12, 14, 15, 15, 15, 15, 15, 15, 15},
        {0, 2, 4, 6, 7, 9, 10, 12, 13, 15, 15, 15, 15, 15, 15, 15, 15},
        {0, 2, 4, 6, 7, 9, 11, 13, 15, 15, 15, 15, 15, 15, 15, 15, 15},
        {0, 2, 4, 6, 9, 11, 13, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15},
        {0, 2, 5, 7, 10, 12, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15},
        {0, 3, 6, 9, 12, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15},
        {0, 4, 7, 11, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15},
    },
    {
        {0, 0, 1, 1, 2, 3, 3, 4, 4, 5, 6, 7, 8, 9, 10, 12, 15},
        {0, 1, 1, 2, 3, 3, 4, 4, 5, 6, 7, 8, 9, 10, 12, 15, 15},
        {0, 1, 1, 2, 3, 4, 4, 5, 6, 7, 8, 9, 10, 12, 15, 15, 15},
        {0, 1, 2, 3, 4, 4, 5, 6, 7, 8, 9, 10, 12, 15, 15, 15, 15},
        {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 12, 15, 15, 15, 15, 15},
        {0, 1, 2, 3, 4, 5, 6, 7, 8, 10, 12, 15, 15, 15, 15, 15, 15},
        {0, 1, 2, 3, 4, 5, 6, 8, 9, 11, 15, 15, 15, 15, 15, 15, 15},
        {0, 1, 2, 3, 4, 6, 7, 9, 11, 15, 15, 15, 15, 15, 15, 15, 15},
        {0, 1, 2, 3, 4, 6, 8, 10, 15, 15, 15, 15, 15, 15, 15, 15, 15},
        {0, 1, 2, 4, 5, 7, 10, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15},
        {0, 1, 3, 4, 6, 9, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15},
        {0, 2, 3, 6, 9, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15},
        {0, 2, 4, 8, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15, 15},
    },
};
// clang-format on

constexpr double kDisplayGamma = 2.2;
constexpr int kIdentityRow = 2, kLastRow = 15;

// The last row at the inputs 0, 64, 128, 192 and 255: by set, for the left, middle and right
// channel.
constexpr uint8_t kLastRowPoints[2][3][5] = {
    {{36, 99, 143, 196, 255}, {32, 91, 133, 185, 245}, {27, 84, 124, 174, 232}},
    {{105, 166, 196, 226, 255}, {99, 160, 190, 220, 250}, {93, 154, 184, 214, 244}},
};

int GammaSet() {
  const int32_t forced = rasterSettings.useGammaWorkaround;
  return forced == 1 || (forced == 0 && rasterSettings.gammaWorkaround == 0) ? 0 : 1;
}

double LastRow(int set, int channel, int input) {
  const uint8_t* points = kLastRowPoints[set][channel] + input / 64;
  return std::lerp(points[0], points[1], input % 64 / (input < 192 ? 64.0 : 63.0));
}

double Curve(int set, int row, int channel, int input) {
  if (row == kLastRow) return LastRow(set, channel, input);
  const auto power = [](double value, double exponent) {
    return 255 * std::pow(value / 255, exponent);
  };
  const double first = row < kIdentityRow
                           ? std::lerp(power(input, kDisplayGamma), input, 1.0 * row / kIdentityRow)
                           : std::lerp(input, LastRow(0, channel, input),
                                       1.0 * (row - kIdentityRow) / (kLastRow - kIdentityRow));
  return set == 0 ? first : power(first, 1 / kDisplayGamma);
}

}  // namespace

std::span<const uint8_t, kCoverageLevels> GreyGamma(int row) { return kGreyGamma[GammaSet()][row]; }

const ColorGamma& CurrentColorGamma() {
  static constinit ColorGamma curves{};
  static constinit int madeSet = -1, madeRow = -1;

  const int32_t forced = rasterSettings.useGamma;
  const int row = forced >= 1 && forced <= kLastRow + 1 ? forced - 1 : rasterSettings.gamma;
  const int set = GammaSet();
  if (set == madeSet && row == madeRow) return curves;
  for (int channel = 0; channel < 3; ++channel)
    for (int input = 0; input < 256; ++input)
      curves[channel][input] = static_cast<uint8_t>(std::lround(Curve(set, row, channel, input)));
  madeSet = set;
  madeRow = row;
  return curves;
}

}  // namespace kerjet
