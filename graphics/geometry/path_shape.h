// Queries about the points of a path, by which scan conversion chooses how to go on.
#pragma once

#include <span>

#include "path.h"
#include "rect.h"

namespace olm {

// The points from the first to the last that belong to a segment; none without any segment.
std::span<const FixedPathPoint> SegmentPoints(std::span<const FixedPathPoint> points);

// The bounds of all segments, control points included.
Rect32 FixedBounds(std::span<const FixedPathPoint> points);

// How a path leads up and down. Curves count as the lines between their points.
struct PathTurns {
  int count;       // how often a subpath begins to lead down or up, its start included
  int64_t height;  // of all lines together
  bool isOneSubpath;
};
PathTurns FindTurns(std::span<const FixedPathPoint> points);

// Whether a path is a rectangle at the resolution of whole squares: its points lie in the squares
// of the corners, and its lines stay within a row or a column.
bool IsRectangle(std::span<const FixedPathPoint> points);

// Whether a path as it was built is a rectangle along the boundaries of pixels; `rect` is the part of it
// that a device can show. The commonest fill then needs no scan conversion.
bool IsWholeRectangle(std::span<const PathPoint> points, FloatPoint origin, Rect16& rect);

}  // namespace olm
