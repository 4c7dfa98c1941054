// The edge of a matte as few long lines: a canvas takes far longer for an item than for a point.
#pragma once

#include <vector>

#include "kel_image.h"
#include "viewport.h"

namespace kvx {

struct MatteOutline {
  size_t segments = 0;                    // the pieces that the lines were joined from
  std::vector<std::vector<Point>> lines;  // their corners, in pixels of the matte
};

// Looks at every `step`th pixel and row: 1, 2, 4 or 8.
MatteOutline TraceOutline(const KelImg& matte, int step);

}  // namespace kvx
