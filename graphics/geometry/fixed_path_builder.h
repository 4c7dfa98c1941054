// Clips a path to the range of device coordinates, the square of +-16383.
//
// What lies outside is projected onto the border of the square, so every point inside keeps its
// winding number and the same pixels are filled. The border lines are ImplicitClose records, which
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
