// The interface through which the instances of a rearranged font use its "kj_rearrangedprogram",
// which derives from this class. The font's glyph ids name a component and a glyph of it.
#pragma once

#include <cstdint>
#include <span>

#include "font_dict.h"
#include "rearranged_codes.h"

namespace kerjet {

constexpr uint32_t ComponentOfGlyph(uint32_t glyph) { return glyph >> 16; }
constexpr uint32_t GlyphInComponent(uint32_t glyph) { return glyph & 0xFFFF; }
constexpr uint32_t ComponentGlyphID(uint32_t component, uint32_t glyph) {
  return component << 16 | GlyphInComponent(glyph);
}

struct RearrangedComponent {
  struct InDirection {
    bool keepsAdvance = false;  // `matrix` doesn't change the advance
    bool centered = false;      // `matrix` applies around the glyph's middle
  };

  bool HasMatrix() const { return matrix != kIdentityMatrix; }

  KJFontDict* font = nullptr;  // not itself rearranged
  FixedMatrix matrix = kIdentityMatrix;
  FixedPoint offset{};  // in ems, y up
  InDirection horizontal, vertical;
};

class RearrangedComponents : public RearrangedCodes {
 public:
  virtual std::span<const RearrangedComponent> Components() const = 0;
};

// Whether the components' offsets turn with the line in vertical text.
bool SwitchesVerticalBaselineShift(KJFontDict& font);

}  // namespace kerjet
