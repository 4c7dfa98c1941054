// Solid colours on displays of 2, 16 and 246 colours: patterns of 8 by 8 pixels by ordered dither.
#pragma once

#include <array>
#include <cstdint>

#include "surfaces.h"

namespace olm {

using Rgb = std::array<int, 3>;

struct BrushPattern {
  uint8_t At(int x, int y) const { return cells[(y & 7) * 8 + (x & 7)]; }

  std::array<SurfaceColor, 8> colors = {};
  std::array<uint8_t, 64> cells = {};  // indices into the colours
};

BrushPattern WinSolidColor1(int gray);  // cells of 0 are black, of 1 white
BrushPattern WinSolidColor4(const Rgb& color);
BrushPattern WinSolidColor8Palette(const Rgb& color);

}  // namespace olm
