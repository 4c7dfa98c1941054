// Paths that lead far beyond all devices, made ready for stroking.
//
// The outline of a stroke has its points in single precision, which far away is pixels wide. So whatever
// passes the devices is cut into segments that end near them; where it is cut depends on the path alone.
#pragma once

#include "cubic.h"
#include "path.h"

namespace olm {

// Lengths and offsets are exact that far.
inline constexpr double kFarthestStroked = 1e9;

// Hands out the points of a path, as DevicePath::IteratePoints does.
void IterateNearSegments(const DevicePath& path, OLMFloatPathPointStream& sink);

}  // namespace olm
