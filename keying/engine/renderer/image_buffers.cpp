/*
 * Keeps the pictures of the renderer in numbered slots, each with the full picture and a view of
 * it. Create allocates memory and hands the picture to Adopt, which first empties the slot through
 * Destroy. SetViewRect then points the views at a part of the full pictures, at reduced resolution
 * if asked, without copying pixels.
 */
#include "image_buffers.h"

#include <utility>

#include "log.h"

namespace kvx {

ImageBuffers::~ImageBuffers() {
  for (size_t slot = 0; slot < kBuffers; ++slot) Destroy(slot);
}

// Leaves the slot's memory empty, so pixels that come from elsewhere are not released with the
// slot.
void ImageBuffers::Adopt(size_t slot, const KelImg& image) {
  Destroy(slot);
  slots_[slot].full = slots_[slot].view = image;
  names.SetPresent(slot);
}

bool ImageBuffers::Create(size_t slot, int width, int height, int channels, KelPixelType type,
                          int order) {
  HostMemory memory =
      AllocateHostMemory(size_t(width) * height * channels * BytesPerComponent(type));
  // Checked before Adopt, so a failed allocation leaves the slot's earlier picture in place.
  if (!memory) {
    LogPrintf("createBuffer::\ncan not allocate %s buffer.", names.GetName(slot));
    return false;
  }
  const char* const bits = type == KEL_8_BIT    ? "8 bit"
                           : type == KEL_16_BIT ? "16 bit"
                           : type == KEL_FLOAT  ? "32 bit (float)"
                                                : "8x1 bit ";
  LogPrintf("createBuffer::\tcreating %s buffer. %s pels. data at %lX", names.GetShortName(slot),
            bits, reinterpret_cast<unsigned long>(memory.get()));
  Adopt(slot, MakeKelImg(memory.get(), type, width, height, channels, 0, order));
  // Must follow Adopt, whose Destroy resets the whole slot and would release the new memory.
  slots_[slot].memory = std::move(memory);
  slots_[slot].displaced = std::exchange(images_[slot], &slots_[slot].full);
  return true;
}

void ImageBuffers::Destroy(size_t slot) {
  if (!names.IsPresent(slot)) return;
  if (slots_[slot].memory) LogPrintf("destroying %s...", names.GetName(slot));
  // Puts back the picture that Create displaced, unless the entry has been pointed elsewhere
  // since.
  if (images_[slot] == &slots_[slot].full) images_[slot] = slots_[slot].displaced;
  slots_[slot] = {};
  names.ClearFlags(slot);
}

void ImageBuffers::SetViewRect(const ImgRect& rect, int proxy, bool fromBottom) {
  // The step is 1, 2, 4 or 8 pixels, and the shift is one more than its power of two.
  const int shift = proxy == 2 ? 2 : proxy == 4 ? 3 : proxy == 8 ? 4 : 1;
  const int step = 1 << (shift - 1);
  // Inputs may be larger than the frame: it is their upper left corner, whichever way rows are
  // counted.
  const int top = fromBottom ? slots_[kForeground].full.height - rect.y1 : rect.y0;
  // The left and the right edge are lowered to multiples of the step, and so are the others:
  // rectangles that touch leave no pixel out.
  const int width = rect.x1 / step - rect.x0 / step;
  const int height = (top + rect.y1 - rect.y0) / step - top / step;
  for (Slot& slot : slots_) {
    const KelImg& full = slot.full;
    if (!full.data) continue;
    // Starts from the full picture, so repeated calls do not narrow an earlier view.
    slot.view = full;
    slot.view.data = PixelAddress(full, rect.x0 - rect.x0 % step, top - top % step);
    slot.view.width = width;
    slot.view.height = height;
    slot.view.shift = shift;
    slot.view.rowStride = full.rowStride * step;
    // What is left of `step` full rows after the view's pixels: 10 pixels of 3 channels with
    // padding 2, seen at step 2 and width 4, give 32 * 2 - 24 = 40.
    slot.view.rowPad =
        (full.rowPad + full.channels * full.width) * step - (full.channels * width << (shift - 1));
  }
}

}  // namespace kvx
