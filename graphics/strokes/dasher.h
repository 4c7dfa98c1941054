// Cuts a path into the dashes of a pattern, on its way to the stroker.
//
// Points are in device space, lengths in user space. The first dash of a subpath is held back: when
// the subpath closes within a dash, the two are one.
//
// A segment may come back from a point too far away for floats to place exactly. Its length then depends on rounding,
// so the dash pattern is aligned to the segment's end instead of its start: the dashes move with the page.
#pragma once

#include <span>

#include "cubic.h"
#include "path.h"

namespace olm {

class FloatDasher : public OLMFloatPathPointStream {
 public:
  // `inverse` leads from device to user space. Dashes that lie wholly outside `visible` may be left
  // out. `dashes` holds as many dashes as gaps, which aren't all 0. Two dashes become one where the
  // gap between them is no longer than `hiddenGap` and lies within a straight piece. Where a dash covers all pixels that
  // it touches, it would be a pixel too long: `trims` takes half a pixel from each of its ends, but for the ends of lines.
  void Begin(std::span<const float> dashes, float phase, const FloatMatrix& inverse,
             const RectF& visible, OLMFloatPathPointStream& sink, double hiddenGap = 0,
             bool trims = false);
  void PutPoint(const PathPoint& point) override;
  void End();

 private:
  struct Place;
  void SetPattern(std::span<const float> dashes, float phase, double pixel);
  Place PlaceAt(double length) const;
  void PlaceFromEnd(double length);
  void StartSubpath(const Point& start);
  void Dash(const Cubic& segment, bool isLine);
  double MeasureSegment() const;
  double CurveLength(const Point& from, const Point& middle, const Point& to) const;
  bool IsTooFine(double length, double pixels) const;
  void PassUndashed(double from, double to);
  void DashLine();
  void DashCurve();
  void Walk(double from, double to, double length, bool isSeen, double following);
  void Switch(double t);
  void NextElement();

  Point At(double t) const;
  void PutPiece(double from, double to);
  void Put(const Point& point, PathCode code);
  void PutHeld();
  double UserLength(const Point& way) const { return Length(TransformDistance(inverse_, way)); }

  FloatMatrix inverse_;
  RectF visible_;
  OLMFloatPathPointStream* sink_ = nullptr;

  // The pattern, dashes and gaps in turn, and the place in it where subpaths begin.
  struct Place {
    size_t element;
    double remaining;  // of the element
    bool on;           // a dash, not a gap
  };
  Vector<double> pattern_;
  double period_ = 0, phase_ = 0;
  double hiddenGap_ = 0;
  bool trims_ = false;
  bool hidesGaps_ = false;  // no gap of the pattern is longer than hiddenGap_
  bool hidesAny_ = false;   // at least one gap isn't longer
  double pixel_ = 0;        // the length of a pixel in user space, where it is shortest
  double rounding_ = 0;     // by which the length of the present segment may be off
  Place start_{}, place_{};

  Point subpathStart_, current_;
  bool isLost_ = false;  // the path comes from where floats can't place it
  Point controls_[2];
  int controlCount_ = 0;

  Vector<PathPoint> held_;  // the first dash, without its start
  bool holds_ = false;      // the walk is still within it

  Cubic segment_;
  bool isLine_ = false;
  double dashFrom_ = 0;  // where on the segment the present dash begins
};

}  // namespace olm
