// Blend modes. Compositing is always Normal; another mode changes the source's colour first, to
//
//     (1 - a) source + a B(backdrop, source)
//
// with the backdrop's alpha a and the mode's function B.
#pragma once

#include <cstdint>

#include "pixel_format.h"
#include "pixel_planes.h"

namespace olm {

enum class BlendMode : int32_t {
  Normal,
  Multiply,
  Screen,
  Difference,
  Darken,
  Lighten,
  ColorDodge,
  ColorBurn,
  Exclusion,
  HardLight,
  Overlay,
  SoftLight,
  Hue,
  Saturation,
  Color,
  Luminosity,
  Overprint,
  Count  // of the modes above
};
inline constexpr int kOverprintMode = static_cast<int>(BlendMode::Overprint);
inline constexpr int kBlendModes = static_cast<int>(BlendMode::Count);

// Changes the components of `source` in place. `alpha` is the backdrop's; null: opaque.
using BlendProc = void(PixelPlanes& source, const PixelPlanes& backdrop, const uint8_t* alpha,
                       int components, int count);

// Null when the mode paints as Normal in colours of the family, as all do in Lab (see lab_blend.h). Of a
// plate, with one component of the family, so do the modes that need all of them.
BlendProc* GetBlendProc(ColorFamily family, int components, int32_t mode);

// Whether inks (Separation, DeviceN) blend by the mode, too. By other modes they paint as Normal.
bool PreservesInks(int32_t mode);

// Components without ink show the backdrop. `paints` says which have ink, with a byte for each;
// null: those that differ from the family's "no ink".
void OverprintRow(ColorFamily family, PixelPlanes& source, const PixelPlanes& backdrop,
                  const uint8_t* alpha, const uint8_t* paints, int components, int count);

}  // namespace olm
