// Curves of the scan converter, cut into lines.
#pragma once

#include "path.h"
#include "rect.h"

namespace olm {

// The slope of a line that isn't flat: how much x grows from row to row.
inline Fixed SlopeOf(FixedPoint from, FixedPoint to) {
  return DevFixedDiv(to.x - from.x, to.y - from.y);
}

// The lines of a curve, a part after the other.
class CurveLines {
 public:
  // So many lines that none strays further than 1/16 of a pixel from the curve: a quarter of what
  // anti-aliasing tells apart. Curves outside the clip become one line, for there only the height
  // of what returns counts.
  CurveLines(FixedPoint from, const FixedPathPoint (&points)[3], const Rect16& clip,
             int squaresPerPixel);

  // Calls lineTo(point, slope) for each of them.
  template <typename LineTo>
  void ForEach(LineTo lineTo) {
    for (int first = 0; first < count_; first += kMost) {
      const int lines = std::min(count_ - first, kMost);
      Compute(first, lines);
      for (int i = 0; i < lines; ++i) lineTo(FixedPoint{x_[i + 1], y_[i + 1]}, slope_[i]);
    }
  }

  struct Polynomial {
    double a, b, c, d;
  };

 private:
  void Compute(int first, int lines);

  static constexpr int kMost = 32;
  Polynomial curve_[2];  // x and y
  FixedPoint end_;
  int count_;
  Fixed x_[kMost + 1], y_[kMost + 1];  // the ends of the lines, behind where the first one begins
  Fixed slope_[kMost];
};

}  // namespace olm
