// The rectangles of the frame that are keyed, and their order.
#pragma once

#include <array>

#include "controls.h"
#include "image_utils.h"

namespace kvx {

struct ProcessRects {
  ImgRect process;  // what is keyed: the frame without what crop and garbage matte cut off
  ImgRect view;     // the part of it that the window shows, keyed first; all of it without a window
  // Above, left of, right of and below: of `process` in the frame, of `view` in `process`. They may
  // be empty.
  std::array<ImgRect, 4> noProcess;
  std::array<ImgRect, 4> offscreen;
};

// The garbage matte and the holdout matte, which holds outside the former too, are null unless they
// are in use.
ProcessRects ComputeProcessRects(const ControlTable& controls, int width, int height,
                                 const KelImg* garbage, const KelImg* holdout);

}  // namespace kvx
