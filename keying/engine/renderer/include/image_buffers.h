// The images of a renderer: the host's, and those it makes itself. Passes see each through a view
// of one rectangle, at full or reduced resolution.
#pragma once

#include <array>

#include "buffer_names.h"
#include "host_memory.h"
#include "image_utils.h"
#include "kel_image.h"

namespace kvx {

class ImageBuffers {
 public:
  // `images` is the host's array of 48. The records of the buffers made here stand in it while they
  // exist.
  explicit ImageBuffers(KelImg** images) : images_(images) {}
  ~ImageBuffers();
  ImageBuffers(const ImageBuffers&) = delete;
  ImageBuffers& operator=(const ImageBuffers&) = delete;

  BufferNameTable names;

  // Null while a slot is empty.
  const KelImg* Full(size_t slot) const {
    return names.IsPresent(slot) ? &slots_[slot].full : nullptr;
  }
  const KelImg* View(size_t slot) const {
    return names.IsPresent(slot) ? &slots_[slot].view : nullptr;
  }

  // Puts an image of the host, or another view of memory that somebody else keeps, into a slot.
  void Adopt(size_t slot, const KelImg& image);

  // Makes a buffer of pixels without a gap between rows. The pixels are not initialised. False when
  // there is no memory.
  bool Create(size_t slot, int width, int height, int channels, KelPixelType type, int order);

  void Destroy(size_t slot);

  // Whether a slot has memory that was made for it, not for another slot or by the host.
  bool IsOwn(size_t slot) const { return slots_[slot].memory != nullptr; }

  // Points all views at a rectangle of the frame, at every `proxy`th pixel and row of it (1, 2, 4
  // or 8). With `fromBottom` the rectangle's rows are counted from the bottom.
  void SetViewRect(const ImgRect& rect, int proxy, bool fromBottom);

 private:
  struct Slot {
    KelImg full, view;
    HostMemory memory;            // empty when the pixels are somebody else's
    KelImg* displaced = nullptr;  // what the host had in its array
  };

  KelImg** images_;
  std::array<Slot, kBuffers> slots_{};
};

}  // namespace kvx
