#include "fixed_path_builder.h"

#include <algorithm>
#include <cmath>

namespace olm {
namespace {

constexpr double kBorder = 16383;

}  // namespace

FixedPathBuilder::FixedPathBuilder(Vector<FixedPathPoint>& points) : points_(points) {
  points_.clear();
}

void FixedPathBuilder::Append(const Point& point, PathCode code) {
  const auto fixed = [](double v) {
    return static_cast<Fixed>(std::floor(std::clamp(v, -kBorder, kBorder) * 65536 + 0.5));
  };
  const FixedPathPoint next{fixed(point.x), fixed(point.y), code};
  const bool isLine = code == PathCode::Line || code == PathCode::ImplicitClose;
  if (isLine && points_.back().code != PathCode::Move && points_.back().x == next.x &&
      points_.back().y == next.y)
    return;
  points_.push_back(next);
}

void FixedPathBuilder::AddPoint(FloatPoint to, PathCode code) {
  const Point point = HeldBack(to);
  if (code == PathCode::Move) {
    Append(point, code);
    last_ = point;
  } else if (code == PathCode::Close) {
    LineTo(point, PathCode::Line);
    Append(point, code);
  } else {
    LineTo(point, code);
  }
}

// Cuts the line where it crosses the four sides of the range, also beyond the corners.
void FixedPathBuilder::LineTo(const Point& to, PathCode code) {
  const Point from = last_;
  double cuts[5];
  int count = 0;
  const auto cut = [&](double side, double a, double b) {
    if ((a < side) == (b < side)) return;
    const double t = (side - a) / (b - a);
    int place = count++;
    for (; place > 0 && cuts[place - 1] > t; --place) cuts[place] = cuts[place - 1];
    cuts[place] = t;
  };
  for (const double side : {-kBorder, kBorder}) {
    cut(side, from.x, to.x);
    cut(side, from.y, to.y);
  }
  cuts[count++] = 1;

  double done = 0;
  for (int i = 0; i < count; ++i) {
    const double next = cuts[i];
    const auto at = [&](double t) { return from + (to - from) * t; };
    const Point middle = at((done + next) / 2);
    Append(next == 1 ? to : at(next), middle.Reach() <= kBorder ? code : PathCode::ImplicitClose);
    done = next;
  }
  last_ = to;
}

void FixedPathBuilder::CurveTo(FloatPoint control1, FloatPoint control2, FloatPoint to) {
  CurveTo(Cubic{last_, HeldBack(control1), HeldBack(control2), HeldBack(to)});
}

// Halves until a piece lies inside, lies beyond one side, or is as good as a line.
void FixedPathBuilder::CurveTo(const Cubic& curve) {
  const auto all = [&](auto test) { return std::ranges::all_of(curve.p, test); };
  if (all([](const Point& p) { return p.Reach() <= kBorder; })) {
    for (int i = 1; i < 4; ++i) Append(curve.p[i], PathCode::Curve);
    last_ = curve.p[3];
    return;
  }
  if (all([](const Point& p) { return p.x < -kBorder; }) ||
      all([](const Point& p) { return p.x > kBorder; }) ||
      all([](const Point& p) { return p.y < -kBorder; }) ||
      all([](const Point& p) { return p.y > kBorder; }) || curve.CountLines(1.0 / 64) == 1) {
    LineTo(curve.p[3], PathCode::Line);
    return;
  }
  Cubic first, second;
  curve.Halve(first, second);
  CurveTo(first);
  CurveTo(second);
}

}  // namespace olm
