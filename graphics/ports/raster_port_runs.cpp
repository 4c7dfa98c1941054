// Runs of a raster port's path and clip for its clients, which may cache copies, and hit tests: whether a path or a
// clip covers a rectangle.

#include <cmath>
#include <cstring>

#include "raster_port.h"

namespace olm {

// ---- Runs and their bytes ----

const Run* RasterPort::CurrentFillRun(FillRule rule, bool clipped) {
  return State().GetFillRun(rule, nullptr, !clipped);
}
const Run* RasterPort::CurrentFillRun() { return CurrentFillRun(State().LatestFillRule(), true); }
const Run* RasterPort::CurrentStrokeRun(bool clipped) {
  return State().GetStrokeRun(nullptr, !clipped);
}
const Run* RasterPort::CurrentClipRun() { return State().GetWholeClipRun(); }

namespace {

// Clients move what they cached by the matrix's translation.
bool CanBeCached(const BaseGState& state, const Run* run) {
  const FloatMatrix& matrix = state.Path().Matrix().Get();
  return run && std::abs(matrix.tx) <= 16383 && std::abs(matrix.ty) <= 16383;
}

// Soft edges can't be cached. Whether a path has some mustn't depend on the clip, or clients would draw it
// in another way there: where there may be some, the whole path is looked at.
bool NeedsWhole(const RasterGState& state, bool clipped) {
  return !clipped || state.GetStrokeOptions().antiAlias;
}

// A copy of the run for clients that cache it; null when it can't be cached. `run` may hold the whole path even if
// `clipped` is set: then the rows beside the clip are left out.
RunRef CachedRun(RasterGState& state, const Run* run, bool clipped) {
  if (!CanBeCached(state, run) || run->kind == RunKind::Coverage) return {};
  if (!clipped) return CopyRun(*run);
  const Rect16& clip = state.GetWholeClipRun()->bounds;
  return RunIntersect(*run, RectRun({kWholeRange.left, clip.top, kWholeRange.right, clip.bottom}));
}
RunRef CachedFill(RasterGState& state, FillRule rule, bool clipped) {
  return CachedRun(state, state.GetFillRun(rule, nullptr, NeedsWhole(state, clipped)), clipped);
}
RunRef CachedStroke(RasterGState& state, bool clipped) {
  return CachedRun(state, state.GetStrokeRun(nullptr, NeedsWhole(state, clipped)), clipped);
}
const Run* CachedClip(RasterGState& state) {
  const Run* run = state.GetWholeClipRun();
  return CanBeCached(state, run) ? run : nullptr;
}

size_t SizeOf(const Run* run) { return run ? run->byteSize : 0; }
void CopyBytes(const Run* run, void* bytes) {
  if (run) std::memcpy(bytes, run, run->byteSize);
}

}  // namespace

size_t RasterPort::CurrentFillCacheSize(FillRule rule, bool clipped) {
  return SizeOf(CachedFill(State(), rule, clipped).get());
}
size_t RasterPort::CurrentStrokeCacheSize(bool clipped) {
  return SizeOf(CachedStroke(State(), clipped).get());
}
size_t RasterPort::CurrentClipCacheSize() { return SizeOf(CachedClip(State())); }
void RasterPort::CurrentFillCache(FillRule rule, bool clipped, void* bytes) {
  CopyBytes(CachedFill(State(), rule, clipped).get(), bytes);
}
void RasterPort::CurrentStrokeCache(bool clipped, void* bytes) {
  CopyBytes(CachedStroke(State(), clipped).get(), bytes);
}
void RasterPort::CurrentClipCache(void* bytes) { CopyBytes(CachedClip(State()), bytes); }

// ---- Hit tests ----

namespace {

bool Covers(const Run& run, const Rect16& pixels) {
  return !RunIntersect(run, RectRun(pixels))->IsEmpty();
}

// Whether the run has pixels of `area` beside `part`.
bool CoversBeside(const Run& run, const Rect16& area, const Rect16& part) {
  return Covers(run, {area.left, area.top, area.right, part.top}) ||
         Covers(run, {area.left, part.bottom, area.right, area.bottom}) ||
         Covers(run, {area.left, part.top, part.left, part.bottom}) ||
         Covers(run, {part.right, part.top, area.right, part.bottom});
}

// `part` with one more pixel on each side, within `area`.
Rect16 Around(const Rect16& part, const Rect16& area) {
  Rect16 around;
  IntersectRect(ToRect16({part.left - 1, part.top - 1, part.right + 1, part.bottom + 1}), area,
                around);
  return around;
}

// Whether all, some or none of the run's pixels in `area` lie in `part`. The run's bounds can't tell: those of a run
// that was cut may be wider than its pixels.
HitResult HitRun(const Run& run, const Rect16& area, const Rect16& part) {
  if (!Covers(run, part)) return HitResult::Outside;
  const bool leavesIt =
      CoversBeside(run, Around(part, area), part) || CoversBeside(run, area, part);
  return leavesIt ? HitResult::Part : HitResult::Whole;
}

}  // namespace

HitResult RasterPort::InCache(const Rect16& rect, const Run& run) {
  Rect16 common;
  if (!IntersectRect(rect, run.bounds, common)) return HitResult::Outside;
  return common == run.bounds ? HitResult::Whole : HitRun(run, run.bounds, common);
}

// Only the part of the path in the clip's bounds counts. Most tests miss, which a run of the path right around the
// rectangle shows at once. The whole run of a large path takes long to make; mostly the pixels beside the rectangle
// already show that the path leaves it.
HitResult RasterPort::HitPath(const Rect16& rect, FillRule rule, bool stroke) {
  constexpr int kLarge = 4096;
  RasterGState& state = State();
  const Run* clip = state.GetWholeClipRun();
  Rect16 part;
  if (!clip || !IntersectRect(rect, clip->bounds, part)) return HitResult::Outside;
  if (!(stroke ? state.HasStrokeRun() : state.HasFillRun(rule))) {
    const Rect16 around = Around(part, clip->bounds);
    const RunBuffer run = state.MakeRunIn(around, rule, stroke);
    if (!Covers(*run.get(), part)) return HitResult::Outside;
    const Rect16 reach = state.PathReach(stroke);
    const bool isLarge = reach.right - reach.left > kLarge || reach.bottom - reach.top > kLarge;
    if (isLarge && CoversBeside(*run.get(), around, part)) return HitResult::Part;
  }
  return HitRun(stroke ? *CurrentStrokeRun(true) : *CurrentFillRun(rule, true), clip->bounds, part);
}

HitResult RasterPort::InFill(const Rect16& rect, FillRule rule) {
  return HitPath(rect, rule, false);
}
HitResult RasterPort::InStroke(const Rect16& rect) {
  return HitPath(rect, FillRule::NonZero, true);
}

ClipResult RasterPort::ClipClass(const RectF& userRect) {
  Rect16 device;
  TransformRect16Outer(userRect, GetMatrix(), device);
  return ClipClassDev(device);
}

ClipResult RasterPort::ClipClassDev(const Rect16& rect) {
  const Run* clip = CurrentClipRun();
  if (!clip) return ClipResult::Partly;
  Rect16 common;
  if (!IntersectRect(rect, clip->bounds, common)) return ClipResult::Outside;
  if (clip->IsRect()) return common == rect ? ClipResult::Inside : ClipResult::Partly;

  const RunRef inside = RunIntersect(*clip, RectRun(rect));
  if (inside->IsEmpty()) return ClipResult::Outside;
  if (inside->kind != RunKind::Spans || inside->bounds.top != rect.top ||
      inside->bounds.bottom != rect.bottom)
    return ClipResult::Partly;
  SpanRows rows(*inside, rect.top);
  for (int y = rect.top; y < rect.bottom; ++y) {
    const std::span<const RunSpan> spans = rows.Next();
    if (spans.size() != 1 || spans[0].start != rect.left || spans[0].end != rect.right)
      return ClipResult::Partly;
  }
  return ClipResult::Inside;
}

}  // namespace olm
