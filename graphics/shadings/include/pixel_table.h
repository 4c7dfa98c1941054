// Pixels that lie in a row, from which rows of a page or a buffer are painted: the colours of a ramp,
// or a line that repeats.
#pragma once

#include <cstddef>
#include <cstdint>

#include "olm_memory.h"
#include "pixel_format.h"

namespace olm {

// Which pixels of a table are wanted in a rectangle.
struct TableIndexes {
  const int32_t* first;
  int stride;  // from one row to the next
  int width, rows;
};

// The rectangle where pixels are painted.
struct PixelBlock {
  uint8_t* first;
  size_t rowBytes;
  int width, rows;
};

struct PixelTable {
  static constexpr size_t kSlack = 512;  // bytes after the last pixel, for loads of whole vectors

  // Paint a block with the pixels from `start` on: one for each column, or one for each row.
  void PutAcross(int start, const PixelBlock& to) const;
  void PutDown(int start, const PixelBlock& to) const;
  void Lookup(const TableIndexes& indexes, uint8_t* pixels, size_t rowBytes) const;

  const uint8_t* first = nullptr;
  size_t bytes = 0;       // of a pixel
  uint32_t keptBits = 0;  // of pixels of four bytes: 0 in the table, and unchanged on the page
};

// Opaque pixels in the form of a page's, to be put straight on its rows.
class PagePixels {
 public:
  // False when the two formats differ in more than the order of their bytes.
  bool Set(const PixelFormat& page, const PixelFormat& own, const uint8_t* pixels, int count);

  const PixelTable& Table() const { return table_; }

 private:
  Vector<uint8_t> memory_;
  PixelTable table_;
};

}  // namespace olm
