// The pixels of a raster device that draws on a device context.
//
// Where the context's pixels have the device's format, they are painted in place. Otherwise the area
// of each fill is read back into a copy, painted there and written back.
#pragma once

#include <optional>

#include "image.h"
#include "pixel_codec.h"
#include "raster_paint.h"
#include "surfaces.h"

namespace olm {

// How painting uses the pixels that are there.
enum class PageUse : uint8_t {
  Replaces,  // each is left or replaced, without reading it
  Combines,  // by a raster operation, which a printer can do too
  Mixes,
};

class ContextSurface : public Allocated {
 public:
  // `format` is the device's. A printer can't be read back.
  ContextSurface(const PixelFormat& format, bool isPrinter);
  ContextSurface(const ContextSurface&) = delete;
  ~ContextSurface() { Detach(); }

  // The context stays the caller's. On a display the screen palette is selected into it until
  // Detach, if the device has a palette. Without a valid context nothing is visible.
  void Attach(SurfaceContext* context);
  SurfaceContext* Detach() noexcept;
  SurfaceContext* Context() const { return context_; }

  Rect16 Visible() const;  // the bounds of what can be drawn on
  // The context's clip within that; empty if it is a rectangle. Code that paints in place must
  // apply it.
  const IRasterPaint& Clip();
  std::span<const uint8_t> Memory() const;  // where the context's pixels lie

  // Pixels that hold at least `area`, until Close. OLMInternalException when a printer's are to be
  // mixed with.
  PixelRows Open(const Rect16& area, PageUse use);
  void Close() noexcept;

  // A copy of `area` as an image like `model`; it stays until the next. Throws for a printer.
  Ref<ImageObj> ReadBack(const Rect16& area, const ImageObj& model);

  // The dither pattern in which a display of few colours shows a solid colour; nothing for other
  // devices. The brush's first pixel lies at (x, y); the halftone origin moves the pattern.
  std::optional<Brush> SolidBrush(const uint8_t* components, int x, int y, int halftoneX,
                                  int halftoneY) const;

 private:
  static constexpr uint8_t kUnpainted = 255;  // an index beyond the 8-bit screen palette

  bool HasFormatOf(const SurfacePixels& pixels) const;
  SurfacePixels Describe(uint8_t* base, size_t rowBytes, const Rect16& area) const;

  PixelFormat format_;
  Vector<SurfaceColor> colors_;  // of the device's pixel values, up to 8 bits
  bool hasPalette_, isPrinter_;

  SurfaceContext* context_ = nullptr;
  bool isDisplay_ = false;
  const SurfacePalette* previousPalette_ = nullptr;

  Vector<SurfaceRect> clipRects_;  // of the latest clip that is no rectangle, on the device
  RunRef clipRun_;
  IRasterPaint clip_;

  Vector<uint8_t> copy_;  // its memory stays until Detach
  PixelRows copyRows_;
  bool isCopied_ = false;     // between Open and Close, unless the pixels are painted in place
  bool isCopyBlank_ = false;  // it was filled with kUnpainted, not read back
  Ref<ImageObj> readBack_;
};

}  // namespace olm
