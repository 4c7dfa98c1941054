// Reads and writes rows of any device format, a stretch at a time.
#pragma once

#include <cstdint>
#include <memory>

#include "olm_memory.h"
#include "pixel_format.h"
#include "pixel_planes.h"

namespace olm {

// The place in the dither matrix where a stretch begins. Only the low bits count.
struct DitherPhase {
  int column = 0, row = 0;
  bool on = true;  // only 16-bit pixels and rows of a palette's colours can go without
  // Pixels of less coverage than this are mixed with the old ones. On pages of one bit these are
  // dithered already, and by the same thresholds a gray over a gray would change nothing: mixed
  // pixels get others.
  int mixedBelow = 0;
};

// One colour as device pixels, for whole spans on packed formats.
class Brush;

class PixelCodec : public Allocated {
 public:
  // Whether devices can have the format.
  static bool IsSupported(const PixelFormat& format);

  // The format's palette must outlive the codec.
  PixelCodec(const PixelFormat& format, bool highResolution);
  ~PixelCodec();

  // x counts from the start of the row. Components come in the order and sense of the colour
  // family. At most PixelPlanes::kWidth pixels.
  void Read(const uint8_t* row, int x, int count, PixelPlanes& planes) const;
  // Pixels whose byte in `where` is 0 must be as they were read; some formats leave them alone.
  void Write(uint8_t* row, int x, int count, const PixelPlanes& planes, const uint8_t* where,
             DitherPhase phase) const;

  // Sets a span to a brush of this format. `row` is the device's.
  void FillSpan(uint8_t* pixels, int x, int count, const Brush& brush, int row) const;
  void InvertSpan(uint8_t* pixels, int x, int count) const;
  // `phase` is that of the pixel at the device's left in row 0.
  Brush MakeBrush(const uint8_t* components, DitherPhase phase) const;

 private:
  struct Packed;  // what formats of other than whole bytes need

  unsigned GetPacked(const uint8_t* row, int x) const;
  void SetPacked(uint8_t* row, int x, unsigned pixel) const;
  unsigned Quantize(const uint8_t* components, int column, int row, bool dither,
                    bool isMixed = false) const;

  PixelFormat format_;
  int8_t planeOf_[8] = {};  // for each byte of a pixel: a component, or one of the two below
  static constexpr int8_t kAlphaPlane = kMaxComponents, kShapePlane = kMaxComponents + 1;
  int bytes_ = 0;
  std::unique_ptr<Packed> packed_;
};

class Brush {
 public:
  Brush() = default;
  // Has 8 by 8 pixels, pixelAt(column, row), counted from the corner of the device.
  template <typename PixelAt>
  explicit Brush(PixelAt pixelAt) {
    for (int y = 0; y < 8; ++y)
      for (int x = 0; x < 8; ++x) pixel_[y][x] = static_cast<uint16_t>(pixelAt(x, y));
  }

 private:
  friend class PixelCodec;
  uint16_t pixel_[8][8];
};

}  // namespace olm
