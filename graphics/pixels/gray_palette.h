// A palette whose entries are all grays. It shows colours in the tones of a gray page: each lies between two of
// the entries, which take turns in a dithered pattern.
#pragma once

#include <array>
#include <cstdint>

#include "pixel_format.h"

namespace olm {

class GrayPalette {
 public:
  static bool IsOne(const PixelFormat& format);
  explicit GrayPalette(const PixelFormat& format);

  // The entry for a tone, which is raised by a threshold of a dither matrix. kNearest shows it undithered.
  static constexpr int kNearest = 64;
  uint8_t Find(uint8_t tone, int threshold) const {
    const auto& [darker, lighter, share] = tones_[tone];
    return share + threshold >= 127 ? lighter : darker;
  }

 private:
  struct Tone {
    uint8_t darker, lighter;  // the entries
    uint8_t share;            // of the lighter one, half of 0 to 255
  };
  std::array<Tone, 256> tones_{};
};

}  // namespace olm
