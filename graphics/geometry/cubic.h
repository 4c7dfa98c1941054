// Points and cubic curves in double precision, for what cuts and offsets paths.
#pragma once

#include <algorithm>
#include <cmath>

#include "matrix.h"

namespace olm {

struct Point {
  double x = 0, y = 0;

  Point() = default;
  Point(double px, double py) : x(px), y(py) {}
  Point(const FloatPoint& p) : x(p.x), y(p.y) {}

  bool operator==(const Point&) const = default;
  Point operator+(const Point& p) const { return {x + p.x, y + p.y}; }
  Point operator-(const Point& p) const { return {x - p.x, y - p.y}; }
  Point operator*(double k) const { return {x * k, y * k}; }
  // The larger absolute value of its two coordinates.
  double Reach() const { return std::max(std::abs(x), std::abs(y)); }
};

inline double Length(const Point& v) { return std::sqrt(v.x * v.x + v.y * v.y); }
// Above 0 when b turns from a the way that y turns from x.
inline double Cross(const Point& a, const Point& b) { return a.x * b.y - a.y * b.x; }

inline Point TransformDistance(const FloatMatrix& m, const Point& v) {
  return {v.x * m.a + v.y * m.c, v.x * m.b + v.y * m.d};
}

// Clamps a point to a range wide enough for every drawing and narrow enough for exact arithmetic.
// NaN counts as negative.
inline Point HeldBack(const FloatPoint& p) {
  const auto held = [](double v) { return v > -1e9 ? std::min(v, 1e9) : -1e9; };
  return {held(p.x), held(p.y)};
}

struct Cubic {
  Point p[4];

  Point At(double t) const {
    const double s = 1 - t;
    return p[0] * (s * s * s) + p[1] * (3 * s * s * t) + p[2] * (3 * s * t * t) +
           p[3] * (t * t * t);
  }
  Point Derivative(double t) const {
    const double s = 1 - t;
    return (p[1] - p[0]) * (3 * s * s) + (p[2] - p[1]) * (6 * s * t) + (p[3] - p[2]) * (3 * t * t);
  }
  // The piece of it between two parameters.
  Cubic Between(double from, double to) const {
    const Point start = At(from), end = At(to);
    const double third = (to - from) / 3;
    return {start, start + Derivative(from) * third, end - Derivative(to) * third, end};
  }
  Cubic Reversed() const { return {p[3], p[2], p[1], p[0]}; }

  void Halve(Cubic& first, Cubic& second) const {
    const auto middle = [](const Point& a, const Point& b) { return (a + b) * 0.5; };
    const Point m01 = middle(p[0], p[1]), m12 = middle(p[1], p[2]), m23 = middle(p[2], p[3]);
    const Point left = middle(m01, m12), right = middle(m12, m23), half = middle(left, right);
    first = {p[0], m01, left, half};
    second = {half, right, m23, p[3]};
  }

  // How many lines of equal steps stay within `distance` of it.
  int CountLines(double distance) const {
    const double bend =
        std::max((p[0] - p[1] * 2 + p[2]).Reach(), (p[1] - p[2] * 2 + p[3]).Reach());
    return static_cast<int>(std::sqrt(bend * 0.75 / distance)) + 1;
  }
};

}  // namespace olm
