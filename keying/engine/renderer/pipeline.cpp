#include "pipeline.h"

#include <algorithm>

#include "log.h"
#include "passes.h"

namespace kvx {
namespace {

// Kernels are set for the frame size of the shot's set-up and for full resolution.
void ScaleKernels(ControlTable& controls, int width, int proxy) {
  const int reference = controls.GetReferenceWidth() / 1000;
  const int enlarged = reference > 0 ? width / reference : 1;
  if (proxy == 1 && enlarged == 1) return;
  for (const Control control : {Control::KernelRadius, Control::OuterShrink, Control::InnerShrink,
                                Control::CUShrink, Control::CUBlur, Control::ShadowBlur}) {
    const double scaled = double(controls.GetRaw(control)[0] / proxy) * enlarged + 1;
    controls.SetRaw(control, {ToInt(scaled)});
  }
}

// One control serves both directions.
void SyncVerticalKernels(ControlTable& controls) {
  controls.SetKernelHeightRaw(controls.GetKernelRadiusRaw());
  controls.SetCUShrinkVRaw(controls.GetCUShrinkRaw());
  controls.SetCUBlurVRaw(controls.GetCUBlurRaw());
  controls.SetShadowBlurVRaw(controls.GetShadowBlurRaw());
}

// How much of the progress bar a pass gets, by a guess at how many there will be.
int ProgressStep(const ControlTable& controls, size_t display) {
  const int32_t switches[] = {
      controls.GetSubject(),      controls.GetScreenCorrect(), controls.GetScreenCorrect(),
      controls.GetRedCorrect(),   controls.GetInterp(),        controls.GetCompressionCorrection(),
      controls.GetMpfg(),         controls.GetCleanPlate(),    controls.GetFlare(),
      controls.GetColorConform(), controls.GetCleanup(),       controls.GetShadow(),
      controls.GetGarbage(),      controls.GetProxy() > 1,
  };
  const auto passes = 1 + std::ranges::count_if(switches, [](int32_t isOn) { return isOn != 0; });
  return 100 / std::max(ToInt(passes * (display + 1) / 25.0) + 1, 1) + 1;
}

void ClearBitPlane(const KelImg& region) {
  const auto others = static_cast<uint8_t>(~region.order);
  const int bytes = region.rowStride;
  for (int y = 0; y < region.height; ++y) {
    auto* const row = reinterpret_cast<uint8_t*>(RowAddress(region, y));
    for (int x = 0; x < bytes; ++x) row[x] &= others;
  }
}

}  // namespace

Pipeline::Pipeline(kvxRenderer& renderer, size_t firstStale)
    : renderer_(renderer),
      working_(renderer.controls_),
      buffers_(renderer.buffers_),
      names_(renderer.buffers_.names),
      firstStale_(firstStale),
      mergedBefore_(renderer.merged_),
      proxy_(working_.ProxyStep()),
      hasBacking_(working_.HasBacking()) {
  std::copy_n(working_.GetBlock(), KEL_CONTROLS, block_.begin());
  // Without a plate the shot would be its own reference, and all of it backing.
  if (!buffers_.Full(kCleanPlate)) controls_.SetCleanPlate(0);
  ScaleKernels(controls_, renderer.width_, proxy_);
  SyncVerticalKernels(controls_);

  const auto shown = [&](int buffer) {
    return renderer.ResolveBufferIndex(
        static_cast<size_t>(std::clamp<int>(buffer, 0, kBuffers - 1)));
  };
  display_ = shown(controls_.GetCurrBuff());
  if (controls_.GetSplit()) display_ = std::max(display_, shown(controls_.GetCurrBuff2()));
  progressStep_ = ProgressStep(controls_, display_);
  matteOnly_ = !controls_.GetSplit() &&
               (display_ == kMainMatte || display_ == kCleanupMatte || display_ == kShadowedMatte);
  working_.SetMattePipe(matteOnly_);
}

void Pipeline::Run(const ProcessRects& rects, bool fillNoProcess) {
  static constexpr const char* kOffscreen[] = {"Top offscreen", "Left offscreen", "Right offscreen",
                                               "Bottom offscreen"};
  const kvxMessenger& window = renderer_.messenger_;
  if (fillNoProcess) FillNoProcessAreas(rects);
  if (firstStale_ == kBuffers) {
    LogPrintf("View Rectangle: nothing is dirty, will not re-render");
    SetView(rects.view);
    return;
  }

  LogPrintf("View Rectangle: %s is dirty, will re-render", names_.GetName(firstStale_));
  SetView(rects.view);
  KeyRect();
  window.Send("redraw");
  window.Send("update");
  renderer_.UpdateProgress("Processing", 100, 100);
  if (!controls_.GetGUI()) return;

  renderer_.muted_ = true;
  for (size_t i = 0; i < rects.offscreen.size() && !working_.GetAbort(); ++i) {
    if (!rects.offscreen[i].IsValid()) continue;
    LogPrintf("%s: %s is dirty, will re-render", kOffscreen[i], names_.GetName(firstStale_));
    buffers_.InvalidateFrom(firstStale_);
    if (wholeFrameCorrected_) Keep(kCorrectedForeground);
    SetView(rects.offscreen[i]);
    KeyRect();
    window.Send("update");
  }
  renderer_.muted_ = false;
  // After an abort the buffers are complete in only a part of the frame.
  if (working_.GetAbort()) buffers_.InvalidateFrom(firstStale_);
}

void Pipeline::RunClassicOutput(const ProcessRects& rects, size_t output) {
  const size_t wanted = static_cast<size_t>(controls_.GetOutBuff());
  const bool composite = wanted == kComposite && buffers_.Full(kBackground);
  for (const ImgRect& rect : rects.noProcess) {
    if (!rect.IsValid()) continue;
    SetView(rect);
    const KelImg& background = At(composite ? kBackground : kForeground);
    InBands(
        [=, isOpaque = composite || wanted == kMainMatte, to = At(output)](int first, int last) {
          const KelImg rows = RowsOf(to, first, last);
          kvxImgUtils::Clear(rows);
          if (composite) kvxImgUtils::Copy(RowsOf(background, first, last), rows);
          if (isOpaque) kvxImgUtils::SetOpaque(rows);
        });
  }
  SetView(rects.process);
  const ClassicImages images{.foreground = At(kForeground),
                             .cleanPlate = IfOn(controls_.GetCleanPlate(), kCleanPlate),
                             .background = IfOn(composite, kBackground),
                             .garbage = IfOn(controls_.GetGarbage(), kGarbageMatte),
                             .holdout = IfOn(controls_.GetHoldout(), kHoldoutMatte),
                             .matte = nullptr,
                             .output = At(output)};
  if (controls_.GetClassicShrink() || controls_.GetClassicBlur() || controls_.GetColorConform()) {
    LogPrintf("kvxMain::KelRender::calling classic render");
    ClassicRender(Context(), images);
  } else {
    LogPrintf("kvxMain::KelRender::calling classic fast render");
    ClassicFastRender(Context(), images);
  }
}

void Pipeline::SetView(const ImgRect& rect) {
  renderer_.workers_->Finish();
  rect_ = rect;
  buffers_.SetViewRect(rect, proxy_, controls_.GetInvertDisplay());
}

PassContext Pipeline::Context() const {
  const int top = controls_.GetInvertDisplay() ? renderer_.height_ - rect_.y1 : rect_.y0;
  return {.controls = controls_,
          .workers = *renderer_.workers_,
          .planes = renderer_.planes_,
          .width = At(kForeground).width,
          .height = At(kForeground).height,
          .maxValue = static_cast<int>(At(kForeground).maxValue),
          .left = rect_.x0 / proxy_,
          .top = top / proxy_,
          .frameWidth = renderer_.width_ / proxy_};
}

bool Pipeline::Begin(const char* logLine, const char* label) {
  LogPrintf("%s", logLine);
  progress_ += progressStep_;
  // With a window open, wait for the queued passes, so that the progress bar names the pass that is
  // running.
  if (renderer_.messenger_.HasWindow()) renderer_.workers_->Finish();
  renderer_.UpdateProgress(label, progress_, 100);
  if (working_.GetAbort()) finished_ = true;
  return !finished_;
}

void Pipeline::Complete(size_t slot) {
  buffers_.MarkComputed(slot);
  Keep(slot);
}

void Pipeline::Keep(size_t slot) {
  names_.SetValid(slot);
  if (proxy_ == 1) names_.SetFullResolution(slot);
  made_.set(slot);
  renderer_.NotePixelsChanged();
}

// Around the part that is keyed nothing of the shot remains: the mattes are clear, and the
// background is seen.
void Pipeline::FillNoProcessAreas(const ProcessRects& rects) {
  const bool window = controls_.GetGUI();
  for (size_t i = 0; i < rects.noProcess.size(); ++i) {
    const ImgRect& rect = rects.noProcess[i];
    if (!rect.IsValid()) continue;
    LogPrintf("filling noProcess rect [%d] (%d, %d) (%d, %d)", int(i), rect.x0, rect.y0, rect.x1,
              rect.y1);
    SetView(rect);
    const size_t matte = renderer_.ResolveBufferIndex(kMainMatte);
    const size_t processed = renderer_.ResolveBufferIndex(kMainForeground);
    LogPrintf("kvxRenderer::draw_garbage_area() setting matte");
    LogPrintf("kvxRenderer::draw_garbage_area() setting pfg (%d)", int(processed));
    // All stages, not only the last: which one is that may change without another call of this.
    for (size_t slot = kSubjectRegion; slot <= kShadowMatte; ++slot) {
      if (slot == kOverlay || slot == kComposite || !buffers_.IsOwn(slot)) continue;
      InBands(
          [to = At(slot)](int first, int last) { kvxImgUtils::Clear(RowsOf(to, first, last)); });
    }
    const auto showShot = [&](size_t slot) {
      InBands([shot = At(kForeground), to = At(slot)](int first, int last) {
        kvxImgUtils::Copy(RowsOf(shot, first, last), RowsOf(to, first, last));
      });
    };
    if (window) showShot(kOverlay);
    // Compression is corrected in the whole frame, red only where it is keyed.
    if (window && controls_.GetRedCorrect() && !controls_.GetCompressionCorrection())
      showShot(kCorrectedForeground);
    if (window || display_ == kComposite) ComposeBackground(processed, matte);
  }
}

void Pipeline::KeyRect() {
  made_.reset();
  finished_ = !hasBacking_;
  if (display_ == kForeground) {
    LogPrintf("......................skipping all processes");
    finished_ = true;
  }
  if (controls_.IsClassic() && !finished_) {
    PullClassicMatte();
  } else {
    CorrectForeground();
    FindRegions();
    MakeReference();
    PullMatte();
    FinishForeground();
    MergeMattes();
  }
  if (display_ == kComposite || display_ == kSnapshot) Composite();
  // Without a window the output is written in the same go.
  if (controls_.GetGUI()) renderer_.workers_->Finish();
  if (made_.any()) working_.SetUpdateThumbs(1);
}

void Pipeline::CorrectForeground() {
  if (controls_.GetRedCorrect() && Needs(kSubjectRegion) &&
      Begin("Computing Subject Region", "SubjectRegion")) {
    ComputeSubjectRegion(Context(), At(kForeground), At(kSubjectRegion));
    Complete(kSubjectRegion);
  }

  if (controls_.GetCompressionCorrection() && Needs(kCorrectedForeground) &&
      Begin("Computing Compression Corrected FG", "CompressionCorrection")) {
    // Samples are shared in places that only the whole frame tells.
    PassContext whole = Context();
    whole.width = renderer_.width_;
    whole.height = renderer_.height_;
    const std::array<int32_t, KEL_CONTROLS> before = block_;
    CorrectCompression(whole, controls_, *buffers_.Full(kForeground),
                       *buffers_.Full(kCorrectedForeground));
    Complete(kCorrectedForeground);
    if (controls_.GetCleanPlate() && buffers_.Full(kCleanPlate)) {
      CorrectCompression(whole, controls_, *buffers_.Full(kCleanPlate),
                         *buffers_.Full(kCorrectedCleanPlate));
      Keep(kCorrectedCleanPlate);
    }
    wholeFrameCorrected_ = true;
    // What it found out about the picture is no change that asks for another render.
    for (size_t i = 0; i < block_.size(); ++i) {
      if (block_[i] != before[i]) working_.GetBlock()[i] = renderer_.previousBlock_[i] = block_[i];
    }
  }

  if (controls_.GetRedCorrect() && Needs(kCorrectedForeground) &&
      Begin("Computing Red Corrected FG", "RedCorrect")) {
    RedCorrectFG(Context(), At(kForeground), At(kSubjectRegion), At(kCorrectedForeground));
    Complete(kCorrectedForeground);
  }
  // It is a later buffer than the foreground, but made before.
  if (made_[kSubjectRegion]) Keep(kSubjectRegion);
  FinishAt(kCorrectedForeground);
}

void Pipeline::FindRegions() {
  if (!buffers_.Full(kClearRegion)) return;
  // Without the screen correction the clear region serves the overlay only, and is cleared after
  // it.
  const bool screenCorrect = controls_.GetScreenCorrect();
  const bool hasOverlay = renderer_.messenger_.HasWindow() && controls_.GetGUI();
  const bool overlayStale = hasOverlay && Needs(kOverlay);
  const bool wanted = screenCorrect || controls_.GetUpdateThumbs() || overlayStale;
  if (overlayStale && !screenCorrect) names_.Invalidate(kClearRegion);
  const auto clear = [&] {
    LogPrintf("Clearing overlay");
    ClearBitPlane(*buffers_.Full(kClearRegion));
  };
  if (!wanted) clear();
  if (Needs(kClearRegion) && wanted && Begin("Computing Clear Region", "PrelimMatte")) {
    ComputeClearRegion(Context(), At(CorrectedForeground()),
                       IfOn(controls_.GetCleanPlate(), CorrectedCleanPlate()),
                       IfOn(controls_.GetHoldout(), kHoldoutMatte), At(kClearRegion),
                       At(kCrudeMatte));
    Complete(kClearRegion);
    Keep(kCrudeMatte);
  }
  if (hasOverlay && Needs(kOverlay) && Begin("Rendering Foreground Overlay", "RenderOverlay")) {
    const size_t region =
        controls_.GetOverlayMode() == kSubjectOverlay ? kSubjectRegion : kClearRegion;
    RenderForegroundOverlay(Context(), At(kForeground), IfOn(controls_.GetGarbage(), kGarbageMatte),
                            At(region), At(kOverlay));
    Keep(kOverlay);
  }
  if (wanted && !screenCorrect) clear();
  FinishAt(kOverlay);
}

void Pipeline::MakeReference() {
  if (!controls_.GetScreenCorrect()) return;
  const KelImg* const cleanPlate = IfOn(controls_.GetCleanPlate(), CorrectedCleanPlate());
  const bool needsDetail = cleanPlate && Needs(kCleanPlateReference);
  // The clean plate's detail goes into a fresh reference, once.
  if ((Needs(kReference) || needsDetail) && Begin("Computing KVX_BG_REF", "Interpolate")) {
    InterpolateBGRef(Context(), At(CorrectedForeground()), At(kClearRegion), At(kDistance),
                     At(kReference));
    ComputeShadowChannel(Context(), At(kReference), At(kShadowChannel));
    Complete(kReference);
    Complete(kShadowChannel);
  }
  FinishAt(kReference);
  if (cleanPlate && Needs(kCleanPlateReference) &&
      Begin("Computing KVX_FINAL_BG_REF", "ClearFrame")) {
    InterpolateBGRef(Context(), *cleanPlate, At(kClearRegion), At(kDistance),
                     At(kCleanPlateReference));
    FinalBGRef(Context(), *cleanPlate, At(kCleanPlateReference), At(kReference),
               At(kShadowChannel));
    Complete(kCleanPlateReference);
  }
  FinishAt(kShadowChannel);
}

void Pipeline::PullMatte() {
  size_t reference = kForeground;
  if (names_.IsValid(kReference)) {
    reference = kReference;
  } else if (buffers_.Full(kCleanPlate)) {
    reference = CorrectedCleanPlate();
  }
  LogPrintf("Ref buffer is %s", names_.GetName(reference));

  const bool stale = Needs(kMainMatte) || (!matteOnly_ && Needs(kMainForeground));
  if (stale && Begin("Computing Matte and PFG", "MainMatte")) {
    const KelImg& foreground = At(CorrectedForeground());
    const KelImg* const clear = IfOn(controls_.GetScreenCorrect(), kClearRegion);
    if (controls_.GetAlgorithm() == kSoftEdgeAlgorithm) {
      ComputeDerivativeMatte(Context(), foreground, At(reference), clear,
                             {.opaque = At(kOpaqueRegion),
                              .backing = At(kBackingRegion),
                              .between = At(kBetweenRegion),
                              .distance = At(kDistance)},
                             At(kMainForeground), At(kMainMatte));
    } else {
      ComputeMatteAndPFG(Context(), foreground, At(reference), clear, At(kMainForeground),
                         At(kMainMatte));
    }
    Complete(kMainMatte);
    if (controls_.GetRedCorrect())
      TransparencyBalance(Context(), At(kMainMatte), At(kMainForeground));
    if (!matteOnly_) Keep(kMainForeground);
  }
  FinishAt(kMainMatte);
  FinishAt(kMainForeground);
}

void Pipeline::FinishForeground() {
  const KelImg* const clear = IfOn(controls_.GetScreenCorrect(), kClearRegion);
  if (!matteOnly_ && controls_.GetFlare() && Needs(kFlareForeground) &&
      Begin("Computing Flare Corrected PFG", "Spill")) {
    FlareCorrectPass(Context(), At(kMainForeground), At(kMainMatte), clear, At(kFlareForeground));
    Complete(kFlareForeground);
  }
  FinishAt(kFlareForeground);

  if (!matteOnly_ && controls_.GetColorConform() && Needs(kConformForeground) &&
      Begin("Computing Color Conformed PFG", "ColorCorrect")) {
    ColorConformPass(Context(), At(NewestForeground(kConformForeground)), At(kMainMatte),
                     At(kConformForeground));
    Complete(kConformForeground);
  }
  FinishAt(kConformForeground);

  if (controls_.GetCleanup() &&
      (Needs(kCleanupMatte) || (!matteOnly_ && Needs(kCleanupForeground))) &&
      Begin("Computing Cleanup Matte and PFG", "CleanUp")) {
    CleanupPass(Context(), At(NewestForeground(kCleanupForeground)), At(kMainMatte),
                At(kCleanupForeground), At(kCleanupMatte));
    Complete(kCleanupMatte);
    if (!matteOnly_) Keep(kCleanupForeground);
  }
  FinishAt(kCleanupMatte);
  FinishAt(kCleanupForeground);

  if (controls_.GetScreenCorrect() && controls_.GetShadow() &&
      (Needs(kShadowedMatte) || (!matteOnly_ && Needs(kShadowForeground))) &&
      Begin("Computing Shadow Enhanced Matte and PFG", "ShadowFilter")) {
    const size_t matte = names_.IsValid(kCleanupMatte) ? kCleanupMatte : kMainMatte;
    ShadowPass(Context(), At(NewestForeground(kShadowForeground)), At(matte), At(kShadowChannel),
               At(kShadowForeground), At(kShadowedMatte), At(kShadowMatte));
    Complete(kShadowedMatte);
    Keep(kShadowMatte);
    if (!matteOnly_) Keep(kShadowForeground);
  }
  FinishAt(kShadowedMatte);
  FinishAt(kShadowForeground);
}

void Pipeline::PullClassicMatte() {
  if (firstStale_ <= kConformForeground && Begin("Computing Classic Matte", "LinearMatte")) {
    const ClassicImages images{.foreground = At(kForeground),
                               .cleanPlate = IfOn(controls_.GetCleanPlate(), kCleanPlate),
                               .background = nullptr,
                               .garbage = IfOn(controls_.GetGarbage(), kGarbageMatte),
                               .holdout = IfOn(controls_.GetHoldout(), kHoldoutMatte),
                               .matte = &At(kMainMatte),
                               .output = At(kFlareForeground)};
    const bool fast = !controls_.GetClassicShrink() && !controls_.GetClassicBlur() &&
                      !controls_.GetColorConform();
    (fast ? ClassicFastRender : ClassicRender)(Context(), images);
    Complete(kMainMatte);
    Keep(kFlareForeground);
  }
}

// Garbage and holdout matte go into the newest matte and processed foreground, in place and once:
// when these were made, or when later stages that had taken them were switched off.
void Pipeline::MergeMattes() {
  const size_t matte = renderer_.NewestMatte(controls_);
  const size_t processed = renderer_.NewestProcessed(controls_);
  const auto lacksThem = [&](size_t slot) {
    return made_[slot] || (names_.IsValid(slot) && !mergedBefore_[slot]);
  };
  const bool newMatte = lacksThem(matte), newForeground = lacksThem(processed);
  if (!newMatte && !newForeground) return;

  if (const KelImg* garbage = IfOn(controls_.GetGarbage(), kGarbageMatte)) {
    LogPrintf("merging %s and garbage matte, blanking %s", names_.GetName(matte),
              names_.GetName(processed));
    renderer_.UpdateProgress("GarbageMatte", progress_ += progressStep_, 100);
    for (const size_t slot : {matte, processed}) {
      if (!lacksThem(slot)) continue;
      InBands([keep = *garbage, image = At(slot)](int first, int last) {
        kvxImgUtils::ApplyGarbage(RowsOf(keep, first, last), RowsOf(image, first, last));
      });
    }
    renderer_.merged_.set(matte).set(processed);
  }
  if (const KelImg* holdout = IfOn(controls_.GetHoldout(), kHoldoutMatte)) {
    LogPrintf("Computing Holdout area for %s and %s", names_.GetName(processed),
              names_.GetName(matte));
    renderer_.UpdateProgress("HoldoutMatte", progress_ += progressStep_, 100);
    InBands([=, hold = *holdout, foreground = At(CorrectedForeground()), colors = At(processed),
             opacity = At(matte)](int first, int last) {
      kvxImgUtils::ApplyHoldout(RowsOf(foreground, first, last), RowsOf(hold, first, last),
                                newMatte, RowsOf(colors, first, last),
                                RowsOf(opacity, first, last));
    });
    renderer_.merged_.set(matte).set(processed);
  }
}

void Pipeline::Composite() {
  if (!controls_.GetComposite() || !Needs(kComposite) || !Begin("Compositing", "Composite")) return;
  const size_t matte = renderer_.NewestMatte(controls_);
  const size_t processed = renderer_.NewestProcessed(controls_);
  LogPrintf("kvxRenderer::process: composite using %s and %s", names_.GetName(processed),
            names_.GetName(matte));
  if (ComposeBackground(processed, matte)) Keep(kComposite);
}

bool Pipeline::ComposeBackground(size_t processed, size_t matte) {
  const PassContext pass = Context();
  switch (controls_.GetBGMode()) {
    case kOverSolidColor:
      CompositeSolid(pass, At(processed), At(matte), At(kComposite));
      return true;
    case kOverImage:
      if (const KelImg* background = buffers_.View(kBackground)) {
        CompositeBackground(pass, At(processed), At(matte), *background, At(kComposite));
        return true;
      }
      [[fallthrough]];
    case kOverChecker:
      CompositeChecker(pass, At(processed), At(matte), At(kComposite));
      return true;
    case kOverRamp:
      CompositeRamp(pass, At(processed), At(matte), At(kComposite));
      return true;
    default:
      return false;
  }
}

size_t Pipeline::CorrectedForeground() const {
  return names_.IsValid(kCorrectedForeground) ? kCorrectedForeground : kForeground;
}

size_t Pipeline::CorrectedCleanPlate() const {
  return names_.IsValid(kCorrectedCleanPlate) ? kCorrectedCleanPlate : kCleanPlate;
}

// The processed foreground that the pass for `slot` starts from.
size_t Pipeline::NewestForeground(size_t slot) const {
  for (const size_t earlier : {kCleanupForeground, kConformForeground, kFlareForeground})
    if (earlier < slot && names_.IsValid(earlier)) return earlier;
  return kMainForeground;
}

}  // namespace kvx
