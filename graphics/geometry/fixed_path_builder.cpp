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

// Far enough for every drawing, near enough for exact arithmetic. NaN counts as negative.
FixedPathBuilder::Point FixedPathBuilder::Sane(FloatPoint point) {
  const auto sane = [](double v) { return v > -1e9 ? std::min(v, 1e9) : -1e9; };
  return {sane(point.x), sane(point.y)};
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
  const Point point = Sane(to);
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
    const auto at = [&](double t) {
      return Point{from.x + t * (to.x - from.x), from.y + t * (to.y - from.y)};
    };
    const Point middle = at((done + next) / 2);
    const bool inside = std::abs(middle.x) <= kBorder && std::abs(middle.y) <= kBorder;
    Append(next == 1 ? to : at(next), inside ? code : PathCode::ImplicitClose);
    done = next;
  }
  last_ = to;
}

void FixedPathBuilder::CurveTo(FloatPoint control1, FloatPoint control2, FloatPoint to) {
  CurveTo({last_, Sane(control1), Sane(control2), Sane(to)});
}

// Halves until a piece lies inside, lies beyond one side, or is as good as a line.
void FixedPathBuilder::CurveTo(const Point (&c)[4]) {
  const auto all = [&](auto test) { return std::all_of(c, c + 4, test); };
  if (all([](const Point& p) { return std::abs(p.x) <= kBorder && std::abs(p.y) <= kBorder; })) {
    for (int i = 1; i < 4; ++i) Append(c[i], PathCode::Curve);
    last_ = c[3];
    return;
  }
  const auto nearLine = [&](const Point& p, const Point& near, const Point& far) {
    return std::abs(3 * p.x - 2 * near.x - far.x) < 0.1 &&
           std::abs(3 * p.y - 2 * near.y - far.y) < 0.1;
  };
  if (all([](const Point& p) { return p.x < -kBorder; }) ||
      all([](const Point& p) { return p.x > kBorder; }) ||
      all([](const Point& p) { return p.y < -kBorder; }) ||
      all([](const Point& p) { return p.y > kBorder; }) ||
      (nearLine(c[1], c[0], c[3]) && nearLine(c[2], c[3], c[0]))) {
    LineTo(c[3], PathCode::Line);
    return;
  }
  const auto middle = [](const Point& a, const Point& b) {
    return Point{(a.x + b.x) / 2, (a.y + b.y) / 2};
  };
  const Point m01 = middle(c[0], c[1]), m12 = middle(c[1], c[2]), m23 = middle(c[2], c[3]);
  const Point left = middle(m01, m12), right = middle(m12, m23), half = middle(left, right);
  CurveTo({c[0], m01, left, half});
  CurveTo({half, right, m23, c[3]});
}

}  // namespace olm
