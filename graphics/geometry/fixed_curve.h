// Curves of the scan converters, cut into lines.
#pragma once

#include <algorithm>
#include <cmath>

#include "path.h"

namespace olm {

// Calls lineTo(point) for so many lines that none strays further than 1/16 of a pixel from the
// curve: a quarter of what anti-aliasing tells apart. A pixel has `scale` units. Curves outside the
// clip become one line, for there only the height of what returns counts.
template <typename LineTo>
void CutCurve(FixedPoint from, const FixedPathPoint (&points)[3], const Rect16& clip, int scale,
              LineTo lineTo) {
  constexpr double kNearness = 16;
  const FixedPathPoint &p1 = points[0], &p2 = points[1], &p3 = points[2];
  const auto [left, right] = std::minmax({from.x, p1.x, p2.x, p3.x});
  const auto [top, bottom] = std::minmax({from.y, p1.y, p2.y, p3.y});
  const bool outside = left >> 16 >= clip.right || (right + 0xFFFF) >> 16 <= clip.left ||
                       top >> 16 >= clip.bottom || bottom >> 16 < clip.top;
  const FixedPoint end{p3.x, p3.y};
  if (outside) return lineTo(end);

  struct Polynomial {
    double a, b, c, d;
    Polynomial(double p0, double c1, double c2, double end)
        : a(end - p0 + 3 * (c1 - c2)), b(3 * (p0 - 2 * c1 + c2)), c(3 * (c1 - p0)), d(p0) {}
    Fixed At(double t) const {
      return static_cast<Fixed>(std::floor(((a * t + b) * t + c) * t + d));
    }
    // How far the curve bends, at most.
    double Bend() const { return std::max(std::abs(b), std::abs(3 * a + b)); }
  };
  const Polynomial x(from.x, p1.x, p2.x, p3.x), y(from.y, p1.y, p2.y, p3.y);
  const double bend = std::max(x.Bend(), y.Bend()) / kFixedOne;
  const int count = static_cast<int>(std::sqrt(bend * (kNearness / scale / 4))) + 1;
  for (int i = 1; i < count; ++i) {
    const double t = i / static_cast<double>(count);
    lineTo({x.At(t), y.At(t)});
  }
  lineTo(end);
}

}  // namespace olm
