// RasterPipeline: a raster device's pixel format and codec, and a cache of the colour that it
// painted last.
#pragma once

#include <optional>

#include "pixel_codec.h"
#include "raster_paint.h"
#include "raster_painter.h"
#include "solid_painter.h"

namespace olm {

class RasterPipeline : public Allocated {
 public:
  // Null for pixels that no device can have.
  // `onOpaqueBackdrop`: the pixels are those of a group that isn't isolated.
  static std::unique_ptr<RasterPipeline> Make(const PixelRows& rows, bool highResolution,
                                              bool onOpaqueBackdrop = false);

  const PixelRows& Rows() const { return rows_; }
  // Replaces the pixels by others of the same format.
  void SetRows(const PixelRows& rows);
  void MoveTo(const Rect16& bounds) { rows_.bounds = bounds; }  // of the same size
  // Replaces the pixels by others of the same format and palette: those of a device context.
  void Relocate(const PixelRows& rows);

  // Sets how 1-bit gray is dithered. Called before each fill, because ports can change it.
  void SetHighResolution(bool on);
  const PixelCodec& Codec() const { return *codec_; }

  // The device's version of a constant colour, stored here by the paint's Prepare.
  SolidColor solid;

  // The solid colour after the state's transfer functions, for the two ways of painting it.
  struct Ink {
    uint8_t components[4];
    std::optional<SolidPainter> painter;  // for pixels of whole bytes
    Brush brush;                          // for others
  };
  // `device` is the pipeline's own; `phase` is that of its top left pixel.
  const Ink& GetInk(const RasDev& device, CTransfer* transfer, const DitherPhase& phase);
  // Puts the brush that a device context has for the ink's colour in place of its own.
  void TakeBrushOf(const ContextSurface& surface, int halftoneX, int halftoneY);
  bool TakesPainters() const { return direct_; }
  // The painter that GetInk made for the colour of that generation, or null.
  const SolidPainter* KeptPainter(uint64_t generation) const {
    const bool isKept = direct_ && generation && generation == inkGeneration_;
    return isKept && generation == solid.generation ? &*ink_.painter : nullptr;
  }

 private:
  RasterPipeline(const PixelRows& rows, bool highResolution, bool onOpaqueBackdrop);

  PixelRows rows_;
  bool direct_;  // a SolidPainter can paint them
  bool highResolution_;
  bool onOpaqueBackdrop_;
  std::unique_ptr<PixelCodec> codec_;

  Ink ink_;
  uint64_t inkGeneration_ = 0;  // of the colour that ink_ holds; 0: none
  DitherPhase inkPhase_;
};

}  // namespace olm
