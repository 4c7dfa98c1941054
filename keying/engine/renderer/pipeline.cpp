#include "pipeline.h"

#include <algorithm>
#include <cmath>

#include "log.h"
#include "passes.h"

namespace kvx {
namespace {

// Kernels are set for the frame size of the shot's set-up and for full resolution.
void ScaleKernels(ControlTable& controls, int width, int proxy) {
  const int reference = controls.GetReferenceWidth() / 1000;
  const double scale = (reference > 0 ? double(width) / reference : 1.0) / proxy;
  if (scale == 1) return;
  for (const ControlInfo& info : AllControls()) {
    if (info.unit != ControlUnit::Kernel) continue;
    controls.SetRaw(info.Id(), {ToInt(std::round(controls.GetRaw(info.Id())[0] * scale))});
  }
}

// One control serves both directions.
void SyncVerticalKernels(ControlTable& controls) {
  controls.SetKernelHeightRaw(controls.GetKernelRadiusRaw());
  controls.SetCUShrinkVRaw(controls.GetCUShrinkRaw());
  controls.SetCUBlurVRaw(controls.GetCUBlurRaw());
  controls.SetShadowBlurVRaw(controls.GetShadowBlurRaw());
}

}  // namespace

Pipeline::Pipeline(kvxRenderer& renderer, size_t firstStale)
    : renderer_(renderer),
      working_(renderer.controls_),
      buffers_(renderer.buffers_),
      names_(renderer.buffers_.names),
      block_(renderer.renderedBlock_),
      firstStale_(firstStale),
      mergedBefore_(renderer.merged_),
      proxy_(renderer.rendered_.ProxyStep()),
      hasBacking_(working_.HasBacking()),
      shown_(renderer.ShownBuffers()),
      showsComposite_(IsShown(kComposite) || IsShown(kSnapshot)),
      matteOnly_(renderer.ShowsOnlyMatte()) {
  // Without a plate the shot would be its own reference, and all of it backing.
  if (!buffers_.Full(kCleanPlate)) controls_.SetCleanPlate(0);
  ScaleKernels(controls_, renderer.width_, proxy_);
  SyncVerticalKernels(controls_);
  last_ = LastWanted();
  progressStep_ = ProgressStep();
}

// The last pass that makes something on display; null when something is that comes after them all.
const Pass* Pipeline::LastWanted() const {
  const Pass* last = nullptr;
  for (const size_t slot : shown_) {
    const Pass* maker = nullptr;
    for (const Pass& pass : Passes())
      if (pass.isClassic == controls_.IsClassic() && pass.Writes(slot)) maker = &pass;
    if (!maker && slot != kForeground) return nullptr;
    last = std::max(last, maker);
  }
  return last;
}

// The percentage of the progress bar for each step. The last step begins before the end of the bar.
int Pipeline::ProgressStep() const {
  int steps = 2 + (controls_.GetGarbage() != 0) + (controls_.GetHoldout() != 0);
  for (const Pass& pass : Passes()) {
    steps += pass.IsUsed(controls_);
    if (&pass == last_) break;
  }
  return 100 / steps;
}

void Pipeline::Run(const ProcessRects& rects, bool fillNoProcess) {
  static constexpr const char* kOffscreen[] = {"Top offscreen", "Left offscreen", "Right offscreen",
                                               "Bottom offscreen"};
  const kvxMessenger& window = renderer_.messenger_;
  if (fillNoProcess) FillNoProcessAreas(rects);
  if (firstStale_ == kNoPlace) {
    LogPrintf("View Rectangle: nothing is dirty, will not re-render");
    SetView(rects.view);
    return;
  }

  const char* const stale = names_.GetName(BufferMadeAt(firstStale_));
  LogPrintf("View Rectangle: %s is dirty, will re-render", stale);
  SetView(rects.view);
  KeyRect();
  // A picture without its clean-up is made only for a mouse tool to read. In the window it would flash up.
  if (renderer_.goal_ != RenderGoal::Uncleaned) window.Send("redraw");
  window.Send("update");
  renderer_.UpdateProgress("Processing", 100, 100);
  if (!controls_.GetGUI()) return;

  renderer_.muted_ = true;
  for (size_t i = 0; i < rects.offscreen.size() && !renderer_.IsAborted(); ++i) {
    if (!rects.offscreen[i].IsValid()) continue;
    LogPrintf("%s: %s is dirty, will re-render", kOffscreen[i], stale);
    InvalidateFrom(firstStale_);
    SetView(rects.offscreen[i]);
    KeyRect();
    window.Send("update");
  }
  renderer_.muted_ = false;
  // After an abort the buffers are complete in only a part of the frame.
  if (renderer_.IsAborted()) InvalidateFrom(firstStale_);
}

void Pipeline::RunClassicOutput(const ProcessRects& rects, size_t output) {
  const size_t wanted = static_cast<size_t>(controls_.GetOutBuff());
  const bool composite = wanted == kComposite && buffers_.Full(kBackground);
  for (const ImgRect& rect : rects.noProcess) {
    if (!rect.IsValid()) continue;
    SetView(rect);
    const KelImg& background = At(composite ? kBackground : kForeground);
    InBands([=, isOpaque = composite || wanted == kMainMatte || controls_.GetNoOutputMatte(),
             to = At(output)](int first, int last) {
      const KelImg rows = RowsOf(to, first, last);
      // The output may be the background's own image.
      if (composite) {
        kvxImgUtils::Copy(RowsOf(background, first, last), rows);
      } else {
        kvxImgUtils::Clear(rows);
      }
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
  ClassicRender(Context(), images);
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

bool Pipeline::Begin(const char* task, const char* label) {
  LogPrintf("%s", task);
  progress_ += progressStep_;
  // With a window open, wait for the queued passes, so that the progress bar names the pass that is
  // running.
  if (renderer_.messenger_.HasWindow()) renderer_.workers_->Finish();
  renderer_.UpdateProgress(label, progress_, 100);
  if (renderer_.IsAborted()) finished_ = true;
  return !finished_;
}

void Pipeline::Keep(size_t slot) {
  names_.SetValid(slot);
  if (proxy_ == 1) names_.SetFullResolution(slot);
  made_.set(slot);
  renderer_.NotePixelsChanged();
}

// Fills the areas around the part that is keyed. Nothing of the shot remains there: the mattes are
// clear, and the background is seen.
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
    // Clear all stages, not only the last one: another may become the last without another call.
    for (size_t slot = 0; slot < kBuffers; ++slot) {
      // These buffers show the shot or the background there.
      if (slot == kOverlay || slot == kComposite || slot == kCorrectedForeground ||
          slot == kCorrectedCleanPlate || slot == kSnapshot)
        continue;
      if (!HasMemory(slot) || !buffers_.IsOwn(slot)) continue;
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
    if (window && buffers_.Full(kCorrectedForeground) && !controls_.GetCompressionCorrection())
      showShot(kCorrectedForeground);
    if (window || showsComposite_) ComposeBackground(processed, matte);
  }
}

void Pipeline::KeyRect() {
  made_.reset();
  finished_ = !hasBacking_;
  if (shown_ == std::array<size_t, 2>{kForeground, kForeground}) {
    LogPrintf("......................skipping all processes");
    finished_ = true;
  }
  for (size_t place = 0; place < Passes().size(); ++place) {
    if (Passes()[place].IsUsed(controls_)) RunPass(place);
    if (&Passes()[place] == last_) finished_ = true;
  }
  if (!controls_.IsClassic()) MergeMattes();
  if (showsComposite_) Composite();
  // Without a window the loops stay deferred, so that the output is written together with them.
  if (controls_.GetGUI()) renderer_.workers_->Finish();
  if (made_.any()) working_.SetUpdateThumbs(1);
}

void Pipeline::RunPass(size_t place) {
  const Pass& pass = Passes()[place];
  const bool stale =
      IsStale(pass.image) || IsStale(pass.matte) || (!matteOnly_ && IsStale(pass.processed));
  if (finished_ || !stale || !Begin(pass.task, pass.label)) return;
  InvalidateFrom(place + 1);
  for (const size_t slot : {pass.image, pass.matte, matteOnly_ ? kForeground : pass.processed})
    if (slot != kForeground) Keep(slot);
  running_ = &pass;
  pass.run(*this);
}

void Pipeline::CorrectWholeFrame() {
  // Only the whole frame tells which pixels share a colour.
  PassContext whole = Context();
  whole.width = renderer_.width_;
  whole.height = renderer_.height_;
  const std::array<int32_t, KEL_CONTROLS> before = block_;
  CorrectCompression(whole, controls_, *Full(kForeground), *Full(kCorrectedForeground));
  if (controls_.GetCleanPlate()) {
    CorrectCompression(whole, controls_, *Full(kCleanPlate), *Full(kCorrectedCleanPlate));
    Keep(kCorrectedCleanPlate);
  }
  // The findings about the picture are no change that asks for another render.
  for (size_t i = 0; i < block_.size(); ++i) {
    if (block_[i] != before[i]) working_.GetBlock()[i] = renderer_.renderedBlock_[i] = block_[i];
  }
}

// Merges garbage and holdout matte into the newest matte and processed foreground, in place and
// only once: after these were made, or after later stages that had them merged in were switched
// off.
void Pipeline::MergeMattes() {
  const size_t matte = renderer_.NewestStage(&Pass::matte, controls_);
  const size_t processed = renderer_.NewestStage(&Pass::processed, controls_);
  const auto lacksThem = [&](size_t slot) {
    return made_[slot] || (names_.IsValid(slot) && !mergedBefore_[slot]);
  };
  if (!lacksThem(matte) && !lacksThem(processed)) return;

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
    InBands([hold = *holdout, foreground = Shot(), colors = At(processed), opacity = At(matte)](
                int first, int last) {
      kvxImgUtils::ApplyHoldout(RowsOf(foreground, first, last), RowsOf(hold, first, last),
                                RowsOf(colors, first, last), RowsOf(opacity, first, last));
    });
    renderer_.merged_.set(matte).set(processed);
  }
}

void Pipeline::Composite() {
  if (!controls_.GetComposite() || finished_ || !IsStale(kComposite) ||
      !Begin("Compositing", "Composite"))
    return;
  const size_t matte = renderer_.NewestStage(&Pass::matte, controls_);
  const size_t processed = renderer_.NewestStage(&Pass::processed, controls_);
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

const KelImg& Pipeline::Shot() const {
  return At(names_.IsValid(kCorrectedForeground) ? kCorrectedForeground : kForeground);
}

const KelImg* Pipeline::CleanPlate() const {
  return IfOn(controls_.GetCleanPlate(),
              names_.IsValid(kCorrectedCleanPlate) ? kCorrectedCleanPlate : kCleanPlate);
}

const KelImg* Pipeline::ClearRegion() const {
  return IfOn(controls_.GetScreenCorrect(), kClearRegion);
}

const KelImg& Pipeline::Reference() const {
  if (names_.IsValid(kReference)) return At(kReference);
  const KelImg* const plate = CleanPlate();
  return plate ? *plate : At(kForeground);
}

const KelImg& Pipeline::Matte() const {
  return At(renderer_.NewestStage(&Pass::matte, controls_, running_));
}

const KelImg& Pipeline::Processed() const {
  return At(renderer_.NewestStage(&Pass::processed, controls_, running_));
}

}  // namespace kvx
