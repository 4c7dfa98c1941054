#include "stroker.h"

#include "near_segments.h"

namespace olm {
namespace {

constexpr double kShortest = 1.0 / 1024;  // below it a segment has no direction
constexpr double kSpeck = 1.0 / 64;       // a speck is shorter, and far shorter than the width
constexpr double kNowhere = 1e-9;         // below it a part of a curve has no direction
constexpr double kNear = 1.0 / 256;       // smaller gaps can't be seen
constexpr double kSpot = 1e-4;            // a curve that turns within it turns on the spot
constexpr double kTurnedBack = 0.5;       // shorter offsets that turn back leave no hole to be seen
constexpr double kOnBoundary = 0x1p-12;   // of a pixel: rounding errors of dashes and of far places
constexpr double kInside = 1.0 / 256;     // floats hold it on all pages, so that slants stay alike
constexpr int kMostHalvings = 15;

// Pixels are covered as soon as they are touched, which widens every stroke by one.
double AdjustStrokeWidth(double width, bool quarters) {
  const double unit = quarters ? 0.25 : 1;
  const double adjusted = std::max(std::floor(std::abs(width) / unit + 0.5) - 1, 0.0) * unit;
  return std::copysign(adjusted, width);
}

double Dot(const Point& a, const Point& b) { return a.x * b.x + a.y * b.y; }

PathPoint Record(const Point& point, PathCode code) {
  return {static_cast<float>(point.x), static_cast<float>(point.y), code};
}

}  // namespace

void FloatStroker::Begin(const StrokeStyle& style, OLMFloatPathPointStream& sink) {
  style_ = style;
  sink_ = &sink;
  const FloatMatrix& m = style.matrix;
  const bool isUpright = m.IsUpright();
  const double scale = std::max(Length({m.a, m.b}), Length({m.c, m.d}));
  double width = style.width;
  if (style.adjust && isUpright) {
    width = AdjustStrokeWidth(width * scale, style.antiAlias) / scale;
  } else if (style.adjust) {
    const Point device = ToDevice({width, width});
    const Point adjusted = ToUser({AdjustStrokeWidth(device.x, style.antiAlias),
                                   AdjustStrokeWidth(device.y, style.antiAlias)});
    // Adjusting takes away one and a half pixels at most. Under a matrix that scales unevenly or shears,
    // the way back to user space can make anything of that.
    const double mean = (adjusted.x + adjusted.y) / 2,
                 most = (style.antiAlias ? 0.375 : 1.5) / scale;
    if (mean >= 0 && mean <= width) width = std::max(mean, width - most);
  }
  halfWidth_ = std::min(width / 2, kWidestStroke / scale);
  alignedHalfWidth_ =
      Point(std::max(std::abs(m.a), std::abs(m.c)), std::max(std::abs(m.b), std::abs(m.d))) *
      std::abs(halfWidth_);
  aligns_ = style.adjust && isUpright;
  forward_ = static_cast<double>(m.c) * m.b > static_cast<double>(m.d) * m.a ? -1 : 1;
  const double threshold = halfWidth_ / style.miterLimit;
  miterThreshold_ = threshold * threshold;
  left_.points.clear();
  right_.points.clear();
  for (Vector<PathPoint>& side : opening_) side.clear();
  StartSubpath({});
}

void FloatStroker::PutPoint(const PathPoint& point) {
  const Point to = HeldBack({point.x, point.y}, kFarthestStroked);
  switch (point.code) {
    case PathCode::Move:
    case PathCode::Break:
      EndSubpath();
      StartSubpath(Adjusted(to));
      return;
    case PathCode::ImplicitClose:
      return;
    case PathCode::Curve:
      if (controlCount_ < 2) {
        controls_[controlCount_++] = to;
        return;
      }
      controlCount_ = 0;
      AddCurve(Adjusted(to));
      return;
    default:
      AddLine(Adjusted(to));
      if (point.code == PathCode::Close) CloseSubpath();
  }
}

// ---- Subpaths ----

void FloatStroker::StartSubpath(const Place& start) {
  start_ = current_ = lastEnd_ = start;
  controlCount_ = 0;
  isDot_ = false;
  segmentCount_ = 0;
}

void FloatStroker::EndSubpath() {
  if (Segment speck; style_.isDashed && segmentCount_ > 0 && MakeLine(lastEnd_, current_, speck))
    AddSegment(speck);
  if (segmentCount_ > 0) {
    PutShape(false);
    TakeOpening();
    PutShape(false);
    PutCap(first_.Start(), first_.startOffset * -1);
    PutCap(last_.End(), last_.endOffset);
  } else if (isDot_ && IsVisible({start_.at})) {
    if (style_.cap == LineCap::Round) {
      PutCap(start_.at, ToDevice({halfWidth_, 0}));
      PutCap(start_.at, ToDevice({-halfWidth_, 0}));
    } else {
      sink_->PutPoint(Record(start_.at, PathCode::Move));
      sink_->PutPoint(Record(start_.at, PathCode::Line));
      if (style_.closeShapes) sink_->PutPoint(Record(start_.at, PathCode::Close));
    }
  }
}

void FloatStroker::CloseSubpath() {
  if (segmentCount_ == 0) return;
  if (left_.points.empty() && !opening_[0].empty()) StartShape(last_);
  if (!left_.points.empty()) {
    Join(last_, first_);
    // The two sides of a ring are shapes that must be filled together, so that no piece may be one.
    const bool isRing = isWhole_ && style_.longest == SIZE_MAX;
    if (isRing) {
      for (Side* side : {&left_, &right_}) {  // the corner takes the place of the start
        side->points.front() = side->points.back();
        side->points.front().code = PathCode::Move;
      }
    } else if (opening_[0].empty()) {
      FollowSegment(first_);
    } else {
      TakeOpening();
    }
    PutShape(isRing);
  }
  StartSubpath(start_);
}

bool FloatStroker::MakeLine(const Place& from, const Place& to, Segment& line) const {
  const Point way = to.given - from.given;
  if (way.Reach() < kShortest || !GetOffset(way, line.startOffset)) return false;
  line.curve = {from.at, from.at, to.at, to.at};
  line.endOffset = line.startOffset;
  const Point user = ToUser(way);
  line.squareLength = Dot(user, user);
  line.isSpeck = way.Reach() < kSpeck && 64 * line.squareLength < halfWidth_ * halfWidth_;
  return true;
}

void FloatStroker::AddLine(const Place& to) {
  Segment line;
  bool hasLength = MakeLine(current_, to, line);
  if (!hasLength || line.isSpeck) {
    // Many specks together may be visible.
    if (Segment whole; MakeLine(lastEnd_, to, whole) && !whole.isSpeck) {
      line = whole;
      hasLength = true;
    } else if (segmentCount_ > 0 && !last_.isSpeck) {
      current_ = to;
      return;
    }
  }
  if (!hasLength) {
    isDot_ = true;
    return;
  }
  current_ = to;
  AddSegment(line);
}

// Adjusting moves the control points along with the ends, so that the curve keeps its directions.
void FloatStroker::AddCurve(const Place& to) {
  // A control point that lies only a rounding error beside an end gives no direction. Quadratic curves that were
  // made cubic have such points. But a dash may begin as little before a corner, and goes round it.
  const double beside = style_.isDashed ? kSpot : kShortest;
  const auto moved = [&](const Point& control, const Place& with) {
    for (const Place& end : {current_, to})
      if ((control - end.given).Reach() < beside) return end.at;
    return control + (with.at - with.given);
  };
  Segment curve;
  curve.curve = {current_.at, moved(controls_[0], current_), moved(controls_[1], to), to.at};
  curve.isLine = false;
  if (!GetOffset(StartDirection(curve.curve), curve.startOffset)) {
    isDot_ = true;
    return;
  }
  GetOffset(EndDirection(curve.curve), curve.endOffset);
  current_ = to;
  AddSegment(curve);
}

// Adds a segment that ends at the current point.
void FloatStroker::AddSegment(const Segment& segment) {
  if (segmentCount_ > 0 && last_.isSpeck && !segment.isSpeck && !style_.isDashed) {
    // All segments before it were specks, too: the subpath begins here.
    for (Vector<PathPoint>* side : {&left_.points, &right_.points, &opening_[0], &opening_[1]})
      side->clear();
    segmentCount_ = 0;
  }
  // A hidden segment beside one that shows is followed too: its corner is where the other's sides end,
  // and so they are the same to the last bit whatever else is hidden.
  const auto& [p0, p1, p2, p3] = segment.curve.p;
  const bool isHidden = !IsVisible({p0, p1, p2, p3});
  if (left_.points.empty()) {
    if (!isHidden && segmentCount_ > 0) StartShape(last_);
  } else if (followed_ >= style_.longest) {  // go on in a new shape, so that the two are joined
    PutShape(false);
    StartShape(last_);
  }
  if (!left_.points.empty()) {
    Join(last_, segment);
    FollowSegment(segment);
  } else if (!isHidden) {
    StartShape(segment);
  }
  if (isHidden && isWhole_ && !left_.points.empty()) {
    opening_[0].swap(left_.points);
    opening_[1].swap(right_.points);
  } else if (isHidden) {
    PutShape(false);
  }
  if (segmentCount_++ == 0) first_ = segment;
  last_ = segment;
  if (!segment.isSpeck || style_.isDashed) lastEnd_ = current_;
}

// ---- Shapes ----

void FloatStroker::Side::Put(const Point& point, PathCode code) {
  points.push_back(Record(point, code));
}

void FloatStroker::StartShape(const Segment& segment) {
  for (Side* side : {&left_, &right_})
    side->Put(segment.Start() + segment.startOffset * side->sign, PathCode::Move);
  isWhole_ = segmentCount_ == 0;
  followed_ = 0;
  FollowSegment(segment);
}

void FloatStroker::FollowSegment(const Segment& segment) {
  ++followed_;
  if (!segment.isLine) {
    FollowCurve(segment.curve, StartDirection(segment.curve), 0);
    return;
  }
  for (Side* side : {&left_, &right_})
    side->Put(segment.End() + segment.endOffset * side->sign, PathCode::Line);
}

// Goes on along the opening, whose start gives way to the corner before it.
void FloatStroker::TakeOpening() {
  for (Side* side : {&left_, &right_}) {
    Vector<PathPoint>& opening = opening_[side == &right_];
    side->points.insert(side->points.end(), opening.begin() + !side->points.empty(), opening.end());
    opening.clear();
  }
}

void FloatStroker::PutShape(bool isClosed) {
  if (left_.points.empty()) return;
  const auto close = [this](const PathPoint& start) {
    if (style_.closeShapes) sink_->PutPoint({start.x, start.y, PathCode::Close});
  };
  for (const PathPoint& point : left_.points) sink_->PutPoint(point);
  if (isClosed) close(left_.points.front());

  // Backwards each record says how its successor is reached.
  const Vector<PathPoint>& right = right_.points;
  PathCode code = isClosed ? PathCode::Move : PathCode::Line;
  for (size_t i = right.size(); i-- > 0; code = right[i].code)
    sink_->PutPoint({right[i].x, right[i].y, code});
  close(isClosed ? right.back() : left_.points.front());
  left_.points.clear();
  right_.points.clear();
}

// ---- Joins and caps ----

void FloatStroker::Join(const Segment& before, const Segment& next) {
  const Point &from = before.endOffset, &to = next.startOffset, &at = next.Start();
  if ((from - to).Reach() < kNear) return;
  const bool leftIsOutside = Cross(from, to) <= 0;
  Side& outside = leftIsOutside ? left_ : right_;
  Side& inside = leftIsOutside ? right_ : left_;

  // Where the extended sides meet, relative to the middle of the stroke.
  const Point middle = ToUser((from + to) * 0.5);
  const double square = Dot(middle, middle), squareHalf = halfWidth_ * halfWidth_;
  const Point corner = square > 0 ? ToDevice(middle * (squareHalf / square)) : Point();

  if (style_.join == LineJoin::Miter && square > 0 && square >= miterThreshold_) {
    PutCorner(outside, before, next, at + corner * outside.sign);
  } else if (style_.join == LineJoin::Round) {
    PutArc(at, from, to, outside.sign,
           [&](const Point& point) { outside.Put(point, PathCode::Curve); });
  } else {
    outside.Put(at + to * outside.sign, PathCode::Line);
  }

  // The inner sides meet unless a line is too short for that.
  const double back = square > 0 ? squareHalf * squareHalf / square - squareHalf : INFINITY;
  if (4 * back <= std::min(before.squareLength, next.squareLength)) {
    PutCorner(inside, before, next, at + corner * inside.sign);
  } else {
    inside.Put(at, PathCode::Line);
    inside.Put(at + to * inside.sign, PathCode::Line);
  }
}

void FloatStroker::PutCorner(Side& side, const Segment& before, const Segment& next,
                             const Point& corner) {
  if (before.isLine) side.points.pop_back();
  side.Put(corner, PathCode::Line);
  if (!next.isLine) side.Put(next.Start() + next.startOffset * side.sign, PathCode::Line);
}

// Puts a cap from `offset` round the end to the other side.
void FloatStroker::PutCap(const Point& at, const Point& offset) {
  if (style_.cap == LineCap::Butt || !IsVisible({at})) return;
  const Point start = at + offset, end = at - offset;
  sink_->PutPoint(Record(start, PathCode::Move));
  if (style_.cap == LineCap::Round) {
    PutArc(at, offset, offset * -1, 1,
           [this](const Point& point) { sink_->PutPoint(Record(point, PathCode::Curve)); });
  } else {
    const Point user = ToUser(offset);
    const Point way = ToDevice(Point(user.y, -user.x) * forward_);
    for (const Point& point : {start + way, end + way, end})
      sink_->PutPoint(Record(point, PathCode::Line));
  }
  if (style_.closeShapes) sink_->PutPoint(Record(start, PathCode::Close));
}

// Puts the shorter arc of the pen's circle between two offsets on one side; between opposite
// points, the arc that leads forward.
template <typename Put>
void FloatStroker::PutArc(const Point& center, const Point& from, const Point& to, double side,
                          Put put) const {
  const auto arc = [&](const Point& a, const Point& b) {  // no more than a quarter
    const double square = Dot(a, a), sum = square + Dot(a, b), cross = Cross(a, b);
    // A pen without a width has no circle.
    const double k = cross != 0 ? 4.0 / 3 * (std::sqrt(2 * square * sum) - sum) / cross : 0;
    put(center + ToDevice(a + Point(-a.y, a.x) * k));
    put(center + ToDevice(b + Point(b.y, -b.x) * k));
    put(center + ToDevice(b));
  };
  const Point start = ToUser(from * side), end = ToUser(to * side);
  if (Dot(start, end) >= 0) return arc(start, end);
  Point middle = start + end;
  const double length = Length(middle), radius = Length(start);
  middle = length > 1e-6 * radius ? middle * (radius / length)
                                  : Point(start.y, -start.x) * (forward_ * side);
  arc(start, middle);
  arc(middle, end);
}

// ---- Curves ----

// The direction from the start to the first point that differs from it.
Point FloatStroker::StartDirection(const Cubic& curve) {
  const Point& start = curve.p[0];
  for (const Point& p : {curve.p[1], curve.p[2]})
    if ((p - start).Reach() > kNowhere) return p - start;
  return curve.p[3] - start;
}

Point FloatStroker::EndDirection(const Cubic& curve) {
  return StartDirection(curve.Reversed()) * -1;
}

// Goes on from a part that ended in the direction `before`. Returns that in which this one ends.
Point FloatStroker::FollowCurve(const Cubic& curve, const Point& before, int depth) {
  const auto& [p0, p1, p2, p3] = curve.p;
  Cubic offsets[2];
  const bool isVisible = IsVisible({p0, p1, p2, p3});
  const bool fits = isVisible && OffsetPiece(curve, offsets);
  if (isVisible && !fits && depth < kMostHalvings &&
      std::max({(p1 - p0).Reach(), (p2 - p0).Reach(), (p3 - p0).Reach()}) > kSpot) {
    Cubic first, second;
    curve.Halve(first, second);
    return FollowCurve(second, FollowCurve(first, before, depth + 1), depth + 1);
  }

  const Point start = StartDirection(curve), end = EndDirection(curve);
  TurnRound(p0, before, start);  // at a cusp between the parts
  if (fits) {
    FollowPiece(left_, curve, offsets[0]);
    FollowPiece(right_, curve, offsets[1]);
  } else if (isVisible) {
    TurnRound(p3, start, end);
  } else {
    Point way;
    GetOffset(end, way);
    for (Side* side : {&left_, &right_}) side->Put(p3 + way * side->sign, PathCode::Line);
  }
  return end;
}

// Joins the sides where a curve turns on the spot.
void FloatStroker::TurnRound(const Point& at, const Point& before, const Point& after) {
  Point from, to;
  GetOffset(before, from);
  GetOffset(after, to);
  if ((from - to).Reach() < kNear) return;
  const bool leftIsOutside = Cross(from, to) <= 0;
  Side& outside = leftIsOutside ? left_ : right_;
  Side& inside = leftIsOutside ? right_ : left_;
  PutArc(at, from, to, outside.sign,
         [&](const Point& point) { outside.Put(point, PathCode::Curve); });
  inside.Put(at, PathCode::Line);
  inside.Put(at + to * inside.sign, PathCode::Line);
}

void FloatStroker::FollowPiece(Side& side, const Cubic& curve, const Cubic& offset) {
  const Point &start = curve.p[0], &end = curve.p[3], &to = offset.p[3];
  const Point from = FloatPoint{side.points.back().x, side.points.back().y};
  // Where the bend is tighter than half the width, the spokes from the curve to its offset cross,
  // and the offset runs backwards: it is put the way round that the rest turns.
  const auto sideOf = [](const Point& a, const Point& b, const Point& p) {
    return Cross(b - a, p - a);
  };
  const double a = sideOf(from, start, end), b = sideOf(from, start, to);
  const double c = sideOf(end, to, from), d = sideOf(end, to, start);
  if (a * b < 0 && c * d < 0) {
    const Point crossing = from + (start - from) * (c / (c - d));
    side.Put(crossing, PathCode::Line);
    side.Put(to, PathCode::Line);
    side.Put(offset.p[2], PathCode::Curve);
    side.Put(offset.p[1], PathCode::Curve);
    side.Put(from, PathCode::Curve);
    side.Put(crossing, PathCode::Line);
    side.Put(to, PathCode::Line);
  } else {
    for (int i = 1; i < 4; ++i) side.Put(offset.p[i], PathCode::Curve);
  }
}

// The cubics through the offsets of four points of the curve, left and right. False when they stray
// too far: then they are only the best that there is.
bool FloatStroker::OffsetPiece(const Cubic& curve, Cubic (&offsets)[2]) const {
  const auto offsetOf = [&](const Point& tangent, const Point& instead) {
    Point offset;
    GetOffset(tangent.Reach() > kNowhere ? tangent : instead, offset);
    return offset;
  };
  const Point start = StartDirection(curve), end = EndDirection(curve);
  const Point points[4] = {curve.p[0], curve.At(1.0 / 3), curve.At(2.0 / 3), curve.p[3]};
  const Point ways[4] = {offsetOf(start, start), offsetOf(curve.Derivative(1.0 / 3), start),
                         offsetOf(curve.Derivative(2.0 / 3), end), offsetOf(end, end)};
  // An offset that turns by more than a quarter circle may pass through these points and stray
  // between them, if the stroke is wide enough for that.
  const bool turnsLittle =
      Dot(ways[0], ways[3]) >= 0 && Dot(ways[0], ways[1]) >= 0 && Dot(ways[2], ways[3]) >= 0;
  bool fits = curve.Derivative(0.5).Reach() > kNowhere &&
              (turnsLittle || Length(ways[0]) <= style_.tolerance);
  for (int i = 0; i < 2; ++i) {
    const double sign = i == 0 ? 1 : -1;
    const Point o0 = points[0] + ways[0] * sign, o1 = points[1] + ways[1] * sign;
    const Point o2 = points[2] + ways[2] * sign, o3 = points[3] + ways[3] * sign;
    Cubic& offset = offsets[i];
    offset = {o0, (o0 * -5 + o1 * 18 - o2 * 9 + o3 * 2) * (1.0 / 6),
              (o0 * 2 - o1 * 9 + o2 * 18 - o3 * 5) * (1.0 / 6), o3};

    // The curve and its offset must turn the same way throughout, as far as can be seen: straight
    // parts turn to either side by rounding errors.
    bool left = false, right = false;
    for (const Cubic& c : {curve, offset}) {
      for (int k = 0; k < 2; ++k) {
        const Point way = c.p[k + 1] - c.p[k], next = c.p[k + 2] - c.p[k + 1];
        const double turn = Cross(way, next), least = kNear * (way.Reach() + next.Reach());
        left |= turn > least;
        right |= turn < -least;
      }
    }
    fits = fits && !(left && right);

    // Nor may the offset turn back on its way, as it does where the bend gets tighter than half the width: that
    // would leave a hole where other parts of the stroke lie.
    const auto runsBack = [&](int k) {
      return Dot(curve.p[k + 1] - curve.p[k], offset.p[k + 1] - offset.p[k]) < 0;
    };
    fits = fits && (runsBack(0) == runsBack(2) || (o3 - o0).Reach() < kTurnedBack);
  }

  // Between the four points the offsets may stray, and most beside the ends.
  const auto staysNear = [&](double t) {
    const Point at = curve.At(t), way = offsetOf(curve.Derivative(t), start);
    return (at + way - offsets[0].At(t)).Reach() < style_.tolerance &&
           (at - way - offsets[1].At(t)).Reach() < style_.tolerance;
  };
  return fits && staysNear(1.0 / 6) && staysNear(0.5) && staysNear(5.0 / 6);
}

// ---- Help ----

// Finds the offset from the middle of the stroke to its left side, which is perpendicular in user
// space only. False for a direction without a length.
bool FloatStroker::GetOffset(const Point& direction, Point& offset) const {
  const FloatMatrix& m = style_.matrix;
  const Point side(direction.x * m.b - direction.y * m.a, direction.x * m.d - direction.y * m.c);
  const double length = Length(side);
  if (!(length > 0 && length < INFINITY)) return false;
  offset = ToDevice(side * (halfWidth_ / length));
  return true;
}

// A side on the very boundary of two pixels would cover one less than elsewhere.
Point FloatStroker::Align(Point point) const {
  if (!aligns_) return point;
  const double pixels = style_.antiAlias ? 4 : 1;
  for (double Point::*const axis : {&Point::x, &Point::y}) {
    if (std::abs(point.*axis) > kWidestStroke) continue;
    const double side = (point.*axis + alignedHalfWidth_.*axis) * pixels;
    if (std::abs(side - std::nearbyint(side)) < kOnBoundary) point.*axis += kInside;
  }
  return point;
}

bool FloatStroker::IsVisible(std::initializer_list<Point> points) const {
  const RectF& area = style_.visible;
  bool left = true, above = true, right = true, below = true;  // all of them
  for (const Point& p : points) {
    left &= p.x < area.left;
    above &= p.y < area.top;
    right &= p.x > area.right;
    below &= p.y > area.bottom;
  }
  return !(left || above || right || below);
}

}  // namespace olm
