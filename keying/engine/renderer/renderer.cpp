#include "renderer.h"

#include <cmath>
#include <optional>
#include <utility>

#include "control_text.h"
#include "log.h"
#include "pass_table.h"

namespace kvx {
namespace {

int FullScale(const KelImg& foreground) { return foreground.type == KEL_8_BIT ? 255 : 65535; }

// Whether the host decides what is in a slot.
bool IsHostSlot(size_t slot) { return kBufferList[slot].shape == BufferShape::Host; }

// The bit of InputFlagBits for the alpha of a matte; 0 for other slots.
int AlphaFlagOf(size_t slot) {
  return slot == kGarbageMatte ? kGarbageAlpha : slot == kHoldoutMatte ? kHoldoutAlpha : 0;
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
  // These controls count sample points, which go with the renderer.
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
  KelImg taken = *image;
  if (const int alphaFlag = AlphaFlagOf(slot); alphaFlag && taken.channels == 4) {
    const int flags = controls_.GetInputFlagBits();
    if (!kvxImgUtils::IsOpaque(taken)) {
      controls_.SetInputFlagBits(flags | alphaFlag);
    } else if (!(flags & alphaFlag) || kvxImgUtils::IsGrayMatte(taken)) {
      // The host may have put another matte in the place of one with an alpha.
      controls_.SetInputFlagBits(flags & ~alphaFlag);
      taken.order |= kGrayIsAlpha;
    }
  }
  buffers_.Adopt(slot, taken);
  buffers_.names.SetValid(slot);
  NotePixelsChanged();
  return true;
}

void kvxRenderer::LoadInput(const KelImg* image, size_t slot) {
  if (!Take(image, slot) || slot != kForeground) return;
  ReturnSample();
  if (given_.data && !AreAlike(given_, *image)) {
    // Buffers that were made for the previous foreground don't fit.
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
  controls_.SetInputFlagBits(controls_.GetInputFlagBits() & ~AlphaFlagOf(slot));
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

// Gives starting values that fit the shot to the controls that nobody has set. Called for each
// frame until the backing is known.
void kvxRenderer::StartShot(const KelImg& foreground) {
  if (controls_.GetGUI()) controls_.SetCurrBuff(kForeground);  // there is nothing else yet
  FitCrop();
  controls_.FitPixelValues(FullScale(foreground));
  controls_.SetPixelOrder(foreground.order);
  const auto before = controls_.StartingValues();
  // Kernels are for the largest frame that was shown: a thumbnail may come before the shot, or after it.
  if (controls_.GetReferenceWidth() < width_ * 1000) {
    controls_.SetReferenceWidth(width_ * 1000);
    controls_.SetReferenceHeight(height_ * 1000);
  }
  const auto starting = controls_.StartingValues();
  for (size_t i = 0; i < starting.size(); ++i) {
    const auto& [control, value] = starting[i];
    const Triple present = controls_.GetRaw(control);
    if (present == before[i].second ||
        present == controls_.FactorySetting(control, controls_.GetColorIndex()))
      controls_.SetRaw(control, value);
  }
  messenger_.Send("sync_auto_KernelRadius %d", std::max(2, starting[0].second[0]));
  messenger_.Send("helpabout_proc");
  messenger_.Send("kvx_load_prefs [getPrefsPath]/interface.prefs");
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
  FitCrop();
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

// Converts the sampled place from the frame that the settings were made for to the present one, or
// back.
void kvxRenderer::ScaleSample(bool toPresent) {
  const auto scaled = [&](int32_t at, int32_t referenceInThousandths, int size) {
    const double reference = referenceInThousandths / 1000.0;
    if (reference <= 0 || size <= 0) return at;
    return ToInt(std::round(toPresent ? at * size / reference : at * reference / size));
  };
  controls_.SetSampleX(scaled(controls_.GetSampleX(), controls_.GetReferenceWidth(), width_));
  controls_.SetSampleY(scaled(controls_.GetSampleY(), controls_.GetReferenceHeight(), height_));
}

// Finds the pixels of the crop. A side that isn't cropped lies at the edge of the frame: the left and
// the upper one just outside, where the window can show its guide. A right or lower side of 0, as in
// the blocks and files of older releases, has not been cropped either.
void kvxRenderer::FitCrop() {
  constexpr int kWhole = 10000;
  const auto first = [](int share, int size) {
    return share <= 0 ? -1 : ToInt(double(share) / kWhole * size);
  };
  const auto last = [](int share, int size) {
    return share <= 0 || share >= kWhole ? size : ToInt(double(share) / kWhole * size);
  };
  controls_.SetCropLeft(first(controls_.GetCropLeftPer10K(), width_));
  controls_.SetCropTop(first(controls_.GetCropTopPer10K(), height_));
  controls_.SetCropRight(last(controls_.GetCropRightPer10K(), width_));
  controls_.SetCropBottom(last(controls_.GetCropBottomPer10K(), height_));
}

void kvxRenderer::ResetCrop() {
  for (const Control side : {Control::CropLeftPer10K, Control::CropTopPer10K,
                             Control::CropRightPer10K, Control::CropBottomPer10K})
    controls_.Reset(side);
  FitCrop();
}

void kvxRenderer::Record(Control control) {
  const ControlInfo& info = InfoOf(control);
  for (int i = 0; i < info.count; ++i)
    history_.AddChange(info.entries[i], controls_.GetValue(info.entries[i]));
}

void kvxRenderer::RecordChanges() {
  ControlBlock changed;
  std::copy_n(controls_.GetBlock(), KEL_CONTROLS, changed);
  ControlTable(changed).ResumeShadow();  // the next render of the step suspends it again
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
