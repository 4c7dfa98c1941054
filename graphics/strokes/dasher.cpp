#include "dasher.h"

#include "near_segments.h"

namespace olm {
namespace {

constexpr double kFarthestPlaced = 0x1000000;  // beyond it floats miss whole pixels
constexpr double kNearDevices = 0x8000;        // no page reaches farther
constexpr double kFlatness = 1.0 / 16;         // of the lines that stand for a curve, in pixels
constexpr double kRounding = 1.0 / 640;        // of lengths at the limits of a page, in pixels

}  // namespace

void FloatDasher::Begin(std::span<const float> dashes, float phase, const FloatMatrix& inverse,
                        const RectF& visible, OLMFloatPathPointStream& sink, double hiddenGap,
                        bool trims) {
  inverse_ = inverse;
  hiddenGap_ = hiddenGap;
  trims_ = trims;
  visible_ = visible;
  sink_ = &sink;
  // In user space a pixel is shortest in the direction that the matrix squeezes least. Dashes show
  // best there.
  pixel_ = inverse.GetScales().smallest;
  SetPattern(dashes, phase, pixel_);
  held_.clear();
  StartSubpath({});
}

// A dash shorter than half a pixel takes what it lacks from its gap, and a pair shorter than a
// pixel joins the next dash.
void FloatDasher::SetPattern(std::span<const float> dashes, float phase, double pixel) {
  const double speck = pixel / 64;  // what trimming leaves of a dash of one pixel
  pattern_.clear();
  double carried = 0;
  for (size_t i = 0; i + 1 < dashes.size(); i += 2) {
    double dash = carried + dashes[i], gap = dashes[i + 1];
    carried = 0;
    if (dash + gap < pixel) {
      if (i + 3 < dashes.size()) {
        carried = dash + gap;
        continue;
      }
    } else if (dash < pixel / 2) {
      gap -= pixel / 2 - dash;
      dash = pixel / 2;
    }
    const double cut =
        trims_ && gap > hiddenGap_ ? std::min(pixel, std::max(dash - speck, 0.0)) : 0;
    pattern_.push_back(dash - cut);
    pattern_.push_back(gap + cut);
  }
  period_ = 0;
  hidesGaps_ = true;
  hidesAny_ = false;
  for (size_t i = 0; i < pattern_.size(); ++i) {
    period_ += pattern_[i];
    if (i % 2 == 0) continue;
    const bool isHidden = pattern_[i] <= hiddenGap_;
    hidesGaps_ &= isHidden;
    hidesAny_ |= isHidden;
  }

  double rest = std::fmod(std::abs(static_cast<double>(phase)), period_);
  if (!std::isfinite(rest)) rest = 0;
  phase_ = phase < 0 && rest > 0 ? period_ - rest : rest;
  // A little less than half a pixel: lines often begin in the middle of one, and then no dash ends on a border.
  if (trims_) phase_ -= pixel * 7 / 16;
  start_ = PlaceAt(phase_);
}

// `length` is less than a period. It is negative where a line begins with a dash that isn't trimmed there.
FloatDasher::Place FloatDasher::PlaceAt(double length) const {
  Place place{0, pattern_[0], true};
  while (length >= place.remaining && place.element + 1 < pattern_.size()) {
    length -= place.remaining;
    ++place.element;
    place.remaining = pattern_[place.element];
    place.on = !place.on;
  }
  place.remaining = std::max(place.remaining - length, 0.0);
  return place;
}

// Moves to the place in the pattern from which `length` leads to where subpaths begin.
void FloatDasher::PlaceFromEnd(double length) {
  const bool wasOn = place_.on;
  place_ = PlaceAt(std::fmod(phase_ + period_ - std::fmod(length, period_), period_));
  if (place_.on == wasOn) return;
  holds_ = false;
  if (place_.on) Put(current_, PathCode::Move);
}

void FloatDasher::StartSubpath(const Point& start) {
  PutHeld();
  subpathStart_ = current_ = start;
  isLost_ = start.Reach() > kFarthestPlaced;
  place_ = start_;
  holds_ = place_.on;
  controlCount_ = 0;
}

void FloatDasher::End() { PutHeld(); }

void FloatDasher::PutPoint(const PathPoint& point) {
  const Point to = HeldBack({point.x, point.y}, kFarthestStroked);
  switch (point.code) {
    case PathCode::Move:
    case PathCode::Break:
      StartSubpath(to);
      return;
    case PathCode::ImplicitClose:
      current_ = to;
      return;
    case PathCode::Curve:
      if (controlCount_ < 2) {
        controls_[controlCount_++] = to;
        return;
      }
      controlCount_ = 0;
      Dash({current_, controls_[0], controls_[1], to}, false);
      break;
    default:
      Dash({current_, current_, to, to}, true);
  }
  current_ = to;
  isLost_ = to.Reach() > (isLost_ ? kNearDevices : kFarthestPlaced);
  if (point.code != PathCode::Close || held_.empty()) return;
  if (place_.on && !holds_) {  // the last dash runs on into the first
    for (const PathPoint& held : held_) sink_->PutPoint(held);
    held_.clear();
    return;
  }
  PutHeld();
  if (place_.on) sink_->PutPoint(point);  // all of the subpath is one dash
}

// ---- Along one segment ----

Point FloatDasher::At(double t) const {
  return isLine_ ? segment_.p[0] + (segment_.p[3] - segment_.p[0]) * t : segment_.At(t);
}

void FloatDasher::Dash(const Cubic& segment, bool isLine) {
  segment_ = segment;
  isLine_ = isLine;
  dashFrom_ = 0;
  double length = 0, pixels = 0;
  for (int i = 0; i < 3; ++i) {
    const Point way = segment.p[i + 1] - segment.p[i];
    length += UserLength(way);
    pixels += way.Reach();
  }
  // In a direction that the matrix squeezes more, a pixel is longer in user space. The limit keeps the rounding far
  // below the length of any dash, which is at least half of the shortest pixel.
  rounding_ = pixels > 0 ? std::min(kRounding * length / pixels, pixel_ / 64) : 0;
  const bool isTooFine = IsTooFine(length, pixels);
  if (isLost_ && segment.p[3].Reach() <= kNearDevices)
    PlaceFromEnd(isTooFine ? 0 : MeasureSegment());
  if (isTooFine) {
    PassUndashed(0, 1);
  } else if (isLine) {
    DashLine();
  } else {
    DashCurve();
  }
  if (place_.on && dashFrom_ < 1) PutPiece(dashFrom_, 1);
}

// The length of the present segment, measured as the dashes go along it.
double FloatDasher::MeasureSegment() const {
  if (isLine_) return UserLength(segment_.p[3] - segment_.p[0]);
  const int count = segment_.CountLines(kFlatness);
  double length = 0;
  Point from = segment_.p[0];
  for (int i = 1; i <= count; ++i) {
    const Point to = segment_.At(static_cast<double>(i) / count);
    const double step = CurveLength(from, segment_.At((i - 0.5) / count), to);
    if (!IsTooFine(step, (to - from).Reach())) length += step;
    from = to;
  }
  return length;
}

// The length of a part of a curve, estimated from its ends and its middle. The lines between these points alone are
// shorter: along a circle they would lack an eighth of a pixel, in which a last dash may begin.
double FloatDasher::CurveLength(const Point& from, const Point& middle, const Point& to) const {
  return (4 * (UserLength(middle - from) + UserLength(to - middle)) - UserLength(to - from)) / 3;
}

// Under a matrix that squeezes one direction a pattern may be too fine to be seen there.
bool FloatDasher::IsTooFine(double length, double pixels) const {
  return !(length / period_ <= 4 * (1 + pixels));  // also without a length, by an infinite matrix
}

void FloatDasher::PassUndashed(double from, double to) {
  if (place_.on) return;  // the present dash goes on
  Put(At(from), PathCode::Move);
  PutPiece(from, to);
}

void FloatDasher::DashLine() {
  const Point from = segment_.p[0], way = segment_.p[3] - from;
  const double length = UserLength(way);
  // The part that can be seen.
  double first = 0, last = 1;
  const auto cut = [&](double start, double step, double low, double high) {
    if (step == 0) {
      if (start < low || start > high) last = 0;
      return;
    }
    const double a = (low - start) / step, b = (high - start) / step;
    first = std::max(first, std::min(a, b));
    last = std::min(last, std::max(a, b));
  };
  cut(from.x, way.x, visible_.left, visible_.right);
  cut(from.y, way.y, visible_.top, visible_.bottom);
  if (first >= last) return Walk(0, 1, length, false, 0);
  Walk(0, first, first * length, false, (1 - first) * length);
  Walk(first, last, (last - first) * length, true, (1 - last) * length);
  Walk(last, 1, (1 - last) * length, false, 0);
}

void FloatDasher::DashCurve() {
  const int count = segment_.CountLines(kFlatness);
  double following = hidesAny_ ? MeasureSegment() : 0;  // the rest of the curve
  Point from = segment_.p[0];
  for (int i = 1; i <= count; ++i) {
    const double t = static_cast<double>(i) / count;
    const Point to = segment_.At(t);
    const bool isSeen =
        std::max(from.x, to.x) >= visible_.left && std::min(from.x, to.x) <= visible_.right &&
        std::max(from.y, to.y) >= visible_.top && std::min(from.y, to.y) <= visible_.bottom;
    // The matrix may make the points' rounding errors longer than the curve.
    const double length = CurveLength(from, segment_.At((i - 0.5) / count), to);
    if (IsTooFine(length, (to - from).Reach()))
      PassUndashed((i - 1.0) / count, t);
    else
      Walk((i - 1.0) / count, t, length, isSeen, following = i < count ? following - length : 0);
    from = to;
  }
}

// Advances the pattern by `length` in user space, from one parameter of the segment to another. A hidden gap may lead
// on into the rest of the segment, whose length is `following`.
void FloatDasher::Walk(double from, double to, double length, bool isSeen, double following) {
  if (!(length > 0 && length < INFINITY)) return;
  const double step = (to - from) / length;
  double done = 0;
  while (length - done >= place_.remaining - rounding_) {
    // Outside the visible area whole periods are skipped. A dash is finished first: the rest of it may be visible, and
    // the outline of a curve depends a little on where the dash ends. Nor does skipping begin in a hidden gap: the last
    // gap like it shows if it leads over a corner.
    const double element = pattern_[place_.element];
    if (!isSeen && length - done > period_ &&
        (place_.on ? hidesGaps_ && place_.remaining <= element : element > hiddenGap_)) {
      done = length - std::fmod(length - done, period_);
      continue;
    }
    done += place_.remaining;
    // An end within a rounding error of a corner is put onto the corner: a dash that led beyond it
    // would get a join.
    const double beyond = std::abs(done - length) <= rounding_ ? done - length : 0;
    done -= beyond;
    const double gap = place_.on ? pattern_[place_.element + 1] : INFINITY;
    if (gap <= hiddenGap_ && gap < length - done + following) {
      done += gap;
      NextElement();
      NextElement();
    } else {
      Switch(done < length ? std::min(from + done * step, to) : to);
    }
    place_.remaining += beyond;
  }
  place_.remaining -= length - done;
}

// Switches from dash to gap or from gap to dash, at a parameter of the segment.
void FloatDasher::Switch(double t) {
  if (place_.on) {
    PutPiece(dashFrom_, t);
  } else {
    dashFrom_ = t;
    Put(At(t), PathCode::Move);
  }
  holds_ = false;
  NextElement();
}

void FloatDasher::NextElement() {
  place_.element = (place_.element + 1) % pattern_.size();
  place_.remaining = pattern_[place_.element];
  place_.on = !place_.on;
}

// ---- What goes on to the sink ----

void FloatDasher::PutPiece(double from, double to) {
  if (isLine_) return Put(At(to), PathCode::Line);
  const Cubic piece = segment_.Between(from, to);
  if ((piece.p[1] - piece.p[0]).Reach() <= 1 && (piece.p[3] - piece.p[2]).Reach() <= 1)
    return Put(piece.p[3], PathCode::Line);
  for (int i = 1; i < 4; ++i) Put(piece.p[i], PathCode::Curve);
}

void FloatDasher::Put(const Point& point, PathCode code) {
  const PathPoint record{static_cast<float>(point.x), static_cast<float>(point.y), code};
  if (holds_)
    held_.push_back(record);
  else
    sink_->PutPoint(record);
}

void FloatDasher::PutHeld() {
  if (held_.empty()) return;
  sink_->PutPoint(
      {static_cast<float>(subpathStart_.x), static_cast<float>(subpathStart_.y), PathCode::Move});
  for (const PathPoint& held : held_) sink_->PutPoint(held);
  held_.clear();
}

}  // namespace olm
