// Allocates the image buffers that a render needs, and converts inputs to fit the foreground.

#include <cstring>
#include <vector>

#include "host_memory.h"
#include "log.h"
#include "renderer.h"

namespace kvx {
namespace {

enum class Shape {
  Color,      // as the foreground
  Matte,      // one component, as deep as the foreground's
  Composite,  // always with an alpha
  Distance,   // one component of 16 bits
};

struct Need {
  Buffer slot;
  Shape shape;
  bool wanted;
  int progress;                  // percent, told once the buffer is there; 0: nothing is told
  Buffer stageOf = kForeground;  // the first of the stages that this is one of
};

// One byte a pixel holds a bit of each of these.
constexpr struct {
  Buffer slot;
  uint8_t mask;
} kRegions[] = {{kClearRegion, 0x40},  {kSubjectRegion, 0x20}, {kCrudeMatte, 0x04},
                {kOpaqueRegion, 0x08}, {kBackingRegion, 0x10}, {kBetweenRegion, 0x80}};

}  // namespace

// Makes the inputs fit the foreground: passes read them at the same place, as the same type.
bool kvxRenderer::PrepareInputs() {
  const KelPixelType type = buffers_.Full(kForeground)->type == KEL_8_BIT ? KEL_8_BIT : KEL_16_BIT;
  for (size_t slot = kForeground; slot <= kHoldoutMatte; ++slot) {
    const KelImg* const image = buffers_.Full(slot);
    if (!image) continue;
    if (image->width < width_ || image->height < height_) {
      LogPrintf("%s is smaller than the foreground and not used", buffers_.names.GetName(slot));
      buffers_.Destroy(slot);
      continue;
    }
    if (image->type == type) continue;
    const KelImg original = *image;
    if (!buffers_.Create(slot, width_, height_, original.channels, type, original.order))
      return false;
    const KelImg& converted = *buffers_.Full(slot);
    workers_->ForRows(height_, [&](int first, int last) {
      kvxImgUtils::Copy(RowsOf(original, first, last), RowsOf(converted, first, last));
    });
    buffers_.names.SetValid(slot);
  }
  return true;
}

kvxRenderer::Toggles kvxRenderer::BufferToggles() const {
  return {controls_.GetScreenCorrect(), controls_.GetCompressionCorrection(),
          controls_.GetRedCorrect(),    controls_.GetCleanup(),
          controls_.GetColorConform(),  controls_.GetShadow(),
          controls_.GetAlgorithm(),     controls_.GetCleanPlate()};
}

// Makes the buffers that are missing. False when there is no memory, or the user cancelled.
bool kvxRenderer::AllocateBuffers() {
  const bool window = controls_.GetGUI(), screenCorrect = controls_.GetScreenCorrect();
  const int algorithm = controls_.GetAlgorithm();
  const bool main = algorithm != kClassicAlgorithm;
  const bool correct = controls_.GetCompressionCorrection() || controls_.GetRedCorrect();
  const bool cleanup = controls_.GetCleanup(), shadow = controls_.GetShadow();
  const Toggles toggles = BufferToggles();
  if (toggles == allocatedFor_ && window && !aborted_ && !controls_.GetClassicBlur() &&
      !controls_.GetClassicShrink() && buffers_.Full(kFlareForeground)) {
    LogPrintf("process toggles match previous render, no buffers allocated");
    return true;
  }
  LogPrintf("allocating buffers...");

  const KelImg& foreground = *buffers_.Full(kForeground);
  const KelPixelType type = static_cast<KelPixelType>(foreground.type);
  // Orders that put something behind the third component need a fourth.
  const bool wide =
      foreground.order == KEL_ARGB || foreground.order == KEL_ABGR || foreground.order == KEL_GRAB;

  UpdateProgress("Loading", 5, 100);
  const bool regions = window || screenCorrect || controls_.GetRedCorrect() ||
                       algorithm == kSoftEdgeAlgorithm || controls_.GetUpdateThumbs();
  if (regions && !buffers_.Full(kClearRegion)) {
    if (!buffers_.Create(kClearRegion, width_, height_, 1, KEL_ONE_BIT, kRegions[0].mask))
      return false;
    KelImg region = *buffers_.Full(kClearRegion);
    std::memset(region.data, 0, size_t(region.rowStride) * height_);
    for (const auto& [slot, mask] : kRegions) {
      region.order = mask;
      if (slot != kClearRegion) buffers_.Adopt(slot, region);
    }
  }
  UpdateProgress("Loading", 15, 100);

  const Need needs[] = {
      {kCorrectedForeground, Shape::Color, correct, 25},
      {kCorrectedCleanPlate, Shape::Color, correct, 35},
      {kOverlay, Shape::Color, window, 0},
      {kSnapshot, Shape::Color, window, 40},
      {kReference, Shape::Color, screenCorrect && main, 45},
      {kDistance, Shape::Distance, (screenCorrect && main) || algorithm == kSoftEdgeAlgorithm, 0},
      {kShadowChannel, Shape::Matte, screenCorrect, 48},
      {kCleanPlateReference, Shape::Color, screenCorrect || controls_.GetCleanPlate(), 53},
      {kMainMatte, Shape::Matte, true, 0},
      {kMainForeground, Shape::Color, main, 59},
      {kFlareForeground, Shape::Color, true, 0, kMainForeground},
      {kConformForeground, Shape::Color, controls_.GetColorConform() != 0, 0, kMainForeground},
      {kCleanupMatte, Shape::Matte, cleanup, 0, kMainMatte},
      {kCleanupForeground, Shape::Color, cleanup, 65, kMainForeground},
      {kShadowMatte, Shape::Matte, shadow, 0},
      {kShadowedMatte, Shape::Matte, shadow, 0, kMainMatte},
      {kShadowForeground, Shape::Color, shadow, 68, kMainForeground},
      {kComposite, Shape::Composite, true, 95},
  };
  for (const Need& need : needs) {
    if (controls_.GetCancel()) return false;
    if (need.wanted && !buffers_.Full(need.slot)) {
      const bool isColor = need.shape == Shape::Color;
      const int channels = need.shape == Shape::Composite ? 4 : isColor ? (wide ? 4 : 3) : 1;
      const int order = need.shape == Shape::Matte ? KEL_ARGB : foreground.order;
      if (need.slot == kComposite && AdoptOutput(type, order)) continue;
      if (!KeepsStages() && need.stageOf && buffers_.Full(need.stageOf)) {
        buffers_.Adopt(need.slot, *buffers_.Full(need.stageOf));
        continue;
      }
      if (!buffers_.Create(need.slot, width_, height_, channels,
                           need.shape == Shape::Distance ? KEL_16_BIT : type, order))
        return false;
      controls_.SetVirgin(1);  // around what is keyed it has to be filled
      if (window) {
        const KelImg& image = *buffers_.Full(need.slot);
        // The window may show a buffer before it is computed: opaque black, not old memory.
        workers_->ForRows(height_, [&image](int first, int last) {
          kvxImgUtils::Clear(RowsOf(image, first, last));
          kvxImgUtils::SetOpaque(RowsOf(image, first, last));
        });
      }
    }
    if (need.progress) UpdateProgress("Loading", need.progress, 100);
  }
  allocatedFor_ = toggles;
  UpdateProgress("Loading", 100, 100);
  return true;
}

// Where the composite is all that the host wants, it can be made in the host's own image.
bool kvxRenderer::AdoptOutput(KelPixelType type, int order) {
  const KelImg* const output = buffers_.Full(kOutput);
  if (controls_.GetGUI() || controls_.GetOutBuff() != kComposite || !output ||
      output->width != width_ || output->height != height_ || output->type != type ||
      output->channels != 4 || output->order != order || IsInput(*output))
    return false;
  buffers_.Adopt(kComposite, *output);
  return true;
}

}  // namespace kvx
