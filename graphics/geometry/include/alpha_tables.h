// Multiplying and mixing 8-bit alpha values, where 255 stands for 1.
#pragma once

#include <cstddef>
#include <cstdint>

namespace olm {

struct AlphaTable {
  uint8_t values[256][256];
  constexpr const uint8_t* operator[](int row) const { return values[row]; }
};

extern const AlphaTable AlphaMulTable;  // [a][b]: a b / 255, rounded
extern const AlphaTable AlphaDivTable;  // [a][b]: 255 a / b, rounded; 255 from a = b on

// The same as AlphaMulTable, for loops that run over many pixels at once.
constexpr uint8_t MulAlpha(unsigned a, unsigned b) {
  const unsigned t = a * b + 128;
  return static_cast<uint8_t>((t + (t >> 8)) >> 8);
}
// k parts of x and 255 - k parts of y, rounded once.
constexpr uint8_t MixAlpha(unsigned x, unsigned y, unsigned k) {
  const unsigned t = x * k + y * (255 - k) + 128;
  return static_cast<uint8_t>((t + (t >> 8)) >> 8);
}
constexpr uint8_t UnionAlpha(unsigned a, unsigned b) {
  return static_cast<uint8_t>(255 - MulAlpha(255 - a, 255 - b));
}

inline bool AreOpaque(const uint8_t* alphas, size_t count) {
  uint8_t common = 255;
  for (size_t i = 0; i < count; ++i) common &= alphas[i];
  return common == 255;
}

}  // namespace olm
