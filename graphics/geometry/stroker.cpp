/*
 * Strokes a path while its records come in. PutPoint passes lines and curves to StrokeLine and
 * StrokeCurve, which put their own piece at once and give the sides at both ends to AddSegment.
 * That joins a segment to the one before and keeps the first sides of the subpath: a close joins
 * them to the last ones, otherwise EndSubpath puts two caps. Begin must come first, and End last,
 * or the last subpath lacks its caps.
 */
#include "stroker.h"

namespace olm {
namespace {

constexpr double kShortest = 1.0 / 1024;  // below it a segment has no direction
constexpr int kMostHalvings = 15;

// Pixels are covered as soon as they are touched, which widens every stroke by one.
double AdjustStrokeWidth(double width, bool quarters) {
  // A width of 3.2 becomes 2 in whole pixels and 3 in quarters. The sign is kept because a matrix
  // may make a device width negative, which the inverse has to undo.
  const double unit = quarters ? 0.25 : 1;
  const double adjusted = std::max(std::floor(std::abs(width) / unit + 0.5) - 1, 0.0) * unit;
  return std::copysign(adjusted, width);
}

}  // namespace

void FloatStroker::Begin(const StrokeStyle& style, OLMFloatPathPointStream& sink) {
  style_ = style;
  sink_ = &sink;
  const FloatMatrix& m = style.matrix;
  // Axes stay on axes and are scaled alike. Only then is the distance from the middle to the sides
  // the same for level and upright lines.
  const bool uniform = (m.b == 0 && m.c == 0 && std::abs(m.a) == std::abs(m.d)) ||
                       (m.a == 0 && m.d == 0 && std::abs(m.b) == std::abs(m.c));
  double width = style.width;
  if (style.adjust) {
    const Point device = TransformDistance(m, {width, width});
    const Point adjusted =
        TransformDistance(style.inverse, {AdjustStrokeWidth(device.x, style.antiAlias),
                                          AdjustStrokeWidth(device.y, style.antiAlias)});
    width = (adjusted.x + adjusted.y) / 2;
  }
  halfWidth_ = width / 2;
  alignedHalfWidth_ = style.adjust && uniform ? std::abs(halfWidth_) * Point(m.a, m.b).Reach() : -1;
  // The determinant is negative, as for the matrix 1, 0, 0, -1. Caps and disks are then built the
  // other way round, to turn like the other pieces.
  flips_ = static_cast<double>(m.c) * m.b > static_cast<double>(m.d) * m.a;
  const double threshold = style.width / (2 * static_cast<double>(style.miterLimit));
  miterThreshold_ = threshold * threshold;
  hasDisk_ = false;
  owesCaps_ = false;
  StartSubpath({});
}

void FloatStroker::End() { EndSubpath(); }

void FloatStroker::PutPoint(const PathPoint& point) {
  const Point to = HeldBack({point.x, point.y});
  switch (point.code) {
    case PathCode::Move:
    case PathCode::Break:
      EndSubpath();
      StartSubpath(to);
      break;
    case PathCode::ImplicitClose:
      // No line is put and no join made, so the caps stay owed.
      current_ = to;
      break;
    case PathCode::Curve:
      // A curve comes as three records: two control points, which wait here, and the end, which
      // sets off the work.
      if (controlCount_ < 2) {
        controls_[controlCount_++] = to;
      } else {
        controlCount_ = 0;
        StrokeCurve(controls_[0], controls_[1], to);
      }
      break;
    default:
      StrokeLine(to, point.code == PathCode::Close);
  }
}

void FloatStroker::StartSubpath(const Point& start) {
  start_ = current_ = start;
  controlCount_ = 0;
  isEmpty_ = true;
  isDot_ = owesCaps_ = false;
}

void FloatStroker::EndSubpath() {
  if (isEmpty_) {
    // A lone move leaves nothing; a segment without length leaves a dot.
    if (!isDot_ || !IsVisible({start_})) return;
    if (style_.cap == LineCap::Round)
      Disk(start_);
    else
      PutPolygon({start_, start_});
  } else if (owesCaps_) {
    // The sides change places at the start, because the cap there has to point backwards.
    PutCap(start_, startSides_.minus, startSides_.plus);
    PutCap(current_, endSides_.plus, endSides_.minus);
  }
}

// ---- Segments ----

void FloatStroker::StrokeLine(const Point& to, bool closes) {
  Point from = current_, end = to;
  AvoidPixelBoundary(from, end);
  const Point way = end - from;
  Point offset;
  if (way.Reach() < kShortest || !GetOffset(way, offset)) {
    // current_ stays where it is, so that tiny steps add up: two of 0.0005 make 0.001, which is
    // above 1/1024, and are drawn as one.
    isDot_ = true;
  } else {
    const Sides fromSides = SidesAt(from, offset), toSides = SidesAt(end, offset);
    if (IsVisible({from, end}))
      PutPolygon({fromSides.plus, toSides.plus, toSides.minus, fromSides.minus});
    // Needed for invisible lines, too: the next join and the caps build on these sides.
    AddSegment(fromSides, toSides, from);
    // Not `end`, which may have been shifted: the shift must not pass on to the next segment.
    current_ = to;
  }
  if (!closes || isEmpty_) return;
  if (IsVisible({start_})) Join(endSides_, startSides_, start_);
  owesCaps_ = false;
}

// Joins a segment to the one before.
void FloatStroker::AddSegment(const Sides& start, const Sides& end, const Point& from) {
  if (isEmpty_) {
    startSides_ = start;
    start_ = from;
    isEmpty_ = false;
    owesCaps_ = true;
  } else if (IsVisible({from})) {
    Join(endSides_, start, from);
  }
  endSides_ = end;
}

void FloatStroker::StrokeCurve(Point control1, Point control2, const Point& to) {
  Point from = current_, end = to;
  // Each end takes its nearer control point along, so that the directions at the ends stay the
  // same.
  AvoidPixelBoundary(from, control1);
  AvoidPixelBoundary(end, control2);
  const Cubic curve{from, control1, control2, end};
  // Coordinates far out are coarser.
  epsilon_ = kShortest;
  // This takes effect beyond 4096. At 1048576 it gives 0.25, which is two steps of a float there.
  for (const Point& p : curve.p) epsilon_ = std::max(epsilon_, p.Reach() / (1 << 22));
  Point first, last;
  if (!GetOffset(StartDirection(curve), first)) {
    isDot_ = true;
    return;
  }
  GetOffset(StartDirection(curve.Reversed()) * -1, last);
  const Sides fromSides = SidesAt(from, first), toSides = SidesAt(end, last);
  if (IsVisible({from, control1, control2, end})) {
    Put(fromSides.plus, PathCode::Move);
    last_ = fromSides.plus;
    PutCurveSide(curve, 0);
    Put(toSides.minus, PathCode::Line);
    // PutCurveSide goes on from last_, which therefore has to be set first. The plus side of the
    // reversed curve is the minus side of the curve, so the band is closed on its way back.
    last_ = toSides.minus;
    PutCurveSide(curve.Reversed(), 0);
    if (style_.closePieces) Put(fromSides.plus, PathCode::Close);
  }
  AddSegment(fromSides, toSides, from);
  current_ = to;
}

// The way to the first point that is another than the start.
Point FloatStroker::StartDirection(const Cubic& curve) const {
  const Point& start = curve.p[0];
  for (const Point& p : {curve.p[1], curve.p[2]})
    if ((p - start).Reach() >= epsilon_) return p - start;
  return curve.p[3] - start;
}

// Puts the offset of one side of a curve, from the last point on.
void FloatStroker::PutCurveSide(const Cubic& curve, int depth) {
  Cubic offset;
  // OffsetPiece has to be asked first: it fills `offset`, which is used even when no halvings are
  // left.
  if (!OffsetPiece(curve, offset) && depth < kMostHalvings) {
    Cubic first, second;
    curve.Halve(first, second);
    PutCurveSide(first, depth + 1);
    PutCurveSide(second, depth + 1);
    return;
  }
  const auto& [p0, p1, p2, p3] = curve.p;
  // Too short to have a direction. last_ stays, and the next piece goes on from there.
  if (std::max({(p1 - p0).Reach(), (p2 - p0).Reach(), (p3 - p0).Reach()}) < epsilon_) return;
  const auto& [o0, o1, o2, o3] = offset.p;
  const auto side = [](const Point& from, const Point& to, const Point& p) {
    return Cross(to - from, p - from);
  };
  // Where the bend is tighter than half the width, the spokes from the curve to its offset cross,
  // and the offset runs backwards: it is put the way round that the rest turns.
  const double a = side(last_, p0, p3), b = side(last_, p0, o3);
  // `a` and `b` differ in sign when p3 and o3 lie on two sides of the spoke at p0, `c` and `d`
  // when last_ and p0 lie on two sides of the spoke at p3. The spokes cross if both hold.
  const double c = side(p3, o3, last_), d = side(p3, o3, p0);
  if (a * b < 0 && c * d < 0) {
    // Distances of 3 and -1 from the other spoke put the crossing at 3/4 of the way from last_ to
    // p0.
    const Point crossing = last_ + (p0 - last_) * (c / (c - d));
    Put(crossing, PathCode::Line);
    Put(o3, PathCode::Line);
    Put(o2, PathCode::Curve);
    Put(o1, PathCode::Curve);
    Put(last_, PathCode::Curve);
    Put(crossing, PathCode::Line);
    Put(o3, PathCode::Line);
  } else {
    Put(o1, PathCode::Curve);
    Put(o2, PathCode::Curve);
    Put(o3, PathCode::Curve);
  }
  last_ = o3;
}

// The cubic through the offsets of four points of the curve. False when it strays too far: then it
// is only the best that there is.
bool FloatStroker::OffsetPiece(const Cubic& curve, Cubic& offset) const {
  const auto offsetAt = [&](const Point& point, const Point& tangent, const Point& instead) {
    Point way;
    GetOffset(tangent.Reach() > epsilon_ ? tangent : instead, way);
    return point + way;
  };
  const Point start = StartDirection(curve), end = StartDirection(curve.Reversed()) * -1;
  const Point o0 = offsetAt(curve.p[0], start, start);
  const Point o1 = offsetAt(curve.At(1.0 / 3), curve.Derivative(1.0 / 3), start);
  const Point o2 = offsetAt(curve.At(2.0 / 3), curve.Derivative(2.0 / 3), end);
  const Point o3 = offsetAt(curve.p[3], end, end);
  // Solved so that the cubic passes o1 at 1/3 and o2 at 2/3. For 0, 1, 2 and 3 on a line the
  // control points are (18 - 18 + 6) / 6 = 1 and (-9 + 36 - 15) / 6 = 2.
  offset = {o0, (o0 * -5 + o1 * 18 - o2 * 9 + o3 * 2) * (1.0 / 6),
            (o0 * 2 - o1 * 9 + o2 * 18 - o3 * 5) * (1.0 / 6), o3};

  const Point tangent = curve.Derivative(0.5);
  // Near a cusp the middle has no usable direction, so the caller should halve the curve.
  if (tangent.Reach() <= epsilon_) return false;
  const Point middle = offsetAt(curve.At(0.5), tangent, tangent);
  if ((middle - offset.At(0.5)).Reach() >= style_.tolerance) return false;

  // Both must turn the same way throughout.
  bool left = false, right = false;
  for (const Cubic& c : {curve, offset}) {
    for (int i = 0; i < 2; ++i) {
      const double turn = Cross(c.p[i + 1] - c.p[i], c.p[i + 2] - c.p[i + 1]);
      left |= turn > 0;
      right |= turn < 0;
    }
  }
  return !(left && right);
}

// ---- Joins and caps ----

void FloatStroker::Join(const Sides& before, const Sides& next, const Point& at) {
  if (style_.skipStraightJoins && (before.plus - next.plus).Reach() < 1.0 / 256) return;
  if (style_.join == LineJoin::Round) return Disk(at);

  // The gap to be filled is on the outer side of the turn; on the inner side the two segments
  // overlap.
  const bool plusIsOutside = Cross(before.plus - at, next.plus - at) <= 0;
  if (style_.join == LineJoin::Miter) {
    const Point middle = TransformDistance(style_.inverse, (before.plus + next.plus) * 0.5 - at);
    const double square = middle.x * middle.x + middle.y * middle.y;
    // Where the stroke turns straight back the sides cancel out, and there is no tip to divide
    // for.
    if (square > 0 && square >= miterThreshold_) {
      // The tip lies beyond the middle of the two sides. With half width 1 and a right angle the
      // middle is 0.5, 0.5 from the corner, its square 0.5 and the factor 2, so the tip is 1, 1
      // from the corner.
      const Point tip =
          TransformDistance(style_.matrix, middle * (halfWidth_ * halfWidth_ / square));
      if (plusIsOutside)
        PutPolygon({before.plus, at + tip, next.plus, at});
      else
        PutPolygon({next.minus, at - tip, before.minus, at});
      return;
    }
  }
  if (plusIsOutside)
    PutPolygon({at, before.plus, next.plus});
  else
    PutPolygon({at, next.minus, before.minus});
}

// At an end of which `left` and `right` are the sides, looking back along the stroke.
void FloatStroker::PutCap(const Point& at, const Point& left, const Point& right) {
  if (style_.cap == LineCap::Butt || !IsVisible({at})) return;
  if (style_.cap == LineCap::Round) return Disk(at);
  // The right angle is made in user space, as the matrix may skew it.
  const Point half = TransformDistance(style_.inverse, (left - right) * 0.5);
  const Point way =
      TransformDistance(style_.matrix, Point(half.y, -half.x) * (flips_ ? -1.0 : 1.0));
  PutPolygon({left, left + way, right + way, right});
}

// Four quarters of a circle, made once for each stroke.
void FloatStroker::Disk(const Point& center) {
  if (!hasDisk_) {
    // The usual factor for drawing a quarter circle as one cubic.
    const double r = halfWidth_, k = r * 0.5522848;
    const Point circle[13] = {{0, r},   {k, r},   {r, k},  {r, 0},  {r, -k}, {k, -r}, {0, -r},
                              {-k, -r}, {-r, -k}, {-r, 0}, {-r, k}, {-k, r}, {0, r}};
    // Under a mirroring matrix the points are taken backwards; otherwise the disk would turn
    // against the other pieces, and the non-zero rule would cancel both where they overlap.
    for (int i = 0; i < 13; ++i)
      disk_[i] = TransformDistance(style_.matrix, circle[flips_ ? 12 - i : i]);
    hasDisk_ = true;
  }
  Put(center + disk_[0], PathCode::Move);
  for (int i = 1; i < 13; ++i) Put(center + disk_[i], PathCode::Curve);
  if (style_.closePieces) Put(center + disk_[0], PathCode::Close);
}

// ---- Help ----

// From the middle of the stroke to its left side, which is a right angle in user space only.
bool FloatStroker::GetOffset(const Point& direction, Point& offset) const {
  const FloatMatrix& m = style_.matrix;
  // This is the direction in user space, turned by a right angle and multiplied by the
  // determinant. Dividing by the length removes the factor but not its sign, so that plus lies on
  // the same hand in device space even when the matrix mirrors.
  const Point side(direction.x * m.b - direction.y * m.a, direction.x * m.d - direction.y * m.c);
  const double length = Length(side);
  if (!(length > 0)) return false;
  offset = TransformDistance(m, side * (halfWidth_ / length));
  return true;
}

// A side on the very boundary of two pixels would cover one less than elsewhere.
void FloatStroker::AvoidPixelBoundary(Point& a, Point& b) const {
  if (alignedHalfWidth_ < 0) return;
  const double pixels = style_.antiAlias ? 4 : 1;
  for (double Point::*const axis : {&Point::x, &Point::y}) {
    const auto isOnBoundary = [&](const Point& p) {
      // One side is enough: an adjusted width is a whole number of pixels, so both sides lie on
      // boundaries together.
      const double side = (p.*axis + alignedHalfWidth_) * pixels;
      return std::abs(side - std::round(side)) < 0.5 / 65536;
    };
    if (!isOnBoundary(a) && !isOnBoundary(b)) continue;
    // Sides at 9 and 11 touch two whole pixels, but at 9.004 and 11.004 they touch three, which is
    // what the adjusted width counts on. Both points move alike, so the direction stays.
    a.*axis += 0.004;
    b.*axis += 0.004;
  }
}

bool FloatStroker::IsVisible(std::initializer_list<Point> points) const {
  const RectF& area = style_.visible;
  // Points beyond different sides count as visible, since what connects them may cross the area.
  // Widths aren't considered here, so the area must leave room for them.
  bool left = true, above = true, right = true, below = true;  // all of them
  for (const Point& p : points) {
    left &= p.x < area.left;
    above &= p.y < area.top;
    right &= p.x > area.right;
    below &= p.y > area.bottom;
  }
  return !(left || above || right || below);
}

void FloatStroker::Put(const Point& point, PathCode code) {
  sink_->PutPoint({static_cast<float>(point.x), static_cast<float>(point.y), code});
}

void FloatStroker::PutPolygon(std::initializer_list<Point> points) {
  PathCode code = PathCode::Move;
  for (const Point& point : points) {
    Put(point, code);
    code = PathCode::Line;
  }
  if (style_.closePieces) Put(*points.begin(), PathCode::Close);
}

}  // namespace olm
