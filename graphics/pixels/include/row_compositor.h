// Composites rows with Normal straight on pixels of up to four bytes, several pixels at a time. It
// gives the same bytes as the row painters (row_painter.h), which take pixels apart first.
#pragma once

#include <cstddef>
#include <cstdint>

#include "pixel_layout.h"

namespace olm {

// The two rules give the same colours on opaque pixels, so that a drawing looks the same within a
// group.
enum class MixRule : uint8_t {
  OverOpaque,  // as PaintRowOpaque, and as PaintRowAlpha over an opaque backdrop
  OverAlpha,   // as PaintRowAlpha: the colour counts by its part of what the pixel then holds
};

// The rule by which the row painters mix on such pixels.
inline MixRule RuleFor(const PixelLayout& device, bool onOpaqueBackdrop) {
  return device.alpha < 0 || onOpaqueBackdrop ? MixRule::OverOpaque : MixRule::OverAlpha;
}

// The pixels that are painted in one call: a stretch of a row, or the same stretch of several rows.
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
