/*
 * Turns a path and the line settings of a graphics state into an outline, a stream of small shapes
 * or pixels. Stroke sets up the stroker, puts the dasher before it if gaps can be seen, and lets
 * the path run through both. GetShape decides first whether a line is thin; then the path itself
 * or its bare dashes are painted by the outline rule. Copies of a state share one machinery, so a
 * stroke by one of them overwrites the shape that another has handed out.
 */
#include "stroke.h"

#include <optional>

#include "dasher.h"
#include "near_segments.h"
#include "olm_errors.h"
#include "stroker.h"

namespace olm {

struct StrokeMachinery {
  std::optional<DevicePath> outline;  // made by the first stroke
  FloatStroker stroker;
  FloatDasher dasher;
};

namespace {

// Writes the outline of one path into another.
class StrokeOutPoints : public OLMFloatPathPointStream {
 public:
  StrokeOutPoints(DevicePath& path, const DevicePath& source) : path_(path) {
    path.NewPathBeside(source);
  }

  void PutPoint(const PathPoint& point) override {
    if (point.code == PathCode::Close)
      path_.ClosePath();
    else
      path_.AddOwnPoint(point);
  }

 private:
  DevicePath& path_;
};

// The clip, widened by as much as lines reach beyond their path on the device when they reach `width` beyond it in user
// space. Relative to an origin.
RectF GrowClip(const Rect16& clip, float width, const FloatMatrix& matrix, FloatPoint origin = {}) {
  // The reach along x is the width times |a| + |c|, plus a pixel: a width of 3 under a scale of 2
  // gives 7. NaN fails the comparison and so gets the widest reach.
  const auto grow = [width](float a, float b) {
    const float reach = width * (std::abs(a) + std::abs(b)) + 1;
    return reach < kWidestStroke ? reach : kWidestStroke;
  };
  const float x = grow(matrix.a, matrix.c), y = grow(matrix.b, matrix.d);
  return {clip.left - origin.x - x, clip.top - origin.y - y, clip.right - origin.x + x,
          clip.bottom - origin.y + y};
}

template <typename T>
bool Change(T& value, T to) {
  if (value == to) return false;
  value = to;
  return true;
}

}  // namespace

// ---- What a state says about lines ----

StrokeParams::StrokeParams()
    : machinery_(std::allocate_shared<StrokeMachinery>(Allocator<StrokeMachinery>())) {}

// NaN fails these comparisons, too: as a width it becomes 0, as a miter limit 1.
bool StrokeParams::SetLineWidth(float width) { return Change(lineWidth, width > 0 ? width : 0); }
bool StrokeParams::SetMiterLimit(float limit) { return Change(miterLimit, limit > 1 ? limit : 1); }
bool StrokeParams::SetStrokeAdjust(bool adjust) { return Change(strokeAdjust, adjust); }

bool StrokeParams::SetLineCap(int32_t cap) {
  return Change(lineCap, cap == 1 || cap == 2 ? static_cast<LineCap>(cap) : LineCap::Butt);
}
bool StrokeParams::SetLineJoin(int32_t join) {
  return Change(lineJoin, join == 1 || join == 2 ? static_cast<LineJoin>(join) : LineJoin::Miter);
}

bool StrokeParams::SetLineDash(float phase, std::span<const float> pattern) {
  if (phase == dashPhase && std::ranges::equal(pattern, dashes)) return false;
  Vector<float> copy(pattern.begin(), pattern.end());
  // A negative length or NaN turns dashing off; dashPhase then keeps its old value.
  if (!std::ranges::all_of(copy, [](float length) { return length >= 0; })) {
    dashes.clear();
    return true;
  }
  // {1, 2, 3} becomes {1, 2, 3, 1, 2, 3}, so that gaps lie at the odd indexes, where IsDashVisible
  // adds them up.
  if (copy.size() % 2) copy.insert(copy.end(), pattern.begin(), pattern.end());
  dashes.swap(copy);
  dashPhase = phase;
  return true;
}

// ---- How they are drawn ----

// A line so thin that only the pixels that it passes through are painted.
bool StrokeParams::IsThin(const TransformMatrix& matrix, const StrokeOptions& options) const {
  if (options.noThin) return false;
  FloatPoint width{lineWidth, lineWidth};
  matrix.Map(width, true);
  const FloatMatrix& m = matrix.Get();
  if (strokeAdjust || !m.IsUpright())  // the thickest line decides
    width.x = width.y = static_cast<float>(lineWidth * m.GetScales().largest);
  if (!strokeAdjust && !options.hint) {
    const float pixel = options.antiAlias ? 0.25f : 1.0f;
    // A matrix that flips makes a width negative; the pixel must then be taken away to widen it.
    width.x += std::copysign(pixel, width.x);
    width.y += std::copysign(pixel, width.y);
  }
  // Both directions count. An adjusted width of 1 pixel with hard edges gives 1 + 1 = 2, below the
  // limit and thin; 1.2 gives 2.88 and goes to the stroker.
  const double limit = options.hint && !strokeAdjust ? 1.404 : 2.8084497;
  return static_cast<double>(width.x) * width.x + static_cast<double>(width.y) * width.y <
         (options.antiAlias ? limit / 16 : limit);
}

bool StrokeParams::IsDashVisible(const FloatMatrix& matrix, bool isThin) const {
  constexpr double kPixel = 1 - 1.0 / 64;  // 72/203 point at 203 dpi is a little less than one
  // Without dashes the sum stays 0, and the return below keeps max from an empty list.
  float gaps = 0;
  for (size_t i = 1; i < dashes.size(); i += 2) gaps += dashes[i];
  if (gaps == 0) return false;
  const float longest = std::ranges::max(dashes);
  if (isThin && lineCap == LineCap::Square && longest <= lineWidth)
    return false;  // caps would close every gap
  return longest * std::max(Point(matrix.a, matrix.b).Reach(), Point(matrix.c, matrix.d).Reach()) >=
         kPixel;
}

// The longest gap in a straight line, in user space, that can't be seen: what it leaves free is
// less than 1/64 pixel wide or, between two round caps, deep. Square caps meet.
double StrokeParams::HiddenGap(const FloatMatrix& matrix) const {
  // The root of all squares is at least as large as the strongest stretch, so a speck is no longer
  // than 1/64 pixel in any direction.
  const double scale = std::hypot(std::hypot(matrix.a, matrix.b), std::hypot(matrix.c, matrix.d));
  const double speck = 1.0 / 64 / scale;
  if (lineCap == LineCap::Square) return speck + lineWidth;
  if (lineCap != LineCap::Round || speck >= lineWidth) return speck;
  // Between round caps whose centers are g apart the notch has the depth w/2 - sqrt(w²/4 - g²/4).
  // Solved for g, with a width of 4 and a speck of 0.01, that is about 0.4.
  return std::max(speck, 2 * std::sqrt(speck * (lineWidth - speck)));
}

// With hard edges all pixels are covered that a dash touches.
bool StrokeParams::TrimsDashes(const StrokeOptions& options) const {
  return !options.antiAlias && lineCap == LineCap::Butt;
}

FloatPoint StrokeParams::Reach(const FloatMatrix& matrix) const {
  constexpr float kThinnest = 2;  // hairlines, and lines that are adjusted to the pixels
  // An empty clip leaves the bare reach: width 1, miter limit 10 and the unit matrix give 11, and
  // 13 with kThinnest.
  const RectF around = GrowClip({}, lineWidth * miterLimit, matrix);
  return {around.right + kThinnest, around.bottom + kThinnest};
}

void StrokeParams::GiveBack() const {
  machinery_->outline.reset();
  machinery_->stroker = {};
  machinery_->dasher = {};
}

// path ──> dasher, if need be ──> stroker ──> sink
void StrokeParams::Stroke(const DevicePath& path, const Rect16& clip, OLMFloatPathPointStream& sink,
                          const StrokeOptions& options, bool closeShapes, size_t longest) const {
  const FloatMatrix matrix = path.Matrix().Get(), inverse = path.InverseMatrix().Get();
  const RectF visible = GrowClip(clip, lineWidth * miterLimit, matrix, path.Origin());
  const bool isDashed = IsDashVisible(matrix, false);
  FloatStroker& stroker = machinery_->stroker;
  stroker.Begin({.width = lineWidth,
                 .cap = lineCap,
                 .join = lineJoin,
                 .miterLimit = miterLimit,
                 .matrix = matrix,
                 .inverse = inverse,
                 .adjust = strokeAdjust,
                 .antiAlias = options.antiAlias,
                 .closeShapes = closeShapes,
                 .longest = longest,
                 .visible = visible,
                 .tolerance = path.StrokeCurveTolerance(),
                 .isDashed = isDashed},
                sink);
  if (isDashed) {
    FloatDasher& dasher = machinery_->dasher;
    dasher.Begin(dashes, dashPhase, inverse, visible, stroker, HiddenGap(matrix),
                 TrimsDashes(options));
    IterateNearSegments(path, dasher);
    // The dasher must end first, as it may still hand its held first dash to the stroker.
    dasher.End();
  } else {
    IterateNearSegments(path, stroker);
  }
  stroker.End();
}

StrokeParams::Shape StrokeParams::GetShape(const DevicePath& path, const Rect16& clip,
                                           const StrokeOptions& options) const {
  if (!machinery_->outline) machinery_->outline.emplace(TransformMatrix());
  DevicePath& outline = *machinery_->outline;
  StrokeOutPoints sink(outline, path);
  if (!IsThin(path.Matrix(), options)) {
    Stroke(path, clip, sink, options, false, SIZE_MAX);
    return {outline, FillRule::NonZero};
  }
  const FloatMatrix& matrix = path.Matrix().Get();
  // No outline is made here: the shape refers to the caller's path, which has to outlive it.
  if (!IsDashVisible(matrix, true)) return {path, FillRule::Outline};
  FloatDasher& dasher = machinery_->dasher;
  // Thin dashes bypass the stroker and enter the outline as open lines.
  dasher.Begin(dashes, dashPhase, path.InverseMatrix().Get(),
               GrowClip(clip, lineWidth, matrix, path.Origin()), sink, 0, TrimsDashes(options));
  IterateNearSegments(path, dasher);
  dasher.End();
  return {outline, FillRule::Outline};
}

void StrokeParams::StrokeToRun(RunBuffer& run, const DevicePath& path, const Rect16& clip,
                               ScanScratch& scratch, const StrokeOptions& options,
                               Columns columns) const {
  const Shape shape = GetShape(path, clip, options);
  run.SetFromPath(shape.path, shape.rule, clip, scratch, options.antiAlias, columns);
}

void StrokeParams::StrokePathInPlace(DevicePath& path, const StrokeOptions& options) const {
  // The copy has to be made before the path is emptied, since Stroke reads the one while its sink
  // writes the other.
  DevicePath source(path, DevicePath::Share::Nothing);
  path.NewPath();
  try {
    StrokeOutPoints sink(path, source);
    Stroke(source, kWholeRange, sink, options, true, SIZE_MAX);
  } catch (...) {
    path.NewPath();
    throw;
  }
}

void StrokeParams::StrokePathToSink(const DevicePath& path, const Rect16& clip,
                                    OLMFloatPathPointStream& sink,
                                    const StrokeOptions& options) const {
  constexpr size_t kLongest = 16;
  Stroke(path, clip, sink, options, false, kLongest);
}

}  // namespace olm
