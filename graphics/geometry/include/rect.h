// Rectangles: right and bottom lie outside.
#pragma once

#include <algorithm>
#include <cstdint>

namespace olm {

struct FloatMatrix;

template <typename T>
struct Rect {
  T left = 0, top = 0, right = 0, bottom = 0;

  bool IsEmpty() const { return !(left < right && top < bottom); }
  bool operator==(const Rect&) const = default;
};
using Rect16 = Rect<int16_t>;  // device pixels
using Rect32 = Rect<int32_t>;
using RectF = Rect<float>;

// The range of device coordinates: no device reaches beyond it.
inline constexpr Rect16 kWholeRange{-32767, -32767, 32767, 32767};
// The range in which the pixels of a page can lie. Paths are clipped to it.
inline constexpr Rect16 kPageRange{-16383, -16383, 16383, 16383};

// Intersects two rectangles. When they don't meet, returns false and sets `common` to zeros.
// Rectangles with a NaN bound count as not empty.
template <typename T>
bool IntersectRect(const Rect<T>& a, const Rect<T>& b, Rect<T>& common) {
  common = {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
            std::min(a.bottom, b.bottom)};
  if (!(common.left >= common.right || common.top >= common.bottom)) return true;
  common = {};
  return false;
}

// The bounding rectangle of two rectangles that aren't empty.
template <typename T>
Rect<T> UnionRect(const Rect<T>& a, const Rect<T>& b) {
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
          std::max(a.bottom, b.bottom)};
}

template <typename T>
bool Contains(const Rect<T>& outer, const Rect<T>& inner) {
  return outer.left <= inner.left && outer.top <= inner.top && outer.right >= inner.right &&
         outer.bottom >= inner.bottom;
}

// The pixels that a rectangle touches, held within the range of the type.
Rect32 RoundOutward(const RectF& rect);
Rect16 ToRect16(const Rect32& rect);
inline Rect16 MovedRect(const Rect16& rect, int dx, int dy) {
  return ToRect16({rect.left + dx, rect.top + dy, rect.right + dx, rect.bottom + dy});
}
template <typename To, typename From>
Rect<To> RectCast(const Rect<From>& rect) {
  return {static_cast<To>(rect.left), static_cast<To>(rect.top), static_cast<To>(rect.right),
          static_cast<To>(rect.bottom)};
}

// The device bounds of a rectangle's four corners under a matrix: of every pixel that is touched,
// or with each bound on the nearest pixel edge. False when a corner had to be held within +-16383.
bool TransformRect16Outer(const RectF& from, const FloatMatrix& matrix, Rect16& to);
bool TransformRect16Nearest(const RectF& from, const FloatMatrix& matrix, Rect16& to);

}  // namespace olm
