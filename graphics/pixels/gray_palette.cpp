/*
 * Finds for each of the 256 tones the palette's grays just below and above it, and the share of
 * the lighter one, which Find then weighs against a threshold.
 */
#include "gray_palette.h"

#include <algorithm>

namespace olm {
namespace {

const std::byte* EntryOf(const PixelFormat& format, int index) {
  return format.palette + index * format.entryBytes;
}

}  // namespace

bool GrayPalette::IsOne(const PixelFormat& format) {
  const auto& [red, green, blue] = format.paletteOrder;
  for (int i = 0; i < format.paletteEntries; ++i)
    if (const std::byte* entry = EntryOf(format, i);
        entry[red] != entry[green] || entry[green] != entry[blue])
      return false;
  // An empty palette isn't a gray one.
  return format.paletteEntries > 0;
}

GrayPalette::GrayPalette(const PixelFormat& format) {
  constexpr int kNone = -1;
  std::array<int, 256> entries;  // of each gray the first
  entries.fill(kNone);
  // Runs backwards so that the first of equal grays is the one that stays.
  for (int i = format.paletteEntries - 1; i >= 0; --i)
    entries[static_cast<size_t>(EntryOf(format, i)[format.paletteOrder[0]])] = i;

  int darker = kNone;  // the gray below the present tone
  for (int tone = 0, lighter = 0; tone < 256; ++tone) {
    if (entries[tone] != kNone) darker = tone;
    lighter = std::max(lighter, tone);
    while (lighter < 256 && entries[lighter] == kNone) ++lighter;
    const int low = darker != kNone ? darker : lighter, high = lighter < 256 ? lighter : darker;
    // A tone that is in the palette, or beyond its ends, has low = high and share 0. Between grays
    // 0 and 255, tone 64 gets 32.
    const int share = high > low ? (tone - low) * 255 / (high - low) / 2 : 0;
    tones_[tone] = {static_cast<uint8_t>(entries[low]), static_cast<uint8_t>(entries[high]),
                    static_cast<uint8_t>(share)};
  }
}

}  // namespace olm
