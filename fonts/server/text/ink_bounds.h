// Where the ink of a glyph ends on the device.
#pragma once

#include "bounds_path_sink.h"

namespace kerjet {

// The box of an outline as `matrix` leaves it. With a line width, in the outline's numbers, it holds the
// stroke too that makes a glyph bold: at sharp corners that reaches several times as far.
BoundsPathSink::Bounds MeasureInk(const GlyphOutline& outline, const BoundsPathSink::Matrix& matrix,
                                  double lineWidth);

}  // namespace kerjet
