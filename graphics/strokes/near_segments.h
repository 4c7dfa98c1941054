// Paths that lead far beyond all devices, made ready for stroking.
//
// The outline of a stroke has float coordinates, whose rounding errors far away are pixels wide. Segments that pass the
// devices are therefore cut into pieces that end near them. Where they are cut depends on the path alone.
#pragma once

#include "cubic.h"
#include "path.h"

namespace olm {

// Up to this distance, in pixels, lengths and offsets are exact.
inline constexpr double kFarthestStroked = 1e9;

// Hands out the points of a path, as DevicePath::IteratePoints does.
void IterateNearSegments(const DevicePath& path, OLMFloatPathPointStream& sink);

}  // namespace olm
