// How the glyphs of a font instance become pixels.
#pragma once

#include <cstdint>

#include "fixed_point.h"

namespace kerjet {

enum class RasterMode : int32_t {
  BiLevel = 0,
  Grey = 1,   // hinted on the device's grid, scanned on one that is four times finer
  Color = 2,  // like Grey, but three times finer, for the stripes of a screen's pixels
  ColorVariant = 3,
  GreyFineHints = 4,    // hinted on the finer grid as well
  BiLevelUnhinted = 5,  // for a printer, which scales the bitmaps to other sizes
};

// Which half of a byte holds the left one of its two 4-bit pixels.
enum class NibbleOrder {
  LowFirst,   // as hosts get glyph maps
  HighFirst,  // as the graphics manager reads them
};

struct RasterParameters {
  // Derived from the mode and the current raster settings. `size` is the em in pixels.
  RasterParameters(RasterMode mode, Fixed size);

  // The phase (horizontal subpixel position) nearest to `x`. A glyph has an image for each phase.
  int ComputePhase(Fixed x) const {
    return ((x & (kFixedOne - 1)) * phaseCount + kFixedOne / 2) / kFixedOne % phaseCount;
  }
  // How far the image of a phase is moved to the right, in oversampled pixels.
  int PhaseShift(int phase) const { return phase * (oversampling / phaseCount); }
  // To be added to a position before its fraction is dropped.
  FixedPoint PhaseRounding() const { return {(phaseCount + 0x7FFF) / phaseCount, kFixedOne / 2}; }

  int phaseCount = 1;    // of positions within a pixel's width
  int oversampling = 1;  // 1, 3 or 4
  int depth = 1;         // bits of a pixel: 1, 4 or 32
  bool isHinted = true;
  bool hintsFineGrid = false;
};

}  // namespace kerjet
