// Reads the pixels of an image as they are meant: decoded, without their matte colour, and with an
// alpha of 0 where they are keyed out. Smoothing needs that where colours are weighed by an alpha
// that the stored pixels don't hold.
#pragma once

#include "image_reader.h"
#include "sample_decoder.h"

namespace olm {

// With `asShape`, keyed-out pixels are marked in a shape instead of the alpha, which soft masks
// don't read.
std::unique_ptr<ImageReader> NewDecodedReader(std::unique_ptr<ImageReader> stored,
                                              SampleDecoder decoder, bool asShape);

}  // namespace olm
