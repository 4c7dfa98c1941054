// The colours in which contexts of up to 8 bits are drawn on, whatever their own are.
#pragma once

#include <cstdint>

#include "surfaces.h"

namespace olm {

// Black and white for 1 bit, 16 colours for 4, and for 8 bits 246: a cube of six levels, with finer
// steps of gray and of the primaries. Empty for other depths. The palettes last for ever.
const SurfacePalette& DefaultColorTable(int bitsPerPixel);

// The first entry whose largest difference in a component is least, then the sum of the three.
uint8_t NearestPaletteIndex(const SurfacePalette& palette, SurfaceColor color);

constexpr SurfaceColor MakeColor(int red, int green, int blue) {
  return static_cast<SurfaceColor>(red << 16 | green << 8 | blue);
}

// The properties of the desktop that the screen device was built for.
struct DisplayMode {
  static DisplayMode OfDesktop();
  bool operator==(const DisplayMode&) const = default;

  int32_t width = 0, height = 0, depth = 0, paletteSize = 0;
};

}  // namespace olm
