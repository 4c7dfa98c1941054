// How the pixels of a buffer get into a photo image. The photo block points straight into the
// buffer: its pitch, offsets, zoom and subsampling do the flipping, the choice of field and channel
// and the scaling. Only pixels that Tk can't read as they are go through a copy of what is shown.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "controls.h"
#include "image_utils.h"
#include "tk_window.h"
#include "viewport.h"

namespace kvx {

// A buffer of the renderer. The image is null when the slot is empty or there is no such slot.
struct ShownBuffer {
  size_t slot = 0;
  const KelImg* image = nullptr;
};

struct Transfer {
  enum class Conversion { kAsIs, kInverted, kFromBit, kFromFloat };

  PhotoBlock block;
  Conversion conversion = Conversion::kAsIs;
  uint8_t mask = 0;  // of a one-bit image
  ImgRect part;      // of the image that is shown
  // How much of the first column and row of cells isn't shown: a coarse preview has large cells,
  // and the part may begin within them. Counted like the block's place.
  int cutX = 0, cutY = 0;

  // `scratch` holds converted pixels, and is kept for the next time.
  void Put(TkWindow& window, const char* photo, std::vector<uint8_t>& scratch) const;
  bool operator==(const Transfer&) const = default;
};

// Where on the display a picture goes.
enum class Pane { kWhole, kLeftHalf, kRightHalf };

// The part of a buffer's region that is visible on the display; none when nothing is. With
// InvertDisplay the region's rows count from the bottom.
std::optional<Transfer> RegionTransfer(const ShownBuffer& buffer, const ImgRect& region, Pane pane,
                                       const Viewport& view, const ControlTable& controls);

// A whole buffer, fitted into a box.
Transfer ThumbnailTransfer(const ShownBuffer& buffer, Size box, const ControlTable& controls);

}  // namespace kvx
