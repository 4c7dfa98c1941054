/*
 * Derives the parameters from the mode and lets the raster settings override depth and
 * oversampling; phases come last, because their count depends on the final oversampling.
 */
#include "raster_parameters.h"

#include "engine_settings.h"

namespace kerjet {

RasterParameters::RasterParameters(RasterMode mode, Fixed size) {
  isHinted = mode != RasterMode::BiLevelUnhinted;
  if (mode == RasterMode::BiLevel || !isHinted) return;
  const bool color = mode == RasterMode::Color || mode == RasterMode::ColorVariant;
  oversampling = color ? 3 : 4;
  depth = color ? 32 : 4;
  hintsFineGrid = mode == RasterMode::GreyFineHints;

  const RasterSettings& settings = rasterSettings;
  if (settings.pixelFormat == 1 || settings.pixelFormat == 4)
    depth = oversampling = settings.pixelFormat;
  if (settings.pixelFormat == 32) depth = 32;
  if (depth == 32 && (settings.gridRatio == 3 || settings.gridRatio == 4))
    oversampling = settings.gridRatio;

  if (!settings.usePhase || size >= IntToFixed(32)) return;
  // At an oversampling of 4, an em of 20 pixels gets four phases and one of 24 gets two.
  phaseCount = oversampling == 4 && size >= IntToFixed(24) ? 2 : oversampling;
}

}  // namespace kerjet
