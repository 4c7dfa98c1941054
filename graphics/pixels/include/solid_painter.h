// Paints one colour on pixels whose components have bytes of their own. Almost every fill goes this
// way.
//
// Pixels that are covered in part are mixed with the colour by their coverage and the constant
// alpha. On pixels with an alpha, the colour's weight is its share of the new alpha.
#pragma once

#include <cstdint>
#include <cstring>

#include "coverage_band.h"
#include "pixel_layout.h"
#include "row_compositor.h"
#include "run.h"

namespace olm {

class SolidPainter {
 public:
  // False for formats that this class doesn't know: packed pixels, and those that keep a shape.
  static bool Knows(const PixelFormat& format);

  // The components as the device counts them, without alpha. `onOpaqueBackdrop`: the pixels' alpha is
  // that of a group over an opaque page.
  SolidPainter(const PixelFormat& format, const uint8_t* components, bool onOpaqueBackdrop = false);
  void SetColor(const uint8_t* components);

  // Paints the part of a run that lies in `band`, which must lie in the rows' bounds.
  void PaintRun(const PixelRows& rows, const Rect16& band, const Run& run, uint8_t alpha) const;
  // Paints a band of a path, which must lie in the rows' bounds, as the path's run is painted.
  void PaintBand(const PixelRows& rows, const CoverageBand& band, uint8_t alpha) const;

  // Inverts pixels instead: all bits of their colour, or on CMYK and beside an alpha those that are
  // set in the painter's. Only for runs without partial coverage.
  void InvertRun(const PixelRows& rows, const Rect16& band, const Run& run) const;

  // Paints pixels of a row by a byte of coverage each.
  void PaintCoverage(uint8_t* pixels, const uint8_t* coverage, int count) const {
    PaintCoverage({pixels, 0}, {coverage, 0}, count, 1);
  }
  // The same for several rows.
  template <typename Byte>
  struct Rows {
    Byte* first;
    size_t rowBytes;
  };
  void PaintCoverage(Rows<uint8_t> pixels, Rows<const uint8_t> coverage, int width,
                     int height) const;

 private:
  friend struct SolidKernels;

  uint32_t Word() const {  // a pixel of four bytes
    uint32_t word;
    std::memcpy(&word, color_, sizeof word);
    return word;
  }
  void Mix(const CompositeSpan& span) const;
  template <typename RunRows>
  void PaintBytes(const PixelRows& rows, const Rect16& part, const Run& run, uint8_t alpha) const;

  PixelLayout layout_;
  int components_;
  bool inverted_, onOpaqueBackdrop_;
  alignas(8) uint8_t color_[8] = {};  // a pixel; twice when two fit
  RowCompositor mix_;
};

}  // namespace olm
