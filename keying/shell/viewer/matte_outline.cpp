/*
 * Turns the edge of a matte into long lines. The edge first comes as short directed segments,
 * which are sorted by their starting point, so that a binary search finds the one that goes on
 * where another ends. Each segment joins exactly one line, and corners that lie on a straight run
 * are dropped.
 */
#include "matte_outline.h"

#include <algorithm>
#include <tuple>

#include "image_utils.h"

namespace kvx {
namespace {

struct Segment {
  Point from, to;
  bool joined = false;
};

bool IsBefore(Point a, Point b) { return std::tie(a.y, a.x) < std::tie(b.y, b.x); }

// Segments run along rows or columns only.
void Extend(std::vector<Point>& line, Point to) {
  if (line.size() >= 2) {
    const Point a = line[line.size() - 2], b = line.back();
    const bool straightOn = (a.x == to.x && (a.y < b.y) == (b.y < to.y) && a.x == b.x) ||
                            (a.y == to.y && (a.x < b.x) == (b.x < to.x) && a.y == b.y);
    // After (0,0) and (4,0), a point (8,0) replaces (4,0). A turn back to (2,0) keeps it.
    if (straightOn) line.pop_back();
  }
  line.push_back(to);
}

}  // namespace

MatteOutline TraceOutline(const KelImg& matte, int step) {
  std::vector<float> ends;
  kvxImgUtils::OutlineSegments(EveryPixel(matte, step), ends);

  std::vector<Segment> segments;
  segments.reserve(ends.size() / 4);
  const auto point = [&](size_t at) {
    // Back to pixels of the matte: with step 4, a 3 becomes 12.
    return Point{int(ends[at]) * step, int(ends[at + 1]) * step};
  };
  for (size_t i = 0; i < ends.size(); i += 4) segments.push_back({point(i), point(i + 2)});
  std::ranges::sort(segments, IsBefore, &Segment::from);

  const auto unjoinedFrom = [&](Point start) -> Segment* {
    // Several segments may start at one point, so joined ones are passed over.
    for (auto segment = std::ranges::lower_bound(segments, start, IsBefore, &Segment::from);
         segment != segments.end() && !IsBefore(start, segment->from); ++segment)
      if (!segment->joined) return &*segment;
    return nullptr;
  };
  MatteOutline outline{segments.size(), {}};
  for (Segment& first : segments) {
    if (first.joined) continue;
    std::vector<Point>& line = outline.lines.emplace_back(1, first.from);
    for (Segment* next = &first; next; next = unjoinedFrom(next->to)) {
      next->joined = true;
      Extend(line, next->to);
    }
  }
  return outline;
}

}  // namespace kvx
