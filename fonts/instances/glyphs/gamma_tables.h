// The curves between coverage and pixel values. There are two sets of curves; the raster settings
// choose one.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace kerjet {

inline constexpr size_t kCoverageLevels = 17;  // 0 to 16 samples

// From coverage to 4 bits. Row 0 is about linear, row 12 the darkest.
std::span<const uint8_t, kCoverageLevels> GreyGamma(int row);

// A curve each for the left, middle and right channel of 32-bit pixels.
using ColorGamma = std::array<std::array<uint8_t, 256>, 3>;
const ColorGamma& CurrentColorGamma();  // valid until the next call

}  // namespace kerjet
