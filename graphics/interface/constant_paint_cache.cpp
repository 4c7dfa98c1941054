#include "constant_paint_cache.h"

#include <bit>
#include <cstring>

namespace olm {

constinit zev::Lasting<ConstantPaintCache> constantPaintCache;

const Ref<ConstantPaintServer>& ConstantPaintCache::GetPaint(const Ref<ColorSpace>& space,
                                                             const float* values) {
  uint32_t hash = 0;
  for (int i = 0; i < space->NumComponents(); ++i)
    hash = (hash ^ std::bit_cast<uint32_t>(values[i])) * 0x9E3779B1;
  for (size_t i = 0; i < kPaints; ++i) {
    const Ref<ConstantPaintServer>& paint = paints_[i];
    if (hashes_[i] != hash || !paint || paint->GetColorSpace() != space) continue;
    const std::span<const float> own = paint->GetValues();
    if (std::memcmp(own.data(), values, own.size_bytes()) == 0) return paint;
  }
  const size_t oldest = made_ % kPaints;
  paints_[oldest] = New<ConstantPaintServer>(space, values);
  hashes_[oldest] = hash;
  ++made_;
  return paints_[oldest];
}

}  // namespace olm
