#include "constant_paint_cache.h"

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

}  // namespace

const Ref<ConstantPaintServer>& ConstantPaintCache::GetPaint(const Ref<ColorSpace>& space,
                                                             const float* values) {
  uint32_t hash = 0;
  for (int i = 0; i < space->NumComponents(); ++i)
    hash = (hash ^ std::bit_cast<uint32_t>(values[i])) * 0x9E3779B1;
  const uint32_t *found = hashes_, *const end = std::end(hashes_);
  while ((found = std::find(found, end, hash)) != end) {
    const Ref<ConstantPaintServer>& paint = paints_[found++ - hashes_];
    if (paint && paint->GetColorSpace() == space && HasValues(*paint, values)) return paint;
  }
  const size_t oldest = made_ % kPaints;
  paints_[oldest] = New<ConstantPaintServer>(space, values);
  hashes_[oldest] = hash;
  ++made_;
  return paints_[oldest];
}

}  // namespace olm
