// A glyph's outline as segments on whole units, and the search for their crossings. In all
// measurements a curve counts as a chain of chords.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>

#include "glyph_outline.h"

namespace kerjet::overlap {

// The most segments, and the most crossings, that are handled. The limit bounds the work, which is
// quadratic at worst.
inline constexpr size_t kMaxPathItems = 4000;

struct Point {
  auto operator<=>(const Point&) const = default;

  double x, y;
};

inline Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y}; }
inline Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
inline Point operator*(Point a, double factor) { return {a.x * factor, a.y * factor}; }
inline double Cross(Point a, Point b) { return a.x * b.y - a.y * b.x; }
inline double Dot(Point a, Point b) { return a.x * b.x + a.y * b.y; }
inline Point Mix(Point a, Point b, double t) { return a + (b - a) * t; }
inline Point Rounded(Point p) { return {std::floor(p.x + 0.5), std::floor(p.y + 0.5)}; }

struct Box {
  Point low, high;
};

using Cubic = std::array<Point, 4>;

struct PathSegment {
  static constexpr int kChordsPerCurve = 17;  // odd, so that one lies in the middle

  PathSegment(Point from, Point to) : PathSegment({from, from, to, to}, true) {}
  explicit PathSegment(const Cubic& cubic, bool straight = false);

  Point Start() const { return points[0]; }
  Point End() const { return points[3]; }
  int Chords() const { return isLine ? 1 : kChordsPerCurve; }
  Point Corner(int i) const;  // where chord i starts

  Cubic points;
  Box bounds;  // of the control points
  bool isLine;
  uint32_t next = 0;  // the index of the following segment in the contour's ring
};

// One side of a crossing. Each of the two segments that cross has one.
struct PathIntersection {
  auto operator<=>(const PathIntersection&) const = default;

  uint32_t segment;
  double t;
  Point point;  // on whole units
};

// Closes every contour, and drops the segments that are only a point.
Vector<PathSegment> ReadSegments(const GlyphOutline& outline);

// Finds where segments cross or touch, except neighbours in a contour. The search ends early when
// it has found more than kMaxPathItems crossings.
Vector<PathIntersection> FindIntersections(const Vector<PathSegment>& segments);

}  // namespace kerjet::overlap
