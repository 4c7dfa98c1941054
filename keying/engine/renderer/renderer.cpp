#include "renderer.h"

#include <cmath>
#include <utility>

#include "control_text.h"
#include "log.h"
#include "pass_table.h"

namespace kvx {
namespace {

int FullScale(const KelImg& foreground) { return foreground.type == KEL_8_BIT ? 255 : 65535; }

// Whether the host decides what is in a slot.
bool IsHostSlot(size_t slot) {
  return slot <= kHoldoutMatte || slot == kOutput || slot == kAuxiliaryDisplay;
}

// Whether the same buffers serve both foregrounds.
bool AreAlike(const KelImg& a, const KelImg& b) {
  return a.width == b.width && a.height == b.height && a.type == b.type && a.order == b.order;
}

}  // namespace

kvxRenderer::kvxRenderer(ControlTable& controls, KelImg** images, ScriptHost* window)
    : controls_(controls),
      images_(images),
      messenger_(window),
      buffers_(images),
      history_(controls.GetBlock()) {
  std::copy_n(controls.GetBlock(), KEL_CONTROLS, renderedBlock_.begin());
}

kvxRenderer::~kvxRenderer() {
  LogPrintf("destroying buffers...");
  for (size_t slot = 0; slot < kBuffers; ++slot) buffers_.Destroy(slot);
  // The sample points they count go with the renderer.
  controls_.SetRotoYesPoints(0);
  controls_.SetRotoNoPoints(0);
  controls_.SetFlareYesPoints(0);
  controls_.SetFlareNoPoints(0);
  ReturnSample();
  LogPrintf("exiting  destructor");
}

bool kvxRenderer::Take(const KelImg* image, size_t slot) {
  if (!image || !IsHostSlot(slot) || !IsImage(*image)) return false;
  LogPrintf("loading %s", buffers_.names.GetName(slot));
  buffers_.Adopt(slot, *image);
  buffers_.names.SetValid(slot);
  NotePixelsChanged();
  return true;
}

void kvxRenderer::LoadInput(const KelImg* image, size_t slot) {
  if (!Take(image, slot) || slot != kForeground) return;
  ReturnSample();
  if (given_.data && !AreAlike(given_, *image)) {
    // Buffers that were made for the one before don't fit.
    for (size_t i = kCorrectedForeground; i < kBuffers; ++i)
      if (!IsHostSlot(i)) buffers_.Destroy(i);
  }
  given_ = *image;
  width_ = image->width;
  height_ = image->height;
  planes_.SetSize(width_, height_);
  if (!controls_.HasBacking()) {
    StartShot(*image);
  } else {
    ContinueShot();
  }
  // Recorded in the history, so that undo doesn't bring back the controls of the previous shot.
  RecordChanges();
  if (KeepsStages()) PrepareInputs();
}

int kvxRenderer::ChangeFrame(int offset) {
  if (!hostCallbacks.changeFrame) return 1;
  // The host is to find its own images in the array, not what was made of them.
  for (size_t slot = 0; slot < kBuffers; ++slot)
    if (IsHostSlot(slot)) buffers_.Destroy(slot);
  const int answer = hostCallbacks.changeFrame(images_, offset);
  for (size_t slot = kBuffers; slot-- > 0;) {
    const KelImg* const image = images_[slot];
    // A frame like the others is no reason to change settings.
    if (slot == kForeground && image && !AreAlike(given_, *image)) {
      LoadInput(image, slot);
    } else {
      Take(image, slot);
    }
  }
  PrepareInputs();
  InvalidateAll();
  return answer;
}

int kvxRenderer::ImportInput(KelLoadImageFn load, const char* path, size_t slot) {
  // The host is to find its own image in the array, not a converted copy.
  buffers_.Destroy(slot);
  const int answer = load(images_, path);
  Take(images_[slot], slot);
  PrepareInputs();
  if (answer == 0) InvalidateAll();
  return answer;
}

bool kvxRenderer::TakeSnapshot(size_t slot) {
  const KelImg* const source = buffers_.Full(slot);
  const KelImg* const snapshot = buffers_.Full(kSnapshot);
  if (!source || !snapshot || source->width < width_ || source->height < height_) return false;
  kvxImgUtils::Copy(*source, *snapshot);
  buffers_.names.SetValid(kSnapshot);
  NotePixelsChanged();
  return true;
}

uint64_t kvxRenderer::PixelRevision(const ImgRect& part) const {
  const bool inView = kvxImgUtils::Intersect(part, rects_.process).Inside(rects_.view);
  return inView ? revision_ : revision_ + offscreenRevision_;
}

// Settings for a shot that nobody has worked on.
void kvxRenderer::StartShot(const KelImg& foreground) {
  const int kernel = std::max(width_, height_) / 256;
  const int full = FullScale(foreground), half = full / 2;
  controls_.SetOuterShrink(kernel);
  controls_.SetInnerShrink(kernel);
  if (controls_.GetGUI()) controls_.SetCurrBuff(kForeground);  // there is nothing else yet
  ResetCrop();
  controls_.FitPixelValues(full);
  controls_.SetPixelOrder(foreground.order);
  controls_.SetKernelRadius(2);
  messenger_.Send("sync_auto_KernelRadius %d", std::max(2, kernel));
  controls_.SetReferenceWidth(width_ * 1000);
  controls_.SetReferenceHeight(height_ * 1000);
  messenger_.Send("helpabout_proc");
  messenger_.Send("kvx_load_prefs [getPrefsPath]/interface.prefs");
  controls_.SetRaw(Control::SolidBGColor, controls_.Storable({half, half, half}));
  controls_.SetReflectedRaw(half, half, half);
  controls_.SetClassicReflectedRaw(half, half, half);
  controls_.SetClassicAutoDensityColorRaw(full, full, full);
  controls_.SetShadowHiRaw(full);
  controls_.SetBackingColorRaw(-1, -1, -1);
}

// A frame of a shot that has been set up.
void kvxRenderer::ContinueShot() {
  messenger_.Send("init_slider_ticks");
  FitControls();
  messenger_.Send("relabel");
}

void kvxRenderer::FitControls() {
  const int full = FullScale(*buffers_.Full(kForeground)), old = controls_.GetPixMax();
  LogPrintf("Foreground: max pixel = %f, controls PixMax = %d", double(full), old);
  if (controls_.GetCropRightPer10K() == 0 && controls_.GetCropBottomPer10K() == 0) {
    // Nobody has set a crop in controls fresh from the factory.
    ResetCrop();
  } else {
    controls_.SetCropLeftFromDouble(controls_.GetCropLeftPer10K() / 10000.0 * width_);
    controls_.SetCropTopFromDouble(controls_.GetCropTopPer10K() / 10000.0 * height_);
    controls_.SetCropRightFromDouble(controls_.GetCropRightPer10K() / 10000.0 * width_);
    controls_.SetCropBottomFromDouble(controls_.GetCropBottomPer10K() / 10000.0 * height_);
  }
  // The window draws the sample dot where it lies in this frame.
  if (controls_.GetGUI()) {
    sampleIsFitted_ = true;
    ScaleSample(true);
  }

  LogPrintf("old max pix value: %d ", old);
  LogPrintf("new max pix value: %d ", full);
  if (old <= 0) LogPrintf("invalid max pix value: %d ", old);
  controls_.FitPixelValues(full);
}

void kvxRenderer::ReturnSample() {
  if (std::exchange(sampleIsFitted_, false)) ScaleSample(false);
}

// From the frame that the settings were made for to the present one, or back.
void kvxRenderer::ScaleSample(bool toPresent) {
  const auto scaled = [&](int32_t at, int32_t referenceInThousandths, int size) {
    const double reference = referenceInThousandths / 1000.0;
    if (reference <= 0 || size <= 0) return at;
    return ToInt(std::round(toPresent ? at * size / reference : at * reference / size));
  };
  controls_.SetSampleX(scaled(controls_.GetSampleX(), controls_.GetReferenceWidth(), width_));
  controls_.SetSampleY(scaled(controls_.GetSampleY(), controls_.GetReferenceHeight(), height_));
}

void kvxRenderer::ResetCrop() {
  controls_.SetCropLeft(-1);
  controls_.SetCropTop(-1);
  controls_.SetCropRight(width_);
  controls_.SetCropBottom(height_);
  controls_.SetCropLeftPer10KFromDouble(-10000.0 / width_);
  controls_.SetCropTopPer10KFromDouble(-10000.0 / height_);
  controls_.SetCropRightPer10K(10000);
  controls_.SetCropBottomPer10K(10000);
}

void kvxRenderer::Record(Control control) {
  const ControlInfo& info = InfoOf(control);
  for (int i = 0; i < info.count; ++i)
    history_.AddChange(info.entries[i], controls_.GetValue(info.entries[i]));
}

void kvxRenderer::RecordChanges() {
  ControlBlock changed;
  std::copy_n(controls_.GetBlock(), KEL_CONTROLS, changed);
  // A shadow that waits for the screen correction is on: the next render of the step has it wait again.
  if (controls_.GetShadowResume()) changed[static_cast<size_t>(Control::Shadow)] = 1;
  history_.AddChanges(changed);
}

size_t kvxRenderer::MatteBufferIndex() const { return NewestStage(&Pass::matte, controls_); }

size_t kvxRenderer::ForegroundBufferIndex() const {
  return NewestStage(&Pass::processed, controls_);
}

size_t kvxRenderer::NewestStage(Buffer Pass::*stage, const ControlTable& controls,
                                const Pass* end) const {
  return LastStage(stage, controls.IsClassic(), end,
                   [&](const Pass& pass) { return buffers_.names.IsValid(pass.*stage); });
}

size_t kvxRenderer::ResolveBufferIndex(size_t slot) const {
  for (const auto stage : {&Pass::matte, &Pass::processed}) {
    const auto isStage = [&](const Pass& pass) { return slot && pass.*stage == slot; };
    if (!std::ranges::any_of(Passes(), isStage)) continue;
    return LastStage(stage, controls_.IsClassic(), nullptr,
                     [&](const Pass& pass) { return pass.isOn(controls_); });
  }
  return slot;
}

std::array<size_t, 2> kvxRenderer::ShownBuffers() const {
  const auto shown = [&](int buffer) {
    return ResolveBufferIndex(static_cast<size_t>(std::clamp<int>(buffer, 0, kBuffers - 1)));
  };
  const size_t current = shown(rendered_.GetCurrBuff());
  if (rendered_.GetSplit()) return {current, shown(rendered_.GetCurrBuff2())};
  return {current, rendered_.GetOutlineView() ? shown(kMainMatte) : current};
}

bool kvxRenderer::ShowsOnlyMatte() const {
  const size_t shown = ShownBuffers()[0];
  return !rendered_.GetSplit() && shown != kForeground &&
         std::ranges::any_of(Passes(), [&](const Pass& pass) { return pass.matte == shown; });
}

void kvxRenderer::UpdateProgress(const char* label, int part, int whole) const {
  if (!muted_) messenger_.Send("update_progress {%s} %d\n", label, ToInt(100.0 / whole * part));
}

}  // namespace kvx
