// Composites rows with Normal straight on pixels of up to four bytes, several pixels at a time. It
// gives the same bytes as the row painters (row_painter.h), which take pixels apart first.
#pragma once

#include <cstddef>
#include <cstdint>

#include "pixel_layout.h"

namespace olm {

enum class MixRule : uint8_t {
  RoundTwice,  // as PaintRowFast: the colour's share and the old share are rounded each by itself
  RoundOnce,   // as PaintRowOpaque, and as PaintRowAlpha over an opaque backdrop
  OverAlpha,   // as PaintRowAlpha: the colour counts by its part of what the pixel then holds
};

// The rule by which the row painters mix on such pixels.
inline MixRule RuleFor(const PixelLayout& device, bool onOpaqueBackdrop) {
  if (device.alpha < 0) return MixRule::RoundTwice;
  return onOpaqueBackdrop ? MixRule::RoundOnce : MixRule::OverAlpha;
}

// What is painted in one call: a stretch of a row, or the same stretch of several rows.
struct CompositeSpan {
  uint8_t* to;
  const uint8_t* from = nullptr;           // not read for one colour
  const uint8_t* coverage = nullptr;       // a byte for each pixel, or null
  const uint8_t* backdropAlpha = nullptr;  // for OverAlpha: of what lies below the group, or null
  uint8_t alpha = 255;                     // of every pixel, besides its coverage
  int count;
  int rows = 1;  // more only without backdrop alpha
  size_t toRowBytes = 0, fromRowBytes = 0, coverageRowBytes = 0;
};

// How a kernel finds the bytes of pixels. Inside it every pixel is a word in the device's order.
struct CompositePlan {
  static constexpr uint32_t kNowhere = 0x80808080;

  uint32_t colorPlaces = kNowhere;  // for each byte of that word its place in a source pixel
  uint32_t alphaPlace = kNowhere;   // the lowest byte: the place of the source's alpha
  uint32_t addedBits = 0;           // the device's alpha, opaque; or all of a single colour
  uint32_t keptBits = 0;            // the device's spare byte
  int alphaShift = 0;               // of the device's alpha, in bits

  // What gray becomes over exact white: by its coverage the highest byte of start + coverage * step.
  struct Ramp {
    uint32_t colors = 0;  // the bytes that must be white: all but a spare one
    uint32_t white = 0;
    uint32_t bytes = 0;  // where the gray goes; 0: there is no ramp
    uint16_t start = 0, step = 0;
  };
  Ramp ramp;
};
using CompositeKernel = void(const CompositePlan& plan, const CompositeSpan& span);

class RowCompositor {
 public:
  // Whether pixels of the format can be a source or a device.
  static bool Knows(const PixelFormat& format);

  // One of the three Set... must follow; it may be called again between rows.
  RowCompositor(const PixelLayout& device, int components, MixRule rule);

  // Pixels with the device's components in any order, perhaps with an alpha. One component takes
  // pixels of 1 or 2 bytes, more take 3 or 4. The device's spare byte is kept.
  void SetSource(const PixelLayout& source);
  void SetColor(const uint8_t* components);
  // One colour as a whole pixel of the device, spare byte and all.
  void SetColorPixel(uint32_t pixel);
  // For one gray: exactly white pixels take it from the ramp of SolidPainter.
  void SetGrayRamp(uint8_t gray, bool isInk, bool inverted);

  void Paint(const CompositeSpan& span) const { (span.count >= 8 ? for8_ : for4_)(plan_, span); }

 private:
  void Start(int sourceBytes);

  PixelLayout device_;
  int components_;
  MixRule rule_;
  PixelLayout source_;    // what SetSource was given, if it came last
  int sourceBytes_ = -1;  // what the kernels were chosen for
  CompositePlan plan_;
  CompositeKernel *for4_ = nullptr, *for8_ = nullptr;  // from so many pixels on
};

}  // namespace olm
