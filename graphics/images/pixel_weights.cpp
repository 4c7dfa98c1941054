// Most pixels with an alpha are words, for which there are loops of vectors. All sums are exact, so
// an alpha that all neighbours share doesn't change the colours, and every width of vectors gives
// the same bytes.

#include "pixel_weights.h"

#include <algorithm>
#include <cstring>

#include "sample_axis.h"
#include "wide_vectors.h"

namespace olm {
namespace {

// Copying allows any alignment. The callers take the byte at place p of a pixel from bit 8 * p on,
// which relies on little-endian words.
uint32_t WordAt(const uint8_t* pixels, size_t i) {
  uint32_t word;
  std::memcpy(&word, pixels + 4 * i, sizeof word);
  return word;
}

// A byte of the result is 255 only if it is 255 in every word. No words at all give all ones.
uint32_t CommonBits(const uint8_t* words, size_t count) {
  uint32_t common = ~uint32_t{0};
  for (size_t i = 0; i < count; ++i) common &= WordAt(words, i);
  return common;
}

void SpreadInWords(const uint8_t* __restrict words, size_t count, int shift,
                   uint8_t* __restrict factors) {
  const uint32_t others = ~(uint32_t{255} << shift), one = uint32_t{1} << shift;
  for (size_t i = 0; i < count; ++i) {
    // The product repeats the alpha in all four bytes, then its own byte is replaced by 1. With
    // shift 24, an alpha of 0x80 gives 0x80808080, then 0x00808080, then 0x01808080.
    const uint32_t spread = ((WordAt(words, i) >> shift & 255) * 0x01010101 & others) | one;
    std::memcpy(factors + 4 * i, &spread, sizeof spread);
  }
}

// ---- Between four neighbours ----

constexpr int kOne = SamplePositions::kWeightOne, kBits = 2 * SamplePositions::kWeightBits;

// The weights of a pixel's neighbours: along x first, as their sums still fit 32 bits there.
class Shares {
 public:
  // Each corner counts by its nearness times its alpha. Halfway between alphas 255 and 0 in the
  // top row, corner_ begins 261120, 0; Alpha() gives 128, and colours 200 and 0 mix to 200, as the
  // clear pixel has no say. sum_ is at most 255 * 2048 * 2048, which fits 32 bits. It is built
  // from corner_, top_ and bottom_, so these must be declared before it. Where it is 0, dividing
  // by 1 instead makes Mix return 0.
  Shares(int32_t across, int32_t down, int32_t alpha0, int32_t alpha1, int32_t alpha2,
         int32_t alpha3)
      : corner_{(kOne - across) * alpha0, across * alpha1, (kOne - across) * alpha2,
                across * alpha3},
        top_(kOne - down),
        bottom_(down),
        sum_((corner_[0] + corner_[1]) * top_ + (corner_[2] + corner_[3]) * bottom_),
        half_(0.5 * sum_ + 0.25),
        share_(1.0 / std::max(sum_, 1)) {}

  int32_t Alpha() const { return (sum_ + (1 << (kBits - 1))) >> kBits; }
  // Rounded to the nearest. The quarter keeps rounding errors from lowering whole quotients.
  int32_t Mix(int32_t byte0, int32_t byte1, int32_t byte2, int32_t byte3) const {
    // These sums reach at most 2048 * 255 * 255 and fit 32 bits, but their products with top_ and
    // bottom_ don't. Doubles hold those exactly.
    const double top = corner_[0] * byte0 + corner_[1] * byte1,
                 bottom = corner_[2] * byte2 + corner_[3] * byte3;
    return static_cast<int32_t>((top * top_ + bottom * bottom_ + half_) * share_);
  }

 private:
  int32_t corner_[4], top_, bottom_, sum_;
  double half_, share_;
};

void MixWordsByAlpha(const PixelNeighbours& n, int first, int end, int shift,
                     uint8_t* __restrict to) {
  const uint8_t *const corner0 = n.corners[0], *const corner1 = n.corners[1],
                       *const corner2 = n.corners[2], *const corner3 = n.corners[3];
  const int32_t *const across = n.across, *const down = n.down;
  for (int i = first; i < end; ++i) {
    const uint32_t words[] = {WordAt(corner0, i), WordAt(corner1, i), WordAt(corner2, i),
                              WordAt(corner3, i)};
    const auto byte = [&](int corner, int at) {
      return static_cast<int32_t>(words[corner] >> at & 255);
    };
    const Shares shares(across[i], down[i], byte(0, shift), byte(1, shift), byte(2, shift),
                        byte(3, shift));
    uint32_t mixed = static_cast<uint32_t>(shares.Alpha()) << shift;
    for (int color = 1; color < 4; ++color) {
      // Goes round the word from the alpha to the three colours: bits 0, 8 and 16 for a shift of
      // 24, or 8, 16 and 24 for a shift of 0.
      const int at = (shift + 8 * color) % 32;
      mixed |= static_cast<uint32_t>(shares.Mix(byte(0, at), byte(1, at), byte(2, at), byte(3, at)))
               << at;
    }
    std::memcpy(to + 4 * i, &mixed, sizeof mixed);
  }
}

// Treats the alpha like any other byte: four times 255 gives 255 again. A mixed byte never exceeds
// the largest of its neighbours, so it can't spill into the next one and needs no clamping.
void MixOpaqueWords(const PixelNeighbours& n, int first, int end, uint8_t* __restrict to) {
  const uint8_t *const corner0 = n.corners[0], *const corner1 = n.corners[1],
                       *const corner2 = n.corners[2], *const corner3 = n.corners[3];
  const int32_t *const across = n.across, *const down = n.down;
  for (int i = first; i < end; ++i) {
    const uint32_t words[] = {WordAt(corner0, i), WordAt(corner1, i), WordAt(corner2, i),
                              WordAt(corner3, i)};
    uint32_t mixed = 0;
    for (int at = 0; at < 32; at += 8) {
      const auto byte = [&](int corner) { return static_cast<int32_t>(words[corner] >> at & 255); };
      mixed |= MixDown(MixAcross(byte(0), byte(1), across[i]),
                       MixAcross(byte(2), byte(3), across[i]), down[i])
               << at;
    }
    std::memcpy(to + 4 * i, &mixed, sizeof mixed);
  }
}

// Most of a cut-out is opaque or clear: only pieces at its edge need the alphas.
void MixWordsInPieces(const PixelNeighbours& n, int shift, uint8_t* __restrict to) {
  constexpr int kPiece = 32;
  for (int first = 0; first < n.count; first += kPiece) {
    const int end = std::min(first + kPiece, n.count);
    uint32_t common = ~uint32_t{0}, any = 0;
    for (const uint8_t* corner : n.corners)
      for (int i = first; i < end; ++i) {
        common &= WordAt(corner, i);
        any |= WordAt(corner, i);
      }
    // Judged over all four corners of the whole piece. If every alpha is 255, the weights by alpha
    // cancel out. If every alpha is 0, zeros are written, which is what MixWordsByAlpha would
    // arrive at, whatever colours the clear pixels hold. One differing alpha sends all 32 pixels
    // the slow way.
    if ((common >> shift & 255) == 255)
      MixOpaqueWords(n, first, end, to);
    else if (any >> shift & 255)
      MixWordsByAlpha(n, first, end, shift, to);
    else
      std::memset(to + 4 * first, 0, static_cast<size_t>(4 * (end - first)));
  }
}

}  // namespace

bool IsOpaque(const uint8_t* pixels, size_t size, int bytes, int weight) {
  // `size` counts bytes, so it is divided for the loop over words. Empty input counts as opaque on
  // both paths.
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
    // Must follow the memset, which also fills the place of the alpha. A pixel (90, 128) with its
    // alpha at place 1 gets the factors (128, 1).
    factors[i + weight] = 1;
  }
}

// The loop steps by whole words and ignores `stride`, so the neighbours must lie 4 bytes apart.
void MixWords(const PixelNeighbours& n, uint8_t* to) {
  InWideVectors<MixOpaqueWords>(n, 0, n.count, to);
}

void MixWeighed(const PixelNeighbours& n, int bytes, int weight, uint8_t* to) {
  // The loops of words read pixels that are packed without gaps. Any other stride or size takes
  // the loop below, which uses the same Shares and so rounds alike.
  if (bytes == 4 && n.stride == 4) return InWideVectors<MixWordsInPieces>(n, 8 * weight, to);
  for (int i = 0; i < n.count; ++i, to += bytes) {
    const uint8_t* pixels[4];
    for (int corner = 0; corner < 4; ++corner) pixels[corner] = n.corners[corner] + i * n.stride;
    const Shares shares(n.across[i], n.down[i], pixels[0][weight], pixels[1][weight],
                        pixels[2][weight], pixels[3][weight]);
    for (int b = 0; b < bytes; ++b)
      to[b] = static_cast<uint8_t>(
          b == weight ? shares.Alpha()
                      : shares.Mix(pixels[0][b], pixels[1][b], pixels[2][b], pixels[3][b]));
  }
}

}  // namespace olm
