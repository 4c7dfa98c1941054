// Points and cubic Bezier curves in double precision, for the code that cuts and offsets paths.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>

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

// Clamps both coordinates of a point to +-`farthest`. NaN counts as negative.
inline Point HeldBack(const FloatPoint& p, double farthest = std::numeric_limits<float>::max()) {
  const auto held = [=](double v) { return v > -farthest ? std::min(v, farthest) : -farthest; };
  return {held(p.x), held(p.y)};
}

struct Square {
  Point middle;
  double reach;  // half a side

  bool Holds(const Point& p) const { return (p - middle).Reach() <= reach; }
  // Whether all points lie beyond the same side.
  bool IsBeside(std::span<const Point> points) const {
    bool left = true, above = true, right = true, below = true;
    for (const Point& p : points) {
      const Point place = p - middle;
      left &= place.x < -reach;
      above &= place.y < -reach;
      right &= place.x > reach;
      below &= place.y > reach;
    }
    return left || above || right || below;
  }
};

// Finds where a line crosses the sides of a square, extended beyond its corners, in order along the line. Returns the
// number of crossings. The line's ends may be any finite floats.
inline int CutAtSides(const Point& from, const Point& to, const Square& square, Point (&cuts)[4]) {
  const Point way = to - from;
  // In double precision the cross product of two float points is almost exact. It places the line correctly even where
  // steps from a distant end would miss the square.
  const double cross = Cross(to, from);
  const bool isFlat = std::abs(way.x) >= std::abs(way.y);
  const auto along = [&](const Point& p) { return isFlat ? p.x * way.x : p.y * way.y; };
  int count = 0;
  const auto add = [&](const Point& cut) {
    int place = count++;
    for (; place > 0 && along(cuts[place - 1]) > along(cut); --place) cuts[place] = cuts[place - 1];
    cuts[place] = cut;
  };
  for (const double side : {-square.reach, square.reach}) {
    const double x = square.middle.x + side, y = square.middle.y + side;
    if ((from.x < x) != (to.x < x)) add({x, (cross + x * way.y) / way.x});
    if ((from.y < y) != (to.y < y)) add({(y * way.x - cross) / way.y, y});
  }
  return count;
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
  // The part of the curve between two parameters.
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

  // How many lines, at equal steps of the parameter, stay within `distance` of the curve.
  int CountLines(double distance) const {
    const double bend =
        std::max((p[0] - p[1] * 2 + p[2]).Reach(), (p[1] - p[2] * 2 + p[3]).Reach());
    return static_cast<int>(std::sqrt(bend * 0.75 / distance)) + 1;
  }
};

}  // namespace olm
