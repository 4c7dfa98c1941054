// Puts a row of colour on a row of pixels: blends, then composites with Normal.
//
// The functions change `device` in place. `color` has the colours to paint, and is overwritten.
// Where the coverage is 0 a pixel stays as it is.
#pragma once

#include <cstdint>

#include "blend.h"
#include "pixel_planes.h"

namespace olm {

// Converts 8-bit samples to linear light and back.
struct GammaTable {
  uint16_t forward[256];
  uint16_t threshold[256];  // where each code begins; that of 0 is 0
  uint8_t start[256];       // the code of value s * 256

  uint8_t Inverse(uint16_t value) const {  // the last code that begins at or before the value
    int code = start[value >> 8];
    while (code < 255 && threshold[code + 1] <= value) ++code;
    return static_cast<uint8_t>(code);
  }
};

struct RowRules {
  ColorFamily family = ColorFamily::RGB;
  int components = 3;
  BlendProc* blend = nullptr;         // null: Normal
  bool overprint = false;             // components without ink show what is below
  const uint8_t* paints = nullptr;    // which have ink; see OverprintRow
  const GammaTable* gamma = nullptr;  // mix in linear light
  // The flags of the transparency group that the device belongs to.
  bool isolated = true;
  bool knockout = false;
};

// Paints on pixels without alpha.
void PaintRowOpaque(const RowRules& rules, PixelPlanes& color, const uint8_t* coverage, int count,
                    PixelPlanes& device);

// Paints on pixels with alpha. `groupAlpha` is that of the pixels below the group, one for each;
// null: by the rules, 0 if isolated, else 255.
void PaintRowAlpha(const RowRules& rules, PixelPlanes& color, const uint8_t* coverage,
                   const uint8_t* groupAlpha, int count, PixelPlanes& device);

// Paints on pixels with alpha and shape: `shape` says how much of each pixel is touched at all,
// `coverage` how opaque it becomes. `below` holds the colours under the group, for knockout groups
// that aren't isolated.
void PaintRowAlphaShape(const RowRules& rules, PixelPlanes& color, const uint8_t* coverage,
                        const uint8_t* shape, const uint8_t* groupAlpha, const PixelPlanes* below,
                        int count, PixelPlanes& device);

// Takes the share of the backdrop out of the colours of a group that began with the backdrop's.
// `backdropAlpha` may be null: opaque. With `gamma` they were mixed in linear light.
void RemoveBackdrop(PixelPlanes& group, const PixelPlanes& backdrop, const uint8_t* backdropAlpha,
                    const GammaTable* gamma, int components, int count);

// The same for pixels of an alpha and three components, over a backdrop of four bytes a pixel in the
// same order, or all four reversed.
void RemoveBackdropFromWords(uint8_t* group, const uint8_t* backdrop, const uint8_t* backdropAlpha,
                             bool isReversed, int count);

// to = a b / 255. A stride of 0 repeats one byte.
void MultiplyAlphaRow(const uint8_t* a, int aStride, const uint8_t* b, int bStride, uint8_t* to,
                      int count);

}  // namespace olm
