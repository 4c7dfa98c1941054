#include "ink_bounds.h"

#include <algorithm>
#include <cmath>

namespace kerjet {
namespace {

struct ContourPoint {
  double x, y;
  bool isOnCurve;

  bool IsAt(const ContourPoint& other) const { return x == other.x && y == other.y; }
};
using Contour = Vector<ContourPoint>;

// The tip of the stroke's miter join at a corner; beyond the miter limit, the corner itself.
BoundsPathSink::Point TipOf(const ContourPoint& before, const ContourPoint& at,
                            const ContourPoint& behind, double halfLine) {
  constexpr double kMiterLimit = 10;
  const double inX = at.x - before.x, inY = at.y - before.y, in = std::hypot(inX, inY);
  const double outX = behind.x - at.x, outY = behind.y - at.y, out = std::hypot(outX, outY);
  const double awayX = inX / in - outX / out, awayY = inY / in - outY / out;
  const double away = std::hypot(awayX, awayY);  // twice the cosine of half the corner's angle
  const double sine = std::sqrt(std::max(1 - away * away / 4, 0.0));
  if (!(away > 0) || sine * kMiterLimit < 1) return {at.x, at.y};
  const double distance = halfLine / sine / away;
  return {at.x + awayX * distance, at.y + awayY * distance};
}

void AddTips(Contour& contour, double halfLine, BoundsPathSink& tips) {
  // Merge equal neighbours. A control point may coincide with its curve's end: then the next point
  // gives the tangent there.
  size_t count = 0;
  for (const ContourPoint& point : contour) {
    if (count && contour[count - 1].IsAt(point))
      contour[count - 1].isOnCurve |= point.isOnCurve;
    else
      contour[count++] = point;
  }
  while (count > 1 && contour[count - 1].IsAt(contour[0])) --count;
  for (size_t i = 0; i < count && count > 2; ++i)
    if (contour[i].isOnCurve)
      tips.LineTo(
          TipOf(contour[(i + count - 1) % count], contour[i], contour[(i + 1) % count], halfLine));
  contour.clear();
}

// `bounds` holds the outline itself.
void AddStroke(const GlyphOutline& outline, double halfLine, BoundsPathSink& bounds) {
  Contour contour;
  int controls = 0;  // that are left of a curve
  for (const OutlinePoint& point : outline) {
    if (point.kind == OutlinePoint::Kind::Move) AddTips(contour, halfLine, bounds);
    if (point.kind == OutlinePoint::Kind::Close) continue;
    const bool isCurve = point.kind == OutlinePoint::Kind::Curve;
    controls = !isCurve ? 0 : controls == 0 ? 2 : controls - 1;
    contour.push_back({FixedToDouble(point.x), FixedToDouble(point.y), controls == 0});
  }
  AddTips(contour, halfLine, bounds);
}

}  // namespace

BoundsPathSink::Bounds MeasureInk(const GlyphOutline& outline, const BoundsPathSink::Matrix& matrix,
                                  double lineWidth) {
  BoundsPathSink sink(matrix);
  sink.Add(outline);
  const BoundsPathSink::Bounds own = sink.Exact();
  if (lineWidth == 0) return own;
  const double halfLine = lineWidth / 2;
  AddStroke(outline, halfLine, sink);
  const BoundsPathSink::Bounds tips = sink.Exact();
  const auto& [a, b, c, d, tx, ty] = matrix;
  const double x = halfLine * std::hypot(a, c), y = halfLine * std::hypot(b, d);
  return {std::min(tips.xMin, own.xMin - x), std::min(tips.yMin, own.yMin - y),
          std::max(tips.xMax, own.xMax + x), std::max(tips.yMax, own.yMax + y)};
}

}  // namespace kerjet
