// Ordered dither for devices with few levels. A component is halved and a threshold from the dither
// matrix is added; the sum selects the level.
#pragma once

#include <array>
#include <cstdint>

#include "pixel_format.h"

namespace olm {

// Thresholds of 8 rows and 4 columns.
using DitherCell = uint8_t[8][4];

// The dither matrix for gray of up to 4 bits, or for a palette; null for formats that aren't
// dithered. 1-bit gray has a dispersed matrix for low resolutions and two clustered ones.
const DitherCell* SelectDitherMatrix(const PixelFormat& format, bool highResolution);
// The dither matrix for grays on a device with a palette.
const DitherCell* SelectIndexedDitherMatrix(const PixelFormat& format);

// Components of 16-bit pixels, already raised by a threshold of their own.
// Level n begins at 8 n + (n - 1)/4, and with six bits at 4 n + (n - 1)/16: no threshold lifts a
// component that comes from such pixels to another level.
constexpr uint16_t QuantizeTo5Bits(uint16_t value) { return uint16_t(4 * value + 4) / 33; }
constexpr uint16_t QuantizeTo6Bits(uint16_t value) { return uint16_t(16 * value + 16) / 65; }
inline constexpr uint8_t kDither5Offsets[4][4] = {
    {0, 4, 1, 5}, {6, 2, 7, 3}, {1, 5, 0, 4}, {7, 3, 6, 2}};
inline constexpr uint8_t kDither6Offsets[4][4] = {
    {0, 2, 0, 2}, {3, 1, 3, 1}, {0, 2, 0, 2}, {3, 1, 3, 1}};

// The level of each sum, for gray of 1, 2, 4 and, undithered, 8 bits.
std::array<uint8_t, 256> BuildGrayLevels(int bitsPerPixel, bool inverted);

// The entries of a palette that come nearest to what a device wants to show.
class PaletteSearch {
 public:
  explicit PaletteSearch(const PixelFormat& format);

  // The entry that has the very colour, which needs no dither; kNone if there is none.
  static constexpr int kNone = -1;
  int FindExact(uint8_t red, uint8_t green, uint8_t blue) const {
    return entryAt_[PlaceOf(Packed(red, green, blue))];
  }
  // The nearest entry for a colour whose components are halved and raised by a threshold.
  uint8_t Find(int red, int green, int blue) const {
    return nearest_[Level(red) * levels_ * levels_ + Level(green) * levels_ + Level(blue)];
  }
  // The nearest entry for a gray that is halved and raised by a threshold.
  uint8_t FindGray(int halfGray) const { return gray_[halfGray]; }
  // Whether the palette has the grays between which the cell dithers a halved gray. If not,
  // FindGray would come to the same entry everywhere, and the gray is dithered as a colour.
  bool HasGrays(int halfGray, const DitherCell& cell) const;

 private:
  static constexpr std::array<uint8_t, 256> kSixLevels = [] {
    std::array<uint8_t, 256> levels{};
    for (int v = 0; v < 256; ++v)
      levels[v] = (v >= 25) + (v >= 51) + (v >= 76) + (v >= 102) + (v >= 127);
    return levels;
  }();
  int Level(int value) const { return levels_ == 2 ? value >= 127 : kSixLevels[value]; }

  static constexpr uint32_t Packed(int red, int green, int blue) {
    return static_cast<uint32_t>(red << 16 | green << 8 | blue);
  }
  // The slot of a colour in the hash table, or the free slot for it.
  size_t PlaceOf(uint32_t color) const {
    size_t place = color * 0x9E3779B1u >> 20;
    while (entryAt_[place] != kNone && colors_[entryAt_[place]] != color)
      place = (place + 1) % entryAt_.size();
    return place;
  }

  std::array<uint32_t, 256> colors_{};  // of the palette's entries
  // A hash table of these colours, so sparse that most other colours meet a free slot at once.
  std::array<int16_t, 4096> entryAt_;
  int levels_;  // of each component in the cube of colours that were searched for
  std::array<uint8_t, 216> nearest_{};
  std::array<uint8_t, 256> gray_{};
  std::array<bool, 256> hasGray_{};  // for each sum: the entry is nearly the gray that is wanted
};

}  // namespace olm
