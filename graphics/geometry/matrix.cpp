/*
 * Maps points and rectangles through matrices, and changes, joins and inverts the matrices
 * themselves. FloatMatrix holds the arithmetic; TransformMatrix wraps one and chooses its mapping
 * function anew whenever the matrix changes, so that Map can skip terms known to be 0 or 1.
 * Rectangles go by their four corners, since under a rotation any of them can be outermost. The
 * versions with 16-bit results take the corners through fixed point and share one helper, to which
 * they pass different rounding addends.
 */
#include "matrix.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace olm {

FloatMatrix FloatMatrix::FromFixed(const Fixed (&values)[6]) {
  // Fixed values count 1/65536 parts: 98304 becomes 1.5.
  const auto value = [&](int i) { return static_cast<float>(values[i]) * (1.0f / 65536); };
  return {value(0), value(1), value(2), value(3), value(4), value(5)};
}

void FloatMatrix::Translate(float x, float y) {
  // The shift comes first, so it passes through the present matrix: where a is 2 and b is 0,
  // Translate(3, 0) adds 6 to tx.
  tx += x * a + y * c;
  ty += x * b + y * d;
}

void FloatMatrix::Scale(float sx, float sy) {
  a *= sx;
  b *= sx;
  c *= sy;
  d *= sy;
}

void FloatMatrix::Rotate(float degrees) {
  const double angle = degrees * (std::numbers::pi / 180);
  const float cosine = static_cast<float>(std::cos(angle));
  // The new matrix is complete before it is assigned, so each term reads the old values. From the
  // identity, 90 degrees gives b = 1 and c = -1, but a and d near 6e-17.
  const float sine = static_cast<float>(std::sin(angle));
  *this = {cosine * a + sine * c,
           cosine * b + sine * d,
           cosine * c - sine * a,
           cosine * d - sine * b,
           tx,
           ty};
}

bool FloatMatrix::Invert() {
  // A determinant below this part of the two products is a rounding error: the true one is 0.
  constexpr double kNegligible = 0x1p-22;
  // A double holds the product of two floats exactly, so only the subtraction can round.
  const double ad = double{a} * d, cb = double{c} * b, det = ad - cb;
  // The limit is relative: a tiny uniform scale still has an inverse. Written with a negation, the
  // test also rejects NaN and a matrix of zeros.
  if (!(std::abs(det) > kNegligible * (std::abs(ad) + std::abs(cb)))) return false;
  const double ia = d / det, ib = -b / det, ic = -c / det, id = a / det;
  const FloatMatrix inverse = {static_cast<float>(ia),
                               static_cast<float>(ib),
                               static_cast<float>(ic),
                               static_cast<float>(id),
                               static_cast<float>(-ia * tx - ic * ty),
                               static_cast<float>(-ib * tx - id * ty)};
  // Values that fit a double can overflow a float. They are checked before the assignment, so a
  // failure changes nothing.
  for (const float value : {inverse.a, inverse.b, inverse.c, inverse.d, inverse.tx, inverse.ty})
    if (!std::isfinite(value)) return false;
  *this = inverse;
  return true;
}

FloatMatrix::Scales FloatMatrix::GetScales() const {
  // A scale by 3 and 1 gives 4 and 2 here, hence the factors 3 and 1. With a mirrored axis,
  // `mirrored` can be the larger, which is why the difference needs abs.
  const double turned = std::hypot(double{a} + d, double{b} - c),
               mirrored = std::hypot(double{a} - d, double{b} + c);
  return {(turned + mirrored) / 2, std::abs(turned - mirrored) / 2};
}

bool FloatMatrix::IsUpright() const {
  const auto vanishes = [](float part, float beside) {
    constexpr float kRounding = 1e-6f;
    // Each part is measured against its neighbour, so the answer doesn't depend on the scale. `<=`
    // lets a matrix of zeros pass.
    return std::abs(part) <= kRounding * std::abs(beside);
  };
  return (vanishes(b, a) && vanishes(c, d)) || (vanishes(a, b) && vanishes(d, c));
}

FloatPoint FloatMatrix::TransformPoint(FloatPoint p) const {
  return {c * p.y + a * p.x + tx, d * p.y + b * p.x + ty};
}
FloatPoint FloatMatrix::TransformDistance(FloatPoint v) const {
  return {c * v.y + a * v.x, d * v.y + b * v.x};
}

RectF FloatMatrix::TransformRectBounds(const RectF& rect) const {
  const FloatPoint first = TransformPoint({rect.left, rect.top});
  // Starting from a corner, not from zeros, keeps the origin out of the bounds.
  RectF bounds{first.x, first.y, first.x, first.y};
  for (const FloatPoint corner :
       {FloatPoint{rect.right, rect.top}, {rect.left, rect.bottom}, {rect.right, rect.bottom}}) {
    const FloatPoint p = TransformPoint(corner);
    bounds = {std::min(bounds.left, p.x), std::min(bounds.top, p.y), std::max(bounds.right, p.x),
              std::max(bounds.bottom, p.y)};
  }
  return bounds;
}

FloatMatrix FloatMatrix::Concat(const FloatMatrix& first, const FloatMatrix& second) {
  const FloatMatrix &f = first, &s = second;
  // The first translation passes through the second matrix: a shift by 3, then a scale by 2, gives
  // tx = 6; the reverse order gives 3.
  return {f.a * s.a + f.b * s.c, f.a * s.b + f.b * s.d,          f.c * s.a + f.d * s.c,
          f.c * s.b + f.d * s.d, f.tx * s.a + f.ty * s.c + s.tx, f.tx * s.b + f.ty * s.d + s.ty};
}

// ---- Matrices that know the cheapest way to map points ----

namespace {

void TranslatePointProc(const FloatMatrix& m, FloatPoint& p, bool distance) {
  if (!distance) p = {p.x + m.tx, p.y + m.ty};
}
void ScalePointProc(const FloatMatrix& m, FloatPoint& p, bool distance) {
  p = {m.a * p.x, m.d * p.y};
  TranslatePointProc(m, p, distance);
}
void SwapPointProc(const FloatMatrix& m, FloatPoint& p, bool distance) {
  // Both coordinates are computed before p is overwritten, as each needs the other's old value.
  p = {m.c * p.y, m.b * p.x};
  TranslatePointProc(m, p, distance);
}
void GeneralPointProc(const FloatMatrix& m, FloatPoint& p, bool distance) {
  p = distance ? m.TransformDistance(p) : m.TransformPoint(p);
}

}  // namespace

// Must run after every change of matrix_, or Map would leave out terms that now count. The
// comparisons are exact: a b of 1e-17 takes the general way, which is slower but loses nothing.
void TransformMatrix::ChooseProc() {
  const FloatMatrix& m = matrix_;
  if (m.b == 0 && m.c == 0) {
    if (m.a != 1 || m.d != 1)
      proc_ = ScalePointProc;
    else
      proc_ = m.tx != 0 || m.ty != 0 ? TranslatePointProc : nullptr;
  } else {
    proc_ = m.a == 0 && m.d == 0 ? SwapPointProc : GeneralPointProc;
  }
}

void TransformMatrix::Set(const FloatMatrix& matrix) {
  matrix_ = matrix;
  ChooseProc();
}

void TransformMatrix::Translate(float x, float y) {
  matrix_.Translate(x, y);
  ChooseProc();
}
void TransformMatrix::Scale(float sx, float sy) {
  matrix_.Scale(sx, sy);
  ChooseProc();
}
void TransformMatrix::Invert() {
  // After a failure the matrix is unchanged, so the present proc_ still fits.
  if (matrix_.Invert()) ChooseProc();
}

TransformMatrix TransformMatrix::Concat(const TransformMatrix& m, const FloatMatrix& n) {
  return TransformMatrix(FloatMatrix::Concat(n, m.matrix_));
}

bool TransformMatrix::TransformFixedPoint(FixedPoint& point) const {
  FloatPoint p{static_cast<float>(point.x) / 65536, static_cast<float>(point.y) / 65536};
  Map(p);
  return DevFloatToFixedPoint(p.x, p.y, point);
}

// ---- Rectangles ----

namespace {

// `before` and `after` are added to the lower and the upper bounds before they are cut to pixels.
bool TransformRect16(const RectF& from, const FloatMatrix& matrix, Rect16& to, int before,
                     int after) {
  bool inside = true;
  // The bounds start inside out, so that the first corner replaces all four.
  Rect32 bounds{kDevFixedMax, kDevFixedMax, kDevFixedMin, kDevFixedMin};
  for (const float x : {from.left, from.right}) {
    for (const float y : {from.top, from.bottom}) {
      const FloatPoint p = matrix.TransformPoint({x, y});
      FixedPoint corner;
      inside &= DevFloatToFixedPoint(p.x, p.y, corner);
      bounds = {std::min(bounds.left, corner.x), std::min(bounds.top, corner.y),
                std::max(bounds.right, corner.x), std::max(bounds.bottom, corner.y)};
    }
  }
  // The shift rounds down, for negative values too: -0.25 becomes -1 with nothing added.
  const auto pixel = [](int value, int add) { return static_cast<int16_t>((value + add) >> 16); };
  to = {pixel(bounds.left, before), pixel(bounds.top, before), pixel(bounds.right, after),
        pixel(bounds.bottom, after)};
  return inside;
}

}  // namespace

Rect32 RoundOutward(const RectF& rect) {
  return {FloorToInt(rect.left), FloorToInt(rect.top), CeilToInt(rect.right),
          CeilToInt(rect.bottom)};
}

Rect16 ToRect16(const Rect32& rect) {
  // Packing saturates each bound to 16 bits: 40000 becomes 32767, where a cast would wrap. The low
  // eight bytes then hold the bounds in the order of Rect16's fields.
  const __m128i bounds = _mm_setr_epi32(rect.left, rect.top, rect.right, rect.bottom);
  Rect16 held;
  _mm_storel_epi64(reinterpret_cast<__m128i*>(&held), _mm_packs_epi32(bounds, bounds));
  return held;
}

bool TransformRect16Outer(const RectF& from, const FloatMatrix& matrix, Rect16& to) {
  // 0xFFFF is just short of a pixel: an upper bound of 2.25 becomes 3, while 3.0 stays 3.
  return TransformRect16(from, matrix, to, 0, 0xFFFF);
}
bool TransformRect16Nearest(const RectF& from, const FloatMatrix& matrix, Rect16& to) {
  // Half a pixel on every side rounds to the nearest edge: 2.25 becomes 2, and 2.5 becomes 3.
  return TransformRect16(from, matrix, to, 0x8000, 0x8000);
}

}  // namespace olm
