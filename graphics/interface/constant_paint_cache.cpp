#include "constant_paint_cache.h"

#include <cstring>

namespace olm {

constinit zev::Lasting<ConstantPaintCache> constantPaintCache;

const Ref<ConstantPaintServer>& ConstantPaintCache::GetPaint(const Ref<ColorSpace>& space,
                                                             const float* values) {
  Slot* oldest = slots_;  // a free one, if there is any
  for (Slot& slot : slots_) {
    if (slot.paint && slot.paint->GetColorSpace() == space) {
      const std::span<const float> own = slot.paint->GetValues();
      if (std::memcmp(own.data(), values, own.size_bytes()) == 0) return slot.paint;
    }
    if (slot.made < oldest->made) oldest = &slot;
  }
  *oldest = {New<ConstantPaintServer>(space, values), ++made_};
  return oldest->paint;
}

}  // namespace olm
