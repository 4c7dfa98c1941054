// Matrices of six floats. Points are rows: x' = a x + c y + tx, y' = b x + d y + ty.
#pragma once

#include "fixed_point.h"
#include "rect.h"

namespace olm {

struct FloatPoint {
  float x = 0, y = 0;
  bool operator==(const FloatPoint&) const = default;
};

struct FloatMatrix {
  float a = 1, b = 0, c = 0, d = 1, tx = 0, ty = 0;

  bool operator==(const FloatMatrix&) const = default;
  bool IsIdentity() const { return *this == FloatMatrix{}; }

  static FloatMatrix FromFixed(const Fixed (&values)[6]);

  // Translate, Scale and Rotate add a transformation that is applied before the present matrix.
  void Translate(float x, float y);
  void Scale(float sx, float sy);
  void Rotate(float degrees);
  // Returns false, and leaves the matrix as it is, when it is singular as far as floats can tell.
  [[nodiscard]] bool Invert();

  // The largest and the smallest factor by which the matrix scales lengths: its singular values.
  struct Scales {
    double largest, smallest;
  };
  Scales GetScales() const;
  // Whether level (horizontal) and upright (vertical) lines stay so or change places. Quarter turns count, although the
  // cosine of 90 degrees is rarely computed as 0.
  bool IsUpright() const;

  FloatPoint TransformPoint(FloatPoint point) const;
  FloatPoint TransformDistance(FloatPoint vector) const;  // without tx and ty
  RectF TransformRectBounds(const RectF& rect) const;     // bounds of the four corners

  // Applies `first`, then `second`.
  static FloatMatrix Concat(const FloatMatrix& first, const FloatMatrix& second);
};

// Maps a point in place; as a distance without the translation.
using PointProc = void(const FloatMatrix& matrix, FloatPoint& point, bool distance);

// A matrix that knows the cheapest way to map points.
class TransformMatrix {
 public:
  TransformMatrix() = default;
  explicit TransformMatrix(const FloatMatrix& matrix) { Set(matrix); }

  void Set(const FloatMatrix& matrix);
  const FloatMatrix& Get() const { return matrix_; }

  PointProc* Proc() const { return proc_; }  // null: points stay as they are
  void Map(FloatPoint& point, bool distance = false) const {
    if (proc_) proc_(matrix_, point, distance);
  }
  // False when the result was clamped to +-16383.
  bool TransformFixedPoint(FixedPoint& point) const;

  void Translate(float x, float y);
  void Scale(float sx, float sy);
  void Invert();  // a matrix without inverse stays as it is

  // Applies `n`, then `m`: the reverse order of FloatMatrix::Concat.
  static TransformMatrix Concat(const TransformMatrix& m, const FloatMatrix& n);

 private:
  void ChooseProc();

  FloatMatrix matrix_;
  PointProc* proc_ = nullptr;
};

}  // namespace olm
