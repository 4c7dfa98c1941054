// A smaller copy of an image by a box filter: each of its samples is the mean, rounded down, of
// those that fall into it. Colours count as much as they are opaque, so that what is transparent
// doesn't tint its surroundings.
#pragma once

#include "image_reader.h"

namespace olm {

// The `part` of a copy of `width` by `height` pixels, no more than the source has. Its pixels have
// the reader's layout, its rows no padding. `weight` is the place of the alpha that weighs the other
// bytes of a pixel, or -1.
Vector<uint8_t> ReduceImage(const ImageReader& source, int weight, int width, int height,
                            const Rect32& part);

// The same for a source of one bit a pixel; the copy has a byte a pixel.
Vector<uint8_t> ReduceBitmap(const SampleGrid& source, int width, int height, const Rect32& part);

}  // namespace olm
