#include "fixed_path_builder.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "fixed_curve.h"

namespace olm {

// Half of how far the left and the upper border lie beyond the largest page, in pixels.
constexpr double kBeyond = 1.0 / 8;
constexpr int kFarRows = 1024;  // far_ in rows of the scan converter
// Added to a coordinate before it is rounded down, in steps: more than the errors of halving and
// cutting, less than the precision of floats.
constexpr double kCutting = 0x1p-10;

FixedPathBuilder::FixedPathBuilder(Vector<FixedPathPoint>& points, const Point& middle,
                                   int unitsPerPixel)
    : points_(points),
      origin_(middle),
      far_(static_cast<double>(kFarRows) / unitsPerPixel),
      area_{middle - Point(kBeyond, kBeyond), kBorder / unitsPerPixel + kBeyond},
      scale_(static_cast<double>(kFixedOne) * unitsPerPixel),
      rounding_(unitsPerPixel > 1 ? kCutting : 0.5),
      step_(unitsPerPixel > 1 ? kQuarterStep : 1) {
  points_.clear();
}

inline Fixed FixedPathBuilder::ToFixed(double pixels) const {
  return static_cast<Fixed>(std::floor(pixels * scale_ / step_ + rounding_)) * step_;
}

void FixedPathBuilder::Append(const Point& point, PathCode code) {
  const auto fixed = [this](double Point::*axis, const Point& p) {
    const double middle = area_.middle.*axis;
    return ToFixed(std::clamp(p.*axis, middle - area_.reach, middle + area_.reach) - origin_.*axis);
  };
  const FixedPathPoint next{fixed(&Point::x, point), fixed(&Point::y, point), code};
  // A line of no length is left out, but not right after a move, where it is a dot.
  const bool goesNowhere = code == PathCode::ImplicitClose ||
                           (code == PathCode::Line && points_.back().code != PathCode::Move);
  if (goesNowhere && points_.back().x == next.x && points_.back().y == next.y) return;
  points_.push_back(next);
}

void FixedPathBuilder::AddPoint(FloatPoint to, PathCode code) {
  const Point point = HeldBack(to);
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

void FixedPathBuilder::LineTo(const Point& to, PathCode code) {
  Point cuts[4], from = last_;
  const int count = CutAtSides(from, to, area_, cuts);
  // A cut must not be rounded to the coordinate of the line's end, which would make the line level: whether it touches
  // the row beside its end would then depend on how far away it is cut, and thus on the place of the page. Cuts keep
  // two steps away, since outlines move points on a boundary by one.
  const Point& far = area_.Holds(last_) ? to : last_;
  const auto besideEnds = [&, unit = 2 * step_ / scale_](double Point::*axis, const Point& cut) {
    const auto [low, high] = std::minmax(last_.*axis, to.*axis);
    return high - low > 2 * unit ? std::clamp(cut.*axis, low + unit, high - unit) : far.*axis;
  };
  const Point way = to - last_;
  const double cross = Cross(to, last_);
  const auto append = [&](const Point& next, const Point& place) {
    const bool isInside = area_.Holds((from + next) * 0.5);
    // The slope of a line is a fixed-point number, whose rounding error grows to a part of a pixel over thousands of
    // rows. A line that is cut therefore gets points on its way, at the same places however far away the cut is.
    const double step = next.y > from.y ? far_ : -far_;
    if (isInside && count > 0)
      for (double y = (std::floor(from.y / step) + 1) * step; (next.y - y) * step > 0; y += step)
        Append({besideEnds(&Point::x, {(y * way.x - cross) / way.y, y}), y}, code);
    Append(place, isInside ? code : PathCode::ImplicitClose);
    from = next;
  };
  for (int i = 0; i < count; ++i)
    append(cuts[i], {besideEnds(&Point::x, cuts[i]), besideEnds(&Point::y, cuts[i])});
  append(to, to);
  last_ = to;
}

void FixedPathBuilder::CurveTo(FloatPoint control1, FloatPoint control2, FloatPoint to) {
  CurveTo(Cubic{last_, HeldBack(control1), HeldBack(control2), HeldBack(to)});
}

// Adds a small piece of a curve that crosses the border, as the same lines that the scan converter makes of such a
// piece elsewhere.
void FixedPathBuilder::PutLines(const Cubic& curve) {
  const Point start(std::floor(curve.p[0].x), std::floor(curve.p[0].y));
  FixedPathPoint points[4];
  for (int i = 0; i < 4; ++i) {
    const Point place = curve.p[i] - start;
    points[i] = {ToFixed(place.x), ToFixed(place.y), PathCode::Curve};
  }
  const int count = CountCurveLines(points, kWholeRange, static_cast<int>(scale_ / kFixedOne));
  const Fixed step = std::exchange(step_, 1);  // their ends are rounded by now
  ForCurveLines(points, count, [&](FixedPoint to, Fixed) {
    LineTo(start + Point(to.x, to.y) * (1 / scale_), PathCode::Line);
  });
  step_ = step;
}

// Halves the curve until a piece is small and lies inside, lies beyond one side, or is as good as a line. Inside the
// border, the pieces don't depend on where the border lies.
void FixedPathBuilder::CurveTo(const Cubic& curve) {
  constexpr double kFinest = 0x1p-46;  // of the farthest point: what halving can still tell apart
  double farthest = 0, size = 0;
  for (const Point& p : curve.p) {
    farthest = std::max(farthest, (p - area_.middle).Reach());
    size = std::max(size, (p - curve.p[3]).Reach());
  }
  const bool isSmall = size <= 4 * far_;
  if (isSmall && farthest <= area_.reach) {
    for (int i = 1; i < 4; ++i) Append(curve.p[i], PathCode::Curve);
    last_ = curve.p[3];
    return;
  }
  const bool isBeside = area_.IsBeside(curve.p);
  if (isSmall && !isBeside) return PutLines(curve);
  if (isBeside || curve.CountLines(std::max(1.0 / 64, farthest * kFinest)) == 1) {
    LineTo(curve.p[3], PathCode::Line);
    return;
  }
  Cubic first, second;
  curve.Halve(first, second);
  CurveTo(first);
  CurveTo(second);
}

}  // namespace olm
