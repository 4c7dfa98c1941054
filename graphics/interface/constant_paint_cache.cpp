#include "constant_paint_cache.h"

#include <smmintrin.h>

#include <algorithm>
#include <bit>
#include <cstdint>

namespace olm {

constinit zev::Lasting<ConstantPaintCache> constantPaintCache;

namespace {

bool HasValues(const ConstantPaintServer& paint, const float* values) {
  return std::ranges::equal(paint.GetValues(), std::span(values, paint.GetValues().size()), {},
                            std::bit_cast<uint32_t, float>, std::bit_cast<uint32_t, float>);
}

// A bit for each of the hashes that is the wanted one. Without branches: which it is changes with
// every call.
uint32_t Matches(std::span<const uint32_t, 32> hashes, uint32_t hash) {
  const __m128i wanted = _mm_set1_epi32(static_cast<int>(hash));
  const auto four = [&](size_t i) {
    const void* at = &hashes[4 * i];
    return _mm_cmpeq_epi32(_mm_load_si128(static_cast<const __m128i*>(at)), wanted);
  };
  const auto sixteen = [&](size_t i) {
    return static_cast<uint32_t>(_mm_movemask_epi8(_mm_packs_epi16(
        _mm_packs_epi32(four(i), four(i + 1)), _mm_packs_epi32(four(i + 2), four(i + 3)))));
  };
  return sixteen(0) | sixteen(4) << 16;
}

}  // namespace

const Ref<ConstantPaintServer>& ConstantPaintCache::GetPaint(ColorSpace& space,
                                                             const float* values) {
  uint32_t hash = 0;
  for (int i = 0; i < space.NumComponents(); ++i)
    hash = (hash ^ std::bit_cast<uint32_t>(values[i])) * 0x9E3779B1;
  for (uint32_t matches = Matches(hashes_, hash); matches; matches &= matches - 1) {
    const Ref<ConstantPaintServer>& paint = paints_[std::countr_zero(matches)];
    if (paint && paint->GetColorSpace().get() == &space && HasValues(*paint, values)) return paint;
  }
  const size_t oldest = made_ % kPaints;
  paints_[oldest] = New<ConstantPaintServer>(Ref<ColorSpace>(&space), values);
  hashes_[oldest] = hash;
  ++made_;
  return paints_[oldest];
}

}  // namespace olm
