// The coverage of small shapes, without chains, bands or tiles.
//
// Map symbols, icons and markers have so few quarter pixels that each line can be marked at once in the
// rows that it crosses. The plain rule: a quarter is covered when a line passes through it, or when it
// lies inside. A line along a boundary passes through nothing.
//
// ShapeLines covers a few quarters besides, so that no shape disappears for want of a width and no
// pointed one loses its tip. The commonest of them are found here, too; shapes that may have others are
// refused.
#pragma once

#include "path_shape.h"
#include "scan_converter.h"

namespace olm {

// Hands out the coverage of a path in quarter pixels, whose points all belong to segments and have
// these bounds and turns. False, and nothing handed out, when it must be scanned the long way.
bool ScanSmallShape(const SquarePath& path, std::span<const FixedPathPoint> points,
                    const Rect32& bounds, const PathTurns& turns, FillRule rule,
                    CoverageSink& sink);

}  // namespace olm
