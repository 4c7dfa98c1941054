#include "row_painter.h"

#include <algorithm>
#include <cstring>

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
    if (const GammaTable* gamma = rules.gamma) {
      for (int i = 0; i < count; ++i) {
        const uint32_t k = weights[i];
        if (k == 0) continue;
        if (k == 255) {
          to[i] = from[i];
          continue;
        }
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
  if (rules.overprint)
    OverprintRow(rules.family, color, backdrop, alpha, rules.paints, rules.components, count);
  if (rules.blend && blend) rules.blend(color, backdrop, alpha, rules.components, count);
}

uint8_t GroupAlpha(const RowRules& rules, const uint8_t* groupAlpha, int i) {
  return groupAlpha ? groupAlpha[i] : rules.isolated ? 0 : 255;
}

}  // namespace

void PaintRowFast(const RowRules& rules, const PixelPlanes& color, const uint8_t* coverage,
                  int count, PixelPlanes& device) {
  for (int c = 0; c < rules.components; ++c) {
    const uint8_t* from = color.component[c];
    uint8_t* to = device.component[c];
    for (int i = 0; i < count; ++i)
      to[i] = static_cast<uint8_t>(MulAlpha(from[i], coverage[i]) +
                                   MulAlpha(to[i], 255u - coverage[i]));
  }
}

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
  static constexpr PixelPlanes kNothing{};
  const bool isolatedKnockout = rules.knockout && rules.isolated;
  const PixelPlanes& backdrop = isolatedKnockout          ? kNothing
                                : rules.knockout && below ? *below
                                                          : device;

  uint8_t alphas[PixelPlanes::kWidth];
  for (int i = 0; i < count; ++i) {
    const uint8_t group = GroupAlpha(rules, groupAlpha, i);
    alphas[i] = rules.knockout ? group : UnionAlpha(group, device.alpha[i]);
  }
  BlendSource(rules, color, backdrop, alphas, !isolatedKnockout, count);

  // A weight of 1 is 255 * 256.
  constexpr int64_t kOne = 65280;
  for (int i = 0; i < count; ++i) {
    const int newShape = shape[i], newAlpha = coverage[i];
    if (newShape == 0) continue;
    if (newShape == 255 && newAlpha == 255) {
      device.shape[i] = device.alpha[i] = 255;
      for (int c = 0; c < rules.components; ++c) device.component[c][i] = color.component[c][i];
      continue;
    }
    const int oldAlpha = device.alpha[i], group = GroupAlpha(rules, groupAlpha, i);

    int alpha;
    if (newShape == 255)
      alpha = rules.knockout ? newAlpha : UnionAlpha(oldAlpha, newAlpha);
    else if (oldAlpha == 0)
      alpha = newAlpha;
    else
      alpha = rules.knockout ? std::min(255, MulAlpha(255 - newShape, oldAlpha) + newAlpha)
                             : UnionAlpha(oldAlpha, newAlpha);
    device.alpha[i] = static_cast<uint8_t>(alpha);
    device.shape[i] = UnionAlpha(newShape, device.shape[i]);

    const int total = group ? UnionAlpha(group, alpha) : alpha;
    if (total == 0) continue;
    int64_t source = kOne, old = 0, back = 0;
    if (group != 0 || oldAlpha != 0) {
      const auto weight = [&](int64_t part) { return (part + total / 2) / total; };
      const int present = UnionAlpha(group, oldAlpha);
      const int behind = rules.knockout ? group : present;
      old = newShape == 255 ? 0 : weight(int64_t{255 - newShape} * present * 256);
      back = newShape <= newAlpha ? 0 : weight(int64_t{newShape - newAlpha} * behind * 256);
      source = newAlpha == 255 && total == 255 ? kOne : weight(newAlpha * kOne);
      if (newAlpha == 0) source = 0;
    }
    for (int c = 0; c < rules.components; ++c) {
      uint8_t& to = device.component[c][i];
      if (source == kOne && old == 0 && back == 0) {
        to = color.component[c][i];
        continue;
      }
      const int64_t v =
          color.component[c][i] * source + backdrop.component[c][i] * back + to * old + 0x8000;
      to = static_cast<uint8_t>(std::min<int64_t>(255, (v + (v >> 8)) >> 16));
    }
  }
}

void RemoveBackdrop(PixelPlanes& group, const PixelPlanes& backdrop, const uint8_t* backdropAlpha,
                    const GammaTable* gamma, int components, int count) {
  // The backdrop's share for each part of the group's, with so many bits of fraction.
  const int bits = gamma ? 7 : 15;
  int32_t shares[PixelPlanes::kWidth];
  for (int i = 0; i < count; ++i) {
    const int32_t a = group.alpha[i], b = backdropAlpha ? backdropAlpha[i] : 255;
    shares[i] = a == 0 || a == 255 ? 0
                : b == 255         ? (((255 - a) << bits) + a / 2) / a
                                   : (((255 - a) * b << bits) + a * 255 / 2) / (a * 255);
  }
  for (int c = 0; c < components; ++c) {
    uint8_t* color = group.component[c];
    const uint8_t* below = backdrop.component[c];
    if (!gamma) {
      for (int i = 0; i < count; ++i)
        color[i] = static_cast<uint8_t>(
            std::clamp(color[i] + (shares[i] * (color[i] - below[i]) >> 15), 0, 255));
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

OLM_WIDE_VECTORS void RemoveOpaqueBackdrop(uint8_t* __restrict group, const uint8_t* backdrop,
                                           int count) {
  for (int i = 0; i < count; ++i) {
    uint32_t own, below;
    std::memcpy(&own, group + 4 * i, 4);
    std::memcpy(&below, backdrop + 4 * i, 4);
    const int32_t alpha = own & 255, a = alpha ? alpha : 255;
    // Exact: the numerator has no more bits than a float.
    const auto share =
        static_cast<int32_t>(static_cast<float>(((255 - a) << 15) + a / 2) / static_cast<float>(a));
    uint32_t pixel = own & 255;
    for (int shift = 8; shift < 32; shift += 8) {
      const int32_t color = own >> shift & 255, under = below >> shift & 255;
      const int32_t pure = std::min(std::max(color + (share * (color - under) >> 15), 0), 255);
      pixel |= static_cast<uint32_t>(pure) << shift;
    }
    std::memcpy(group + 4 * i, &pixel, 4);
  }
}

void MultiplyAlphaRow(const uint8_t* a, int aStride, const uint8_t* b, int bStride, uint8_t* to,
                      int count) {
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
