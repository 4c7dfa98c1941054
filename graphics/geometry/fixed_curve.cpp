#include "fixed_curve.h"

#include <algorithm>
#include <cmath>

#include "wide_vectors.h"

namespace olm {
namespace {

using Polynomial = CurveLines::Polynomial;

Polynomial PolynomialOf(double p0, double c1, double c2, double end) {
  return {end - p0 + 3 * (c1 - c2), 3 * (p0 - 2 * c1 + c2), 3 * (c1 - p0), p0};
}

// How far the curve bends, at most.
double BendOf(const Polynomial& curve) {
  return std::max(std::abs(curve.b), std::abs(3 * curve.a + curve.b));
}

// The places of points of a curve, which lie evenly in time.
void PutPoints(const Polynomial& curve, int first, int points, int count, Fixed* to) {
  const auto [a, b, c, d] = curve;
  for (int i = 0; i < points; ++i) {
    const double t = (first + i) / static_cast<double>(count);
    to[i] = static_cast<Fixed>(std::floor(((a * t + b) * t + c) * t + d));
  }
}

void PutSlopes(const Fixed* x, const Fixed* y, int lines, Fixed* to) {
  for (int i = 0; i < lines; ++i) {
    const double slope = (x[i + 1] - x[i]) * static_cast<double>(kFixedOne) / (y[i + 1] - y[i]);
    const double atLeast = slope > INT32_MIN ? slope : INT32_MIN;
    to[i] = static_cast<Fixed>(atLeast < INT32_MAX ? atLeast : INT32_MAX);
  }
}

}  // namespace

CurveLines::CurveLines(FixedPoint from, const FixedPathPoint (&points)[3], const Rect16& clip,
                       int squaresPerPixel)
    : end_{points[2].x, points[2].y}, count_(1), x_{from.x}, y_{from.y} {
  const FixedPathPoint &p1 = points[0], &p2 = points[1];
  const auto [left, right] = std::minmax({from.x, p1.x, p2.x, end_.x});
  const auto [top, bottom] = std::minmax({from.y, p1.y, p2.y, end_.y});
  const bool isOutside = left >> 16 >= clip.right || (right + 0xFFFF) >> 16 <= clip.left ||
                         top >> 16 >= clip.bottom || bottom >> 16 < clip.top;
  if (isOutside) return;
  curve_[0] = PolynomialOf(from.x, p1.x, p2.x, end_.x);
  curve_[1] = PolynomialOf(from.y, p1.y, p2.y, end_.y);
  constexpr double kNearness = 16;
  const double bend = std::max(BendOf(curve_[0]), BendOf(curve_[1])) / kFixedOne;
  count_ += static_cast<int>(std::sqrt(bend * (kNearness / squaresPerPixel / 4)));
}

void CurveLines::Compute(int first, int lines) {
  if (first > 0) {
    x_[0] = x_[kMost];
    y_[0] = y_[kMost];
  }
  const bool endsHere = first + lines == count_;
  InWideVectors<PutPoints>(curve_[0], first + 1, lines - endsHere, count_, x_ + 1);
  InWideVectors<PutPoints>(curve_[1], first + 1, lines - endsHere, count_, y_ + 1);
  if (endsHere) {
    x_[lines] = end_.x;
    y_[lines] = end_.y;
  }
  InWideVectors<PutSlopes>(x_, y_, lines, slope_);
}

}  // namespace olm
