// The floats of the server objects' callers as the 16.16 arguments of the exports, and back.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "fixed_point.h"
#include "font_limits.h"
#include "kerjet_server.h"

namespace kerjet {

inline float ToFloat(Fixed value) { return static_cast<float>(FixedToDouble(value)); }

inline size_t AxisCountOf(KJFontDict* font) {
  int32_t count = 0;
  KJGetVal(font, "numdesignaxes", &count, sizeof count);
  return std::max(count, 0);
}

// A converted copy, or null for null. It lasts as this object does.
class MatrixArgument {
 public:
  explicit MatrixArgument(const KJFloatMatrix* m) : isGiven_(m) {
    if (m)
      value_ = {TruncateToFixed(m->a), TruncateToFixed(m->b), TruncateToFixed(m->c),
                TruncateToFixed(m->d)};
  }
  operator const KJMatrix*() const { return isGiven_ ? &value_ : nullptr; }

 private:
  bool isGiven_;
  KJMatrix value_{};
};

// Likewise; null also for a font without axes.
class DesignArgument {
 public:
  DesignArgument(KJFontDict* font, const float* design)
      : count_(design ? std::min(AxisCountOf(font), kMaxDesignAxes) : 0) {
    std::transform(design, design + count_, values_.begin(), TruncateToFixed);
  }
  operator const Fixed*() const { return count_ ? values_.data() : nullptr; }
  size_t Count() const { return count_; }

 private:
  size_t count_;
  std::array<Fixed, kMaxDesignAxes> values_{};
};

// Room for the results of an export: null where the caller doesn't want them.
template <size_t kCount = 1>
class FloatResults {
 public:
  explicit FloatResults(float* place) : place_(place) {}
  operator Fixed*() { return place_ ? values_.data() : nullptr; }

  void Deliver(size_t count = kCount) const {
    if (place_) std::transform(values_.begin(), values_.begin() + count, place_, ToFloat);
  }

 private:
  float* place_;
  std::array<Fixed, kCount> values_{};
};

inline void PositionsToFloats(KJGlyphEntry* glyphs, int32_t count) {
  for (int32_t i = 0; glyphs && i < count; ++i)
    KJSetFloatPosition(glyphs[i], {ToFloat(glyphs[i].x), ToFloat(glyphs[i].y)});
}

// Converts the positions of the caller's glyphs to 16.16 numbers, and back when it is destroyed.
class FixedPositions {
 public:
  FixedPositions(KJGlyphEntry* glyphs, int32_t count) : glyphs_(glyphs), count_(count) {
    for (int32_t i = 0; glyphs && i < count; ++i) {
      const KJFloatPoint position = KJFloatPosition(glyphs[i]);
      glyphs[i].x = TruncateToFixed(position.x);
      glyphs[i].y = TruncateToFixed(position.y);
    }
  }
  FixedPositions(const FixedPositions&) = delete;
  FixedPositions& operator=(const FixedPositions&) = delete;
  ~FixedPositions() { PositionsToFloats(glyphs_, count_); }

  // An export has written this many entries.
  void GrowTo(int32_t count) { count_ = std::max(count_, count); }

 private:
  KJGlyphEntry* glyphs_;
  int32_t count_;
};

}  // namespace kerjet
