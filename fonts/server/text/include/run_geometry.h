// Finds the glyphs of a text run and their places on the device, for all entries of the font
// server. Throws StatusError, std::bad_alloc and DamagedData.
#pragma once

#include <array>
#include <cmath>
#include <optional>
#include <span>

#include "font_instance_cache.h"
#include "olm_text.h"
#include "outline_iter.h"

namespace kerjet {

struct DoublePoint {
  double x, y;

  static DoublePoint FromFixed(FixedPoint p) { return {FixedToDouble(p.x), FixedToDouble(p.y)}; }
  // Whether a 16.16 number can hold both.
  bool FitsFixed() const {
    return x >= INT16_MIN && x <= INT16_MAX && y >= INT16_MIN && y <= INT16_MAX;
  }
  FixedPoint Truncated() const { return {TruncateToFixed(x), TruncateToFixed(y)}; }
  // Rounds down on both sides of 0, so that distances between points don't depend on the place.
  FixedPoint RoundedDown() const {
    return DoublePoint{std::floor(x * kFixedOne) / kFixedOne, std::floor(y * kFixedOne) / kFixedOne}
        .Truncated();
  }
};

// An OLMMatrix in double precision.
struct DoubleMatrix {
  double a = 1, b = 0, c = 0, d = 1, tx = 0, ty = 0;

  static DoubleMatrix From(const OLMMatrix& m) { return {m.a, m.b, m.c, m.d, m.tx, m.ty}; }
  static DoubleMatrix FromFixed(const FixedMatrix2x3& m);
  OLMMatrix ToFloats() const;

  DoublePoint TransformPoint(DoublePoint p) const {
    return {a * p.x + c * p.y + tx, b * p.x + d * p.y + ty};
  }
  DoubleMatrix Then(const DoubleMatrix& next) const;
  DoubleMatrix Inverted() const;  // itself, if it has no inverse
  DoubleMatrix WithoutTranslation() const { return {a, b, c, d}; }
  // Whether all six lie strictly between -32768 and 32768.
  bool FitsFixed() const;
};

class RunGeometry {
 public:
  // Decodes the run's text, or copies its glyph entries. `device` leads from user space to the
  // device.
  RunGeometry(const OLMTextRun& run, const DoubleMatrix& device);
  RunGeometry(const RunGeometry&) = delete;

  KJFontDict& Font() const { return font_; }
  const Fixed* Design() const { return design_ ? design_->data() : nullptr; }
  Direction TextDirection() const { return DirectionOf(run_.flags & OLMRunVertical); }
  const FixedMatrix& Combined() const { return combined_; }  // from ems to the device
  std::span<KJGlyphEntry> Glyphs() const { return glyphs_; }

  // Gives the glyphs their places on the device: those that the run carries, or advancing from
  // `origin`. Answers where the run ends. Call it once.
  DoublePoint Place(DoublePoint origin, bool hintedAdvances = false,
                    RasterMode mode = RasterMode::BiLevel);
  // The whole parts of places that are too large for 16.16 numbers. From the first such place on,
  // all entries keep only the fractions. Empty when all places fit.
  const Vector<KJFloatOutlineIter::Point>& FarOffsets() const { return farOffsets_; }
  DoublePoint PlaceOf(size_t index) const;

  // After Place: moves the glyphs of vertical text to where their maps and outlines are drawn.
  void AdjustForVerticalText();

 private:
  static constexpr size_t kFewGlyphs = 64;

  void ResolveGlyphs();
  void MakeRoom(size_t count);
  void Store(KJGlyphEntry& entry, DoublePoint place);

  const OLMTextRun& run_;
  KJFontDict& font_;
  DoubleMatrix device_;
  FixedMatrix combined_;
  std::optional<DesignVector> design_;
  std::array<KJGlyphEntry, kFewGlyphs> few_;
  Vector<KJGlyphEntry> many_;
  std::span<KJGlyphEntry> glyphs_ = few_;
  Vector<KJFloatOutlineIter::Point> farOffsets_;
};

// The run's design vector; axes that it has no value for get the font's default. Nothing for a font
// without axes, and unless `orDefault` for a run without a vector.
std::optional<DesignVector> DesignOfRun(const OLMTextRun& run, KJFontDict& font, bool orDefault);

}  // namespace kerjet
