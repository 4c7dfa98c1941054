// The functions of a shading, sampled at even steps into pixels that painters copy.
#pragma once

#include <cstdint>
#include <span>

#include "color_converter.h"
#include "pixel_table.h"
#include "row_painter.h"

namespace olm {

// A pixel of a shading's rows and ramps: a byte for each component of a colour space, the alpha
// first. Three colour components without alpha follow a spare byte, so that a pixel is a word.
struct ShadingPixel {
  ShadingPixel() = default;
  explicit ShadingPixel(const ColorSpace& space);

  // The run by which functions write `count` such pixels. Their first output is the first
  // component.
  FunctionRun RunAt(uint8_t* pixels, int count) const {
    return {pixels + padded, bytes, count, decode.empty() ? nullptr : decode.data()};
  }
  bool HasLeadingByte() const { return hasAlpha || padded; }

  size_t bytes = 0;
  bool hasAlpha = false, padded = false;
  Vector<float> decode;  // the output map of a FunctionRun; empty for values from 0 to 1
};

// Calls write(function, run) for each of the functions, whose outputs fill the pixels side by side.
template <typename Write>
void ForEachFunction(std::span<const Ref<Function>> functions, FunctionRun run, Write write) {
  for (const Ref<Function>& function : functions) {
    write(*function, run);
    run.bytes += function->DimOut();
    if (run.outputMap) run.outputMap += 2 * function->DimOut();
  }
}

// OLMInternalException unless the functions together have an output for each component.
void RequireOutputsFor(const ColorSpace& space, std::span<const Ref<Function>> functions);

// OLMInternalException unless the domains of all functions hold t0 and t1.
void RequireDomains(std::span<const Ref<Function>> functions, float t0, float t1);

// Which ends of a ramp are shown beyond it, too.
struct RampEnds {
  bool first = false, last = false;
};

class ColorRamp {
 public:
  static constexpr int kMostEntries = 4096;

  ColorRamp() = default;
  // The first entry is the colour at t0, the last that at t1. There are 256, or up to 4096 where the
  // colours change in smaller steps, or by leaps. With `gamma` the functions give linear light.
  // OLMInternalException when they don't fit the space, or their domains don't hold t0 and t1.
  ColorRamp(std::span<const Ref<Function>> functions, const ColorSpace& space, float t0, float t1,
            const RampEnds& ends, const GammaTable* gamma = nullptr);

  int Entries() const { return entries_; }

  // The converter's destination has `pixel`'s leading byte.
  ColorRamp Converted(ColorConverter& converter, const ShadingPixel& pixel) const;

  // Sets the pixel for places outside the shading, whose index is Entries(). It is all zeros at
  // first.
  void SetOutside(std::span<const uint8_t> pixel);
  PixelTable Pixels() const { return {bytes_.data(), pixel_.bytes}; }

 private:
  ColorRamp(const ShadingPixel& pixel, int entries);
  bool HasLeaps() const;

  ShadingPixel pixel_;
  int entries_ = 0;
  Vector<uint8_t> bytes_;
};

}  // namespace olm
