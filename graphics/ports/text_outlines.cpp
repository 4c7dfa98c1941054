// Text as outlines: font servers append their glyphs to the port's path, which is then filled or
// clipped by as any other. Each glyph is filled by itself, unless overlaps would show.

#include <algorithm>
#include <cmath>
#include <new>
#include <optional>

#include "port.h"
#include "text_runs.h"

namespace olm {
namespace {

// The outline iterator of one run, from NewOutlineIterEx if the font server has it, else from
// NewOutlineIter.
class TextOutlineIter {
 public:
  TextOutlineIter(const OLMTextRun& run, OLMFixedPoint& origin, const FloatMatrix* device,
                  uint32_t options)
      : run_(run), server_(ServerOf(run)) {
    if (server_.marker == OLMFontServerMarker) {
      const OLMMatrix matrix = ToRecord(device ? *device : FloatMatrix());
      status_ =
          server_.NewOutlineIterEx(&run, &origin, device ? &matrix : nullptr, options, &iterator_);
    } else {
      const bool isExact = server_.NewOutlineIter(&run, &origin, &iterator_);
      status_ = OLMOutlinesInTextSpace | (isExact ? 0 : OLMOutlinesInexact);
    }
  }
  TextOutlineIter(const TextOutlineIter&) = delete;
  ~TextOutlineIter() {
    if (iterator_) server_.DeleteOutlineIter(&run_, iterator_);
  }

  explicit operator bool() const { return iterator_; }
  uint32_t Status() const { return status_; }
  // Appends one glyph. True when none is left.
  bool AppendTo(GStatePort& port) {
    constexpr uint8_t isWhole = false;
    const HeldStates held(port);
    const OpenedToClient opened(port);
    return server_.AppendOutline(port.GetContainer(), iterator_, isWhole);
  }

 private:
  const OLMTextRun& run_;
  const OLMFontServer& server_;
  void* iterator_ = nullptr;
  uint32_t status_;
};

// Keeps the matrix and the line of a state for the length of a scope.
class KeptPen {
 public:
  explicit KeptPen(GStatePort& port)
      : port_(port),
        matrix_(port.GetMatrix()),
        lineWidth_(port.GetGState()->stroke.lineWidth),
        miterLimit_(port.GetGState()->stroke.miterLimit) {}
  KeptPen(const KeptPen&) = delete;
  ~KeptPen() {
    port_.SetMatrix(matrix_);
    port_.SetLineWidth(lineWidth_);
    port_.SetMiterLimit(miterLimit_);
  }

 private:
  GStatePort& port_;
  FloatMatrix matrix_;
  float lineWidth_, miterLimit_;
};

// The pixels that a run can touch when it starts at `origin`. False when its server can't say.
bool GetRunBounds(const OLMTextRun& run, OLMFixedPoint origin, const FloatMatrix& device,
                  float margin, Rect32& bounds) {
  const OLMMatrix identity = ToRecord({});
  OLMDeviceRect box;
  if (ServerOf(run).GetTextBounds(&run, &identity, &box) != 0) return false;
  // The server places the run at its own origin.
  const FloatPoint start = ToFloat(origin), own = ToFloat({run.originX, run.originY});
  const float dx = start.x - own.x, dy = start.y - own.y;
  // At the ends of its range an edge may stand for one that lies farther out.
  constexpr float kFar = 1 << 30;
  const bool isEmpty = box.x0 > box.x1 || box.y0 > box.y1;
  const auto left = [&](int16_t edge) { return edge > INT16_MIN || isEmpty ? edge : -kFar; };
  const auto right = [&](int16_t edge) { return edge < INT16_MAX || isEmpty ? edge : kFar; };
  bounds = RoundOutward(
      device.TransformRectBounds({left(box.x0) + dx - margin, left(box.y0) + dy - margin,
                                  right(box.x1) + dx + margin, right(box.y1) + dy + margin}));
  return true;
}

// Whether a server's 16.16 numbers reach from the matrix's origin to all of `bounds`.
bool IsInReach(const Rect32& bounds, const FloatMatrix& device) {
  constexpr double kFarthest = 32760;
  const auto isNear = [](int32_t edge, float origin) {
    return std::abs(edge - double{origin}) <= kFarthest;
  };
  return isNear(bounds.left, device.tx) && isNear(bounds.right, device.tx) &&
         isNear(bounds.top, device.ty) && isNear(bounds.bottom, device.ty);
}

// ---- Paths as lists of points ----

using Points = Vector<PathPoint>;  // in device space

Points CopyPoints(const DevicePath& path) {
  Points points(path.Points().begin(), path.Points().end());
  const FloatPoint origin = path.Origin();
  for (PathPoint& point : points) point = {point.x + origin.x, point.y + origin.y, point.code};
  return points;
}

Points TakePoints(DevicePath& path) {
  Points points = CopyPoints(path);
  path.NewPath();
  return points;
}

void AddPoints(DevicePath& path, std::span<const PathPoint> points) {
  for (const PathPoint& point : points) path.AddPoint(point.x, point.y, point.code);
}

// Scope guard that empties the path of a state, and restores it at the end.
class KeptPath {
 public:
  explicit KeptPath(BaseGState& state)
      : state_(state), path_(state.Path(), DevicePath::Share::Nothing) {
    state.Path().NewPath();
  }
  KeptPath(const KeptPath&) = delete;
  ~KeptPath() {
    state_.Path().NewPathBeside(path_);
    try {
      for (const PathPoint& point : path_.Points()) state_.Path().AddOwnPoint(point);
    } catch (const std::bad_alloc&) {
      state_.Path().NewPath();
    }
    state_.PathChanged();
  }

 private:
  BaseGState& state_;
  DevicePath path_;
};

// Calls visit(points) for each subpath.
template <typename Visit>
void ForSubpaths(Points& points, Visit visit) {
  for (auto start = points.begin(); start != points.end();) {
    const auto end = std::ranges::find(start + 1, points.end(), PathCode::Move, &PathPoint::code);
    visit(std::span(start, end));
    start = end;
  }
}

bool RunsClockwise(Points& points) {
  double area = 0;
  ForSubpaths(points, [&](std::span<PathPoint> subpath) {
    const PathPoint* before = &subpath.back();
    for (const PathPoint& point : subpath) {
      area += (double{before->x} - point.x) * (double{before->y} + point.y);
      before = &point;
    }
  });
  return area > 0;
}

void Reverse(Points& points) {
  ForSubpaths(points, [](std::span<PathPoint> subpath) {
    std::ranges::reverse(subpath);
    // A point's code says how it is reached, which now is how it was left.
    for (size_t i = subpath.size() - 1; i > 0; --i)
      subpath[i].code = subpath[i - 1].code == PathCode::Curve ? PathCode::Curve : PathCode::Line;
    subpath[0].code = PathCode::Move;
  });
}

// Whether all points lie beyond the same edge of an area.
bool AreBeside(const Points& points, const Rect16& area) {
  constexpr float kMargin = 1;
  const auto areAll = [&](auto isBeyond) { return std::ranges::all_of(points, isBeyond); };
  return areAll([&](const PathPoint& p) { return p.x < area.left - kMargin; }) ||
         areAll([&](const PathPoint& p) { return p.x > area.right + kMargin; }) ||
         areAll([&](const PathPoint& p) { return p.y < area.top - kMargin; }) ||
         areAll([&](const PathPoint& p) { return p.y > area.bottom + kMargin; });
}

// Glyphs that are to be one path, as far as they reach `visible`. Where they overlap, as in joined
// scripts, opposite windings would cancel: all get that of the first.
class JoinedGlyphs {
 public:
  explicit JoinedGlyphs(const Rect16& visible) : visible_(visible) {}

  void Add(Points glyph) {
    if (AreBeside(glyph, visible_)) return;
    const bool isClockwise = RunsClockwise(glyph);
    if (all_.empty()) isClockwise_ = isClockwise;
    if (isClockwise != isClockwise_) Reverse(glyph);
    all_.insert(all_.end(), glyph.begin(), glyph.end());
  }
  std::span<const PathPoint> All() const { return all_; }

 private:
  Rect16 visible_;
  Points all_;
  bool isClockwise_ = false;
};

}  // namespace

bool GStatePort::DrawTextOutlines(const OLMTextRun* runs, const TextOutlines& how,
                                  OLMFixedPoint& origin) {
  const FloatMatrix device = FloatMatrix::Concat(how.textMatrix, GetMatrix());
  const bool isPerGlyph = how.paints && how.hidesOverlaps && !(how.mode & OLMShowClip);
  JoinedGlyphs joined(how.cull);  // unless each is painted by itself
  const StrokeParams& line = State().stroke;
  const float margin = how.mode & OLMShowStroke ? line.lineWidth * line.miterLimit / 2 : 0;
  bool isExact = true;
  std::optional<KeptPath> kept;  // that of a client who paints text
  if (how.paints && !(how.mode & OLMShowClip)) kept.emplace(State());
  NewPath();
  for (const OLMTextRun* run = runs; run; run = run->next) {
    const auto add = [](OLMFixed a, OLMFixed b) { return static_cast<OLMFixed>(int64_t{a} + b); };
    if (run->flags & OLMRunAbsolute)
      origin = {run->originX, run->originY};
    else if (run->flags & OLMRunRelative)
      origin = {add(origin.x, run->originX), add(origin.y, run->originY)};

    Rect32 bounds, common;
    if (!GetRunBounds(*run, origin, device, margin, bounds)) continue;
    const bool isVisible = IntersectRect(bounds, RectCast<int32_t>(how.cull), common);
    const bool needsEnd =
        run->next ? !(run->next->flags & OLMRunAbsolute) : how.mode & OLMShowAdvance;
    if (!isVisible && !needsEnd) continue;

    bool isOnDevice = how.triesDeviceSpace && IsInReach(bounds, device);
    TextOutlineIter glyphs(*run, origin, isOnDevice ? &device : nullptr,
                           (isOnDevice ? how.options : 0) | (needsEnd ? OLMGlyphsAdvance : 0));
    if (!glyphs || glyphs.Status() & OLMOutlinesInexact) isExact = false;
    if (glyphs.Status() & OLMOutlinesInTextSpace) isOnDevice = false;
    if (!glyphs || !isVisible) continue;

    const bool strokes = how.mode & OLMShowStroke || glyphs.Status() & OLMOutlinesStroked;
    for (bool isDone = false; !isDone;) {
      {
        const KeptPen pen(*this);
        SetMatrix(isOnDevice ? FloatMatrix() : device);
        isDone = glyphs.AppendTo(*this);
        if (strokes) {
          SetMatrix(device);
          StrokeGlyphs(*run, how.mode);
          State().PathChanged();
        }
      }
      if (isPerGlyph)
        Fill();
      else
        joined.Add(TakePoints(State().Path()));
    }
  }
  if (isPerGlyph) return isExact;
  AddPoints(State().Path(), joined.All());
  State().PathChanged();
  if (!how.paints) return isExact;
  if (how.mode & OLMShowClip)
    Clip();
  else
    Fill();
  NewPath();
  return isExact;
}

// Replaces the glyphs in the path by their stroke. When the client asked for a fill, too, the
// glyphs stay beside the stroke. When it asked for no stroke, the stroke emboldens a font: the line
// width then comes from the run, and the glyphs stay as well.
void GStatePort::StrokeGlyphs(const OLMTextRun& run, uint32_t mode) {
  BaseGState& state = State();
  DevicePath& path = state.Path();
  const bool emboldens = !(mode & OLMShowStroke);
  Points glyphs;
  if (emboldens || mode & OLMShowFill) glyphs = CopyPoints(path);
  if (emboldens) {
    const OLMFixedMatrix& m = run.matrix;
    state.SetStrokeParams(FloatMatrix::FromFixed({m.a, m.b, m.c, m.d, 0, 0}));
  }
  state.stroke.StrokePathInPlace(path, {.antiAlias = (options_ & OLMOptionAntiAliasPaths) != 0});
  if (glyphs.empty()) return;
  // Where a glyph and its stroke overlap, opposite windings would cancel.
  Points stroke = TakePoints(path);
  if (RunsClockwise(stroke) != RunsClockwise(glyphs)) Reverse(stroke);
  AddPoints(path, glyphs);
  AddPoints(path, stroke);
}

}  // namespace olm
