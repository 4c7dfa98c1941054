// Puts the pixels at certain columns of an image side by side. Columns that follow on one another at
// the same distance lie in a few vectors of the row, so many pixels come from one permutation.
#pragma once

#include <cstdint>
#include <span>

#include "image_reader.h"
#include "olm_memory.h"

namespace olm {

class ColumnPicker {
 public:
  // For pixels of 1 to 4 bytes. The columns must lie in the grid.
  ColumnPicker(const SampleGrid& grid, int pixelBytes, std::span<const int32_t> columns);

  // The size of the pixels that Read writes: those of three bytes become words whose last byte has
  // no meaning.
  int PixelBytes() const { return pixelBytes_ == 3 ? 4 : pixelBytes_; }
  // Writes the pixels of these rows of the grid.
  void Read(std::span<const int32_t> rows, uint8_t* to, size_t rowBytes) const;

 private:
  void Plan(std::span<const int32_t> columns, int pixels);

  SampleGrid grid_;
  int pixelBytes_;
  int count_;
  int vectors_ = 0;  // 0: pixels are copied one by one
  // See ColumnPicks.
  Vector<int32_t> starts_, places_;
};

// How a row is picked by vectors. The last vector of pixels overlaps the one before if it must.
struct ColumnPicks {
  const SampleGrid& grid;
  int pixelBytes;         // 3 or 4
  int count;              // of pixels, at least as many as a vector holds
  int vectors;            // of the image, for one vector of pixels: 1, 2 or 4
  const int32_t* starts;  // where these begin in a row, in bytes
  const int32_t* places;  // of the pixels, in bytes from there on
};
using ColumnReader = void(const ColumnPicks& picks, std::span<const int32_t> rows, uint8_t* to,
                          size_t rowBytes);
ColumnReader ReadColumnsAvx2, ReadColumnsAvx512;

}  // namespace olm
