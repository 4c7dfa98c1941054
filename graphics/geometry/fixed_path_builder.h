// Brings a path that leaves the range of device coordinates into it.
//
// The range is the square of +-16383. What lies inside stays. What lies outside becomes lines along
// the border of the square, on which it casts its shadow: so every point inside is still surrounded
// as often as before, and the same pixels are filled. These lines are ImplicitClose records, which
// outlines leave out.
#pragma once

#include "cubic.h"
#include "path.h"

namespace olm {

class FixedPathBuilder {
 public:
  // Writes `points` anew.
  explicit FixedPathBuilder(Vector<FixedPathPoint>& points);

  void AddPoint(FloatPoint to, PathCode code);  // all but curves
  void CurveTo(FloatPoint control1, FloatPoint control2, FloatPoint to);

 private:
  void LineTo(const Point& to, PathCode code);
  void CurveTo(const Cubic& curve);
  void Append(const Point& point, PathCode code);

  Vector<FixedPathPoint>& points_;
  Point last_;
};

}  // namespace olm
