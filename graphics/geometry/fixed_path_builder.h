// Clips a path to a square that 16.16 numbers can hold.
//
// Points outside are projected onto the border of the square: every point inside keeps its winding number, and the same
// pixels are filled. The border lines are ImplicitClose records, which outlines leave out. The left and the upper
// border lie a little beyond the largest page, so that lines projected onto them touch none of its pixels.
#pragma once

#include "cubic.h"
#include "path.h"

namespace olm {

// Coordinates in quarter pixels are rounded down to steps of 1/4096 pixel: no point moves into the next quarter, and
// rounding errors don't lead across a boundary.
inline constexpr Fixed kQuarterStep = 4 * kFixedOne / 4096;

class FixedPathBuilder {
 public:
  // The largest number of a clipped path.
  static constexpr int kBorder = 16383;

  // Replaces `points` by coordinates relative to `middle`, in units of 1/`unitsPerPixel` pixel.
  FixedPathBuilder(Vector<FixedPathPoint>& points, const Point& middle, int unitsPerPixel);

  void AddPoint(FloatPoint to, PathCode code);  // all but curves
  void CurveTo(FloatPoint control1, FloatPoint control2, FloatPoint to);

 private:
  void LineTo(const Point& to, PathCode code);
  void CurveTo(const Cubic& curve);
  void PutLines(const Cubic& curve);
  void Append(const Point& point, PathCode code);
  Fixed ToFixed(double pixels) const;  // a whole number of steps

  Vector<FixedPathPoint>& points_;
  const Point origin_;
  const double far_;  // rows between the points added to a clipped line, in pixels
  const Square area_;
  const double scale_, rounding_;
  Fixed step_;  // to which coordinates are rounded down
  Point last_;
};

}  // namespace olm
