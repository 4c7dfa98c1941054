#include "bounds_path_sink.h"

#include <algorithm>
#include <cmath>

namespace kerjet {
namespace {

// Widens [low, high], which holds both ends of a cubic Bezier curve, by the curve's extremes in one
// coordinate. They lie where its derivative, 3 (a t^2 + 2 b t + d), is zero.
void AddExtremes(double q0, double q1, double q2, double q3, double& low, double& high) {
  if (std::min(q1, q2) >= low && std::max(q1, q2) <= high) return;
  const double a = -q0 + 3 * q1 - 3 * q2 + q3, b = q0 - 2 * q1 + q2, d = q1 - q0;
  const double discriminant = b * b - a * d;
  if (discriminant < 0) return;
  // The roots in the form that stays exact when a is next to 0, as it is for TrueType's curves.
  const double q = -(b + std::copysign(std::sqrt(discriminant), b));
  for (double t : {a != 0 ? q / a : 0, q != 0 ? d / q : 0}) {
    if (t <= 0 || t >= 1) continue;
    const double value = q0 + t * (t * (a * t + 3 * b) + 3 * d);
    low = std::min(low, value);
    high = std::max(high, value);
  }
}

}  // namespace

BoundsPathSink::Point BoundsPathSink::Transform(Point p) const {
  const auto& [a, b, c, d, tx, ty] = matrix_;
  return {a * p.x + c * p.y + tx, b * p.x + d * p.y + ty};
}

void BoundsPathSink::LineTo(Point to) {
  const auto [x, y] = current_ = Transform(to);
  const Bounds old = bounds_.value_or(Bounds{x, y, x, y});
  bounds_ = {std::min(old.xMin, x), std::min(old.yMin, y), std::max(old.xMax, x),
             std::max(old.yMax, y)};
}

void BoundsPathSink::CurveTo(Point first, Point second, Point to) {
  const Point p0 = current_, p1 = Transform(first), p2 = Transform(second);
  LineTo(to);
  AddExtremes(p0.x, p1.x, p2.x, current_.x, bounds_->xMin, bounds_->xMax);
  AddExtremes(p0.y, p1.y, p2.y, current_.y, bounds_->yMin, bounds_->yMax);
}

void BoundsPathSink::Add(const GlyphOutline& outline) {
  const auto at = [&](size_t i) {
    return Point{FixedToDouble(outline[i].x), FixedToDouble(outline[i].y)};
  };
  for (size_t i = 0; i < outline.size(); ++i) {
    if (outline[i].kind == OutlinePoint::Kind::Curve) {
      CurveTo(at(i), at(i + 1), at(i + 2));
      i += 2;
    } else {
      LineTo(at(i));
    }
  }
}

BoundsPathSink::Result BoundsPathSink::Finish() const {
  const auto whole = [](double value) { return static_cast<int32_t>(value); };
  const Bounds b = Exact();
  return {whole(std::floor(b.xMin)), whole(std::floor(b.yMin)), whole(std::ceil(b.xMax)),
          whole(std::ceil(b.yMax)), whole(width_ + 0.5)};
}

}  // namespace kerjet
