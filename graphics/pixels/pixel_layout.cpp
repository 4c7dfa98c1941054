#include "pixel_layout.h"

namespace olm {

PixelLayout PixelLayout::Of(const PixelFormat& format) {
  PixelLayout layout;
  const int extra = format.bitsPerPixel / 8 - format.components;
  if (format.palette || format.bitsPerPixel % 8 != 0 || extra < 0) return layout;
  layout.bytes = format.bitsPerPixel / 8;

  const bool alphaLast = format.encoding & kAlphaLast;
  const auto place = [&](int position) {
    return static_cast<int8_t>(format.encoding & kReversed ? layout.bytes - 1 - position
                                                           : position);
  };
  for (int c = 0; c < format.components; ++c)
    layout.component[c] = place(alphaLast ? c : c + extra);
  int next = alphaLast ? format.components : 0;
  if (format.hasShape) layout.shape = place(next++);
  if (format.hasAlpha)
    layout.alpha = place(next++);
  else if (extra > 0)
    layout.spare = place(next++);
  return layout;
}

}  // namespace olm
