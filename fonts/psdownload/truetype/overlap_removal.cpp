// Segments are cut where they cross; a piece stays if there is ink on just one of its sides; the
// pieces that stay are joined end to start. Crossings are rounded to whole units, so that joining
// compares exact points. For finding crossings and windings a curve counts as a chain of chords.

#include "overlap_removal.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace kerjet {
namespace {

using enum OutlinePoint::Kind;

constexpr int kChordsPerCurve = 17;  // odd, so that one lies in the middle
constexpr size_t kMaxSegments = 2000;
constexpr double kProbeDistance = 1.0 / 256;

struct Point {
  auto operator<=>(const Point&) const = default;

  double x, y;
};

Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
double Cross(Point a, Point b) { return a.x * b.y - a.y * b.x; }
double Dot(Point a, Point b) { return a.x * b.x + a.y * b.y; }
Point Mix(Point a, Point b, double t) { return {std::lerp(a.x, b.x, t), std::lerp(a.y, b.y, t)}; }
Point Rounded(Point p) { return {std::floor(p.x + 0.5), std::floor(p.y + 0.5)}; }

using Cubic = std::array<Point, 4>;

// The cubic's polar form: with equal parameters its point, else a control point of a part of it.
Point Blossom(const Cubic& p, double a, double b, double c) {
  const Point middle = Mix(p[1], p[2], a);
  return Mix(Mix(Mix(p[0], p[1], a), middle, b), Mix(middle, Mix(p[2], p[3], a), b), c);
}

struct PathSegment {
  PathSegment(Point from, Point to) : PathSegment({from, from, to, to}, true) {}
  explicit PathSegment(const Cubic& cubic, bool straight = false)
      : points(cubic), isLine(straight) {
    std::tie(low.x, high.x) = Range(&Point::x);
    std::tie(low.y, high.y) = Range(&Point::y);
  }

  std::pair<double, double> Range(double Point::*axis) const {
    return std::minmax({points[0].*axis, points[1].*axis, points[2].*axis, points[3].*axis});
  }
  int Chords() const { return isLine ? 1 : kChordsPerCurve; }
  Point Corner(int i) const {
    if (i == 0 || i == Chords()) return points[i == 0 ? 0 : 3];
    const double t = static_cast<double>(i) / Chords();
    return Blossom(points, t, t, t);
  }

  Cubic points;
  bool isLine;
  Point low{}, high{};
  size_t contour = 0;
  Vector<std::pair<double, Point>> cuts;  // by parameter
};
using Segments = Vector<PathSegment>;

Segments ReadSegments(const GlyphOutline& outline) {
  const auto at = [&](size_t i) {
    return Rounded({outline[i].x / double{kFixedOne}, outline[i].y / double{kFixedOne}});
  };
  Segments segments;
  Point start{}, current{};
  size_t contour = 0;
  const auto add = [&](PathSegment segment) {
    current = segment.points[3];
    segment.contour = contour;
    if (segment.low != segment.high) segments.push_back(std::move(segment));
  };
  for (size_t i = 0; i < outline.size(); ++i) {
    if (outline[i].kind == Move) {
      add({current, start});
      start = current = at(i);
      ++contour;
    } else if (outline[i].kind == Line) {
      add({current, at(i)});
    } else if (outline[i].kind == Curve && i + 2 < outline.size()) {
      add(PathSegment({current, at(i), at(i + 1), at(i + 2)}));
      i += 2;
    }
  }
  add({current, start});
  return segments;
}

// Notes the crossings in both segments. The joints of a contour are none.
void IntersectSegmentPair(PathSegment& a, PathSegment& b) {
  std::array<Point, kChordsPerCurve + 1> corners;
  for (int j = 0; j <= b.Chords(); ++j) corners[j] = b.Corner(j);
  for (int i = 0; i < a.Chords(); ++i) {
    const Point p = a.Corner(i), pEnd = a.Corner(i + 1), d = pEnd - p;
    for (int j = 0; j < b.Chords(); ++j) {
      const Point q = corners[j], e = corners[j + 1] - q;
      const auto note = [&](double t, double u) {
        if (!(t >= 0 && t <= 1 && u >= 0 && u <= 1)) return;
        const Point point = Rounded(Mix(p, pEnd, t));
        const auto joins = [&](const PathSegment& x, const PathSegment& y) {
          return point == x.points[3] && point == y.points[0];
        };
        if (a.contour == b.contour && (joins(a, b) || joins(b, a))) return;
        a.cuts.emplace_back((i + t) / a.Chords(), point);
        b.cuts.emplace_back((j + u) / b.Chords(), point);
      };
      if (const double area = Cross(d, e); area != 0) {
        note(Cross(q - p, e) / area, Cross(q - p, d) / area);
      } else if (Cross(q - p, d) == 0 && a.isLine && b.isLine) {
        note(0, Dot(p - q, e) / Dot(e, e));
        note(1, Dot(pEnd - q, e) / Dot(e, e));
        note(Dot(q - p, d) / Dot(d, d), 0);
        note(Dot(corners[j + 1] - p, d) / Dot(d, d), 1);
      }
    }
  }
}

bool FindIntersections(Segments& segments) {
  for (size_t i = 0; i < segments.size(); ++i) {
    for (size_t j = i + 1; j < segments.size(); ++j) {
      PathSegment &a = segments[i], &b = segments[j];
      if (a.contour == b.contour && j == i + 1) continue;
      if (a.high.x >= b.low.x && a.low.x <= b.high.x && a.high.y >= b.low.y && a.low.y <= b.high.y)
        IntersectSegmentPair(a, b);
    }
  }
  return std::ranges::any_of(segments, [](const PathSegment& s) { return !s.cuts.empty(); });
}

Segments SplitAtIntersections(Segments segments) {
  Segments pieces;
  for (PathSegment& segment : segments) {
    const Cubic& p = segment.points;
    std::erase_if(segment.cuts, [&](const auto& cut) { return cut.second == p[3]; });
    std::ranges::sort(segment.cuts);
    segment.cuts.emplace_back(1, p[3]);
    double from = 0;
    Point start = p[0];
    for (const auto& [to, end] : segment.cuts) {
      if (end == start && (to != 1 || segment.isLine)) continue;
      if (segment.isLine) {
        pieces.emplace_back(start, end);
      } else {
        pieces.emplace_back(Cubic{start, Rounded(Blossom(p, from, from, to)),
                                  Rounded(Blossom(p, from, to, to)), end});
      }
      from = to;
      start = end;
    }
  }
  return pieces;
}

bool IsInked(const Segments& pieces, Point probe) {
  int winding = 0;
  for (const PathSegment& piece : pieces) {
    if (probe.y < piece.low.y || probe.y > piece.high.y || probe.x > piece.high.x) continue;
    Point a = piece.Corner(0);
    for (int i = 1; i <= piece.Chords(); ++i) {
      const Point b = piece.Corner(i);
      const bool down = b.y > a.y;
      if ((a.y <= probe.y) != (b.y <= probe.y) && (Cross(b - a, probe - a) > 0) == down)
        winding += down ? 1 : -1;
      a = b;
    }
  }
  return winding != 0;
}

// Of pieces that coincide, only one.
Segments BorderPieces(const Segments& pieces) {
  Segments border;
  for (const PathSegment& piece : pieces) {
    const Point a = piece.Corner(piece.Chords() / 2), b = piece.Corner(piece.Chords() / 2 + 1);
    if (a == b) continue;
    const Point middle = Mix(a, b, 0.5), d = b - a;
    const double scale = kProbeDistance / std::hypot(d.x, d.y);
    const Point aside = {d.y * scale, -d.x * scale};
    if (IsInked(pieces, middle - aside) != IsInked(pieces, middle - (Point{} - aside)) &&
        std::ranges::find(border, piece.points, &PathSegment::points) == border.end())
      border.push_back(piece);
  }
  return border;
}

bool RebuildContours(Segments pieces, GlyphOutline& outline) {
  const auto put = [&](Point p, OutlinePoint::Kind kind) {
    outline.push_back({FloatToFixed(p.x), FloatToFixed(p.y), kind});
  };
  while (!pieces.empty()) {
    const Point start = pieces[0].points[0];
    put(start, Move);
    Point current = start, lastLine{};
    do {
      const auto next = std::ranges::find(pieces, current, [](auto& s) { return s.points[0]; });
      if (next == pieces.end()) return false;
      const Point line = next->isLine ? next->points[3] - current : Point{};
      if (Cross(line, lastLine) == 0 && Dot(line, lastLine) > 0) outline.pop_back();
      for (size_t i = next->isLine ? 3 : 1; i < 4; ++i)
        put(next->points[i], next->isLine ? Line : Curve);
      lastLine = line;
      current = next->points[3];
      pieces.erase(next);
    } while (current != start);
    put(start, Close);
  }
  return true;
}

}  // namespace

bool RemoveOverlaps(GlyphOutline& outline) {
  Segments segments = ReadSegments(outline);
  if (segments.size() > kMaxSegments || !FindIntersections(segments)) return false;
  const Segments pieces = SplitAtIntersections(std::move(segments));
  GlyphOutline merged;
  if (pieces.size() > kMaxSegments || !RebuildContours(BorderPieces(pieces), merged)) return false;
  outline = std::move(merged);
  return true;
}

}  // namespace kerjet
