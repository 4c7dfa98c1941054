// Mixing pixels whose colours are weighted by their alpha. `weight` is the place of the alpha in a
// pixel of so many bytes.
#pragma once

#include <cstddef>
#include <cstdint>

#include "sample_axis.h"

namespace olm {

bool IsOpaque(const uint8_t* pixels, size_t size, int bytes, int weight);

// Writes the weight of each byte: the alpha of its pixel, and 1 for the alpha itself.
void SpreadWeights(const uint8_t* pixels, size_t size, int bytes, int weight, uint8_t* factors);

// Bilinear interpolation between four neighbours of equal weight: along x first, rounded once at
// the end.
inline int32_t MixAcross(int32_t left, int32_t right, int32_t weight) {
  return (left << SamplePositions::kWeightBits) + (right - left) * weight;
}
inline uint32_t MixDown(int32_t top, int32_t bottom, int32_t weight) {
  constexpr int kBits = 2 * SamplePositions::kWeightBits;
  return static_cast<uint32_t>(MixAcross(top, bottom, weight) + (1 << (kBits - 1))) >> kBits;
}

// The neighbours of `count` pixels: top left, top right, bottom left and bottom right, each pixel
// `stride` bytes after the last. `across` and `down` say how near those to the right and at the
// bottom are, as SamplePositions do.
struct PixelNeighbours {
  const uint8_t* corners[4];
  int stride;
  const int32_t *across, *down;
  int count;
};
// Mixes pixels of four bytes, all of equal weight.
void MixWords(const PixelNeighbours& neighbours, uint8_t* to);
void MixWeighed(const PixelNeighbours& neighbours, int bytes, int weight, uint8_t* to);

}  // namespace olm
