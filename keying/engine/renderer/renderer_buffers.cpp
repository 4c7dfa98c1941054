// Allocates the image buffers that a render needs, and converts inputs to fit the foreground.

#include <algorithm>
#include <cstring>

#include "host_memory.h"
#include "log.h"
#include "pass_table.h"
#include "renderer.h"

namespace kvx {
// Makes the inputs fit the foreground: passes read them at the same place, as the same type. The
// tools of the window do so, too, even before anything is rendered.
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

bool kvxRenderer::NeedsRegions() const {
  for (size_t slot = 0; slot < kBuffers; ++slot)
    if (kBufferList[slot].shape == BufferShape::Region && IsNeeded(slot)) return true;
  return false;
}

bool kvxRenderer::HasBuffers() const {
  for (size_t slot = 0; slot < kBuffers; ++slot)
    if (!buffers_.Full(slot) && IsNeeded(slot)) return false;
  return true;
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
  if (!buffers_.Full(kClearRegion) && NeedsRegions()) {
    if (!buffers_.Create(kClearRegion, width_, height_, 1, KEL_ONE_BIT,
                         kBufferList[kClearRegion].mask))
      return false;
    KelImg region = *buffers_.Full(kClearRegion);
    std::memset(region.data, 0, size_t(region.rowStride) * height_);
    for (size_t slot = 0; slot < kBuffers; ++slot) {
      region.order = kBufferList[slot].mask;
      if (region.order && slot != kClearRegion) buffers_.Adopt(slot, region);
    }
  }
  UpdateProgress("Loading", 15, 100);

  for (size_t slot = 0; slot < kBuffers; ++slot) {
    const auto& [name, shape, progress, mask] = kBufferList[slot];
    if (controls_.GetCancel()) return false;
    if (IsNeeded(slot) && !buffers_.Full(slot)) {
      const bool isColor = shape == BufferShape::Color;
      const int channels = shape == BufferShape::Composite ? 4 : isColor ? (wide ? 4 : 3) : 1;
      const int order = shape == BufferShape::Matte ? KEL_ARGB : foreground.order;
      if (slot == kComposite && AdoptOutput(type, order)) continue;
      const KelImg* const firstStage = buffers_.Full(FirstStageOf(slot));
      if (!KeepsStages() && firstStage) {
        buffers_.Adopt(slot, *firstStage);
        continue;
      }
      if (!buffers_.Create(slot, width_, height_, channels,
                           shape == BufferShape::Distance ? KEL_16_BIT : type, order))
        return false;
      controls_.SetVirgin(1);  // around what is keyed it has to be filled
      if (controls_.GetGUI()) {
        const KelImg& image = *buffers_.Full(slot);
        // The window may show a buffer before it is computed: opaque black, not old memory.
        workers_->ForRows(height_, [&image](int first, int last) {
          kvxImgUtils::Clear(RowsOf(image, first, last));
          kvxImgUtils::SetOpaque(RowsOf(image, first, last));
        });
      }
    }
    if (progress) UpdateProgress("Loading", progress, 100);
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
