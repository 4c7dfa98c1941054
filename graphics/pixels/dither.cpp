/*
 * Chooses dither matrices for a pixel format and builds the tables that turn a halved component
 * plus a threshold into a gray level or a palette entry. Matrices and tables have to agree: the
 * largest threshold must leave a 0 in the lowest level, and 127, the half of 255, must reach the
 * highest level even with threshold 0. PaletteSearch compares colours only in its constructor;
 * afterwards its queries just read the arrays filled there.
 */
#include "dither.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "gray_palette.h"
#include "olm_memory.h"

namespace olm {
namespace {

// The largest threshold is 0x7C, or 124, so black stays below 126, where level 1 of 1-bit gray
// begins.
constexpr DitherCell kDispersed = {{0x78, 0x38, 0x68, 0x28}, {0x08, 0x58, 0x18, 0x48},
                                   {0x60, 0x20, 0x70, 0x30}, {0x10, 0x40, 0x00, 0x50},
                                   {0x6C, 0x2C, 0x7C, 0x3C}, {0x1C, 0x4C, 0x0C, 0x5C},
                                   {0x74, 0x34, 0x64, 0x24}, {0x04, 0x54, 0x14, 0x44}};
constexpr DitherCell kClustered = {{0x30, 0x58, 0x18, 0x10}, {0x38, 0x78, 0x60, 0x40},
                                   {0x50, 0x70, 0x68, 0x28}, {0x00, 0x08, 0x48, 0x20},
                                   {0x1C, 0x14, 0x34, 0x5C}, {0x64, 0x44, 0x3C, 0x7C},
                                   {0x6C, 0x2C, 0x54, 0x74}, {0x4C, 0x24, 0x04, 0x0C}};
// Mirrors kClustered: thresholds in the same place add up to 0x78 in the first four rows and to
// 0x80 in the last four.
constexpr DitherCell kClusteredInverted = {{0x48, 0x20, 0x60, 0x68}, {0x40, 0x00, 0x18, 0x38},
                                           {0x28, 0x08, 0x10, 0x50}, {0x78, 0x70, 0x30, 0x58},
                                           {0x64, 0x6C, 0x4C, 0x24}, {0x1C, 0x3C, 0x44, 0x04},
                                           {0x14, 0x54, 0x2C, 0x0C}, {0x34, 0x5C, 0x7C, 0x74}};
// At most 0x28, or 40, because the second of the four levels begins at 41.
constexpr DitherCell kGray2Bits = {{0x28, 0x13, 0x23, 0x0D}, {0x03, 0x1D, 0x08, 0x18},
                                   {0x20, 0x0B, 0x25, 0x10}, {0x05, 0x15, 0x00, 0x1B},
                                   {0x23, 0x0D, 0x28, 0x13}, {0x08, 0x18, 0x03, 0x1D},
                                   {0x25, 0x10, 0x20, 0x0B}, {0x00, 0x1B, 0x05, 0x15}};
constexpr DitherCell kGray4Bits = {{7, 3, 6, 2}, {0, 5, 1, 4}, {6, 2, 7, 3}, {1, 4, 0, 5},
                                   {6, 2, 7, 3}, {1, 4, 0, 5}, {7, 3, 6, 2}, {0, 5, 1, 4}};
// At most 0x1E, or 30, because the five grays in PaletteSearch first change at sum 31.
constexpr DitherCell kGrayOf16Colors = {{0x1E, 0x0E, 0x1A, 0x0A}, {0x02, 0x16, 0x06, 0x12},
                                        {0x18, 0x08, 0x1C, 0x0C}, {0x04, 0x10, 0x00, 0x14},
                                        {0x1A, 0x0A, 0x1E, 0x0E}, {0x06, 0x12, 0x02, 0x16},
                                        {0x1C, 0x0C, 0x18, 0x08}, {0x00, 0x14, 0x04, 0x10}};
constexpr DitherCell k16Colors = {{0x78, 0x38, 0x68, 0x28}, {0x08, 0x58, 0x18, 0x48},
                                  {0x60, 0x20, 0x70, 0x30}, {0x10, 0x40, 0x00, 0x50},
                                  {0x68, 0x28, 0x78, 0x38}, {0x18, 0x48, 0x08, 0x58},
                                  {0x70, 0x30, 0x60, 0x20}, {0x00, 0x50, 0x10, 0x40}};
// At most 0x18, or 24, because kSixLevels leaves level 0 at 25.
constexpr DitherCell k256Colors = {{0x18, 0x0B, 0x15, 0x08}, {0x02, 0x12, 0x05, 0x0E},
                                   {0x13, 0x06, 0x16, 0x0A}, {0x03, 0x0D, 0x00, 0x10},
                                   {0x15, 0x08, 0x18, 0x0B}, {0x05, 0x0E, 0x02, 0x12},
                                   {0x16, 0x0A, 0x13, 0x06}, {0x00, 0x10, 0x03, 0x0D}};

// How many sums each of 16 levels takes, plus one.
constexpr int kSixteenWidths[16] = {9, 9, 10, 9, 10, 9, 10, 9, 10, 9, 10, 9, 10, 9, 10, 130};

// Divides the sums into runs of these widths, each shorter by `less`, and gives each sum the index
// of its run. The last run takes the rest.
template <size_t kCount>
std::array<uint8_t, 256> SpreadLevels(const int (&widths)[kCount], int less) {
  std::array<uint8_t, 256> levels;
  // Sums that no run reaches keep the last level. With kSixteenWidths and `less` 1, the runs are 0
  // to 7, 8 to 15, 16 to 24 and so on, and the last begins at 127.
  levels.fill(kCount - 1);
  size_t at = 0;
  for (size_t level = 0; level < kCount; ++level)
    for (int i = less; i < widths[level] && at < 256; ++i)
      levels[at++] = static_cast<uint8_t>(level);
  return levels;
}

struct Rgb {
  int c[3];
  int DistanceTo(const Rgb& other) const {
    return std::abs(c[0] - other.c[0]) + std::abs(c[1] - other.c[1]) + std::abs(c[2] - other.c[2]);
  }
  bool IsGray() const { return c[0] == c[1] && c[1] == c[2]; }
};

Rgb ColorOf(const PixelFormat& format, int index) {
  // Entries are entryBytes apart, and paletteOrder holds the offsets of red, green and blue within
  // one.
  const std::byte* entry = format.palette + index * format.entryBytes;
  Rgb color;
  for (int c = 0; c < 3; ++c) color.c[c] = static_cast<int>(entry[format.paletteOrder[c]]);
  return color;
}

// How a colour looks: its lightness, and two numbers for its hue, as in Lab. Colours that lie
// equally far apart look equally different.
struct Look {
  float lightness, redness, yellowness;

  float ContrastTo(const Look& other) const {
    const float l = lightness - other.lightness, r = redness - other.redness,
                y = yellowness - other.yellowness;
    // The square of the distance is enough, since contrasts are only compared with each other.
    return l * l + r * r + y * y;
  }
};

Look LookOf(const Rgb& color) {
  constexpr float kGamma = 2.2f;
  float light[3];
  for (int c = 0; c < 3; ++c) light[c] = std::pow(static_cast<float>(color.c[c]) / 255, kGamma);
  // The weights in each row add up to 1, so a gray has x = y = z and thus no redness or
  // yellowness.
  const float x = std::cbrt(0.434f * light[0] + 0.376f * light[1] + 0.19f * light[2]),
              y = std::cbrt(0.213f * light[0] + 0.715f * light[1] + 0.072f * light[2]),
              z = std::cbrt(0.018f * light[0] + 0.109f * light[1] + 0.873f * light[2]);
  // Lab also subtracts 16 from the lightness, but a constant cancels out in ContrastTo.
  return {116 * y, 500 * (x - y), 200 * (y - z)};
}

class PaletteLooks {
 public:
  explicit PaletteLooks(const PixelFormat& format) {
    for (int i = 0; i < format.paletteEntries; ++i) {
      const Rgb color = ColorOf(format, i);
      entries_.push_back({LookOf(color), color.IsGray()});
    }
  }

  // The first of the entries that look most like it.
  uint8_t FindNearest(const Rgb& wanted, bool graysOnly) const {
    const Look look = LookOf(wanted);
    int best = -1;
    float least = std::numeric_limits<float>::max();
    for (int i = 0; i < std::ssize(entries_); ++i) {
      const Entry& entry = entries_[static_cast<size_t>(i)];
      if (graysOnly && !entry.isGray) continue;
      if (const float contrast = entry.look.ContrastTo(look); contrast < least) {
        best = i;
        least = contrast;
      }
    }
    // A palette without grays is searched again for its nearest colour, and an empty one gives
    // entry 0.
    return best < 0 && graysOnly ? FindNearest(wanted, false)
                                 : static_cast<uint8_t>(std::max(best, 0));
  }

 private:
  struct Entry {
    Look look;
    bool isGray;
  };
  Vector<Entry> entries_;
};

}  // namespace

const DitherCell* SelectDitherMatrix(const PixelFormat& format, bool highResolution) {
  // Only a palette of 8 bits with real colours is searched in six levels a component and needs the
  // small thresholds. An all-gray palette gets the wide ones, which suit the shares in
  // GrayPalette.
  if (format.palette)
    return format.bitsPerPixel == 8 && !GrayPalette::IsOne(format) ? &k256Colors : &k16Colors;
  if (format.family != ColorFamily::Gray) return nullptr;
  switch (format.bitsPerPixel) {
    case 1:
      return !highResolution ? &kDispersed : format.inverted ? &kClusteredInverted : &kClustered;
    case 2:
      return &kGray2Bits;
    case 4:
      return &kGray4Bits;
  }
  return nullptr;
}

// Must match the steps that the PaletteSearch constructor gives gray_: sixteen grays for 8 bits,
// five for fewer.
const DitherCell* SelectIndexedDitherMatrix(const PixelFormat& format) {
  if (!format.palette) return nullptr;
  return format.bitsPerPixel == 8 ? &kGray4Bits : &kGrayOf16Colors;
}

std::array<uint8_t, 256> BuildGrayLevels(int bitsPerPixel, bool inverted) {
  std::array<uint8_t, 256> levels;
  if (bitsPerPixel == 1) {
    levels = SpreadLevels({126, 130}, 0);
  } else if (bitsPerPixel == 2) {
    levels = SpreadLevels({41, 43, 42, 130}, 0);
  } else if (bitsPerPixel == 4) {
    // Shortening the runs by 1 makes the first 15 cover 0 to 126, so that a halved white, 127, is
    // level 15 without a threshold.
    levels = SpreadLevels(kSixteenWidths, 1);
  } else {
    for (int i = 0; i < 256; ++i) levels[i] = static_cast<uint8_t>(i);
  }
  // Level n becomes the highest level minus n: with 2 bits, 0 becomes 3. The cap of 8 keeps the
  // result within a byte.
  if (inverted)
    for (uint8_t& level : levels)
      level = static_cast<uint8_t>((1 << std::min(bitsPerPixel, 8)) - 1 - level);
  return levels;
}

// The palette may have at most 256 entries, as colors_ has no more places and the tables store an
// entry in a byte.
PaletteSearch::PaletteSearch(const PixelFormat& format)
    : levels_(format.bitsPerPixel == 8 ? 6 : 2) {
  // Has to come before the first PlaceOf, which stops probing at kNone.
  entryAt_.fill(kNone);
  for (int i = 0; i < format.paletteEntries; ++i) {
    const Rgb color = ColorOf(format, i);
    colors_[i] = Packed(color.c[0], color.c[1], color.c[2]);
    int16_t& entry = entryAt_[PlaceOf(colors_[i])];
    if (entry == kNone) entry = static_cast<int16_t>(i);  // the first of equal ones
  }

  const PaletteLooks looks(format);
  // The cube's components are 51 apart with six levels and 255 with two. Blue runs fastest, as
  // Find expects: levels 1, 2, 3 are at 36 + 12 + 3 = 51 and stand for the colour 51, 102, 153.
  const int step = 255 / (levels_ - 1);
  for (int r = 0, i = 0; r < levels_; ++r)
    for (int g = 0; g < levels_; ++g)
      for (int b = 0; b < levels_; ++b)
        nearest_[i++] = looks.FindNearest({r * step, g * step, b * step}, false);

  constexpr int kFewGrays[] = {0, 64, 128, 192, 255};
  const bool areMany = levels_ == 6;
  // A quarter of the distance between neighbouring grays, as the mean error allowed in a
  // component: 4 or 16.
  const int nearness = areMany ? 17 / 4 : 64 / 4;
  const std::array<uint8_t, 256> steps =
      areMany ? SpreadLevels(kSixteenWidths, 1) : SpreadLevels({31, 32, 32, 32, 129}, 0);
  for (size_t sum = 0; sum < steps.size(); ++sum) {
    // Sums of the same step share one result, so the palette is searched once a step and not 256
    // times.
    if (sum > 0 && steps[sum] == steps[sum - 1]) {
      gray_[sum] = gray_[sum - 1];
      hasGray_[sum] = hasGray_[sum - 1];
      continue;
    }
    // With many grays, sum 20 is in step 2 and wants gray 34; with few, sum 70 is in step 2 and
    // wants 128.
    const int gray = areMany ? 17 * steps[sum] : kFewGrays[steps[sum]];
    gray_[sum] = looks.FindNearest({gray, gray, gray}, true);
    // DistanceTo adds up three components, hence the factor 3: the entry may be off by 12 or 48 in
    // all.
    hasGray_[sum] = ColorOf(format, gray_[sum]).DistanceTo({gray, gray, gray}) <= 3 * nearness;
  }
}

// The sum must stay below 256, which holds for a halfGray up to 127. With kGray4Bits, a halfGray
// of 10 gives sums 10 to 17, so both gray 17 and gray 34 must be there.
bool PaletteSearch::HasGrays(int halfGray, const DitherCell& cell) const {
  for (const auto& row : cell)
    for (const uint8_t threshold : row)
      if (!hasGray_[halfGray + threshold]) return false;
  return true;
}

}  // namespace olm
