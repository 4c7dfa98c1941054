// Reads the stored pixels of an image, whatever their depth, as pixels with a byte for each
// component. Positions count from the top left pixel and are not checked.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "image.h"
#include "pixel_layout.h"
#include "sample_axis.h"

namespace olm {

// Rows of stored pixels.
struct SampleGrid {
  const uint8_t* base;
  size_t rowBytes;
  int width, height;

  const uint8_t* Row(int y) const { return base + static_cast<size_t>(y) * rowBytes; }
};

// Where component `c` lies in a pixel that a reader made. Those beyond a layout's four follow on.
inline int ComponentPlace(const PixelLayout& layout, int c) {
  return c < kMaxComponents ? layout.component[c] : layout.component[0] + c;
}

// The colours of an Indexed image: an entry of 1, 2, 4 or 8 bytes for every index that a pixel can
// hold.
struct Palette {
  PixelLayout layout;
  Vector<uint8_t> entries;
};

class ImageReader : public Allocated {
 public:
  virtual ~ImageReader() = default;

  const SampleGrid& Grid() const { return grid_; }
  const PixelLayout& Layout() const { return layout_; }  // of what is read
  bool IsVerbatim() const { return isVerbatim_; }        // the stored pixels have that layout too

  virtual void ReadRow(int y, int x, int count, uint8_t* to) const = 0;
  virtual void ReadColumns(int y, const int32_t* columns, int count, uint8_t* to) const = 0;
  virtual void ReadLine(const SampleLine& line, int count, uint8_t* to) const = 0;
  // The pixels are written `stride` bytes apart.
  virtual void ReadPoints(const int32_t* columns, const int32_t* rows, int count, uint8_t* to,
                          int stride) const = 0;

 protected:
  ImageReader(const SampleGrid& grid, const PixelLayout& layout, bool isVerbatim)
      : grid_(grid), layout_(layout), isVerbatim_(isVerbatim) {}

 private:
  SampleGrid grid_;
  PixelLayout layout_;
  bool isVerbatim_;
};

// The pixels must outlive a reader. OLMInternalException for layouts that can't be read.
std::unique_ptr<ImageReader> SelectImageReaders(const ImageObj& image);
std::unique_ptr<ImageReader> SelectIndexedImageReaders(const ImageObj& image, Palette palette);
// A reader of pixels that another reader made.
std::unique_ptr<ImageReader> NewVerbatimReader(const SampleGrid& grid, const PixelLayout& layout);

// Does the same as ReadLine of such a reader, for pixels of 1 to 4 bytes.
void ReadStoredLine(const SampleGrid& grid, int pixelBytes, const SampleLine& line, int count,
                    uint8_t* to);

// A stored value of colour component `c` as it is read: widened to 8 bits.
uint8_t WidenSample(const ImageObj& image, int c, unsigned value);

}  // namespace olm
