/*
 * Keeps what a port paints with: colour, masks, stroke, options, path and clip. Setters replace a
 * paint and its raster twin together, and take a new generation number where something derived
 * from the old value would be stale. Runs of the path are made on request and cached until the
 * path, the stroke, the fill rule or the options change. Clips are chained: each new one refers to
 * the one before, and the part needed for an area is worked out on demand. While `clipValid_` is
 * false, the getters for runs and clips return null.
 */
#include "graphics_state.h"

#include <cmath>
#include <utility>

#include "clip.h"
#include "constant_paint_server.h"
#include "olm.h"

namespace olm {
namespace {

// Whether the raster paint made for a paint (its twin) can be used again. The twins of constants and patterns cache
// nothing that could go stale, and those of shadings check whether their caches have.
bool CanServeAgain(const IRasterPaint& twin, const Ref<PaintServer>& paint) {
  // Compares the identity of the paint, not its content: an equal paint in another object gets a
  // new twin.
  if (!paint || twin.Paint() != paint) return false;
  switch (paint->Kind()) {
    case PaintKind::Constant:
    case PaintKind::Pattern:
    case PaintKind::FunctionShading:
    case PaintKind::AxialShading:
    case PaintKind::RadialShading:
    case PaintKind::MeshShading:
    case PaintKind::LatticeShading:
      return true;
    default:
      return false;
  }
}

// Throws for a mask in any other colour space. A mask without a colour space passes.
void CheckMaskColors(const PaintServer& mask) {
  if (const Ref<ColorSpace>& space = mask.GetColorSpace();
      space && space->GetFamily() != ColorFamily::Gray &&
      space->GetFamily() != ColorFamily::Separation)
    throw OLMInternalException("a soft mask must be gray or a Separation");
}

// Whether a mask is a stencil, which BasePort::Image makes of an image that is painted as a mask.
bool IsStencil(const PaintServer& mask) {
  return mask.Kind() == PaintKind::Image && mask.Flags() & OLMImageMask;
}

// Errs on the side of "different": two patterns with the same content count as two colours, which
// only costs a new generation.
bool IsSameColor(const PaintServer& a, const PaintServer& b) {
  if (&a == &b) return true;
  return a.Kind() == PaintKind::Constant && b.Kind() == PaintKind::Constant &&
         static_cast<const ConstantPaintServer&>(a).SameColor(
             static_cast<const ConstantPaintServer&>(b));
}

}  // namespace

// ---- What every port with a state has ----

BaseGState::BaseGState(const TransformMatrix& matrix) : path_(matrix) {}

BaseGState::~BaseGState() = default;

std::unique_ptr<BaseGState> BaseGState::Clone() {
  return std::unique_ptr<BaseGState>(new BaseGState(*this));
}

void BaseGState::SetColorServer(const Ref<PaintServer>& paint, const FloatMatrix& matrix,
                                bool flag) {
  if (!paint) throw OLMBadParamException("the paint is missing");
  // Must run before the assignment below, as it compares with the old paint. A change of only the
  // matrix or the flag keeps the generation.
  if (!IsSameColor(*paint, *colorServer)) colorGeneration_ = NewColorGeneration();
  colorServer = paint;
  colorMatrix = matrix;
  colorAlphaIsShape = flag;
}

void BaseGState::SetAlphaServer(Ref<PaintServer> paint, const FloatMatrix&, bool) {
  if (paint) CheckMaskColors(*paint);
  // A stencil is kept beside the soft mask and leaves `alphaServer` alone. Everything else, null
  // included, removes the stencil and replaces the soft mask. `paint` is moved from at most once,
  // because the next line runs only if no stencil was taken.
  stencilServer = paint && IsStencil(*paint) ? std::move(paint) : nullptr;
  if (!stencilServer) alphaServer = std::move(paint);
}

FloatMatrix BaseGState::ColorPaintMatrix() const {
  return FloatMatrix::Concat(colorServer->Matrix(), colorMatrix);
}

void BaseGState::SetStrokeParams(const FloatMatrix& matrix) {
  constexpr float kBoldLine = 1769.0f / kFixedOne;  // in ems
  constexpr float kMiterLimit = 10;
  const FloatPoint line = matrix.TransformDistance({kBoldLine, kBoldLine});
  const float x = std::abs(line.x), y = std::abs(line.y);
  // With unequal scales the width is their geometric mean: distances of 2 and 8 give sqrt(16) = 4.
  // Equal ones are taken directly, without rounding from the root.
  if (stroke.SetLineWidth(x == y ? x : std::sqrt(x * y))) StrokeChanged();
  if (stroke.SetMiterLimit(kMiterLimit)) StrokeChanged();
}

void BaseGState::SetTransfer(Ref<CTransfer> functions) {
  transfer = std::move(functions);
  colorGeneration_ = NewColorGeneration();
}

// Discards the path's runs, which depend on the options, and the converted colour: one option says whether the colorant
// "All" has a plate.
void BaseGState::SetOptions(uint32_t now) {
  if (std::exchange(options, now) == now) return;
  PathChanged();
  colorGeneration_ = NewColorGeneration();
}

// The caller passes its current count of conversions. If that differs from the one seen last, the
// colour counts as changed, so one number tells whether a converted colour still holds.
uint64_t BaseGState::ColorGeneration(uint64_t conversions) {
  if (std::exchange(conversions_, conversions) != conversions)
    colorGeneration_ = NewColorGeneration();
  return colorGeneration_;
}

// ---- With a clip ----

RasterGState::RasterGState(const TransformMatrix& matrix, ScanScratch& scratch)
    : BaseGState(matrix), scratch_(scratch) {
  ResetClip();
  color = IRasterPaint(colorServer);
}

std::unique_ptr<BaseGState> RasterGState::Clone() {
  return std::unique_ptr<BaseGState>(new RasterGState(*this));
}

void RasterGState::SetColorServer(const Ref<PaintServer>& paint, const FloatMatrix& matrix,
                                  bool flag) {
  // Renewed by each call, even for the same paint, since the matrix or the flag may differ.
  colorSetting = NewColorGeneration();
  if (CanServeAgain(color, paint)) return BaseGState::SetColorServer(paint, matrix, flag);
  // A composite of paints has no twin: the port paints its members.
  const bool hasTwin = paint && paint->Kind() != PaintKind::CompositeOfPaints;
  // The twin is made first and stored last: if making it or the base's check throws, the old paint
  // and its twin still belong together. A null paint gets an empty twin here and is refused by the
  // base.
  IRasterPaint raster = hasTwin ? IRasterPaint(paint) : IRasterPaint();
  BaseGState::SetColorServer(paint, matrix, flag);
  color = std::move(raster);
}

void RasterGState::SetAlphaServer(Ref<PaintServer> paint, const FloatMatrix& matrix, bool flag) {
  if (paint && IsStencil(*paint)) {
    // Made before `paint` is moved away below. The soft mask stays as it was.
    const IRasterPaint raster(paint);
    BaseGState::SetAlphaServer(std::move(paint), matrix, flag);
    stencil = {raster, matrix, flag};
    return;
  }
  IRasterPaint raster;
  if (paint && CanServeAgain(softMask.paint, paint))
    raster = softMask.paint;
  else if (paint)
    raster = IRasterPaint(paint);
  // May throw for the mask's colours, so `softMask` and `stencil` are changed only afterwards.
  BaseGState::SetAlphaServer(std::move(paint), matrix, flag);
  softMask = {std::move(raster), matrix, flag, NewColorGeneration()};
  stencil = {};
}

// For a paint whose twin exists already. It must hold a paint server, or the base throws.
void RasterGState::SetColorRasterPaint(const IRasterPaint& paint, const FloatMatrix& matrix,
                                       bool flag) {
  BaseGState::SetColorServer(paint.Paint(), matrix, flag);
  color = paint;
}

// The path's runs are discarded, too: they may be limited to the old clip.
void RasterGState::ResetClip() {
  clip_ = std::allocate_shared<Clip>(Allocator<Clip>(), NewRectRun(kWholeRange));
  clipPart_ = clip_->Whole(scratch_);
  clipValid_ = true;
  masks = nullptr;
  PathChanged();
}

const Run* RasterGState::GetFillRun(FillRule rule, const Rect16* within, bool unclipped) {
  if (!clipValid_) {
    fillValid_ = false;
    return nullptr;
  }
  // A run made without regard to the clip also serves a request within the clip, but not the
  // reverse.
  if (fillValid_ && !pathChanged_ && rule == fillRule_ && (!unclipped || fillUnclipped_))
    return fill_.get();
  // Stays false if making the run throws, so that a half-made run isn't taken for a cached one.
  fillValid_ = false;
  fill_.SetFromPath(path_, rule, RunBounds(within, unclipped), scratch_,
                    options & OLMOptionAntiAliasPaths, within ? Columns::Clipped : Columns::All);
  fillRule_ = rule;
  fillUnclipped_ = unclipped;
  fillValid_ = true;
  pathChanged_ = false;
  return fill_.get();
}

const Run* RasterGState::GetStrokeRun(const Rect16* within, bool unclipped) {
  if (!clipValid_) {
    strokeValid_ = false;
    return nullptr;
  }
  if (strokeValid_ && !strokeChanged_ && (!unclipped || strokeUnclipped_)) return strokeRun_.get();
  strokeValid_ = false;
  stroke.StrokeToRun(strokeRun_, path_, RunBounds(within, unclipped), scratch_, GetStrokeOptions(),
                     within ? Columns::Clipped : Columns::All);
  strokeUnclipped_ = unclipped;
  strokeValid_ = true;
  strokeChanged_ = false;
  return strokeRun_.get();
}

// The area that the run of a path has to hold.
Rect16 RasterGState::RunBounds(const Rect16* within, bool unclipped) {
  // `within` takes precedence over `unclipped`. The last case dereferences the clip's run, so
  // callers must have checked `clipValid_`.
  if (within) return *within;
  return unclipped ? kWholeRange : GetWholeClipRun()->bounds;
}

// Fills a buffer of its own and leaves the cached runs and their flags untouched. The clip isn't
// applied.
RunBuffer RasterGState::MakeRunIn(const Rect16& part, FillRule rule, bool byStroke) const {
  RunBuffer run;
  if (byStroke)
    stroke.StrokeToRun(run, path_, part, scratch_, GetStrokeOptions(), Columns::Clipped);
  else
    run.SetFromPath(path_, rule, part, scratch_, options & OLMOptionAntiAliasPaths,
                    Columns::Clipped);
  return run;
}

StrokeOptions RasterGState::GetStrokeOptions() const {
  return {.antiAlias = (options & OLMOptionAntiAliasPaths) != 0,
          .noThin = (options & OLMOptionNoHairlines) != 0,
          .hint = (options & OLMOptionMoreHairlines) != 0};
}

Rect16 RasterGState::PathReach(bool byStroke) const {
  return path_.Reach(byStroke ? stroke.Reach(path_.Matrix().Get()) : FloatPoint());
}

// ---- The clip ----

bool RasterGState::HasClipIn(const Rect16& area) const {
  return clipPart_ && Contains(clipPart_->Reach(), area);
}

ClipPart* RasterGState::GetClip(const Rect16& area, const Rect16& devices) {
  if (!clipValid_) return nullptr;
  // The part worked out last is kept, and replaced only when it doesn't cover `area`.
  if (!HasClipIn(area)) clipPart_ = clip_->Within(area, devices, scratch_);
  return clipPart_.get();
}

const Rect16& RasterGState::ClipBounds() const { return clip_->Bounds(); }

const Run* RasterGState::GetWholeClipRun() {
  return clipValid_ ? &clip_->Whole(scratch_)->GetRun() : nullptr;
}

void RasterGState::ClipToPath(FillRule rule, bool byStroke) {
  if (!clipValid_) return;
  clipValid_ = false;  // if this fails, rather nothing is painted than everything
  constexpr int kDeepest = 1000;
  // Each clip holds on to its predecessor, so the chain would grow with every call. From a depth
  // of 1000 on, the whole clip is worked out before another is added.
  if (clip_->Depth() >= kDeepest) clip_->Whole(scratch_);  // which needs the others no more
  const Clip::Shape shape{rule, byStroke ? &stroke : nullptr, GetStrokeOptions()};
  clip_ = std::allocate_shared<Clip>(Allocator<Clip>(), clip_, path_, shape, PathReach(byStroke));
  // The old part belongs to the previous clip. GetClip makes a new one when asked.
  clipPart_ = nullptr;
  clipValid_ = true;
  if (byStroke) return;
  fillRule_ = rule;
  fillValid_ = false;
}

void RasterGState::ClipWithRun(const Run& run, const Rect16& devices) {
  // A rectangle over the whole range cuts nothing off.
  if (clipValid_ && run.IsRect() && Contains(run.bounds, kWholeRange)) return;
  clipValid_ = false;
  RunRef common = run.bounds.IsEmpty()
                      ? NewEmptyRun()
                      : clip_->Within(run.bounds, devices, scratch_)->Intersect(run);
  // Unlike ClipToPath, the intersection is computed at once, so the new clip starts a chain
  // without a predecessor.
  clip_ = std::allocate_shared<Clip>(Allocator<Clip>(), std::move(common));
  clipPart_ = clip_->Whole(scratch_);
  clipValid_ = true;
}

void RasterGState::HardenClip() {
  // Only a part that reaches over the whole range can show that no coverage is left; a smaller one
  // says nothing about the rest.
  const bool isHard = clipPart_ && clipPart_->Reach() == kWholeRange &&
                      clipPart_->GetRun().kind != RunKind::Coverage;
  if (!clipValid_ || isHard) return;
  clip_ = std::allocate_shared<Clip>(Allocator<Clip>(), clip_);
  clipPart_ = nullptr;
}

// The mask paints form a linked stack with the newest first. A push adds a node in front and
// doesn't alter the others, so a cloned state can share them.
void RasterGState::PushMaskPaint(const IRasterPaint& paint) {
  Ref<MaskPaint> mask(new MaskPaint);
  mask->paint = paint;
  mask->next = std::move(masks);
  masks = std::move(mask);
}

void RasterGState::PopMaskPaint() {
  // Copies `next` rather than moving it, as another state may share the node. The temporary also
  // holds the rest of the stack while the top is released. An empty stack is left as it is.
  if (masks) masks = Ref<MaskPaint>(masks->next);
}

}  // namespace olm
