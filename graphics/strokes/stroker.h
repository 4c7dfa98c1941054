// Turns a path into the outline of its stroke.
//
// The outline follows both sides of a subpath at once. An open subpath becomes one shape, up one
// side and down the other; a closed one becomes two, its outer and its inner side. Caps and what a
// subpath repeats of itself are shapes of their own. All turn the same way, so that the non-zero
// rule fills them as one.
//
// Points are in device space, but widths are the user's: under a matrix that stretches one
// direction a pen stretches too.
//
// Directions are those of the points as given: adjusting moves single points by a little, which turns a
// short line round. A speck, a line too short to be seen, makes no corner or end beside longer segments, as
// where the last point of a frame lies a rounding error beside its first. Specks are drawn where a subpath has no other
// segment, since the pen may be wide, and at the ends of dashes: a dash goes round a corner however little of it leads
// beyond.
#pragma once

#include "cubic.h"
#include "path.h"
#include "stroke.h"

namespace olm {

// The widest stroke, in pixels: wider than every device.
inline constexpr float kWidestStroke = 1e5f;

struct StrokeStyle {
  float width;
  LineCap cap;
  LineJoin join;
  float miterLimit;
  FloatMatrix matrix;   // from user to device space
  FloatMatrix inverse;  // and back
  // Stroke adjustment: all strokes of one width cover equally many pixels.
  bool adjust;
  bool antiAlias;    // pixels are quarters of pixels
  bool closeShapes;  // with a record of their own
  size_t longest;    // a shape follows at most so many segments
  RectF visible;     // what lies outside may be left out
  float tolerance;   // how far offset curves may stray
  bool isDashed;
};

class FloatStroker : public OLMFloatPathPointStream {
 public:
  void Begin(const StrokeStyle& style, OLMFloatPathPointStream& sink);
  void PutPoint(const PathPoint& point) override;
  void End() { EndSubpath(); }

 private:
  struct Segment {
    Cubic curve;  // of a line only the ends count
    bool isLine = true;
    Point startOffset, endOffset;  // from the middle of the stroke to its left side
    double squareLength = 0;       // of a line, in user space
    bool isSpeck = false;

    const Point& Start() const { return curve.p[0]; }
    const Point& End() const { return curve.p[3]; }
  };
  // One side as a path; the right one is followed backwards in the end.
  struct Side {
    Vector<PathPoint> points;
    double sign;  // of the offsets

    void Put(const Point& point, PathCode code);
  };

  // A point as given, and where adjusting moves it.
  struct Place {
    Point given, at;
  };
  Place Adjusted(const Point& given) const { return {given, Align(given)}; }

  void StartSubpath(const Place& start);
  void EndSubpath();
  void CloseSubpath();
  bool MakeLine(const Place& from, const Place& to, Segment& line) const;  // false: a dot
  void AddLine(const Place& to);
  void AddCurve(const Place& to);
  void AddSegment(const Segment& segment);

  void StartShape(const Segment& segment);
  void FollowSegment(const Segment& segment);
  void TakeOpening();
  void PutShape(bool isClosed);

  void Join(const Segment& before, const Segment& next);
  void PutCorner(Side& side, const Segment& before, const Segment& next, const Point& corner);
  void PutCap(const Point& at, const Point& offset);
  template <typename Put>
  void PutArc(const Point& center, const Point& from, const Point& to, double side, Put put) const;

  Point FollowCurve(const Cubic& curve, const Point& before, int depth);
  void TurnRound(const Point& at, const Point& before, const Point& after);
  void FollowPiece(Side& side, const Cubic& curve, const Cubic& offset);
  bool OffsetPiece(const Cubic& curve, Cubic (&offsets)[2]) const;
  static Point StartDirection(const Cubic& curve);
  static Point EndDirection(const Cubic& curve);
  bool GetOffset(const Point& direction, Point& offset) const;

  Point Align(Point point) const;
  bool IsVisible(std::initializer_list<Point> points) const;  // not all beyond one side
  Point ToUser(const Point& way) const { return TransformDistance(style_.inverse, way); }
  Point ToDevice(const Point& way) const { return TransformDistance(style_.matrix, way); }

  StrokeStyle style_;
  OLMFloatPathPointStream* sink_ = nullptr;
  double halfWidth_ = 0;
  bool aligns_ = false;     // sides avoid the boundaries of pixels
  Point alignedHalfWidth_;  // of upright and of level lines, in device space
  double miterThreshold_ = 0;
  double forward_ = 1;  // -1 when the matrix turns left into right

  // The present subpath.
  Place start_, current_;
  Point controls_[2];  // as given
  int controlCount_ = 0;
  Place lastEnd_;       // of the latest segment that is no speck, or the subpath's start
  bool isDot_ = false;  // there was a segment, but none with a direction
  size_t segmentCount_ = 0;
  Segment first_, last_;

  // The present shape.
  Side left_{{}, 1}, right_{{}, -1};
  size_t followed_ = 0;   // segments
  bool isWhole_ = false;  // it follows the subpath from its start

  // The shape that follows the subpath from its start to where it is hidden, left and right. It waits
  // for the subpath's end, which says whether there is a corner at its start.
  Vector<PathPoint> opening_[2];
};

}  // namespace olm
