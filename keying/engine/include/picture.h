// An image that owns its pixels: for tests and measurements.
#pragma once

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <type_traits>
#include <vector>

#include "kel_image.h"

namespace kvx {

template <typename T>
class Picture {
 public:
  Picture(int width, int height, int channels, int order = KEL_RGBA)
      : values(size_t(width) * height * channels),
        image(
            MakeKelImg(values.data(),
                       std::is_same_v<T, float> ? KEL_FLOAT : static_cast<KelPixelType>(sizeof(T)),
                       width, height, channels, 0, order)) {}

  // One row of the given components.
  Picture(int channels, int order, const std::vector<T>& row)
      : Picture(static_cast<int>(row.size()) / channels, 1, channels, order) {
    std::ranges::copy(row, values.begin());
  }
  Picture(int channels, int order, std::initializer_list<T> row)
      : Picture(channels, order, std::vector<T>(row)) {}

  Picture(Picture&&) = default;  // the pixels stay where they are

  std::vector<T> Pixel(int x, int y) const {
    const auto first = values.begin() + (size_t(y) * image.width + x) * image.channels;
    return {first, first + image.channels};
  }
  void SetPixel(int x, int y, std::initializer_list<T> components) {
    std::ranges::copy(components, values.begin() + (size_t(y) * image.width + x) * image.channels);
  }
  void Fill(std::initializer_list<T> components) {
    for (int y = 0; y < image.height; ++y)
      for (int x = 0; x < image.width; ++x) SetPixel(x, y, components);
  }

  std::vector<T> values;
  KelImg image;
};

}  // namespace kvx
