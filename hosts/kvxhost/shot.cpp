#include "shot.h"

#include <algorithm>
#include <iterator>
#include <new>
#include <utility>

#include "settings.h"
#include "user_error.h"

namespace {

// The shot that the callbacks serve: the library hands them no pointer of the host.
Shot* theShot;

// Answers of the callbacks that load an image.
constexpr int kLoaded = 0, kUnreadable = -1, kWrongSize = -3;

template <int kSlot>
int LoadForLibrary(ImageSlotArray, const char* path) {
  try {
    theShot->Load(kSlot, path);
    return kLoaded;
  } catch (const UserError&) {
    return kWrongSize;
  } catch (const std::exception&) {
    return kUnreadable;
  }
}

int ChangeFrameForLibrary(ImageSlotArray, int offset) {
  try {
    theShot->Show(offset);
    return 0;
  } catch (const std::exception&) {
    return 1;
  }
}

void SetCallbacks(Shot& shot) {
  theShot = &shot;
  KelGlueVersionFunc([](int) { return "kvxhost"; });
  KelChangeFrameFunc(ChangeFrameForLibrary);
  KelGetCleanPlateFunc(LoadForLibrary<KEL_CLEAN_PLATE>);
  KelGetBackgroundFunc(LoadForLibrary<KEL_BACKGROUND>);
  KelGetGarbageFunc(LoadForLibrary<KEL_GARBAGE_MATTE>);
  KelGetHoldoutFunc(LoadForLibrary<KEL_HOLDOUT_MATTE>);
}

}  // namespace

std::string SizeOf(const Picture& picture) {
  return std::to_string(picture.width) + "x" + std::to_string(picture.height);
}

Shot::Shot(std::vector<std::string> frames) : frames_(std::move(frames)) {
  KelInitControls(controls);
  GoTo(0);
  SetCallbacks(*this);
}

void Shot::GoTo(size_t index) {
  Picture frame = ahead_.valid() && index == current_ + 1 ? ahead_.get() : ReadPng(frames_[index]);
  PutFrame(std::move(frame), index);
  current_ = index;
  const int last = static_cast<int>(frames_.size()) - 1;
  KelSetFrameInfo(controls, 0, static_cast<int>(index), last);
  if (index + 1 < frames_.size()) {
    ahead_ = std::async(std::launch::async, ReadPng, frames_[index + 1]);
  }
}

Picture Shot::ReadFrame(size_t index) const {
  return WithDepth(InColor(ReadPng(frames_[index])), Frame().depth);
}

void Shot::Show(int offset) {
  const size_t index = current_ + static_cast<size_t>(offset);
  if (index >= frames_.size()) throw UserError("the shot has no such frame");
  PutFrame(ReadPng(frames_[index]), index);
}

void Shot::Load(int slot, const std::string& path) {
  const bool isMatte = slot == KEL_GARBAGE_MATTE || slot == KEL_HOLDOUT_MATTE;
  Put(slot, isMatte ? AsMatte(ReadPng(path)) : ReadPng(path), path);
  if (isMatte) {
    mattes_[slot] = pictures_[slot];
    CutTransparency();
  }
  KelEnableInput(controls, slot);
}

void Shot::PutFrame(Picture frame, size_t index) {
  Put(KEL_FOREGROUND, InColor(std::move(frame)), frames_[index]);
  CutTransparency();
}

// The library keys opaque frames. Transparent parts of this one, such as the margin that
// stabilising leaves, are cut away by the garbage matte, and the holdout matte can't hold them.
void Shot::CutTransparency() {
  const bool isTransparent = !IsOpaque(Frame());
  if (!isTransparent && !isCut_) return;
  isCut_ = isTransparent;
  Picture alpha = Component(Frame(), isTransparent ? 3 : 0);
  if (!isTransparent) std::ranges::fill(alpha.pixels, uint8_t{0xFF});
  const size_t bytes = alpha.depth / 8;
  for (const int slot : {KEL_GARBAGE_MATTE, KEL_HOLDOUT_MATTE}) {
    const auto own = mattes_.find(slot);
    if (own == mattes_.end() && slot == KEL_HOLDOUT_MATTE) continue;
    Picture matte = alpha;
    if (own != mattes_.end())
      for (size_t i = 0; i * bytes < matte.pixels.size(); ++i)
        if (own->second.At(i) < alpha.At(i))
          std::copy_n(&own->second.pixels[i * bytes], bytes, &matte.pixels[i * bytes]);
    const bool isNew = !Has(slot);
    Put(slot, std::move(matte), "the matte");
    if (isNew) KelEnableInput(controls, slot);
  }
}

// The composite of a frame that is cropped away entirely is the background alone.
void Shot::DrawBackground() {
  constexpr int kWholeWidth = 10000;
  ControlBlock saved;
  std::ranges::copy(controls, saved);
  for (const char* side : {"CropLeftPer10K", "CropRightPer10K"})
    ApplySetting(controls, {side, {kWholeWidth}});
  controls[KEL_ALGORITHM] = kMainAlgorithm;
  KelSetOutputBufferIndex(kComposite, controls);
  Put(KEL_BACKGROUND, Render(), "the background");
  std::ranges::copy(saved, controls);
}

bool Shot::Edit() {
  const bool accepted = KelOpenUI(slots_, controls);
  GoTo(current_);  // the window may have ended on another frame
  return accepted;
}

Picture Shot::Render() {
  const int output = KelGetOutputBufferIndex(controls);
  if (output < kProcessedForeground || output > kShadowMatte) {
    throw UserError("OutBuff is " + std::to_string(output) +
                    ", but only the images 15 to 24 can be put out");
  }
  const bool isMatte = output == kMatte || output == kCleanedMatte || output == kShadowedMatte ||
                       output == kShadowMatte;
  const bool transparent = output < kShadowedMatte && !isMatte;
  const Picture& frame = Frame();
  Picture result{.width = frame.width,
                 .height = frame.height,
                 .channels = transparent ? 4 : 3,
                 .depth = frame.depth,
                 .pixels = {}};
  // A shot that comes back unkeyed has no matte, and stays opaque.
  result.pixels.assign(result.RowBytes() * result.height, 0xFF);
  Put(KEL_OUTPUT, std::move(result), "the result");
  if (!KelRender(slots_, controls)) throw std::bad_alloc();
  // PNG wants colours as they are without their transparency.
  if (transparent) KelLumaPremul(slots_[KEL_OUTPUT]);
  slots_[KEL_OUTPUT] = nullptr;  // the pixels go to the caller
  records_[KEL_OUTPUT].reset();
  Picture keyed = std::move(pictures_[KEL_OUTPUT]);
  // A matte's values are no colours: it only has the frame's shape of pixels.
  std::ranges::copy_if(Frame().appearance, std::back_inserter(keyed.appearance),
                       [&](const PngChunk& chunk) { return !isMatte || chunk.name == "pHYs"; });
  return keyed;
}

// All images have the size of the first frame, and get its depth.
void Shot::Put(int slot, Picture picture, const std::string& name) {
  if (const Picture& frame = Frame(); frame.width) {
    if (picture.width != frame.width || picture.height != frame.height) {
      throw UserError(name + " is " + SizeOf(picture) + ", but " + frames_[0] + " is " +
                      SizeOf(frame));
    }
    picture = WithDepth(std::move(picture), frame.depth);
  }
  Picture& kept = pictures_[slot] = std::move(picture);
  records_[slot].reset(KelMakeImage(kept.pixels.data(), kept.depth == 8 ? KEL_8_BIT : KEL_16_BIT,
                                    kept.width, kept.height, kept.channels, 0, KEL_RGBA));
  slots_[slot] = records_[slot].get();
  if (!slots_[slot]) throw UserError(name + ": the library can't take this picture");
}
