/*
 * Passes the points of a path straight on when its bounds fit kAround, and otherwise sends them
 * through a cutter. Lines gain points where CutAtSides finds cuts; curves are halved until a piece
 * is small or lies beside kNear.
 */
#include "near_segments.h"

namespace olm {
namespace {

// Within these squares floats are exact to 1/64 pixel. kAround holds every small piece that meets
// kNear.
constexpr Square kNear{{}, 0x20000}, kAround{{}, 0x40000};

class SegmentCutter : public OLMFloatPathPointStream {
 public:
  explicit SegmentCutter(OLMFloatPathPointStream& sink) : sink_(sink) {}

  // The first two points of a curve only fill controls_; last_ stays at the curve's start until
  // the third completes it.
  void PutPoint(const PathPoint& point) override {
    const Point to = HeldBack({point.x, point.y});
    if (point.code == PathCode::Curve) {
      if (controlCount_ < 2) {
        controls_[controlCount_++] = to;
        return;
      }
      controlCount_ = 0;
      PutCurve({last_, controls_[0], controls_[1], to});
    } else {
      if (point.code == PathCode::Line || point.code == PathCode::Close) {
        Point cuts[4];
        const int count = CutAtSides(last_, to, kAround, cuts);
        for (int i = 0; i < count; ++i) Put(cuts[i], PathCode::Line);
      }
      sink_.PutPoint(point);
    }
    last_ = to;
  }

 private:
  void Put(const Point& point, PathCode code) {
    sink_.PutPoint({static_cast<float>(point.x), static_cast<float>(point.y), code});
  }

  // The first half goes out before the second, which keeps the pieces in path order. A piece is
  // small when all its points lie within 0x20000 of its end.
  void PutCurve(const Cubic& curve) {
    const Square aroundEnd{curve.p[3], kNear.reach};
    const bool isSmall =
        std::ranges::all_of(curve.p, [&](const Point& p) { return aroundEnd.Holds(p); });
    if (!isSmall && !kNear.IsBeside(curve.p)) {
      Cubic first, second;
      curve.Halve(first, second);
      PutCurve(first);
      return PutCurve(second);
    }
    for (int i = 1; i < 4; ++i) Put(curve.p[i], PathCode::Curve);
  }

  OLMFloatPathPointStream& sink_;
  Point last_, controls_[2];
  int controlCount_ = 0;
};

}  // namespace

void IterateNearSegments(const DevicePath& path, OLMFloatPathPointStream& sink) {
  RectF bounds;
  if (!path.GetBounds(bounds) ||
      (kAround.Holds({bounds.left, bounds.top}) && kAround.Holds({bounds.right, bounds.bottom})))
    return path.IteratePoints(sink);
  SegmentCutter cutter(sink);
  path.IteratePoints(cutter);
}

}  // namespace olm
