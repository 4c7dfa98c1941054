// Engine-wide settings, made by the host and the user. They belong to the loaded library, and so
// outlast the engine's end.
#pragma once

#include <cstdint>

namespace kerjet {

// The keys of section "DAZ" in "DAZ.INI", read at every start call, and the three values of
// KJRasterDevSetVal.
struct RasterSettings {
  int32_t aaPolicy = 0;  // not 0: the scaler's anti-aliasing policy plus 1
  int32_t minStemW = 0;
  int32_t usePhase = 1;             // 0: glyphs stand on whole pixels only
  int32_t useGamma = 0;             // 1 to 16: the gamma table plus 1, in place of `gamma`
  int32_t useGammaWorkaround = 0;   // 0: `gammaWorkaround` decides; 1: first set; else second set
  int32_t adjustPixelColor = 0;     // 1: no color filter
  int32_t gridRatio = 0;            // not 0: the oversampling factor
  int32_t adjustStemColor = 81920;  // 16.16 threshold of the stem color adjustment; 0: none
  int32_t grayStemColor = 0;        // the rule for grey stems
  int32_t xAlign = 0;               // not 0: the scaler's x alignment
  int32_t hintPhase = 0;            // 1: hint each phase; other than 0: don't
  int32_t pixelFormat = 0;          // 1, 4 or 32: the depth of anti-aliased maps
  int32_t downsampleFilter = 0;

  int32_t gamma = 2;            // 0 to 15
  int32_t gammaWorkaround = 0;  // 0 or 1
  int32_t colorFilter = 1;      // 0 to 2
};

inline constinit RasterSettings rasterSettings;

// Arguments of the first start call.
inline constinit uint32_t engineFlags = 3;  // KJFlagSharedFolder and so on
inline constinit int32_t defaultScript = 0;

// The device that sizes in points refer to.
struct Resolution {
  int16_t x, y;
};
inline constexpr Resolution resolutionRecord = {72, 72};

}  // namespace kerjet
