/*
 * Answers questions about a path's points with exact integer or float comparisons, without
 * scanning any rows. SegmentPoints trims moves off both ends, so that the other queries on fixed
 * points can start from a point that belongs to a segment. The functions keep no state and return
 * views or plain values.
 */
#include "path_shape.h"

#include <smmintrin.h>

#include <algorithm>

namespace olm {

std::span<const FixedPathPoint> SegmentPoints(std::span<const FixedPathPoint> points) {
  while (!points.empty() && points.back().code == PathCode::Move)
    points = points.first(points.size() - 1);
  // A single remaining point has no segment to belong to.
  if (points.size() < 2) return {};
  while (IsIdleMove(points, 0)) points = points.subspan(1);
  return points;
}

Rect32 FixedBounds(std::span<const FixedPathPoint> points) {
  // Loads x and y together as one 64-bit half, so the loop compares both at once.
  const auto place = [&](size_t i) {
    return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(&points[i]));
  };
  // Reads the first point unchecked: the span must not be empty, and an idle move in front would
  // count.
  __m128i least = place(0), most = least;
  for (size_t i = 1; i < points.size(); ++i) {
    if (IsIdleMove(points, i)) continue;
    least = _mm_min_epi32(least, place(i));
    most = _mm_max_epi32(most, place(i));
  }
  Rect32 bounds;
  _mm_storeu_si128(reinterpret_cast<__m128i*>(&bounds), _mm_unpacklo_epi64(least, most));
  return bounds;
}

PathTurns FindTurns(std::span<const FixedPathPoint> points) {
  PathTurns turns{0, 0, true};
  int direction = 0;
  for (size_t i = 1; i < points.size(); ++i) {
    if (points[i].code == PathCode::Move || points[i - 1].code == PathCode::Close) [[unlikely]] {
      turns.isOneSubpath = false;
      direction = 0;
      if (points[i].code == PathCode::Move) continue;
    }
    const Fixed way = points[i].y - points[i - 1].y;
    // A level line keeps the direction and so is no turn; otherwise the sign gives -1 or 1.
    // Heights 0, 4, 4, 0 make two turns and a height of 8.
    const int next = way == 0 ? direction : way >> 31 | 1;
    turns.count += next != direction;
    direction = next;
    turns.height += std::abs(way);
  }
  return turns;
}

bool IsRectangle(std::span<const FixedPathPoint> points) {
  const size_t count = points.size();
  if (count > 6) return false;
  // The shift drops the fraction: 1.5 and 1.9 both lie in square 1.
  const auto sameX = [&](size_t a, size_t b) { return points[a].x >> 16 == points[b].x >> 16; };
  const auto sameY = [&](size_t a, size_t b) { return points[a].y >> 16 == points[b].y >> 16; };
  // A line there, or there and back, counts too if it stays in one row or column. At least two
  // points are needed here.
  if (count < 4)
    return (count == 2 || (sameX(0, 2) && sameY(0, 2))) && (sameX(0, 1) || sameY(0, 1));
  const bool isUpright = (sameX(0, 1) && sameY(1, 2) && sameX(2, 3) && sameY(3, 0)) ||
                         (sameY(0, 1) && sameX(1, 2) && sameY(2, 3) && sameX(3, 0));
  if (!isUpright) return false;  // as most paths with so few points
  for (const FixedPathPoint& point : points.subspan(1)) {
    if (point.code != PathCode::Line && point.code != PathCode::Close &&
        point.code != PathCode::ImplicitClose)
      return false;
  }
  for (size_t i = 4; i < count; ++i)
    if (!sameX(i, 0) || !sameY(i, 0)) return false;
  return true;
}

bool IsWholeRectangle(std::span<const PathPoint> points, FloatPoint origin, Rect16& rect) {
  constexpr float kFar = 32767;  // beyond all devices
  if (points.size() < 4 || points.size() > 6) return false;
  const PathPoint &a = points[0], &b = points[1], &c = points[2], &d = points[3];
  const bool isUpright = (a.x == b.x && b.y == c.y && c.x == d.x && d.y == a.y) ||
                         (a.y == b.y && b.x == c.x && c.y == d.y && d.x == a.x);
  if (!isUpright || a.code != PathCode::Move || b.code != PathCode::Line ||
      c.code != PathCode::Line || d.code != PathCode::Line)
    return false;
  for (const PathPoint& point : points.subspan(4))
    if (point.x != a.x || point.y != a.y || point.code == PathCode::Move) return false;

  RectF bounds{std::min(a.x, c.x) + origin.x, std::min(a.y, c.y) + origin.y,
               std::max(a.x, c.x) + origin.x, std::max(a.y, c.y) + origin.y};
  // Cut before the cast, which int16_t could not hold otherwise.
  if (bounds.left < -kFar || bounds.top < -kFar || bounds.right > kFar || bounds.bottom > kFar)
    IntersectRect(bounds, {-kFar, -kFar, kFar, kFar}, bounds);
  rect = RectCast<int16_t>(bounds);
  // An edge at 10.5 does not survive the way to int16_t and back. `rect` has been written even
  // when the answer is false.
  return RectCast<float>(rect) == bounds && !rect.IsEmpty();
}

}  // namespace olm
