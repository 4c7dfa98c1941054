// The colour picker: 9 rows of 256 variations of a base colour, which stands in the middle of most.
// Rows 0 to 5 shift one or two primaries, 6 the hue, 7 the saturation and 8 the brightness.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "kel_image.h"
#include "tk_window.h"
#include "viewport.h"

namespace kvx {

using Color = std::array<double, 3>;  // red, green and blue from 0 to 1

class Swatch {
 public:
  static constexpr int kWidth = 256, kRows = 9;

  Swatch() { Fill({0.5, 0.5, 0.5}); }
  Swatch(const Swatch&) = delete;
  Swatch& operator=(const Swatch&) = delete;

  void Fill(const Color& base);
  const KelImg& Image() const { return image_; }

  // The swatch as the colour box shows it, whose pictures are enlarged by `density`.
  PhotoBlock Block(int density) const;
  // The pixel under a position of the colour box; none beside the swatch.
  static std::optional<Point> PixelAt(Point position);

 private:
  std::array<uint8_t, kWidth * kRows * 3> pixels_;
  KelImg image_ = MakeKelImg(pixels_.data(), KEL_8_BIT, kWidth, kRows, 3, 0, KEL_RGBA);
};

}  // namespace kvx
