// Turns a path into the outline of its stroke.
//
// The outline comes in pieces, each a closed shape of its own that begins with a move: a
// quadrilateral for each line, a band for each curve, a polygon or a disk for each join and cap.
// All turn the same way, so that the non-zero rule fills them as one. Points are in device space,
// but widths are the user's: under a matrix that stretches one direction a pen stretches too.
#pragma once

#include "cubic.h"
#include "path.h"
#include "stroke.h"

namespace olm {

struct StrokeStyle {
  float width;
  LineCap cap;
  LineJoin join;
  float miterLimit;
  FloatMatrix matrix;   // from user to device space
  FloatMatrix inverse;  // and back
  // Widths are such that all strokes of one width cover equally many pixels.
  bool adjust;
  bool antiAlias;  // pixels are quarters of pixels
  bool skipStraightJoins;
  bool closePieces;  // with a record of their own
  RectF visible;     // pieces outside may be left out
  float tolerance;   // how far offset curves may stray
};

class FloatStroker : public OLMFloatPathPointStream {
 public:
  void Begin(const StrokeStyle& style, OLMFloatPathPointStream& sink);
  void PutPoint(const PathPoint& point) override;
  void End();

 private:
  // The two sides of the stroke at a point.
  struct Sides {
    Point plus, minus;
  };
  static Sides SidesAt(const Point& point, const Point& offset) {
    return {point + offset, point - offset};
  }

  void StartSubpath(const Point& start);
  void EndSubpath();
  void StrokeLine(const Point& to, bool closes);
  void StrokeCurve(Point control1, Point control2, const Point& to);
  void AddSegment(const Sides& start, const Sides& end, const Point& from);

  void Join(const Sides& before, const Sides& next, const Point& at);
  void PutCap(const Point& at, const Point& left, const Point& right);
  void Disk(const Point& center);

  void PutCurveSide(const Cubic& curve, int depth);
  bool OffsetPiece(const Cubic& curve, Cubic& offset) const;
  Point StartDirection(const Cubic& curve) const;

  bool GetOffset(const Point& direction, Point& offset) const;
  void AvoidPixelBoundary(Point& a, Point& b) const;
  bool IsVisible(std::initializer_list<Point> points) const;  // not all beyond one side

  void Put(const Point& point, PathCode code);
  void PutPolygon(std::initializer_list<Point> points);

  StrokeStyle style_;
  OLMFloatPathPointStream* sink_ = nullptr;
  double halfWidth_ = 0;
  double miterThreshold_ = 0;
  double alignedHalfWidth_ = -1;  // in device space; below 0: sides need not avoid pixel boundaries
  bool flips_ = false;            // the matrix turns left into right
  bool hasDisk_ = false;
  Point disk_[13];

  // The present subpath.
  Point start_, current_;
  Point controls_[2];
  int controlCount_ = 0;
  Sides startSides_, endSides_;
  bool isEmpty_ = true;  // no segment with a direction yet
  bool isDot_ = false;   // but one without
  bool owesCaps_ = false;

  // The side of a curve that is being put.
  Point last_;
  double epsilon_ = 0;
};

}  // namespace olm
