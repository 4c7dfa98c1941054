// Curves of the scan converter, cut into lines.
#pragma once

#include "path.h"
#include "rect.h"

namespace olm {

// The slope of a line that isn't flat: how much x grows from row to row.
inline Fixed SlopeOf(FixedPoint from, FixedPoint to) {
  return DevFixedDiv(to.x - from.x, to.y - from.y);
}

// The slope of the line that ends at points[i]; 0 where none does.
inline Fixed SlopeTo(std::span<const FixedPathPoint> points, size_t i) {
  if (i >= points.size() || points[i].code == PathCode::Curve) return 0;
  return SlopeOf({points[i - 1].x, points[i - 1].y}, {points[i].x, points[i].y});
}

// How many lines a curve takes, given its four points, so that none strays further than 1/16 of a
// pixel from it: a quarter of what anti-aliasing tells apart. Curves outside the clip become one
// line, since there only the rows that they span matter.
int CountCurveLines(const FixedPathPoint* points, const Rect16& clip, int squaresPerPixel);

// The lines of a curve, computed in batches of kMost.
struct CurveLines {
  static constexpr int kMost = 32;

  // Computes the batch that begins with line `first`, of `count` lines in all.
  void Compute(const FixedPathPoint* points, int first, int count);

  Fixed x[kMost + 1], y[kMost + 1];  // where the first one begins, and where each ends
  Fixed slope[kMost];
};

// Calls lineTo(point, slope) for each line of a curve.
template <typename LineTo>
void ForCurveLines(const FixedPathPoint* points, int count, LineTo lineTo) {
  CurveLines lines;
  for (int first = 0; first < count; first += CurveLines::kMost) {
    lines.Compute(points, first, count);
    const int end = std::min(count - first, CurveLines::kMost);
    for (int i = 0; i < end; ++i)
      lineTo(FixedPoint{lines.x[i + 1], lines.y[i + 1]}, lines.slope[i]);
  }
}

}  // namespace olm
