// Takes a glyph's path like a device would, but measures it: the exact bounds, with the extremes of
// curves and not their control points.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "glyph_outline.h"

namespace kerjet {

class BoundsPathSink {
 public:
  struct Point {
    double x, y;
  };
  struct Bounds {
    double xMin, yMin, xMax, yMax;
  };
  struct Result {
    int32_t xMin, yMin, xMax, yMax;  // whole numbers around the bounds
    int32_t width;
  };
  using Matrix = std::array<double, 6>;  // a, b, c, d, tx, ty

  BoundsPathSink() = default;
  explicit BoundsPathSink(const Matrix& matrix) : matrix_(matrix) {}

  void Begin() { bounds_.reset(); }
  void SetWidth(double width) { width_ = width * matrix_[0]; }
  void MoveTo(Point to) { LineTo(to); }
  void LineTo(Point to);
  void CurveTo(Point first, Point second, Point to);
  void Add(const GlyphOutline& outline);

  Bounds Exact() const { return bounds_.value_or(Bounds{}); }  // all 0 without a point
  Result Finish() const;

 private:
  Point Transform(Point point) const;

  Matrix matrix_ = {1, 0, 0, 1, 0, 0};
  std::optional<Bounds> bounds_;
  Point current_{};  // transformed
  double width_ = 0;
};

}  // namespace kerjet
