/*
 * Finds a constant paint by a 16-bit hash of the client's values, then confirms each hit by the
 * address of the space and the exact bits of the values. On a miss it makes a paint and overwrites
 * the oldest slot of the ring. The paint and the hash of a slot change together.
 */
#include "constant_paint_cache.h"

#include <smmintrin.h>

#include <algorithm>
#include <bit>
#include <cstdint>

#include "own_rounding.h"

namespace olm {

constinit zev::Lasting<ConstantPaintCache> constantPaintCache;

namespace {

bool HasValues(const ConstantPaintServer& paint, const float* values) {
  return std::ranges::equal(paint.GetValues(), std::span(values, paint.GetValues().size()), {},
                            std::bit_cast<uint32_t, float>, std::bit_cast<uint32_t, float>);
}

// A bit for each hash that equals the wanted one. Has no branches, since the match changes with
// every call and would be mispredicted.
uint32_t Matches(std::span<const uint16_t, 32> hashes, uint16_t hash) {
  const __m128i wanted = _mm_set1_epi16(static_cast<short>(hash));
  const auto sixteen = [&](size_t i) {
    // These are aligned reads, which need the 16-byte alignment of hashes_.
    const auto* at = reinterpret_cast<const __m128i*>(&hashes[i]);
    return static_cast<uint32_t>(_mm_movemask_epi8(
        _mm_packs_epi16(_mm_cmpeq_epi16(at[0], wanted), _mm_cmpeq_epi16(at[1], wanted))));
  };
  return sixteen(0) | sixteen(16) << 16;
}

}  // namespace

const Ref<ConstantPaintServer>& ConstantPaintCache::GetPaint(ColorSpace& space,
                                                             const float* values) {
  uint32_t mixed = 0;
  for (int i = 0; i < space.NumComponents(); ++i)
    mixed = (mixed ^ std::bit_cast<uint32_t>(values[i])) * 0x9E3779B1;
  // A single 1.0 (0x3F800000) gives 0x67800000, so its hash is 0x6780; the low half would be 0.
  const auto hash = static_cast<uint16_t>(mixed >> 16);
  for (uint32_t matches = Matches(hashes_, hash); matches; matches &= matches - 1) {
    const Ref<ConstantPaintServer>& paint = paints_[std::countr_zero(matches)];
    // A slot not yet used has hash 0 and no paint. The space is compared first, so that HasValues
    // reads as many floats as this space has.
    if (paint && paint->GetColorSpace().get() == &space && HasValues(*paint, values)) return paint;
  }
  const platform::OwnRounding rounding;
  const size_t oldest = made_ % kPaints;
  paints_[oldest] = New<ConstantPaintServer>(Ref<ColorSpace>(&space), values);
  hashes_[oldest] = hash;
  ++made_;
  return paints_[oldest];
}

}  // namespace olm
