// Segments are cut where they cross; a piece stays if there is ink on just one of its sides; the
// pieces that stay are joined end to start. Crossings are rounded to whole units, so that joining
// compares exact points.

#include "overlap_removal.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "overlap_path.h"

namespace kerjet {
namespace overlap {
namespace {

using enum OutlinePoint::Kind;
using Segments = Vector<PathSegment>;

constexpr double kProbeDistance = 1.0 / 256;
// Rounding moves the pieces a little, which can make new crossings for another pass to cut.
constexpr int kMaxPasses = 4;

// The cubic's polar form: with equal parameters its point, else a control point of a part of it.
Point Blossom(const Cubic& p, double a, double b, double c) {
  const Point middle = Mix(p[1], p[2], a);
  return Mix(Mix(Mix(p[0], p[1], a), middle, b), Mix(middle, Mix(p[2], p[3], a), b), c);
}

// The part of a segment between two cuts. A part that is too short or too flat to bend on whole
// units becomes a line.
PathSegment PieceOf(const PathSegment& segment, const PathIntersection& from,
                    const PathIntersection& to) {
  if (segment.isLine) return {from.point, to.point};
  const Point first = Blossom(segment.points, from.t, from.t, to.t);
  const Point second = Blossom(segment.points, from.t, to.t, to.t);
  const Point chord = to.point - from.point;
  const auto isNearChord = [&](Point p) {
    const double area = Cross(chord, p - from.point);
    return area * area < Dot(chord, chord);
  };
  if (isNearChord(first) && isNearChord(second)) return {from.point, to.point};
  return PathSegment({from.point, Rounded(first), Rounded(second), to.point});
}

// The pieces are linked in rings as the segments were.
Segments SplitAtIntersections(const Segments& segments, Vector<PathIntersection> cuts) {
  std::ranges::sort(cuts);
  Segments pieces;
  pieces.reserve(segments.size() + cuts.size());
  auto cut = cuts.begin();
  size_t contourStart = 0;
  for (uint32_t i = 0; i < segments.size(); ++i) {
    const PathSegment& segment = segments[i];
    const auto add = [&](const PathSegment& piece) {
      pieces.push_back(piece);
      pieces.back().next = static_cast<uint32_t>(pieces.size());
    };
    PathIntersection from = {i, 0, segment.Start()};
    for (; cut != cuts.end() && cut->segment == i; ++cut) {
      if (cut->point != from.point && cut->point != segment.End())
        add(PieceOf(segment, std::exchange(from, *cut), *cut));
    }
    add(from.point == segment.Start() ? segment : PieceOf(segment, from, {i, 1, segment.End()}));
    if (segment.next <= i)
      pieces.back().next = static_cast<uint32_t>(std::exchange(contourStart, pieces.size()));
  }
  return pieces;
}

// The amount that a chord adds to the winding number of `probe`, by a ray toward larger x.
int WindingOf(Point from, Point to, Point probe) {
  if ((from.y <= probe.y) == (to.y <= probe.y)) return 0;
  const bool down = to.y > from.y;
  return (Cross(to - from, probe - from) > 0) != down ? 0 : down ? 1 : -1;
}

bool IsInked(const Segments& pieces, Point probe) {
  int winding = 0;
  for (const PathSegment& piece : pieces) {
    const auto& [low, high] = piece.bounds;
    if ((probe.y < low.y) | (probe.y > high.y) | (probe.x > high.x)) continue;
    // Seen from outside its box, a curve winds like the line between its ends.
    if (probe.x < low.x) {
      winding += WindingOf(piece.Start(), piece.End(), probe);
      continue;
    }
    Point to = piece.Start();
    for (int i = 1; i <= piece.Chords(); ++i) {
      const Point from = std::exchange(to, piece.Corner(i));
      winding += WindingOf(from, to, probe);
    }
  }
  return winding != 0;
}

enum class Ink { BothOrNeither, Left, Right };

Ink ClassifySegment(const Segments& pieces, const PathSegment& piece) {
  const Point a = piece.Corner(piece.Chords() / 2), b = piece.Corner(piece.Chords() / 2 + 1);
  if (a == b) return Ink::BothOrNeither;
  const Point middle = Mix(a, b, 0.5), d = b - a;
  const Point leftward = Point{d.y, -d.x} * (kProbeDistance / std::sqrt(Dot(d, d)));
  const bool left = IsInked(pieces, middle + leftward), right = IsInked(pieces, middle - leftward);
  return left == right ? Ink::BothOrNeither : left ? Ink::Left : Ink::Right;
}

// The pieces with ink on just one side, all directed so that it is the same side. A border goes on
// until its contour comes to one of the `junctions`, which are sorted.
Segments BorderPieces(const Segments& pieces, const Vector<Point>& junctions) {
  Segments border;
  border.reserve(pieces.size());
  std::optional<Ink> side;
  Ink ink = Ink::BothOrNeither;
  for (uint32_t i = 0; i < pieces.size(); ++i) {
    const PathSegment& piece = pieces[i];
    if (ink == Ink::BothOrNeither || pieces[i - 1].next != i ||
        std::ranges::binary_search(junctions, piece.Start())) {
      ink = ClassifySegment(pieces, piece);
    }
    if (ink == Ink::BothOrNeither) continue;
    if (!side) side = ink;
    border.push_back(piece);
    if (ink != side) std::ranges::reverse(border.back().points);
  }
  return border;
}

// Joins the pieces to contours. Of pieces that coincide, only one is used. Nothing when a contour
// doesn't close.
std::optional<GlyphOutline> RebuildContours(Segments pieces) {
  std::ranges::sort(pieces, {}, &PathSegment::points);
  const auto coincide = [](const PathSegment& a, const PathSegment& b) {
    return a.points == b.points;
  };
  pieces.erase(std::unique(pieces.begin(), pieces.end(), coincide), pieces.end());
  Vector<bool> used(pieces.size());
  const auto takePieceAt = [&](Point point) -> const PathSegment* {
    size_t i = std::ranges::lower_bound(pieces, point, {}, &PathSegment::Start) - pieces.begin();
    while (i < pieces.size() && used[i]) ++i;
    if (i == pieces.size() || pieces[i].Start() != point) return nullptr;
    used[i] = true;
    return &pieces[i];
  };

  GlyphOutline outline;
  outline.reserve(3 * pieces.size());
  const auto put = [&](Point p, OutlinePoint::Kind kind) {
    outline.push_back({FloatToFixed(p.x), FloatToFixed(p.y), kind});
  };
  for (size_t first = 0; first < pieces.size(); ++first) {
    if (used[first]) continue;
    const Point start = pieces[first].Start();
    put(start, Move);
    Point current = start, lastLine{};
    do {
      const PathSegment* piece = takePieceAt(current);
      if (!piece) return std::nullopt;
      const Point line = piece->isLine ? piece->End() - current : Point{};
      if (Cross(line, lastLine) == 0 && Dot(line, lastLine) > 0) outline.pop_back();
      for (size_t i = piece->isLine ? 3 : 1; i < 4; ++i)
        put(piece->points[i], piece->isLine ? Line : Curve);
      lastLine = line;
      current = piece->End();
    } while (current != start);
    put(start, Close);
  }
  return outline;
}

}  // namespace
}  // namespace overlap

bool RemoveOverlaps(GlyphOutline& outline) {
  using namespace overlap;
  Segments pieces = ReadSegments(outline);
  for (int pass = 0; pass < kMaxPasses && pieces.size() <= kMaxPathItems; ++pass) {
    Vector<PathIntersection> crossings = FindIntersections(pieces);
    if (crossings.empty() || crossings.size() > kMaxPathItems) break;
    Vector<Point> junctions(crossings.size());
    std::ranges::transform(crossings, junctions.begin(), &PathIntersection::point);
    std::ranges::sort(junctions);
    pieces = SplitAtIntersections(pieces, std::move(crossings));
    if (auto merged = RebuildContours(BorderPieces(pieces, junctions))) {
      outline = std::move(*merged);
      return true;
    }
  }
  return false;
}

}  // namespace kerjet
