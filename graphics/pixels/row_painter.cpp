/*
 * Mixes rows of source colour, held as one plane per component, into a row of pixels, and takes a
 * backdrop out of a group's colours again. Each PaintRow function first lets overprint and the
 * blend mode change the source planes in place, then finds a weight per pixel, and last mixes the
 * planes, so the caller's source is altered afterwards. Colours are kept apart from alpha, not
 * multiplied by it, which is why weights are divided by the new alpha. The scratch arrays hold
 * PixelPlanes::kWidth entries, which is the limit for `count` wherever they are used. Removal
 * exists for planes and for pixels of 32 bits, and both use a fixed-point share of the backdrop.
 */
#include "row_painter.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "alpha_tables.h"
#include "wide_vectors.h"

namespace olm {
namespace {

// Mixes each component by a weight a pixel.
void MixRow(const RowRules& rules, const PixelPlanes& color, const uint8_t* weights, int count,
            PixelPlanes& device) {
  for (int c = 0; c < rules.components; ++c) {
    const uint8_t* from = color.component[c];
    uint8_t* to = device.component[c];
    // With a gamma table the mixing is done on 16-bit linear values, without one directly on the
    // stored codes.
    if (const GammaTable* gamma = rules.gamma) {
      for (int i = 0; i < count; ++i) {
        const uint32_t k = weights[i];
        if (k == 0) continue;
        // Full weight copies the code, so it doesn't depend on the tables giving back the same
        // value after a round trip.
        if (k == 255) {
          to[i] = from[i];
          continue;
        }
        // The 128 and the folded shift divide by 255 with rounding. The largest sum, 65535 * 255 +
        // 128, fits 32 bits.
        const uint32_t t = gamma->forward[from[i]] * k + gamma->forward[to[i]] * (255 - k) + 128;
        to[i] = gamma->Inverse(static_cast<uint16_t>((t + (t >> 8)) >> 8));
      }
    } else {
      for (int i = 0; i < count; ++i) to[i] = MixAlpha(from[i], to[i], weights[i]);
    }
  }
}

void BlendSource(const RowRules& rules, PixelPlanes& color, const PixelPlanes& backdrop,
                 const uint8_t* alpha, bool blend, int count) {
  // Overprint comes first, so that the blend function gets the colour that overprint has left.
  // Both write to `color`, never to the backdrop.
  if (rules.overprint)
    OverprintRow(rules.family, color, backdrop, alpha, rules.paints, rules.components, count);
  if (rules.blend && blend) rules.blend(color, backdrop, alpha, rules.components, count);
}

// Alpha of what lies below the group. Without a row of alphas it is one value for all pixels: 0 in
// an isolated group, which sees nothing below it, and 255 otherwise.
uint8_t GroupAlpha(const RowRules& rules, const uint8_t* groupAlpha, int i) {
  return groupAlpha ? groupAlpha[i] : rules.isolated ? 0 : 255;
}

// ---- Pixels of knockout groups ----

struct ShapeInputs {
  uint8_t shape, alpha;   // of what is painted
  uint8_t oldAlpha;       // of the pixel
  uint8_t backdropAlpha;  // of what lies below the group
  bool operator==(const ShapeInputs&) const = default;
};

// The new alpha of a pixel, and the weights of the three colours that are mixed in it.
struct ShapeWeights {
  // The weights are fractions of this. As it is 255 * 256, MixByShares can divide by it with
  // shifts.
  static constexpr uint32_t kOne = 255 * 256;
  uint8_t alpha;
  uint32_t source, back, old;
};

// Within its shape the new object replaces the old pixel: the part `alpha` takes the source, the
// rest of the shape shows the group's backdrop again, and what is outside the shape keeps the old
// colour. For shape 128, alpha 128 and an old alpha of 255 in an isolated group, the new alpha is
// 127 + 128 = 255, the source weighs 128 * 65280 / 255 = 32768 and the old colour 127 * 255 * 256
// / 255 = 32512, together kOne.
ShapeWeights WeighShape(ShapeInputs inputs) {
  constexpr uint32_t kOne = ShapeWeights::kOne;
  const uint32_t shape = inputs.shape, newAlpha = inputs.alpha;
  const uint32_t oldAlpha = inputs.oldAlpha, group = inputs.backdropAlpha;
  const auto alpha =
      static_cast<uint8_t>(std::min(255u, MulAlpha(255 - shape, oldAlpha) + newAlpha));
  const uint32_t total = UnionAlpha(group, alpha);
  // Nothing is visible, and there is nothing to divide by; the old colour stays.
  if (total == 0) return {alpha, 0, 0, kOne};
  // Neither the pixel nor the backdrop has a colour to contribute, so the source is taken whole,
  // without rounding.
  if (group == 0 && oldAlpha == 0) return {alpha, kOne, 0, 0};
  const auto weight = [&](uint32_t part) { return (part + total / 2) / total; };
  const uint32_t present = UnionAlpha(group, oldAlpha);
  // The test of shape against alpha keeps the unsigned difference from wrapping when the alpha is
  // the larger one.
  return {alpha, weight(newAlpha * kOne),
          shape <= newAlpha ? 0 : weight((shape - newAlpha) * group * 256),
          weight((255 - shape) * present * 256)};
}

// Mixes one component of a pixel from its three colours.
uint8_t MixByShares(const ShapeWeights& weights, const GammaTable* gamma, uint8_t source,
                    uint8_t back, uint8_t old) {
  constexpr uint32_t kOne = ShapeWeights::kOne;
  if (!gamma) {
    // Adding half and folding in v >> 8 divides by 255 * 256. The three weights are rounded one by
    // one and may add up to slightly more than kOne, hence the limit of 255.
    const uint32_t v = source * weights.source + back * weights.back + old * weights.old + 0x8000;
    return static_cast<uint8_t>(std::min(255u, (v + (v >> 8)) >> 16));
  }
  if (weights.source == kOne && weights.back + weights.old == 0) return source;
  // 65535 * kOne is 4,278,124,800, so close to 2^32 that weights adding up to more than kOne could
  // overflow 32 bits.
  const uint64_t linear = uint64_t{gamma->forward[source]} * weights.source +
                          uint64_t{gamma->forward[back]} * weights.back +
                          uint64_t{gamma->forward[old]} * weights.old;
  return gamma->Inverse(
      static_cast<uint16_t>(std::min<uint64_t>(65535, (linear + kOne / 2) / kOne)));
}

}  // namespace

// For pixels without alpha: coverage is itself the weight, and the blend function gets no row of
// alphas.
void PaintRowOpaque(const RowRules& rules, PixelPlanes& color, const uint8_t* coverage, int count,
                    PixelPlanes& device) {
  BlendSource(rules, color, device, nullptr, true, count);
  MixRow(rules, color, coverage, count, device);
}

void PaintRowAlpha(const RowRules& rules, PixelPlanes& color, const uint8_t* coverage,
                   const uint8_t* groupAlpha, int count, PixelPlanes& device) {
  uint8_t weights[PixelPlanes::kWidth];
  if (rules.overprint || rules.blend) {
    for (int i = 0; i < count; ++i)
      weights[i] = UnionAlpha(GroupAlpha(rules, groupAlpha, i), device.alpha[i]);
    BlendSource(rules, color, device, weights, true, count);
  }
  for (int i = 0; i < count; ++i) {
    // The weight is the coverage divided by the alpha of everything now there. Coverage 128 on a
    // pixel of alpha 128 in an isolated group gives alpha 128 + 64 = 192 and weight 128 * 255 /
    // 192 = 170. In a group on an opaque backdrop the divisor is 255 and the weight stays 128.
    const unsigned k = coverage[i], old = device.alpha[i];
    const uint8_t alpha = static_cast<uint8_t>(old + MulAlpha(255 - old, k));
    weights[i] =
        k ? AlphaDivTable[k][UnionAlpha(GroupAlpha(rules, groupAlpha, i), alpha)] : uint8_t{0};
    device.alpha[i] = alpha;
  }
  MixRow(rules, color, weights, count, device);
}

void PaintRowAlphaShape(const RowRules& rules, PixelPlanes& color, const uint8_t* coverage,
                        const uint8_t* shape, const uint8_t* groupAlpha, const PixelPlanes* below,
                        int count, PixelPlanes& device) {
  // Outside knockout groups shape has no influence on colour; it only accumulates beside the
  // alpha.
  if (!rules.knockout) {
    PaintRowAlpha(rules, color, coverage, groupAlpha, count, device);
    for (int i = 0; i < count; ++i) device.shape[i] = UnionAlpha(shape[i], device.shape[i]);
    return;
  }
  static constexpr PixelPlanes kNothing{};
  // Objects of a knockout group are composed with what was there before the group, not with each
  // other. If no such row is given, the pixels themselves serve as backdrop.
  const PixelPlanes& backdrop = rules.isolated ? kNothing : below ? *below : device;
  uint8_t alphas[PixelPlanes::kWidth];
  for (int i = 0; i < count; ++i) alphas[i] = GroupAlpha(rules, groupAlpha, i);
  // In an isolated group the blend mode is skipped, as the backdrop is empty, but overprint still
  // applies.
  BlendSource(rules, color, backdrop, alphas, !rules.isolated, count);

  // Neighbours mostly have the same alphas, and the divisions are what takes time.
  ShapeInputs before{};
  ShapeWeights weights{};
  for (int i = 0; i < count; ++i) {
    if (shape[i] == 0) continue;
    const ShapeInputs inputs{shape[i], coverage[i], device.alpha[i],
                             GroupAlpha(rules, groupAlpha, i)};
    // `before` starts with shape 0, and such pixels were skipped above, so the first painted pixel
    // can't match it and the weights get computed.
    if (inputs != std::exchange(before, inputs)) weights = WeighShape(inputs);
    device.alpha[i] = weights.alpha;
    device.shape[i] = UnionAlpha(shape[i], device.shape[i]);
    for (int c = 0; c < rules.components; ++c) {
      // The backdrop may be this same row. Each component is read from it before being written, so
      // the order within this loop matters.
      uint8_t& to = device.component[c][i];
      to = MixByShares(weights, rules.gamma, color.component[c][i], backdrop.component[c][i], to);
    }
  }
}

// The backdrop's share for each part of the group's, with so many bits of fraction. The quotients
// are exact.
static void FindShares(const uint8_t* alphas, const uint8_t* backdropAlpha, int bits,
                       int32_t* __restrict shares, int count) {
  for (int i = 0; i < count; ++i) {
    // A pixel of alpha 0 counts as opaque: its share becomes 0, its colour stays, and no division
    // by 0 occurs.
    const int32_t alpha = alphas[i], a = alpha == 0 ? 255 : alpha;
    const int32_t b = backdropAlpha ? backdropAlpha[i] : 255;
    // The share is (1 - a) * b / a. With 15 bits the largest numerator is 254 * 255 << 15 =
    // 2,122,383,360, just below 2^31, so one more bit would overflow.
    const int32_t part =
        b == 255 ? ((255 - a) << bits) + a / 2 : ((255 - a) * b << bits) + a * 255 / 2;
    shares[i] = static_cast<int32_t>(static_cast<double>(part) / (b == 255 ? a : a * 255));
  }
}

static void TakeOut(uint8_t* __restrict color, const uint8_t* below, const int32_t* shares,
                    int count) {
  for (int i = 0; i < count; ++i) {
    // Moves the colour away from the backdrop by the share. At alpha 128 over an opaque backdrop
    // the share is 32512, so 100 over 50 becomes 100 + 49 = 149.
    const int32_t own = color[i] + (shares[i] * (color[i] - below[i]) >> 15);
    color[i] = static_cast<uint8_t>(std::min(std::max(own, 0), 255));
  }
}

void RemoveBackdrop(PixelPlanes& group, const PixelPlanes& backdrop, const uint8_t* backdropAlpha,
                    const GammaTable* gamma, int components, int count) {
  int32_t shares[PixelPlanes::kWidth];
  // The fraction is as long as 32 bits allow. The largest share times the largest difference is
  // (254 << 15) * 255 for codes and (254 << 7) * 65535 for linear values, both below 2^31.
  InWideVectors<FindShares>(group.alpha, backdropAlpha, gamma ? 7 : 15, shares, count);
  for (int c = 0; c < components; ++c) {
    uint8_t* color = group.component[c];
    const uint8_t* below = backdrop.component[c];
    if (!gamma) {
      InWideVectors<TakeOut>(color, below, shares, count);
      continue;
    }
    for (int i = 0; i < count; ++i) {
      if (shares[i] == 0) continue;
      const int32_t linear = gamma->forward[color[i]];
      const int32_t own = linear + (shares[i] * (linear - gamma->forward[below[i]]) >> 7);
      color[i] = gamma->Inverse(static_cast<uint16_t>(std::clamp(own, 0, 65535)));
    }
  }
}

namespace {

constexpr int kBlock = 16;  // pixels at a time
using Words = uint32_t __attribute__((vector_size(4 * kBlock)));
using Numbers = int32_t __attribute__((vector_size(4 * kBlock)));
using Floats = float __attribute__((vector_size(4 * kBlock)));
using Doubles = double __attribute__((vector_size(8 * kBlock)));

// Folds the vector, which is shorter than what the compiler makes of a loop.
bool IsZero(const Words& words) {
  const auto half = __builtin_shufflevector(words, words, 0, 1, 2, 3, 4, 5, 6, 7) |
                    __builtin_shufflevector(words, words, 8, 9, 10, 11, 12, 13, 14, 15);
  const auto quarter = __builtin_shufflevector(half, half, 0, 1, 2, 3) |
                       __builtin_shufflevector(half, half, 4, 5, 6, 7);
  uint64_t parts[2];
  std::memcpy(parts, &quarter, sizeof parts);
  return (parts[0] | parts[1]) == 0;
}

// The backdrop's share for each part of the group's, as in RemoveBackdrop. The quotients are exact:
// a number of type F holds all bits of the numerator.
template <typename F>
Numbers Divide(const Numbers& a, const Numbers& b) {
  return __builtin_convertvector(__builtin_convertvector(a, F) / __builtin_convertvector(b, F),
                                 Numbers);
}

// Removes the backdrop from a block of pixels. If all alphas are 0 or 255, there is nothing to do.
template <bool kReversed>
void RemoveFromBlock(uint8_t* group, const uint8_t* backdrop, const uint8_t* backdropAlpha) {
  Words own, below;
  std::memcpy(&own, group, sizeof own);
  // Adding 1 takes 0 to 1 and 255 to 256, whose bits under 0xFE are clear; each alpha from 1 to
  // 254 leaves a bit set. The alpha is the lowest byte of a word.
  if (IsZero((own + 1) & 0xFE)) return;
  std::memcpy(&below, backdrop, sizeof below);
  Numbers a = Numbers(own & 255);
  a = a == 0 ? Numbers{} + 255 : a;
  const Numbers part = ((255 - a) << 15) + (a >> 1);
  Numbers share;
  if (backdropAlpha) {
    uint8_t __attribute__((vector_size(kBlock))) bytes;
    std::memcpy(&bytes, backdropAlpha, sizeof bytes);
    const Numbers b = __builtin_convertvector(bytes, Numbers);
    // These numerators need up to 31 bits, which a float can't hold. Without backdrop alphas they
    // stay below 2^23, and the faster floats suffice.
    share = Divide<Doubles>(b == 255 ? part : ((255 - a) * b << 15) + (a * 255 >> 1),
                            b == 255 ? a : a * 255);
  } else {
    share = Divide<Floats>(part, a);
  }
  Words pixel = own & 255;
  for (int shift = 8; shift < 32; shift += 8) {
    const Numbers color = Numbers(own >> shift & 255);
    // The group's components are in bytes 1 to 3. A reversed backdrop has them in bytes 2, 1 and
    // 0, so shift 8 reads from shift 16, and 24 from 0.
    const Numbers under = Numbers(below >> (kReversed ? 24 - shift : shift) & 255);
    Numbers pure = color + (share * (color - under) >> 15);
    pure = pure < 0 ? Numbers{} : pure;
    pure = pure > 255 ? Numbers{} + 255 : pure;
    pixel |= Words(pure) << shift;
  }
  std::memcpy(group, &pixel, sizeof pixel);
}

template <bool kReversed>
void RemoveFromWords(uint8_t* group, const uint8_t* backdrop, const uint8_t* backdropAlpha,
                     int count) {
  int i = 0;
  for (; i <= count - kBlock; i += kBlock)
    RemoveFromBlock<kReversed>(group + 4 * i, backdrop + 4 * i,
                               backdropAlpha ? backdropAlpha + i : nullptr);
  if (i == count) return;
  // The last pixels go through a full block of their own, since working in place would read and
  // write beyond the row. The zeros that fill it have alpha 0 and come out unchanged.
  uint8_t own[4 * kBlock] = {}, below[4 * kBlock] = {}, alpha[kBlock] = {};
  const size_t rest = static_cast<size_t>(count - i);
  std::memcpy(own, group + 4 * i, 4 * rest);
  std::memcpy(below, backdrop + 4 * i, 4 * rest);
  if (backdropAlpha) std::memcpy(alpha, backdropAlpha + i, rest);
  RemoveFromBlock<kReversed>(own, below, backdropAlpha ? alpha : nullptr);
  std::memcpy(group + 4 * i, own, 4 * rest);
}

}  // namespace

void RemoveBackdropFromWords(uint8_t* group, const uint8_t* backdrop, const uint8_t* backdropAlpha,
                             bool isReversed, int count) {
  if (isReversed)
    InWideVectors<RemoveFromWords<true>>(group, backdrop, backdropAlpha, count);
  else
    InWideVectors<RemoveFromWords<false>>(group, backdrop, backdropAlpha, count);
}

void MultiplyAlphaRow(const uint8_t* a, int aStride, const uint8_t* b, int bStride, uint8_t* to,
                      int count) {
  // A stride of 0 repeats one value along the row. The two common cases have loops with fixed
  // steps; other strides, also 0 for `a`, take the last loop.
  if (aStride == 1 && bStride == 1) {
    for (int i = 0; i < count; ++i) to[i] = MulAlpha(a[i], b[i]);
  } else if (aStride == 1 && bStride == 0) {
    const uint8_t factor = *b;
    for (int i = 0; i < count; ++i) to[i] = MulAlpha(a[i], factor);
  } else {
    for (int i = 0; i < count; ++i) to[i] = MulAlpha(a[i * aStride], b[i * bStride]);
  }
}

}  // namespace olm
