// Paths in device space.
//
// Points are stored relative to the path's origin: the pixel to which its matrix maps the origin of user space. This
// gives floats the same precision on all pages. A path that moves by whole pixels keeps its coordinates to the last
// bit, and therefore its strokes and dashes.
//
// A path is a list of points in a buffer that saved states share: saving copies no point, the new
// state appends behind a mark, and its end cuts the buffer back to there. States end in the reverse
// order of their making.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "matrix.h"
#include "olm_memory.h"

namespace olm {

enum class PathCode : int32_t {
  Move,
  Line,
  Curve,          // three in a row: two control points and the end
  Close,          // the point is the subpath's start
  Break,          // in a stroker's input: jumps there and ends the piece before with a cap
  ImplicitClose,  // a line that nobody drew: back to the start of an open subpath, along a clip
                  // border
};

struct PathPoint {
  float x, y;
  PathCode code;
  bool operator==(const PathPoint&) const = default;
};
struct FixedPathPoint {
  Fixed x, y;
  PathCode code;
  bool operator==(const FixedPathPoint&) const = default;
};
static_assert(sizeof(PathPoint) == 12 && sizeof(FixedPathPoint) == 12);

// Whether a point is a move that no segment follows, which draws nothing wherever it leads.
template <typename Point>
bool IsIdleMove(std::span<const Point> points, size_t i) {
  return points[i].code == PathCode::Move &&
         (i + 1 == points.size() || points[i + 1].code == PathCode::Move);
}

// Takes points one by one.
class OLMFloatPathPointStream {
 public:
  virtual void PutPoint(const PathPoint& point) = 0;

 protected:
  ~OLMFloatPathPointStream() = default;
};

// Takes whole segments; an answer of false ends the walk.
class PathSegmentSink {
 public:
  virtual bool Move(FloatPoint to) = 0;
  virtual bool Line(FloatPoint to) = 0;
  virtual bool Curve(FloatPoint control1, FloatPoint control2, FloatPoint to) = 0;
  virtual bool Close() = 0;

 protected:
  ~PathSegmentSink() = default;
};

// The points that a path and those saved from it share, and the room for what is derived of them.
struct PathBuff {
  Vector<PathPoint> points;
  Vector<FixedPathPoint> fixed;
};

class DevicePath : public Allocated {
 public:
  // Curves no further than curveTolerance from a line become lines.
  explicit DevicePath(const TransformMatrix& matrix, float curveTolerance = 0.25f,
                      float strokeCurveTolerance = 0.125f);
  enum class Share { Buffer, Nothing };
  // The path of a saved state, which starts as a copy of its parent's. With Share::Buffer the
  // parent must outlive it and must not change before it ends.
  explicit DevicePath(DevicePath& parent, Share share = Share::Buffer);
  DevicePath(DevicePath&&) = default;
  ~DevicePath();

  // ---- Matrix, from user to device space ----
  const TransformMatrix& Matrix() const { return matrix_; }
  const TransformMatrix& InverseMatrix() const;
  // SetMatrix, Concat and Scale change a singular matrix slightly, to keep it invertible.
  void SetMatrix(const FloatMatrix& matrix);
  void Concat(const FloatMatrix& first);  // applied before the present one
  void Translate(float x, float y);
  void Scale(float sx, float sy);

  // Maps a point from user space to the device. A result within a rounding error of a quarter pixel's border is moved
  // onto it: otherwise a shape that ends on the border could touch the next quarter.
  FloatPoint ToDevice(FloatPoint point) const {
    matrix_.Map(point);
    return OnBorders(point);
  }

  // ---- Origin ----
  FloatPoint Origin() const { return origin_; }  // whole numbers
  // Begins an empty path with the origin of `other`. AddOwnPoint then takes points relative to that origin, as Points()
  // returns them.
  void NewPathBeside(const DevicePath& other);
  void AddOwnPoint(const PathPoint& point);

  // ---- Building; points in user space, unless said otherwise ----
  // All but MoveTo throw OLMInternalException on an empty path.
  void NewPath();
  void MoveTo(float x, float y);
  void LineTo(float x, float y);
  void RMoveTo(float dx, float dy);
  void CurveTo(FloatPoint control1, FloatPoint control2, FloatPoint to);
  void CurveToV(FloatPoint control2,
                FloatPoint to);  // the first control point is the current point
  void ClosePath();
  void AddPoint(float x, float y, PathCode code);  // in device space

  // ---- Reading; changes nothing that a client can see ----
  bool IsEmpty() const { return buffer_->points.size() <= pathMark_; }
  // The points as built, relative to the origin. If the last subpath is open, its closing line is
  // missing.
  std::span<const PathPoint> Points() const;
  bool GetLastPoint(FloatPoint& point) const;  // in device space
  // The bounds of all segments, control points included, relative to the origin. False without
  // segments.
  bool GetBounds(RectF& bounds) const;
  // A rectangle that holds all pixels touched by the path, or by a stroke that reaches `line` beyond it. Empty without
  // segments.
  Rect16 Reach(FloatPoint line = {}) const;
  void IteratePoints(OLMFloatPathPointStream& sink) const;  // relative to the origin
  void IterateSegments(PathSegmentSink& sink) const;

  // The points for the scan converter, open subpaths closed, held within +-16383. They are valid
  // until the next call, for this path or one that shares its buffer.
  std::span<const FixedPathPoint> GetFixedPoints() const;

  // The points for the scan converter in quarter pixels.
  struct QuarterPixels {
    std::span<const FixedPathPoint> points;
    Rect16 clip;           // what the path and the clip have in common
    int offsetX, offsetY;  // a device coordinate is quarter / 4 - offset
    bool isPart = false;   // of a larger path
  };
  // Returns nothing when the path is empty, misses the clip or is too large for 16-bit coordinates.
  std::optional<QuarterPixels> GetSupersampledPoints(const Rect16& clip) const;
  // A path too large for 16-bit coordinates is drawn in parts. Returns the parts of the clip, from the top down and
  // from left to right; none when the path misses the clip. Parts meet at the same places under any clip, so that the
  // clip changes no pixel.
  Vector<Rect16> GetLargeParts(const Rect16& clip) const;
  QuarterPixels GetSupersampledPart(const Rect16& part) const;

  float StrokeCurveTolerance() const { return strokeCurveTolerance_; }

 private:
  static FloatPoint OnBorders(FloatPoint point);
  FloatPoint ToOwn(FloatPoint point) const;
  void ChooseOrigin(FloatPoint start);
  void Add(FloatPoint point, PathCode code);
  void AppendPoint(const PathPoint& point);
  void CloseOpenSubpath();
  const PathPoint& CurrentPoint() const;
  void AppendCurve(FloatPoint control1, FloatPoint control2, FloatPoint to);
  void MatrixChanged();
  // The line back to the start of a subpath that is still open.
  std::optional<PathPoint> ImplicitClose() const;

  TransformMatrix matrix_;
  mutable TransformMatrix inverse_;
  mutable bool inverseValid_ = false;
  FloatPoint origin_;
  bool subpathOpen_ = false;
  FloatPoint subpathStart_;
  size_t baseMark_ = 0;  // points before it belong to saved states
  size_t pathMark_ = 0;  // where the current path begins
  std::shared_ptr<PathBuff> buffer_;
  float curveTolerance_;
  float strokeCurveTolerance_;
};

}  // namespace olm
