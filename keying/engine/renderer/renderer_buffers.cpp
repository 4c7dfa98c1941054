// Allocates the image buffers that a render needs, and converts inputs to fit the foreground.

#include <algorithm>
#include <cstring>

#include "host_memory.h"
#include "log.h"
#include "pass_table.h"
#include "renderer.h"

namespace kvx {
namespace {

enum class Shape {
  Color,      // as the foreground
  Matte,      // one component, as deep as the foreground's
  Composite,  // always with an alpha
  Distance,   // one component of 16 bits
};

constexpr struct Need {
  Buffer slot;
  Shape shape;
  int progress;                  // percent, told once the buffer is there; 0: nothing is told
  Buffer stageOf = kForeground;  // the first of the stages that this is one of
} kNeeds[] = {
    {kCorrectedForeground, Shape::Color, 25},
    {kCorrectedCleanPlate, Shape::Color, 35},
    {kOverlay, Shape::Color, 0},
    {kSnapshot, Shape::Color, 40},
    {kReference, Shape::Color, 45},
    {kDistance, Shape::Distance, 0},
    {kShadowChannel, Shape::Matte, 48},
    {kCleanPlateReference, Shape::Color, 53},
    {kMainMatte, Shape::Matte, 0},
    {kMainForeground, Shape::Color, 59},
    {kFlareForeground, Shape::Color, 0, kMainForeground},
    {kConformForeground, Shape::Color, 0, kMainForeground},
    {kCleanupMatte, Shape::Matte, 0, kMainMatte},
    {kCleanupForeground, Shape::Color, 65, kMainForeground},
    {kShadowMatte, Shape::Matte, 0},
    {kShadowedMatte, Shape::Matte, 0, kMainMatte},
    {kShadowForeground, Shape::Color, 68, kMainForeground},
    {kComposite, Shape::Composite, 95},
};

// One byte a pixel holds a bit of each of these.
constexpr struct {
  Buffer slot;
  uint8_t mask;
} kRegions[] = {{kClearRegion, 0x40},  {kSubjectRegion, 0x20}, {kCrudeMatte, 0x04},
                {kOpaqueRegion, 0x08}, {kBackingRegion, 0x10}, {kBetweenRegion, 0x80}};

}  // namespace

// Makes the inputs fit the foreground: passes read them at the same place, as the same type. So do
// the tools of the window, also before anything is rendered.
bool kvxRenderer::PrepareInputs() {
  if (!buffers_.Full(kForeground)) return true;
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
    const Workers workers(*this);
    workers_->ForRows(height_, [&](int first, int last) {
      kvxImgUtils::Copy(RowsOf(original, first, last), RowsOf(converted, first, last));
    });
    buffers_.names.SetValid(slot);
  }
  return true;
}

bool kvxRenderer::IsNeeded(size_t slot) const {
  // The window also shows these with the classic algorithm, which doesn't make them.
  const bool isShown = slot == kOverlay || slot == kSnapshot || slot == kClearRegion;
  return slot == kComposite || (isShown && controls_.GetGUI()) ||
         std::ranges::any_of(Passes(),
                             [&](const Pass& pass) { return pass.Writes(slot) && IsUsed(pass); });
}

bool kvxRenderer::HasBuffers() const {
  const auto isThere = [&](const auto& need) {
    return buffers_.Full(need.slot) || !IsNeeded(need.slot);
  };
  return std::ranges::all_of(kRegions, isThere) && std::ranges::all_of(kNeeds, isThere);
}

// Makes the buffers that are missing. False when there is no memory, or the user cancelled.
bool kvxRenderer::AllocateBuffers() {
  if (HasBuffers()) {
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
  const auto isNeeded = [&](const auto& region) { return IsNeeded(region.slot); };
  if (!buffers_.Full(kClearRegion) && std::ranges::any_of(kRegions, isNeeded)) {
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

  for (const Need& need : kNeeds) {
    if (controls_.GetCancel()) return false;
    if (IsNeeded(need.slot) && !buffers_.Full(need.slot)) {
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
      if (controls_.GetGUI()) {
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
