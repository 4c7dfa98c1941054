// The outline of an image.
#pragma once

#include "matrix.h"

namespace olm {

// Adds the four sides of a rectangle under a matrix to a port's path, or to a path itself.
template <typename Path>
void AddOutline(const RectF& rect, const FloatMatrix& matrix, Path& path) {
  const FloatPoint start = matrix.TransformPoint({rect.left, rect.top});
  path.MoveTo(start.x, start.y);
  for (const FloatPoint corner :
       {FloatPoint{rect.left, rect.bottom}, {rect.right, rect.bottom}, {rect.right, rect.top}}) {
    const FloatPoint to = matrix.TransformPoint(corner);
    path.LineTo(to.x, to.y);
  }
  path.ClosePath();
}

}  // namespace olm
