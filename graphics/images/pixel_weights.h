// Pixels whose colours count as much as they are opaque. `weight` is the place of the alpha in a
// pixel of so many bytes.
#pragma once

#include <cstddef>
#include <cstdint>

namespace olm {

bool IsOpaque(const uint8_t* pixels, size_t size, int bytes, int weight);

// For each byte what it counts: the alpha of its pixel, and for that itself 1.
void SpreadWeights(const uint8_t* pixels, size_t size, int bytes, int weight, uint8_t* factors);

// The neighbours of `count` pixels: top left, top right, bottom left and bottom right, each pixel
// `stride` bytes after the last. `across` and `down` say how near those to the right and at the
// bottom are, as SamplePositions do.
struct PixelNeighbours {
  const uint8_t* corners[4];
  int stride;
  const int32_t *across, *down;
  int count;
};
void MixWeighed(const PixelNeighbours& neighbours, int bytes, int weight, uint8_t* to);

}  // namespace olm
