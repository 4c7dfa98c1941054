// The outlines of the opaque pixels of a band, as closed polygons along the edges of pixels. Going
// round, the opaque pixels lie on the left (rows count downwards); pixels that touch by a corner
// only belong to different regions.
#pragma once

#include "band.h"
#include "olm_memory.h"
#include "olm_utils.h"

namespace olm {

class OutlineTracer {
 public:
  // The corner (x, y) of the band's pixels becomes the vertex (left + x / scale, top + y / scale).
  // The list is valid until the next call; the outline that was found last comes first.
  const OLMOutline* TraceOutlines(const Band& band, double left, double top, double scale);

 private:
  void TraceContour(int x, int y);

  Vector<uint8_t> mask_;  // the band's pixels in a border of clear ones
  ptrdiff_t maskWidth_ = 0;
  Vector<OLMOutlineVertex> vertices_;
  Vector<size_t> ends_;  // of each outline in `vertices_`
  Vector<OLMOutline> outlines_;
};

}  // namespace olm
