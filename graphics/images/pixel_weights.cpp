// Most pixels with an alpha are words, for which there are loops of vectors. All sums are exact, so
// an equal alpha has no say in the colours, and every width of vectors gives the same bytes.

#include "pixel_weights.h"

#include <algorithm>
#include <cstring>

#include "sample_axis.h"
#include "wide_vectors.h"

namespace olm {
namespace {

uint32_t WordAt(const uint8_t* pixels, size_t i) {
  uint32_t word;
  std::memcpy(&word, pixels + 4 * i, sizeof word);
  return word;
}

uint32_t CommonBits(const uint8_t* words, size_t count) {
  uint32_t common = ~uint32_t{0};
  for (size_t i = 0; i < count; ++i) common &= WordAt(words, i);
  return common;
}

void SpreadInWords(const uint8_t* __restrict words, size_t count, int shift,
                   uint8_t* __restrict factors) {
  const uint32_t others = ~(uint32_t{255} << shift), one = uint32_t{1} << shift;
  for (size_t i = 0; i < count; ++i) {
    const uint32_t spread = ((WordAt(words, i) >> shift & 255) * 0x01010101 & others) | one;
    std::memcpy(factors + 4 * i, &spread, sizeof spread);
  }
}

// ---- Between four neighbours ----

constexpr int kOne = SamplePositions::kWeightOne, kBits = 2 * SamplePositions::kWeightBits;

// What the neighbours of a pixel count, and their alphas together.
struct Shares {
  int32_t corner[4];
  int32_t sum;

  Shares(int32_t across, int32_t down, int32_t alpha0, int32_t alpha1, int32_t alpha2,
         int32_t alpha3)
      : corner{(kOne - across) * (kOne - down) * alpha0, across * (kOne - down) * alpha1,
               (kOne - across) * down * alpha2, across * down * alpha3},
        sum(corner[0] + corner[1] + corner[2] + corner[3]) {}

  int32_t Alpha() const { return (sum + (1 << (kBits - 1))) >> kBits; }
};

// Rounds to the nearest. The quarter keeps whole quotients from falling short.
struct Quotient {
  double half, share;
  explicit Quotient(int32_t sum) : half(0.5 * sum + 0.25), share(1.0 / std::max(sum, 1)) {}
  int32_t Of(double product) const { return static_cast<int32_t>((product + half) * share); }
};

void MixWords(const PixelNeighbours& n, int shift, uint8_t* __restrict to) {
  const uint8_t *const first = n.corners[0], *const second = n.corners[1],
                       *const third = n.corners[2], *const fourth = n.corners[3];
  const int32_t *const across = n.across, *const down = n.down;
  const uint32_t others = ~(uint32_t{255} << shift);
  for (int i = 0; i < n.count; ++i) {
    const uint32_t words[] = {WordAt(first, i), WordAt(second, i), WordAt(third, i),
                              WordAt(fourth, i)};
    const auto byte = [&](int corner, int at) {
      return static_cast<int32_t>(words[corner] >> at & 255);
    };
    const Shares shares(across[i], down[i], byte(0, shift), byte(1, shift), byte(2, shift),
                        byte(3, shift));
    const Quotient quotient(shares.sum);
    uint32_t mixed = 0;
    for (int at = 0; at < 32; at += 8) {
      double product = 0;
      for (int corner = 0; corner < 4; ++corner)
        product += static_cast<double>(shares.corner[corner]) * byte(corner, at);
      mixed |= static_cast<uint32_t>(quotient.Of(product)) << at;
    }
    mixed = (mixed & others) | static_cast<uint32_t>(shares.Alpha()) << shift;
    std::memcpy(to + 4 * i, &mixed, sizeof mixed);
  }
}

}  // namespace

bool IsOpaque(const uint8_t* pixels, size_t size, int bytes, int weight) {
  if (bytes == 4) return (InWideVectors<CommonBits>(pixels, size / 4) >> 8 * weight & 255) == 255;
  uint8_t common = 255;
  for (size_t i = static_cast<size_t>(weight); i < size; i += static_cast<size_t>(bytes))
    common &= pixels[i];
  return common == 255;
}

void SpreadWeights(const uint8_t* pixels, size_t size, int bytes, int weight, uint8_t* factors) {
  if (bytes == 4) return InWideVectors<SpreadInWords>(pixels, size / 4, 8 * weight, factors);
  for (size_t i = 0; i < size; i += static_cast<size_t>(bytes)) {
    std::memset(factors + i, pixels[i + weight], static_cast<size_t>(bytes));
    factors[i + weight] = 1;
  }
}

void MixWeighed(const PixelNeighbours& n, int bytes, int weight, uint8_t* to) {
  if (bytes == 4 && n.stride == 4) return InWideVectors<MixWords>(n, 8 * weight, to);
  for (int i = 0; i < n.count; ++i, to += bytes) {
    const uint8_t* pixels[4];
    for (int corner = 0; corner < 4; ++corner) pixels[corner] = n.corners[corner] + i * n.stride;
    const Shares shares(n.across[i], n.down[i], pixels[0][weight], pixels[1][weight],
                        pixels[2][weight], pixels[3][weight]);
    const Quotient quotient(shares.sum);
    for (int b = 0; b < bytes; ++b) {
      double product = 0;
      for (int corner = 0; corner < 4; ++corner)
        product += static_cast<double>(shares.corner[corner]) * pixels[corner][b];
      to[b] = static_cast<uint8_t>(b == weight ? shares.Alpha() : quotient.Of(product));
    }
  }
}

}  // namespace olm
