#include "column_picker.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "vector_width.h"

namespace olm {
namespace {

// Images of all widths, enlarged, reduced and mirrored, without a byte behind their last pixel.
TEST(ColumnPicker, PicksTheSamePixelsWithEveryWidthOfVectors) {
  std::mt19937 random(1);
  for (const VectorWidth vectors :
       {VectorWidth::Bits128, VectorWidth::Bits256, VectorWidth::Bits512}) {
    if (vectors > WidestVectors()) continue;
    vectorWidth = vectors;
    for (int round = 0; round < 2000; ++round) {
      const int bytes = 1 + round % 4, width = 1 + static_cast<int>(random() % 90), height = 3;
      const int count = 1 + static_cast<int>(random() % 70);
      std::vector<uint8_t> image(static_cast<size_t>(width * height * bytes));
      std::ranges::generate(image, [&] { return static_cast<uint8_t>(random()); });
      const double step = static_cast<int>(random() % 1000 - 500) / 90.0;
      std::vector<int32_t> columns;
      for (int i = 0; i < count; ++i)
        columns.push_back(
            std::clamp(static_cast<int>((step < 0 ? width : 0) + i * step), 0, width - 1));

      const SampleGrid grid{image.data(), static_cast<size_t>(width * bytes), width, height};
      const ColumnPicker picker(grid, bytes, columns);
      const auto stored = static_cast<size_t>(picker.PixelBytes());
      const int32_t rows[] = {2, 0, 2};
      std::vector<uint8_t> picked(std::size(rows) * columns.size() * stored);
      picker.Read(rows, picked.data(), columns.size() * stored);
      const uint8_t* pixel = picked.data();
      for (const int32_t row : rows)
        for (const int32_t column : columns) {
          ASSERT_TRUE(std::equal(pixel, pixel + bytes, grid.Row(row) + column * bytes))
              << bytes << " bytes, " << width << " to " << count << ", step " << step;
          pixel += stored;
        }
    }
  }
  vectorWidth = WidestVectors();
}

}  // namespace
}  // namespace olm
