// Most glyphs have no crossings, so the search is built to rule pairs of segments out: by a sweep
// in y, then by their boxes, then by the band around each one's baseline. Only what is left is
// compared chord by chord.

#include "overlap_path.h"

#include <algorithm>
#include <utility>

namespace kerjet::overlap {
namespace {

constexpr int kChords = PathSegment::kChordsPerCurve;

// The Bernstein weights of the control points at each corner of a curve's chain.
constexpr auto kCornerWeights = [] {
  std::array<std::array<double, 4>, kChords + 1> weights{};
  for (int i = 0; i <= kChords; ++i) {
    const double t = static_cast<double>(i) / kChords, u = 1 - t;
    weights[i] = {u * u * u, 3 * u * u * t, 3 * u * t * t, t * t * t};
  }
  return weights;
}();

Box SegmentBounds(Point a, Point b) {
  return {{std::min(a.x, b.x), std::min(a.y, b.y)}, {std::max(a.x, b.x), std::max(a.y, b.y)}};
}

Box UnionBounds(const Box& a, const Box& b) {
  return {SegmentBounds(a.low, b.low).low, SegmentBounds(a.high, b.high).high};
}

bool BoxesOverlap(const Box& a, const Box& b) {
  return a.high.x >= b.low.x && a.low.x <= b.high.x && a.high.y >= b.low.y && a.low.y <= b.high.y;
}

// Whether `other` lies beside the band along the ends of `segment` that holds its control points.
bool IsBesideBand(const PathSegment& segment, const PathSegment& other) {
  const auto side = [&](Point p) {
    return Cross(segment.End() - segment.Start(), p - segment.Start());
  };
  const auto [low, high] = std::minmax({0.0, side(segment.points[1]), side(segment.points[2])});
  const auto [p0, p1, p2, p3] = other.points;
  const auto [otherLow, otherHigh] = std::minmax({side(p0), side(p1), side(p2), side(p3)});
  return otherLow > high || otherHigh < low;
}

// Calls found(t, u) with the parameters on both lines: of their crossing, or of the ends of the
// stretch that they share.
template <typename Found>
void IntersectLines(Point p, Point pEnd, Point q, Point qEnd, Found found) {
  const Point d = pEnd - p, e = qEnd - q;
  const auto note = [&](double t, double u) {
    if (t >= 0 && t <= 1 && u >= 0 && u <= 1) found(t, u);
  };
  if (const double area = Cross(d, e); area != 0) {
    note(Cross(q - p, e) / area, Cross(q - p, d) / area);
  } else if (Cross(q - p, d) == 0 && d != Point{} && e != Point{}) {
    note(0, Dot(p - q, e) / Dot(e, e));
    note(1, Dot(pEnd - q, e) / Dot(e, e));
    note(Dot(q - p, d) / Dot(d, d), 0);
    note(Dot(qEnd - p, d) / Dot(d, d), 1);
  }
}

// Calls found(t, u, point) for each crossing.
template <typename Found>
void IntersectSegmentPair(const PathSegment& a, const PathSegment& b, Found found) {
  if (IsBesideBand(a, b) || IsBesideBand(b, a)) return;
  if (a.points == b.points) return found(0, 0, a.Start());
  if (std::equal(a.points.begin(), a.points.end(), b.points.rbegin()))
    return found(0, 1, a.Start());

  std::array<Point, kChords + 1> corners;
  for (int j = 0; j <= b.Chords(); ++j) corners[j] = b.Corner(j);
  Point to = a.Start();
  for (int i = 0; i < a.Chords(); ++i) {
    const Point from = std::exchange(to, a.Corner(i + 1));
    const Box chord = SegmentBounds(from, to);
    if (!BoxesOverlap(chord, b.bounds)) continue;
    for (int j = 0; j < b.Chords(); ++j) {
      if (!BoxesOverlap(chord, SegmentBounds(corners[j], corners[j + 1]))) continue;
      IntersectLines(from, to, corners[j], corners[j + 1], [&](double t, double u) {
        found((i + t) / a.Chords(), (j + u) / b.Chords(), Rounded(Mix(from, to, t)));
      });
    }
  }
}

}  // namespace

PathSegment::PathSegment(const Cubic& cubic, bool straight)
    : points(cubic),
      bounds(UnionBounds(SegmentBounds(cubic[0], cubic[1]), SegmentBounds(cubic[2], cubic[3]))),
      isLine(straight) {}

Point PathSegment::Corner(int i) const {
  if (i == 0 || i == Chords()) return i == 0 ? Start() : End();
  // Measured from the start, so that a coordinate that all points share comes out exactly.
  const auto& weights = kCornerWeights[i];
  return Start() + ((points[1] - Start()) * weights[1] + (points[2] - Start()) * weights[2] +
                    (End() - Start()) * weights[3]);
}

Vector<PathSegment> ReadSegments(const GlyphOutline& outline) {
  using enum OutlinePoint::Kind;
  const auto whole = [](Fixed value) { return double((int64_t{value} + kFixedOne / 2) >> 16); };
  const auto at = [&](size_t i) { return Point{whole(outline[i].x), whole(outline[i].y)}; };
  Vector<PathSegment> segments;
  segments.reserve(outline.size());
  Point start{}, current{};
  uint32_t first = 0;  // the first segment of the open contour
  const auto add = [&](const PathSegment& segment) {
    current = segment.End();
    if (segment.bounds.low == segment.bounds.high) return;
    segments.push_back(segment);
    segments.back().next = static_cast<uint32_t>(segments.size());
  };
  const auto closeContour = [&] {
    add({current, start});
    if (first != segments.size()) segments.back().next = first;
    first = static_cast<uint32_t>(segments.size());
  };
  for (size_t i = 0; i < outline.size(); ++i) {
    if (outline[i].kind == Move) {
      closeContour();
      start = current = at(i);
    } else if (outline[i].kind == Line) {
      add({current, at(i)});
    } else if (outline[i].kind == Curve && i + 2 < outline.size()) {
      add(PathSegment({current, at(i), at(i + 1), at(i + 2)}));
      i += 2;
    }
  }
  closeContour();
  return segments;
}

Vector<PathIntersection> FindIntersections(const Vector<PathSegment>& segments) {
  // The top edge in the high half, the index in the low half: integers sort fastest.
  Vector<int64_t> sweep(segments.size());
  for (uint32_t i = 0; i < sweep.size(); ++i)
    sweep[i] = static_cast<int64_t>(segments[i].bounds.low.y) << 32 | i;
  std::ranges::sort(sweep);

  Vector<PathIntersection> crossings;
  for (auto entry = sweep.begin(); entry != sweep.end(); ++entry) {
    const auto i = static_cast<uint32_t>(*entry);
    const PathSegment& a = segments[i];
    const auto bottom = static_cast<int64_t>(a.bounds.high.y);
    for (auto later = entry + 1; later != sweep.end() && *later >> 32 <= bottom; ++later) {
      const auto j = static_cast<uint32_t>(*later);
      const PathSegment& b = segments[j];
      if (!BoxesOverlap(a.bounds, b.bounds) || a.next == j || b.next == i) continue;
      IntersectSegmentPair(a, b, [&](double t, double u, Point point) {
        crossings.push_back({i, t, point});
        crossings.push_back({j, u, point});
      });
      if (crossings.size() > kMaxPathItems) return crossings;
    }
  }
  return crossings;
}

}  // namespace kerjet::overlap
