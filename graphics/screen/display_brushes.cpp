// A component lies between two levels that the display has. Its remainder above the lower one is
// compared with a matrix of thresholds that spans the step between them.

#include "display_brushes.h"

#include <algorithm>

#include "screen_palette.h"

namespace olm {
namespace {

using Thresholds = std::array<uint8_t, 64>;

// clang-format off
constexpr Thresholds k256Levels = {
      0, 128,  32, 159,   8, 135,  40, 167,
    191,  64, 223,  96, 199,  72, 231, 104,
     48, 175,  16, 143,  56, 183,  24, 151,
    239, 112, 207,  80, 247, 120, 215,  88,
     12, 139,  44, 171,   4, 131,  36, 163,
    203,  76, 235, 108, 195,  68, 227, 100,
     60, 187,  28, 155,  52, 179,  20, 147,
    251, 124, 219,  92, 243, 116, 211,  84,
};
// Not the same as Scaled(26), which would give 19 instead of 20 in the first cell of the second
// row.
constexpr Thresholds k26Steps = {
      0,  13,   3,  16,   1,  14,   4,  17,
     20,   7,  23,  10,  20,   7,  24,  11,
      5,  18,   2,  15,   6,  19,   2,  15,
     24,  11,  21,   8,  25,  12,  22,   9,
      1,  14,   4,  17,   0,  13,   4,  17,
     21,   8,  24,  11,  20,   7,  23,  10,
      6,  19,   3,  16,   5,  18,   2,  15,
     26,  13,  22,   9,  25,  12,  22,   9,
};
// clang-format on

constexpr Thresholds Scaled(int step) {
  // Maps thresholds of 0 to 255 onto 0 to step, rounded to the nearest. For step 51, 128 becomes
  // (2 * 128 * 51 + 255) / 510 = 26.
  Thresholds scaled;
  for (size_t i = 0; i < scaled.size(); ++i)
    scaled[i] = static_cast<uint8_t>((2 * k256Levels[i] * step + 255) / 510);
  return scaled;
}
constexpr Thresholds k128Steps = Scaled(128), k64Steps = Scaled(64), k63Steps = Scaled(63),
                     k51Steps = Scaled(51), k25Steps = Scaled(25), k17Steps = Scaled(17);

SurfaceColor ColorOf(const Rgb& color) { return MakeColor(color[0], color[1], color[2]); }
Rgb Gray(int level) { return {level, level, level}; }
bool IsGray(const Rgb& color) { return color == Gray(color[0]); }

// The only component that isn't 0; -1 when there are more, or none.
int OnlyComponent(const Rgb& color) {
  if (std::ranges::count(color, 0) != 2) return -1;
  return static_cast<int>(std::ranges::max_element(color) - color.begin());
}
Rgb Primary(int component, int level) {
  Rgb color = {};
  // The level may overshoot: a full primary of 255 asks for 281 as its upper neighbour.
  color[component] = std::min(level, 255);
  return color;
}

BrushPattern Solid(const Rgb& color) {
  BrushPattern pattern;
  pattern.colors.fill(ColorOf(color));
  return pattern;
}

BrushPattern TwoColors(const Rgb& low, const Rgb& high, int remainder,
                       const Thresholds& thresholds) {
  BrushPattern pattern = Solid(low);
  pattern.colors[1] = ColorOf(high);
  // The comparison is strict, so a remainder of 0 leaves the pattern solid. With k256Levels, 64
  // raises 16 of the 64 cells and 255 raises them all.
  for (size_t i = 0; i < thresholds.size(); ++i) pattern.cells[i] = thresholds[i] < remainder;
  return pattern;
}

// Each component by itself: bit c of a cell raises component c by the step.
BrushPattern EightColors(const Rgb& base, int step, const Rgb& remainder,
                         const Thresholds& thresholds) {
  BrushPattern pattern;
  for (int i = 0; i < 8; ++i) {
    // Colour 5, binary 101, has components 0 and 2 raised and component 1 at its base.
    const auto level = [&](int c) { return std::min(base[c] + (i >> c & 1) * step, 255); };
    pattern.colors[i] = MakeColor(level(0), level(1), level(2));
  }
  // All components share the thresholds, so where one is raised, those with a larger remainder are
  // raised too. A cell ends up as a number from 0 to 7.
  for (size_t i = 0; i < thresholds.size(); ++i)
    for (int c = 0; c < 3; ++c) pattern.cells[i] |= (thresholds[i] < remainder[c]) << c;
  return pattern;
}

}  // namespace

BrushPattern WinSolidColor1(int gray) { return TwoColors(Gray(0), Gray(255), gray, k256Levels); }

// The 16 colours have components of 0, 128 and 255, and there is a light gray.
BrushPattern WinSolidColor4(const Rgb& color) {
  constexpr int kDark = 128, kLightGray = 192;
  const int most = std::ranges::max(color);
  // Gray 200 lies 8 above the light gray, in a step of 63. Grays up to 128 pass both tests and are
  // mixed from black and dark gray below.
  if (IsGray(color) && most > kLightGray)
    return TwoColors(Gray(kLightGray), Gray(255), most - kLightGray, k63Steps);
  if (IsGray(color) && most > kDark)
    return TwoColors(Gray(kDark), Gray(kLightGray), most - kDark, k64Steps);
  // The dark colours suffice when no component exceeds 128, and the smaller step makes a less
  // visible pattern than mixing with 255 would.
  if (most <= kDark) return EightColors({}, kDark, color, k128Steps);
  // A lone component above 128 lies between the dark and the full primary: {200, 0, 0} has a
  // remainder of 72 and no black cells.
  if (const int c = OnlyComponent(color); c >= 0)
    return TwoColors(Primary(c, kDark), Primary(c, 255), color[c] - kDark, k128Steps);
  return EightColors({}, 255, color, k256Levels);
}

BrushPattern WinSolidColor8Palette(const Rgb& color) {
  if (IsGray(color)) {
    // Grays have steps of 17: 100 lies between 85 and 102, with a remainder of 15.
    const int base = color[0] / 17 * 17;
    return TwoColors(Gray(base), Gray(std::min(base + 17, 255)), color[0] - base, k17Steps);
  }
  if (const int c = OnlyComponent(color); c >= 0) {  // the primaries have half steps
    // A step of 51 splits into 26 and 25, so the levels are 0, 26, 51, 77, 102 and so on. 60 gives
    // 2 half steps, base 51, and a long step to 77; 100 gives 3, base 77, and a short one to 102.
    const int halfSteps = 2 * color[c] / 51, base = (halfSteps * 51 + 1) / 2;
    const bool isLong = halfSteps % 2 == 0;
    return TwoColors(Primary(c, base), Primary(c, base + (isLong ? 26 : 25)), color[c] - base,
                     isLong ? k26Steps : k25Steps);
  }
  // The cube has steps of 51: {130, 60, 255} has the base {102, 51, 255} and the remainders {28,
  // 9, 0}.
  const Rgb remainder = {color[0] % 51, color[1] % 51, color[2] % 51};
  return EightColors({color[0] - remainder[0], color[1] - remainder[1], color[2] - remainder[2]},
                     51, remainder, k51Steps);
}

}  // namespace olm
