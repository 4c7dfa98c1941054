// Constant colours are by far the most frequent paints, so the latest ones are kept for clients who
// ask for them again.
#pragma once

#include "constant_paint_server.h"
#include "zev_holders.h"

namespace olm {

class ConstantPaintCache {
 public:
  // `values` are compared as the client gave them. Paints clamp theirs to the range of their space,
  // so values beyond it make a new paint each time. The result is valid until the next call. May be
  // called in the host's rounding mode.
  const Ref<ConstantPaintServer>& GetPaint(ColorSpace& space, const float* values);

 private:
  static constexpr size_t kPaints = 32;
  Ref<ConstantPaintServer> paints_[kPaints];   // in the order in which they were made, in a ring
  alignas(16) uint16_t hashes_[kPaints] = {};  // of the values that the client gave
  size_t made_ = 0;
};

// Made when first needed; one of the library's lazy objects.
extern constinit zev::Lasting<ConstantPaintCache> constantPaintCache;

}  // namespace olm
