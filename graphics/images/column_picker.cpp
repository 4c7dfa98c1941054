#include "column_picker.h"

#include <algorithm>
#include <cstring>

#include "vector_width.h"

namespace olm {
namespace {

// Copies pixels one by one. Those of three bytes are copied as four, but not in the last row, where
// the fourth may lie beyond the image.
template <int kBytes>
void ReadEach(const SampleGrid& grid, std::span<const int32_t> places,
              std::span<const int32_t> rows, uint8_t* to, size_t rowBytes) {
  constexpr int kStored = kBytes == 3 ? 4 : kBytes;
  const int count = static_cast<int>(places.size());
  for (const int32_t row : rows) {
    const uint8_t* from = grid.Row(row);
    const int wide = kBytes == 3 && row + 1 == grid.height ? 0 : count;
#pragma GCC unroll 8
    for (int i = 0; i < wide; ++i) std::memcpy(to + i * kStored, from + places[i], kStored);
    for (int i = wide; i < count; ++i) std::memcpy(to + i * kStored, from + places[i], kBytes);
    to += rowBytes;
  }
}

}  // namespace

ColumnPicker::ColumnPicker(const SampleGrid& grid, int pixelBytes, std::span<const int32_t> columns)
    : grid_(grid), pixelBytes_(pixelBytes), count_(static_cast<int>(columns.size())) {
  constexpr int kPixels512 = 16, kPixels256 = 8;
  if (pixelBytes >= 3 && vectorWidth == VectorWidth::Bits512 && count_ >= kPixels512)
    Plan(columns, kPixels512);
  else if (pixelBytes >= 3 && vectorWidth == VectorWidth::Bits256 && count_ >= kPixels256)
    Plan(columns, kPixels256);
  if (vectors_ > 0) return;
  places_.resize(columns.size());
  for (size_t i = 0; i < columns.size(); ++i) places_[i] = columns[i] * pixelBytes;
}

// Plans the use of vectors of so many pixels. Does nothing if the columns lie too far apart.
void ColumnPicker::Plan(std::span<const int32_t> columns, int pixels) {
  const int vectorBytes = 4 * pixels, groups = (count_ + pixels - 1) / pixels;
  const auto columnsOf = [&](int group) {
    return columns.data() + std::min(group * pixels, count_ - pixels);
  };
  int reach = 0;
  for (int group = 0; group < groups; ++group) {
    const int32_t* own = columnsOf(group);
    reach = std::max(reach, std::abs(own[pixels - 1] - own[0]) + 1);
  }
  const int vectors = (reach * pixelBytes_ + vectorBytes - 1) / vectorBytes;
  if (vectors > 4) return;
  vectors_ = vectors == 3 ? 4 : vectors;
  const int rowBytes = grid_.width * pixelBytes_;
  const int lastStart = std::max(rowBytes - vectors_ * vectorBytes, 0);
  if (vectorWidth == VectorWidth::Bits256 && rowBytes < vectors_ * vectorBytes) {
    vectors_ = 0;
    return;
  }
  starts_.resize(static_cast<size_t>(groups));
  places_.resize(static_cast<size_t>(groups * pixels));
  for (int group = 0; group < groups; ++group) {
    const int32_t* own = columnsOf(group);
    const int start = std::min(std::min(own[0], own[pixels - 1]) * pixelBytes_, lastStart);
    starts_[group] = start;
    for (int i = 0; i < pixels; ++i) places_[group * pixels + i] = own[i] * pixelBytes_ - start;
  }
}

void ColumnPicker::Read(std::span<const int32_t> rows, uint8_t* to, size_t rowBytes) const {
  if (vectors_ > 0) {
    const auto read = vectorWidth == VectorWidth::Bits512 ? ReadColumnsAvx512 : ReadColumnsAvx2;
    return read({grid_, pixelBytes_, count_, vectors_, starts_.data(), places_.data()}, rows, to,
                rowBytes);
  }
  switch (pixelBytes_) {
    case 1:
      return ReadEach<1>(grid_, places_, rows, to, rowBytes);
    case 2:
      return ReadEach<2>(grid_, places_, rows, to, rowBytes);
    case 3:
      return ReadEach<3>(grid_, places_, rows, to, rowBytes);
    default:
      return ReadEach<4>(grid_, places_, rows, to, rowBytes);
  }
}

}  // namespace olm
