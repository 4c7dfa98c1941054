// Constant colours are by far the most frequent paints, so the latest ones are kept for clients who
// ask for them again.
#pragma once

#include "paint_server.h"
#include "zev_holders.h"

namespace olm {

class ConstantPaintCache {
 public:
  // `values` as the client gave them; a paint holds them within the range of its space, so that
  // those beyond it make a new paint each time. The answer is valid until the next call.
  const Ref<ConstantPaintServer>& GetPaint(const Ref<ColorSpace>& space, const float* values);

 private:
  struct Slot {
    Ref<ConstantPaintServer> paint;  // null: free
    uint32_t made = 0;               // which paint this was, counted from 1
  };
  Slot slots_[8];
  uint32_t made_ = 0;
};

// Made when first needed; one of the library's lazy objects.
extern constinit zev::Lasting<ConstantPaintCache> constantPaintCache;

}  // namespace olm
