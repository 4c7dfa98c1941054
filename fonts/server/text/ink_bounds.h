// The bounds of a glyph's ink on the device.
#pragma once

#include "bounds_path_sink.h"

namespace kerjet {

// The box of an outline transformed by `matrix`. A line width, in the outline's units, adds the
// stroke that makes a glyph bold. Its miter joins at sharp corners reach out by several times that
// width.
BoundsPathSink::Bounds MeasureInk(const GlyphOutline& outline, const BoundsPathSink::Matrix& matrix,
                                  double lineWidth);

}  // namespace kerjet
