// Clips a path to a square that 16.16 numbers can hold.
//
// What lies outside is projected onto the border of the square, so every point inside keeps its
// winding number and the same pixels are filled. The border lines are ImplicitClose records, which
// outlines leave out. On the left and above the border lies a little beyond the largest page: what is
// projected onto it touches no pixel of that.
#pragma once

#include "cubic.h"
#include "path.h"

namespace olm {

// Quarter pixels are rounded down by steps of 1/4096 pixel: nothing moves into the next, nor do errors of rounding
// reach beyond a border.
inline constexpr Fixed kQuarterStep = 4 * kFixedOne / 4096;

class FixedPathBuilder {
 public:
  // The largest number of a clipped path.
  static constexpr int kBorder = 16383;

  // Writes `points` anew, in units of which a pixel has so many, from `middle` on.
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
  const double far_;  // between the points put on a line that is cut, in pixels
  const Square area_;
  const double scale_, rounding_;
  Fixed step_;  // of what it writes
  Point last_;
};

}  // namespace olm
