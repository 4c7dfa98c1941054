// Draws a text run on a device context with the system's own text output.
#pragma once

#include "run_geometry.h"
#include "surfaces.h"

namespace kerjet {

// `origin` is on the device. False, and nothing is drawn, for a run that the system couldn't show
// as the engine's glyphs would: a skewed, mirrored or vertical one, one in a font that the system
// doesn't have, or one with a glyph that no character stands for. Throws like RunGeometry.
bool DrawRunWithGDI(const OLMTextRun& run, const DoubleMatrix& device, DoublePoint origin,
                    SurfaceContext* context, SurfaceColor color);

}  // namespace kerjet
