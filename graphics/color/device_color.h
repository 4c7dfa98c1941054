// The fixed formulas between gray, RGB, CMYK and Lab, for single colours and for rows of bytes. The
// two may differ by a step.
#pragma once

#include <cstdint>

#include "pixel_format.h"

namespace olm {

// Undercolour removal and black generation, for RGB to CMYK: 256 entries each, indexed by the
// amount of black. A null table stands for that amount itself.
struct UcrBgTables {
  const int16_t* ucr = nullptr;
  const uint8_t* bg = nullptr;
};

void ConvertDeviceColor(ColorFamily from, ColorFamily to, const float* in, float* out,
                        const UcrBgTables& tables);

// Pixels are colour components, with or without an alpha byte before them. The alpha is skipped in
// the source and becomes 0 in the destination.
using DeviceRowProc = void(const uint8_t* source, int sourceBytes, uint8_t* destination,
                           int destinationBytes, int count, const UcrBgTables& tables);
// Null for equal families and for those that aren't a device's.
DeviceRowProc* GetDeviceRowProc(ColorFamily from, ColorFamily to);

inline constexpr int DeviceComponents(ColorFamily family) {
  return family == ColorFamily::Gray ? 1 : family == ColorFamily::CMYK ? 4 : 3;
}

}  // namespace olm
