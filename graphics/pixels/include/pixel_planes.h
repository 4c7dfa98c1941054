// Planar rows of pixels: each component of a stretch of a row lies in an array of its own, so that
// loops over them vectorise whatever the device's format.
#pragma once

#include <cstdint>

namespace olm {

inline constexpr int kMaxComponents = 4;

struct PixelPlanes {
  static constexpr int kWidth = 256;  // pixels at a time

  alignas(16) uint8_t component[kMaxComponents][kWidth];
  alignas(16) uint8_t alpha[kWidth];
  alignas(16) uint8_t shape[kWidth];  // or the spare byte of 32-bit colour, which is kept
};

}  // namespace olm
