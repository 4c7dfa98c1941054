/*
 * Builds paths in device space and hands them out as floats, segments or fixed-point arrays.
 * Building calls map user coordinates through the present matrix at once and store them relative
 * to origin_, so later matrix changes leave stored points alone. Readers add origin_ again, except
 * GetBounds and IteratePoints, which stay in the path's own coordinates. Saved states may share
 * one buffer: the present path begins at pathMark_, and what lies below baseMark_ belongs to an
 * earlier state. The fixed-point readers all write to the same array in that buffer, so a result
 * lasts only until the next such call.
 */
#include "path.h"

#include <smmintrin.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "fixed_path_builder.h"
#include "olm_errors.h"

namespace olm {
namespace {

constexpr size_t kFirstPoints = 128;
// How many points an emptied buffer keeps room for: always, and while paths use a good part of it.
constexpr size_t kMostKept = 1 << 14, kMostKeptInUse = 1 << 20;

// push_back, whose code for growing is not repeated wherever a point is added.
[[gnu::noinline]] void Grow(Vector<PathPoint>& points) { points.reserve(2 * points.size() + 16); }
inline void Put(Vector<PathPoint>& points, const PathPoint& point) {
  if (points.size() == points.capacity()) [[unlikely]]
    Grow(points);
  // Tells the compiler that push_back needn't grow here. That holds only because Grow reserves 2 *
  // size + 16, which is more than size even for an empty buffer.
  if (points.size() == points.capacity()) __builtin_unreachable();
  points.push_back(point);
}

// Compares the bits: a host program may have set the processor to treat denormal numbers as 0.
bool AreSame(float a, float b) {
  // Equal bits are the same number unless they are a NaN, whose bits without the sign lie above
  // those of infinity. Different bits are the same number only for 0 and -0, where nothing but a
  // sign is set.
  const auto first = std::bit_cast<uint32_t>(a), second = std::bit_cast<uint32_t>(b);
  constexpr uint32_t kNoSign = 0x7FFFFFFF, kInfinity = 0x7F800000;
  return first == second ? (first & kNoSign) <= kInfinity : ((first | second) & kNoSign) == 0;
}

std::shared_ptr<PathBuff> NewPathBuff() {
  auto buffer = std::allocate_shared<PathBuff>(Allocator<PathBuff>());
  buffer->points.reserve(kFirstPoints);
  return buffer;
}

}  // namespace

DevicePath::DevicePath(const TransformMatrix& matrix, float curveTolerance,
                       float strokeCurveTolerance)
    : matrix_(matrix),
      buffer_(NewPathBuff()),
      curveTolerance_(curveTolerance),
      strokeCurveTolerance_(strokeCurveTolerance) {}

// With a shared buffer the new state goes on with the parent's path, and its baseMark_ protects
// all points that are there now. Otherwise it gets a copy of the present path alone, so both marks
// become 0.
DevicePath::DevicePath(DevicePath& parent, Share share)
    : matrix_(parent.matrix_),
      inverse_(parent.inverse_),
      inverseValid_(parent.inverseValid_),
      origin_(parent.origin_),
      subpathOpen_(parent.subpathOpen_),
      subpathStart_(parent.subpathStart_),
      baseMark_(parent.buffer_->points.size()),
      pathMark_(parent.pathMark_),
      buffer_(parent.buffer_),
      curveTolerance_(parent.curveTolerance_),
      strokeCurveTolerance_(parent.strokeCurveTolerance_) {
  if (share == Share::Buffer) return;
  const std::span<const PathPoint> points = parent.Points();
  buffer_ = NewPathBuff();
  buffer_->points.assign(points.begin(), points.end());
  baseMark_ = pathMark_ = 0;
}

// A parent gets its buffer back as it was.
DevicePath::~DevicePath() {
  // Cuts off what this state has added. States that share a buffer must therefore end in the
  // reverse order of their creation, or one would lose points that it still uses.
  if (buffer_) buffer_->points.resize(baseMark_);
}

// ---- Matrix ----

const TransformMatrix& DevicePath::InverseMatrix() const {
  // The inverse is worked out on first use and then kept, so whatever changes matrix_ has to clear
  // inverseValid_.
  if (!inverseValid_) {
    inverse_ = matrix_;
    inverse_.Invert();
    inverseValid_ = true;
  }
  return inverse_;
}

FloatPoint DevicePath::OnBorders(FloatPoint point) {
  // Moves a coordinate onto a multiple of a quarter pixel when it lies within 1/1024 of one, x and
  // y each by itself. 10.2505 becomes 10.25, while 10.252 stays. A NaN fails the comparison and
  // stays as well.
  constexpr float kSquares = 4, kRounding = 1.0f / 1024;  // that of floats on the largest pages
  const __m128 place = _mm_setr_ps(point.x, point.y, 0, 0);
  const __m128 border = _mm_mul_ps(_mm_round_ps(_mm_mul_ps(place, _mm_set1_ps(kSquares)),
                                                _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC),
                                   _mm_set1_ps(1 / kSquares));
  const __m128 distance = _mm_andnot_ps(_mm_set1_ps(-0.0f), _mm_sub_ps(place, border));
  const __m128 isNear = _mm_cmple_ps(distance, _mm_set1_ps(kRounding));
  _mm_storel_pi(reinterpret_cast<__m64*>(&point), _mm_blendv_ps(place, border, isNear));
  return point;
}

// Keeps the matrix invertible by nudging it when the two products of its determinant a * d - c * b
// are both 0 or nearly equal. For a = 1, b = c = 2, d = 4 both are 4, so a becomes 0.9999 and the
// determinant about -0.0004. If just one product is 0, the determinant can't be 0 and nothing
// changes.
void DevicePath::MatrixChanged() {
  inverseValid_ = false;
  FloatMatrix m = matrix_.Get();
  const float p = m.a * m.d, q = m.c * m.b;
  if (p == 0 && q == 0) {
    m.a = m.d = 0.001f;
  } else if (p != 0 && q != 0) {
    const float ratio = p / q;
    if (!(ratio > 0.9999f && ratio < 1.0001f)) return;
    m.a *= ratio > 1 ? 1.0001f : 0.9999f;
  } else {
    return;
  }
  matrix_.Set(m);
}

void DevicePath::SetMatrix(const FloatMatrix& matrix) {
  matrix_.Set(matrix);
  MatrixChanged();
}
void DevicePath::Concat(const FloatMatrix& first) {
  // `first` acts on a point before the matrix that was there.
  matrix_ = TransformMatrix::Concat(matrix_, first);
  MatrixChanged();
}
void DevicePath::Translate(float x, float y) {
  matrix_.Translate(x, y);
  // An offset has no part in the determinant, so only the inverse is out of date.
  inverseValid_ = false;
}
void DevicePath::Scale(float sx, float sy) {
  matrix_.Scale(sx, sy);
  MatrixChanged();
}

// ---- Building ----

void DevicePath::NewPath() {
  const size_t used = buffer_->points.size(), room = buffer_->points.capacity();
  buffer_->points.resize(baseMark_);
  pathMark_ = baseMark_;
  subpathOpen_ = false;
  if (room <= kMostKept || baseMark_ > kMostKept / 4) return;
  // Decides whether a large buffer is worth keeping. With room for 100000 points, a path of 20000
  // keeps it and one of 5000 gives it back, as the limit is 12500. A path that was empty already
  // tells nothing about the use, so it counts as in use.
  const bool isInUse = used == baseMark_ || used > room / 8;
  if (isInUse && room <= kMostKeptInUse) return;
  buffer_->points.shrink_to_fit();
  buffer_->fixed.clear();
  buffer_->fixed.shrink_to_fit();
}

// Taking over the origin lets points of the other path be passed to AddOwnPoint unchanged. MoveTo
// or a first move by AddPoint would choose a new origin, since the path is still empty.
void DevicePath::NewPathBeside(const DevicePath& other) {
  NewPath();
  origin_ = other.origin_;
}

// Leaves out what changes nothing: a move that another follows, a line that goes nowhere. A line of
// no length right after a move is a dot and stays.
[[gnu::always_inline]] inline void DevicePath::AppendPoint(const PathPoint& point) {
  Vector<PathPoint>& points = buffer_->points;
  if (points.size() > pathMark_) {
    PathPoint& last = points.back();
    switch (point.code) {
      case PathCode::Move:
        // Points below the base mark belong to a saved state.
        if (last.code == PathCode::Move && points.size() > baseMark_) {
          last = point;
          return;
        }
        break;
      case PathCode::Line:
      case PathCode::ImplicitClose:
        // NaN is never the same as itself, so a line to it is kept and readers can still notice
        // it.
        if (last.code != PathCode::Move && AreSame(last.x, point.x) && AreSame(last.y, point.y))
          return;
        break;
      case PathCode::Close:
        if (last.code == PathCode::Close) return;
        break;
      default:
        break;
    }
  }
  Put(points, point);
}

// After ClosePath this is the start of the closed subpath, because the close is stored with that
// position.
inline const PathPoint& DevicePath::CurrentPoint() const {
  if (IsEmpty()) throw OLMInternalException("a path begins with MoveTo: there is no current point");
  return buffer_->points.back();
}

// Puts the path's origin where the matrix places that of user space, unless the path lies much nearer to that of the
// device.
void DevicePath::ChooseOrigin(FloatPoint start) {
  constexpr float kFarthest = 20000, kNear = 1024;  // a little beyond the largest devices
  const FloatMatrix& m = matrix_.Get();
  origin_ = {};
  if (!(std::abs(m.tx) <= kFarthest && std::abs(m.ty) <= kFarthest)) return;
  // Whole pixels keep quarter-pixel boundaries where they are and let the origin be converted to
  // int without loss.
  const FloatPoint place{std::nearbyint(m.tx), std::nearbyint(m.ty)};
  const auto reach = [](float x, float y) { return std::max(std::abs(x), std::abs(y)); };
  // With an offset of 5000, a start at 100 keeps the origin at 0, as 100 + 1024 is less than 4900.
  // A start at 4500 moves it to 5000.
  if (!(reach(start.x, start.y) + kNear < reach(start.x - place.x, start.y - place.y)))
    origin_ = place;
}

// Maps a point from user space to the path's own coordinates, relative to its origin.
inline FloatPoint DevicePath::ToOwn(FloatPoint point) const {
  // The two large offsets are subtracted from each other before the small mapped distance is
  // added. With tx = 1000.25 and an origin of 1000 only 0.25 is added, so no digits of the shape
  // are lost.
  const FloatMatrix& m = matrix_.Get();
  matrix_.Map(point, true);
  return OnBorders({point.x + (m.tx - origin_.x), point.y + (m.ty - origin_.y)});
}

[[gnu::always_inline]] inline void DevicePath::Add(FloatPoint point, PathCode code) {
  // The old subpath must be closed before subpathStart_ changes, as its closing line leads there.
  // For other codes CurrentPoint is called only for the exception that it throws on an empty path.
  if (code == PathCode::Move)
    CloseOpenSubpath();
  else
    CurrentPoint();
  AppendPoint({point.x, point.y, code});
  subpathOpen_ = true;
  if (code == PathCode::Move) subpathStart_ = point;
}

void DevicePath::AddPoint(float x, float y, PathCode code) {
  // Stored points are relative to the origin, so it may change only while there are none.
  if (code == PathCode::Move && IsEmpty()) ChooseOrigin({x, y});
  Add({x - origin_.x, y - origin_.y}, code);
}
void DevicePath::AddOwnPoint(const PathPoint& point) { Add({point.x, point.y}, point.code); }

void DevicePath::MoveTo(float x, float y) {
  if (IsEmpty()) {
    const FloatMatrix& m = matrix_.Get();
    origin_ = {};
    // Without an offset the origin would come out as 0 anyway, which saves mapping the point.
    if (m.tx != 0 || m.ty != 0) ChooseOrigin(m.TransformPoint({x, y}));
  }
  Add(ToOwn({x, y}), PathCode::Move);
}
void DevicePath::LineTo(float x, float y) { Add(ToOwn({x, y}), PathCode::Line); }

void DevicePath::RMoveTo(float dx, float dy) {
  // This refers into the buffer, which Add may reallocate, so the sum is formed before the call.
  const PathPoint& from = CurrentPoint();
  FloatPoint to{dx, dy};
  matrix_.Map(to, true);
  Add(OnBorders({from.x + to.x, from.y + to.y}), PathCode::Move);
}

void DevicePath::CurveTo(FloatPoint control1, FloatPoint control2, FloatPoint to) {
  CurrentPoint();
  AppendCurve(ToOwn(control1), ToOwn(control2), ToOwn(to));
}

void DevicePath::CurveToV(FloatPoint control2, FloatPoint to) {
  const PathPoint& from = CurrentPoint();
  // The current point serves as the first control point. It is copied here, before the buffer can
  // grow.
  AppendCurve({from.x, from.y}, ToOwn(control2), ToOwn(to));
}

void DevicePath::AppendCurve(FloatPoint control1, FloatPoint control2, FloatPoint to) {
  const PathPoint& from = CurrentPoint();
  // A curve whose control points both lie this close to their ends hardly leaves its chord and is
  // stored as a line. NaN fails the test, so such a curve stays a curve.
  const auto near = [this](float a, float b) { return std::abs(a - b) <= curveTolerance_; };
  if (near(from.x, control1.x) && near(from.y, control1.y) && near(control2.x, to.x) &&
      near(control2.y, to.y)) {
    AppendPoint({to.x, to.y, PathCode::Line});
  } else {
    Vector<PathPoint>& points = buffer_->points;
    if (points.capacity() - points.size() < 3)
      Grow(points);  // all three, or none for want of memory
    for (const FloatPoint point : {control1, control2, to})
      Put(points, {point.x, point.y, PathCode::Curve});
  }
  subpathOpen_ = true;
}

void DevicePath::ClosePath() {
  // Closing twice, or closing an empty path, does nothing. Add sets subpathOpen_ again, so the
  // flag is cleared after it. subpathStart_ stays, as a segment that follows begins there.
  if (!subpathOpen_) return;
  Add(subpathStart_, PathCode::Close);
  subpathOpen_ = false;
}

// Finds the line that an open subpath lacks to return to its start; there is none after a lone
// move or when the last point is the start. It is returned instead of stored, so const readers can
// append it without changing the path.
inline std::optional<PathPoint> DevicePath::ImplicitClose() const {
  if (!subpathOpen_ || IsEmpty()) return {};
  const PathPoint& last = buffer_->points.back();
  if (last.code == PathCode::Move || (last.x == subpathStart_.x && last.y == subpathStart_.y))
    return {};
  return PathPoint{subpathStart_.x, subpathStart_.y, PathCode::ImplicitClose};
}

void DevicePath::CloseOpenSubpath() {
  if (const std::optional<PathPoint> close = ImplicitClose()) Put(buffer_->points, *close);
  subpathOpen_ = false;
}

// ---- Reading ----

std::span<const PathPoint> DevicePath::Points() const {
  // This is a view into the buffer, which may no longer hold once a point is added.
  return std::span(std::as_const(buffer_->points)).subspan(pathMark_);
}

bool DevicePath::GetLastPoint(FloatPoint& point) const {
  if (IsEmpty()) return false;
  const PathPoint& last = buffer_->points.back();
  point = {last.x + origin_.x, last.y + origin_.y};
  return true;
}

namespace {

// Finds the bounds of all segments, as (left, top, right, bottom); false without segments.
inline bool FindBounds(std::span<const PathPoint> points, __m128& bounds) {
  size_t i = 0;
  while (i < points.size() && IsIdleMove(points, i)) ++i;
  if (i == points.size()) return false;
  const __m128 farthest = _mm_set1_ps(std::numeric_limits<float>::lowest());
  const auto place = [&] {  // NaN is as far as it goes, as for what fills and strokes
    // The order of the operands matters: _mm_max_ps returns the second one when either is NaN, so
    // NaN becomes the lowest float.
    return _mm_max_ps(
        _mm_castsi128_ps(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(&points[i]))), farthest);
  };
  __m128 least = place(), most = least;
  while (++i < points.size()) {
    if (IsIdleMove(points, i)) continue;
    least = _mm_min_ps(place(), least);
    most = _mm_max_ps(place(), most);
  }
  bounds = _mm_movelh_ps(least, most);
  return true;
}

}  // namespace

// The bounds are relative to the path's origin, while Reach gives device pixels.
bool DevicePath::GetBounds(RectF& bounds) const {
  __m128 found;
  if (!FindBounds(Points(), found)) return false;
  _mm_storeu_ps(&bounds.left, found);
  return true;
}

// `line` is how far a stroke extends beyond the path on each side. With an origin of 0, a path
// from 0 to 10 and 0.5 for the line, the result goes from floor(-0.5) = -1 to ceil(11.5) = 12.
Rect16 DevicePath::Reach(FloatPoint line) const {
  RectF bounds;
  if (!GetBounds(bounds)) return {};
  // A path that ends on the boundary of two pixels may touch the second one.
  const Point first = Point(bounds.left - line.x, bounds.top - line.y) + origin_,
              last = Point(bounds.right + line.x + 1, bounds.bottom + line.y + 1) + origin_;
  return ToRect16({FloorToInt(first.x), FloorToInt(first.y), CeilToInt(last.x), CeilToInt(last.y)});
}

void DevicePath::IteratePoints(OLMFloatPathPointStream& sink) const {
  std::span<const PathPoint> points = Points();
  if (!points.empty() && points.back().code == PathCode::Move)
    points = points.first(points.size() - 1);
  const PathPoint* last = nullptr;
  for (const PathPoint& point : points) {
    // A segment right after a close begins a new subpath where the last one began.
    if (last && last->code == PathCode::Close &&
        (point.code == PathCode::Line || point.code == PathCode::Curve))
      sink.PutPoint({last->x, last->y, PathCode::Move});
    sink.PutPoint(point);
    last = &point;
  }
  // If a move at the end was dropped above, ImplicitClose still sees it in the buffer and adds
  // nothing.
  if (const std::optional<PathPoint> close = ImplicitClose()) sink.PutPoint(*close);
}

// Passes on device coordinates until the sink returns false. A curve takes three entries, so an
// incomplete one ends the walk. Implicit closes are left out, since no caller asked for that line.
void DevicePath::IterateSegments(PathSegmentSink& sink) const {
  const std::span<const PathPoint> points = Points();
  for (size_t i = 0; i < points.size(); ++i) {
    const auto place = [&](size_t index) {
      return FloatPoint{points[index].x + origin_.x, points[index].y + origin_.y};
    };
    const FloatPoint to = place(i);
    bool goOn = true;
    switch (points[i].code) {
      case PathCode::Move:
        goOn = sink.Move(to);
        break;
      case PathCode::Line:
        goOn = sink.Line(to);
        break;
      case PathCode::Curve:
        if (i + 2 >= points.size()) return;
        goOn = sink.Curve(to, place(i + 1), place(i + 2));
        i += 2;
        break;
      case PathCode::Close:
        goOn = sink.Close();
        break;
      case PathCode::ImplicitClose:
        break;
      default:
        return;
    }
    if (!goOn) return;
  }
}

// ---- For the scan converter ----

namespace {

// Clips the points to a square around `middle` that 16 bits can hold.
[[gnu::noinline]] void ToClippedFixed(std::span<const PathPoint> points,
                                      const std::optional<PathPoint>& close, const Point& middle,
                                      int unitsPerPixel, Vector<FixedPathPoint>& fixed) {
  // Clipping may change the number of points, so callers have to take the size of `fixed`
  // afterwards.
  FixedPathBuilder builder(fixed, middle, unitsPerPixel);
  const auto place = [](const PathPoint& point) { return FloatPoint{point.x, point.y}; };
  for (size_t i = 0; i < points.size(); ++i) {
    if (points[i].code != PathCode::Curve) {
      builder.AddPoint(place(points[i]), points[i].code);
    } else if (i + 2 < points.size()) {
      builder.CurveTo(place(points[i]), place(points[i + 1]), place(points[i + 2]));
      i += 2;
    }
  }
  if (close) builder.AddPoint(place(*close), close->code);
}

// Fills `fixed` with quarter pixels, (coordinate + offset) * 4, where nothing needs clipping. Coordinates are rounded
// as FixedPathBuilder does, independently of the offset, which depends on how far the path reaches. Both coordinates
// are converted at once, since anti-aliased fills do this for every point. False for NaN.
bool ToQuarters(std::span<const PathPoint> points, const std::optional<PathPoint>& close, int x,
                int y, FixedPathPoint* fixed) {
  const __m128d offset = {static_cast<double>(x), static_cast<double>(y)};
  const auto put = [offset](const PathPoint& point, FixedPathPoint* to) {
    const __m128d exact = __m128d{point.x, point.y} + offset;
    // The conversion cuts towards 0, so floor comes first: -0.3 has to become -1 and not 0.
    const __m128i quarters = _mm_cvttpd_epi32(_mm_floor_pd(exact * (4.0 * kFixedOne)));
    _mm_storel_epi64(reinterpret_cast<__m128i*>(to), quarters & _mm_set1_epi32(-kQuarterStep));
    to->code = point.code;
    return _mm_cmpunord_pd(exact, exact);
  };
  // The marks for NaN are gathered and tested once at the end, which spares a branch per point.
  // When the result is false, the contents of `fixed` are useless and the caller fills it anew.
  __m128d isNoNumber{};
  for (const PathPoint& point : points) isNoNumber = _mm_or_pd(isNoNumber, put(point, fixed++));
  if (close) put(*close, fixed);  // a point that was there before
  return _mm_movemask_pd(isNoNumber) == 0;
}

// Large paths are drawn in square parts of the device, whose quarter pixels fit into 16 bits with a margin around them.
constexpr int kSquareSide = 8000;
int MiddleOfSquare(int pixel) {
  // Pixel 8100 lies in the square from 8000 to 16000, whose middle is 12000. Pixel -1 belongs to
  // the one around -4000, where an integer division would have put it into the square from 0.
  return FloorToInt(static_cast<double>(pixel) / kSquareSide) * kSquareSide + kSquareSide / 2;
}

}  // namespace

// Gives the path in device pixels as fixed-point numbers, followed by the closing line if one is
// due. As soon as one coordinate doesn't fit, the whole result is replaced by a clipped one,
// centred on the device's own origin.
std::span<const FixedPathPoint> DevicePath::GetFixedPoints() const {
  const std::span<const PathPoint> points = Points();
  const std::optional<PathPoint> close = ImplicitClose();
  Vector<FixedPathPoint>& fixed = buffer_->fixed;
  fixed.resize(points.size() + close.has_value());
  bool inside = true;
  const Point origin = origin_;
  const auto put = [&](const PathPoint& point, FixedPathPoint& to) {
    FixedPoint place;
    inside &= DevFloatToFixedPoint(point.x + origin.x, point.y + origin.y, place);
    to = {place.x, place.y, point.code};
  };
  for (size_t i = 0; i < points.size(); ++i) put(points[i], fixed[i]);
  if (close) put(*close, fixed.back());
  // A coordinate that was clamped would distort the path.
  if (!inside) ToClippedFixed(points, close, origin * -1, 1, fixed);
  return fixed;
}

// Gives the path in quarter pixels, moved so that it fits into 16 bits. Nothing is returned for a
// path without segments, one too far away or larger than 8191 pixels, or one that misses the clip.
std::optional<DevicePath::QuarterPixels> DevicePath::GetSupersampledPoints(
    const Rect16& clip) const {
  constexpr float kFarthest = 32767;
  constexpr int kMostPixels = 4095 * 2 + 1;
  const std::span<const PathPoint> points = Points();
  // Vectors of left, top, right and bottom.
  __m128 bounds;
  if (!FindBounds(points, bounds)) return {};
  // False for NaN.
  const __m128 isNear = _mm_and_ps(_mm_cmpge_ps(bounds, _mm_set1_ps(-kFarthest)),
                                   _mm_cmplt_ps(bounds, _mm_set1_ps(kFarthest - 1)));
  if (_mm_movemask_ps(isNear) != 0xF) return {};
  // The right and the lower bound include the pixel that they touch.
  const __m128i own =
      _mm_add_epi32(_mm_cvttps_epi32(_mm_floor_ps(bounds)), _mm_setr_epi32(0, 0, 1, 1));
  const int originX = static_cast<int>(origin_.x), originY = static_cast<int>(origin_.y);
  const __m128i pixels = _mm_add_epi32(own, _mm_setr_epi32(originX, originY, originX, originY));
  // Subtracts left and top from right and bottom. The upper half of the result is always 0, so the
  // tests below look at the lower 8 bytes only.
  const auto sizes = [](__m128i rect) {  // in the lower half
    return _mm_sub_epi32(_mm_unpackhi_epi64(rect, rect), rect);
  };
  const auto inLowerHalf = [](__m128i conditions) { return _mm_movemask_epi8(conditions) & 0xFF; };
  if (inLowerHalf(_mm_cmpgt_epi32(sizes(pixels), _mm_set1_epi32(kMostPixels)))) return {};
  const __m128i clipped =
      _mm_cvtepi16_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(&clip)));
  // The intersection takes the larger left and top and the smaller right and bottom; the mask 0xF0
  // picks the latter two from the second operand.
  const __m128i common =
      _mm_blend_epi16(_mm_max_epi32(pixels, clipped), _mm_min_epi32(pixels, clipped), 0xF0);
  if (inLowerHalf(_mm_cmpgt_epi32(sizes(common), _mm_setzero_si128())) != 0xFF) return {};

  // The first pixel of the bounds goes to -4095. A path that begins at pixel 100 gets the offset
  // -4195, and the widest one allowed ends at -4095 + 8191 = 4096, which is 16384 quarters and
  // fits into 16 bits.
  const __m128i offsets = _mm_sub_epi32(_mm_set1_epi32(-4095), _mm_unpacklo_epi64(pixels, pixels));
  const int x = _mm_extract_epi32(offsets, 0), y = _mm_extract_epi32(offsets, 1);
  const int ownX = x + originX, ownY = y + originY;
  const std::optional<PathPoint> close = ImplicitClose();
  Vector<FixedPathPoint>& fixed = buffer_->fixed;
  size_t count = points.size() + close.has_value();
  // The array only grows here, so old points may remain behind `count`; the span returned below
  // ends before them.
  if (fixed.size() < count) fixed.resize(count);
  if (!ToQuarters(points, close, ownX, ownY, fixed.data())) {
    // The middle is the place in own coordinates that the offsets move to 0, so both ways of
    // converting agree on the position.
    ToClippedFixed(points, close, Point(-ownX, -ownY), 4, fixed);
    count = fixed.size();
  }
  QuarterPixels quarters{std::span(fixed).first(count), {}, x, y};
  const __m128i corners = _mm_slli_epi32(_mm_add_epi32(common, offsets), 2);
  _mm_storel_epi64(reinterpret_cast<__m128i*>(&quarters.clip), _mm_packs_epi32(corners, corners));
  return quarters;
}

// Cuts the visible area along a grid that is fixed to the device. An area from 7990 to 8010 gives
// one part up to 8000 and another from there, so no part crosses into a second square.
Vector<Rect16> DevicePath::GetLargeParts(const Rect16& clip) const {
  Vector<Rect16> parts;
  Rect16 area;
  if (!IntersectRect(Reach(), clip, area) || !IntersectRect(area, kPageRange, area)) return parts;
  const auto endOfPart = [](int start, int end) {
    return static_cast<int16_t>(std::min(MiddleOfSquare(start) + kSquareSide / 2, end));
  };
  for (Rect16 part = area; part.top < area.bottom; part.top = part.bottom) {
    part.bottom = endOfPart(part.top, area.bottom);
    for (part.left = area.left; part.left < area.right; part.left = part.right) {
      part.right = endOfPart(part.left, area.right);
      parts.push_back(part);
    }
  }
  return parts;
}

// The part has to lie within one square, as those from GetLargeParts do. Its edges are then at
// most 4000 pixels from the middle, or 16000 quarters, which the cast to 16 bits holds.
DevicePath::QuarterPixels DevicePath::GetSupersampledPart(const Rect16& part) const {
  const int x = MiddleOfSquare(part.left), y = MiddleOfSquare(part.top);
  ToClippedFixed(Points(), ImplicitClose(), Point(x, y) - origin_, 4, buffer_->fixed);
  const Rect32 clip{4 * (part.left - x), 4 * (part.top - y), 4 * (part.right - x),
                    4 * (part.bottom - y)};
  return {buffer_->fixed, RectCast<int16_t>(clip), -x, -y, true};
}

}  // namespace olm
