#include "fixed_curve.h"

#include <algorithm>
#include <cmath>

#include "wide_vectors.h"

namespace olm {
namespace {

struct Polynomial {
  double a, b, c, d;

  Polynomial(double p0, double c1, double c2, double end)
      : a(end - p0 + 3 * (c1 - c2)), b(3 * (p0 - 2 * c1 + c2)), c(3 * (c1 - p0)), d(p0) {}
  Fixed At(double t) const { return static_cast<Fixed>(std::floor(((a * t + b) * t + c) * t + d)); }
  // How far the curve bends, at most.
  double Bend() const { return std::max(std::abs(b), std::abs(3 * a + b)); }
};

constexpr int kGroup = 8;  // so many lines are computed at once, whether they are needed or not

void ComputeLines(const FixedPathPoint* p, int first, int count, CurveLines* lines) {
  const Polynomial x(p[0].x, p[1].x, p[2].x, p[3].x), y(p[0].y, p[1].y, p[2].y, p[3].y);
  const int end = std::min(count - first, CurveLines::kMost);
  for (int begin = 0; begin < end; begin += kGroup) {
    for (int i = begin; i < begin + kGroup; ++i) {
      const double t = std::min(first + i + 1, count) / static_cast<double>(count);
      lines->x[i + 1] = x.At(t);
      lines->y[i + 1] = y.At(t);
    }
  }
  if (first + end == count) {
    lines->x[end] = p[3].x;
    lines->y[end] = p[3].y;
  }
  for (int begin = 0; begin < end; begin += kGroup) {
    for (int i = begin; i < begin + kGroup; ++i) {
      const double slope = (lines->x[i + 1] - lines->x[i]) * static_cast<double>(kFixedOne) /
                           (lines->y[i + 1] - lines->y[i]);
      const double atLeast = slope > INT32_MIN ? slope : INT32_MIN;
      lines->slope[i] = static_cast<Fixed>(atLeast < INT32_MAX ? atLeast : INT32_MAX);
    }
  }
}

}  // namespace

int CountCurveLines(const FixedPathPoint* p, const Rect16& clip, int squaresPerPixel) {
  const Fixed left = std::min(std::min(p[0].x, p[1].x), std::min(p[2].x, p[3].x)),
              right = std::max(std::max(p[0].x, p[1].x), std::max(p[2].x, p[3].x)),
              top = std::min(std::min(p[0].y, p[1].y), std::min(p[2].y, p[3].y)),
              bottom = std::max(std::max(p[0].y, p[1].y), std::max(p[2].y, p[3].y));
  // Beside the clip only the rows matter that a curve crosses, and whether it begins and ends going
  // down or up: that is the same for one line unless the curve goes beyond its ends.
  const bool isLevel = (std::min(p[0].y, p[3].y) == top) & (std::max(p[0].y, p[3].y) == bottom);
  // A curve that touches the left edge of the clip doesn't count as outside: simplified to a line along the edge, it
  // would cover the first column.
  const bool isBeside = (left >> 16 >= clip.right) | (right >> 16 < clip.left);
  const bool isOutside =
      (isBeside & isLevel) | (top >> 16 >= clip.bottom) | (bottom >> 16 < clip.top);
  constexpr double kNearness = 16;
  const double bend = std::max(Polynomial(p[0].x, p[1].x, p[2].x, p[3].x).Bend(),
                               Polynomial(p[0].y, p[1].y, p[2].y, p[3].y).Bend()) /
                      kFixedOne;
  const int lines = static_cast<int>(std::sqrt(bend * (kNearness / squaresPerPixel / 4))) + 1;
  return isOutside ? 1 : lines;
}

void CurveLines::Compute(const FixedPathPoint* points, int first, int count) {
  x[0] = first > 0 ? x[kMost] : points[0].x;
  y[0] = first > 0 ? y[kMost] : points[0].y;
  InWideVectors<ComputeLines>(points, first, count, this);
}

}  // namespace olm
