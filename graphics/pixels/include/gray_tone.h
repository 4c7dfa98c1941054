// The gray that a page of grays shows for a colour.
#pragma once

#include <cstdint>

namespace olm {

constexpr uint8_t GrayTone(int red, int green, int blue) {
  return static_cast<uint8_t>((green * 151 + red * 77 + blue * 28) >> 8);
}

}  // namespace olm
