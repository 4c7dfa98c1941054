/*
 * Runs a stack of graphics states and passes operations to the top one, which BasePort also points
 * to. GSave pushes a clone and GRestore pops one, but not below LeastLevel, which open groups and
 * HeldStates raise. A transparency group is a saved state plus an entry in outsideGroups_ with the
 * level to return to. Changes that alter the path or its stroke mark the state's cached runs as
 * stale. Stroke and ShadingFill come down to a path and a virtual Fill or FillClip, which derived
 * ports override to paint.
 */
#include <algorithm>
#include <utility>

#include "color_mgr.h"
#include "port.h"

namespace olm {

// Clients name the blend modes by the numbers of olm.h.
static_assert(static_cast<int>(BlendMode::Multiply) == OLMBlendMultiply &&
              static_cast<int>(BlendMode::ColorDodge) == OLMBlendColorDodge &&
              static_cast<int>(BlendMode::Exclusion) == OLMBlendExclusion &&
              static_cast<int>(BlendMode::SoftLight) == OLMBlendSoftLight &&
              static_cast<int>(BlendMode::Hue) == OLMBlendHue &&
              static_cast<int>(BlendMode::Overprint) == OLMBlendOverprint);

// The port starts without a state: until the first PushState, State() throws OLMInternalException.
GStatePort::GStatePort(PortType type, CallbackDataDestructor* destructor)
    : BasePort(type, destructor), options_(type == PortType::Raster ? kOptimizeTransforms : 0) {}

GStatePort::~GStatePort() {
  while (!states_.empty()) PopState();  // each state borrows from the one before
}

void GStatePort::PushState(std::unique_ptr<BaseGState> state) {
  states_.push_back(std::move(state));
  SetGState(states_.back().get());
}

void GStatePort::PopState() {
  // Keeps the popped state alive until the port points to the one below, and destroys it while
  // that one, from which it borrows, still exists.
  const std::unique_ptr<BaseGState> last = std::move(states_.back());
  states_.pop_back();
  SetGState(states_.empty() ? nullptr : states_.back().get());
}

uint32_t GStatePort::PortOptions(int32_t request, uint32_t bits) {
  const uint32_t before = options_;
  const uint32_t now = request == OLMOptionsSet     ? bits
                       : request == OLMOptionsAdd   ? before | bits
                       : request == OLMOptionsClear ? before & ~bits
                                                    : before;
  // Checked before anything is stored, so a refused request leaves the options as they were.
  if (now & OLMOptionForFontServer && !(now & OLMOptionTextAsOutlines))
    throw OLMBadParamException("OLMOptionForFontServer needs OLMOptionTextAsOutlines");
  options_ = now;
  // Only the top state is told; GRestore brings the lower ones up to date when they surface.
  if (!states_.empty()) State().SetOptions(now);
  return before;
}

// ---- Path ----

// No graphics state holds hinted points.
void GStatePort::HintedMoveTo(const OLMHintedPoint&) {
  throw OLMInternalException("hinted points aren't supported by this port");
}
void GStatePort::HintedLineTo(const OLMHintedPoint&) {
  throw OLMInternalException("hinted points aren't supported by this port");
}
void GStatePort::HintedCurveTo(const OLMHintedPoint&, const OLMHintedPoint&,
                               const OLMHintedPoint&) {
  throw OLMInternalException("hinted points aren't supported by this port");
}

// ---- State ----

void GStatePort::GSave() { PushState(State().Clone()); }

void GStatePort::GRestore() {
  if (StateLevel() > LeastLevel()) PopState();
  State().SetOptions(options_);
}

void GStatePort::GRestoreAll() {
  while (StateLevel() > LeastLevel()) GRestore();
}

int GStatePort::LeastLevel() const {
  // A group begun at level 3 has the entry 3 and draws at level 4, so GRestore stops at 4.
  return std::max(floor_.states, outsideGroups_.empty() ? 1 : outsideGroups_.back() + 1);
}

void GStatePort::DropGroupsAbove(int depth) noexcept {
  if (depth < OpenGroups()) outsideGroups_.resize(static_cast<size_t>(depth));
}

HeldStates::HeldStates(GStatePort& port) : port_(port), outerFloor_(port.floor_) {
  // The present level and groups become the floor; outerFloor_ has already kept the previous one,
  // so guards can nest.
  port.floor_ = {port.StateLevel(), port.OpenGroups()};
}

HeldStates::~HeldStates() {
  // Leftover groups go first, since they hold up LeastLevel. With a floor of 5 and a group left
  // open from level 6, GRestoreAll would otherwise stop at 7.
  port_.DropGroupsAbove(port_.floor_.groups);
  port_.GRestoreAll();
  port_.floor_ = outerFloor_;
}

// A shift doesn't change the shape of the pen, so unlike in Scale and Concat the stroke isn't
// marked as changed.
void GStatePort::Translate(float x, float y) { State().Path().Translate(x, y); }

void GStatePort::Scale(float sx, float sy) {
  State().Path().Scale(sx, sy);
  State().StrokeChanged();
}

void GStatePort::Concat(const FloatMatrix& matrix) {
  State().Path().Concat(matrix);
  State().StrokeChanged();
}

void GStatePort::SetLineWidth(float width) {
  if (State().stroke.SetLineWidth(width)) State().StrokeChanged();
}

void GStatePort::SetLineDash(float phase, std::span<const float> dashes) {
  Vector<float> kept;
  kept.reserve(dashes.size());
  // Pairs count from the start: {3, 0, 0, 0, 2, 1} becomes {3, 0, 2, 1}, but {5, 0, 0, 3} stays
  // whole, as its zeros belong to different pairs. Whole pairs are removed, so later dashes stay
  // dashes.
  for (const float dash : dashes) {
    kept.push_back(dash);
    // A dash and a gap that are both 0 are left out.
    if (kept.size() % 2 == 0 && kept.back() == 0 && kept[kept.size() - 2] == 0)
      kept.resize(kept.size() - 2);
  }
  if (State().stroke.SetLineDash(phase, kept)) State().StrokeChanged();
}

void GStatePort::SetMiterLimit(float limit) {
  if (State().stroke.SetMiterLimit(limit)) State().StrokeChanged();
}
void GStatePort::SetLineCap(int32_t cap) {
  if (State().stroke.SetLineCap(cap)) State().StrokeChanged();
}
void GStatePort::SetLineJoin(int32_t join) {
  if (State().stroke.SetLineJoin(join)) State().StrokeChanged();
}
void GStatePort::SetStrokeAdjust(bool adjust) {
  if (State().stroke.SetStrokeAdjust(adjust)) State().StrokeChanged();
}

void GStatePort::SetOverPrint(bool overprint) { State().overprint = overprint; }
void GStatePort::SetBlendingMode(int32_t mode) {
  if (mode < kBlendModes) State().blendMode = mode;
}

void GStatePort::SetColorServer(const Ref<PaintServer>& paint, const FloatMatrix& matrix,
                                bool flag) {
  State().SetColorServer(paint, matrix, flag);
}
void GStatePort::SetAlphaServer(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag) {
  State().SetAlphaServer(std::move(paint), matrix, flag);
}
void GStatePort::SetHalftone(Ref<OLMObject> halftone) { State().halftone = std::move(halftone); }
void GStatePort::SetTransfer(Ref<Function> first, Ref<Function> second, Ref<Function> third,
                             Ref<Function> fourth) {
  // Four nulls set no transfer at all; otherwise single functions may still be null.
  State().SetTransfer(
      first || second || third || fourth
          ? New<CTransfer>(std::move(first), std::move(second), std::move(third), std::move(fourth))
          : nullptr);
}

// ---- Painting ----

void GStatePort::Stroke() {
  BaseGState& state = State();
  state.stroke.StrokePathInPlace(state.Path(),
                                 {.antiAlias = (options_ & OLMOptionAntiAliasPaths) != 0});
  // The path is now the outline of its stroke. Without this call a raster state could fill the
  // cached run of the old path.
  state.PathChanged();
  Fill();
}

void GStatePort::ShadingFill(Ref<PaintServer> paint) {
  if (!paint) throw OLMBadParamException("the paint is missing");
  // Brings back the caller's paint on every way out, also on the early returns.
  const SavedState saved(*this);
  SetColorServer(paint, {}, false);
  constexpr RectF kDeviceSpace{-32768, -32768, 32768, 32768};
  // The part of user space that can reach the device: under a scale of 2 it runs from -16384 to
  // 16384. A matrix that gives no such bounds leaves the area unbounded.
  const RectF visible = BoundsBefore(GetMatrix(), kDeviceSpace).value_or(PaintServer::kUnbounded);
  const RectF bounds = paint->GetReach(visible);
  if (bounds.IsEmpty()) return;
  // The paint reaches everything visible, so the clip alone limits it and no rectangle is needed.
  if (bounds == visible) return FillClip();
  NewPath();
  Rect(bounds.left, bounds.top, bounds.right, bounds.bottom);
  Fill();
}

void GStatePort::StartTransparencyGroup(const RectF&, Ref<ColorSpace>, uint32_t flags) {
  // Room is made before GSave, so that running out of memory can't leave a saved state without its
  // group entry.
  outsideGroups_.reserve(outsideGroups_.size() + 1);
  GSave();
  outsideGroups_.push_back(StateLevel() - 1);
  BaseGState& state = State();
  // The contents start with neutral settings; the outer state keeps its own alpha, mask and blend
  // mode, which return when the group ends.
  state.alpha = 1;
  state.alphaIsShape = false;
  state.SetAlphaServer(nullptr, {}, false);
  state.blendMode = OLMBlendNormal;
  ++state.groupDepth;
  state.groupFlags = flags;
}

void GStatePort::EndTransparencyGroup() {
  if (OpenGroups() <= floor_.groups) return;
  const int outside = outsideGroups_.back();
  // The entry must go before the loop: while it is there, LeastLevel stays above `outside`,
  // GRestore pops nothing there and the loop wouldn't end.
  outsideGroups_.pop_back();
  while (StateLevel() > outside) GRestore();
}

// ---- What only ports with a state can say ----

void GStatePort::SetMatrix(const FloatMatrix& matrix) {
  State().Path().SetMatrix(matrix);
  State().StrokeChanged();
}

// The matrix belongs to the top state, so don't hold the reference across a GRestore.
const FloatMatrix& GStatePort::GetMatrix() const { return State().Path().Matrix().Get(); }
// Does nothing in a plain BaseGState, which has no clip.
void GStatePort::InitClip() { State().ResetClip(); }
void GStatePort::MapPoint(FloatPoint& point) const { State().Path().Matrix().Map(point); }
void GStatePort::InverseMapPoint(FloatPoint& point) const {
  State().Path().InverseMatrix().Map(point);
}
void GStatePort::IteratePathSegs(PathSegmentSink& sink) { State().Path().IterateSegments(sink); }

}  // namespace olm
