/*
 * Turns a client's text run into glyph entries with places in device space. The constructor joins
 * the run's matrix with the device's and resolves the text to glyph IDs. Place then writes a
 * position into every entry, and PlaceOf reads it back. Entries hold 16.16 numbers, so from the
 * first place that is too large for them, whole parts go to farOffsets_. Call Place once for each
 * object: it overwrites the client's positions that it starts from.
 */
#include "run_geometry.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "glyph_locations.h"
#include "string_decoder.h"

namespace kerjet {

DoubleMatrix DoubleMatrix::FromFixed(const FixedMatrix2x3& m) {
  return {FixedToDouble(m.a), FixedToDouble(m.b),  FixedToDouble(m.c),
          FixedToDouble(m.d), FixedToDouble(m.tx), FixedToDouble(m.ty)};
}

OLMMatrix DoubleMatrix::ToFloats() const {
  return {float(a), float(b), float(c), float(d), float(tx), float(ty)};
}

// The rows (a, b) and (c, d) are directions, so they go through next without its translation; only
// (tx, ty) is a point that takes it. The result applies this matrix first.
DoubleMatrix DoubleMatrix::Then(const DoubleMatrix& next) const {
  const DoubleMatrix linear = next.WithoutTranslation();
  const DoublePoint first = linear.TransformPoint({a, b}), second = linear.TransformPoint({c, d});
  const DoublePoint moved = next.TransformPoint({tx, ty});
  return {first.x, first.y, second.x, second.y, moved.x, moved.y};
}

// Takes back the translation first, then the linear part. A matrix with determinant 0 has no
// inverse and comes back unchanged.
DoubleMatrix DoubleMatrix::Inverted() const {
  const double determinant = a * d - b * c;
  if (determinant == 0) return *this;
  const DoubleMatrix linear = {d / determinant, -b / determinant, -c / determinant,
                               a / determinant};
  return DoubleMatrix{.tx = -tx, .ty = -ty}.Then(linear);
}

bool DoubleMatrix::FitsFixed() const {
  return std::ranges::all_of(std::array{a, b, c, d, tx, ty},
                             [](double value) { return std::abs(value) < 32768; });
}

std::optional<DesignVector> DesignOfRun(const OLMTextRun& run, KJFontDict& font, bool orDefault) {
  const size_t given = run.designVector ? std::max(run.designCount, 0) : 0;
  if (font.axisCount == 0 || (given == 0 && !orDefault)) return std::nullopt;
  DesignVector design{};
  // Axes that the run leaves out keep the font's default: with 3 axes and 1 given value, the
  // default fills the design and the copy below replaces its first value. Surplus values are
  // ignored.
  if (given < font.axisCount &&
      !font.GetVal(key::defaultdesignvector, design.data(), sizeof design))
    throw StatusError(Status::BadFont);
  std::copy_n(run.designVector, std::min(given, font.axisCount), design.begin());
  return design;
}

RunGeometry::RunGeometry(const OLMTextRun& run, const DoubleMatrix& device)
    : run_(run),
      font_(UsableFont(static_cast<KJFontDict*>(run.font))),
      device_(device),
      design_(DesignOfRun(run, font_, false)) {
  const DoubleMatrix m = DoubleMatrix::FromFixed(run.matrix).Then(device);
  combined_ = {FloatToFixed(m.a), FloatToFixed(m.b), FloatToFixed(m.c), FloatToFixed(m.d)};
  ResolveGlyphs();
}

void RunGeometry::MakeRoom(size_t count) {
  if (count > few_.size()) many_.resize(count);
  glyphs_ = {count > few_.size() ? many_.data() : few_.data(), count};
}

void RunGeometry::ResolveGlyphs() {
  const size_t length = run_.data ? std::max(run_.dataLength, 0) : 0;
  if (length == 0 || run_.flags & OLMRunGlyphEntries) {
    // Store will write into the entries, so they are copied and the client's data stays as it is.
    // An incomplete entry at the end is dropped.
    MakeRoom(length / sizeof(KJGlyphEntry));
    if (length) std::memcpy(glyphs_.data(), run_.data, glyphs_.size_bytes());
    return;
  }
  // No code is shorter than a byte.
  MakeRoom(length);
  size_t count = 0;
  const Status status = GetGlyphIDs(font_, {static_cast<const uint8_t*>(run_.data), length},
                                    static_cast<const KJEncoding*>(run_.encoding),
                                    run_.flags & OLMRunVertical, glyphs_, count);
  if (status != Status::Ok) throw StatusError(status);
  glyphs_ = glyphs_.first(count);
}

void RunGeometry::Store(KJGlyphEntry& entry, DoublePoint place) {
  // Once one place is far, all later ones get an offset too, even those that would fit. That keeps
  // farOffsets_ in step with the tail of glyphs_. An x of 40000.25 is split into the offset 40000
  // and 0.25 in the entry.
  if (!place.FitsFixed() || !farOffsets_.empty()) [[unlikely]] {
    const KJFloatOutlineIter::Point whole = {std::trunc(float(place.x)),
                                             std::trunc(float(place.y))};
    farOffsets_.push_back(whole);
    place = {place.x - whole.x, place.y - whole.y};
    // The remainder can still be too large, as a float drops low digits of huge values, or be NaN
    // after an infinite place.
    if (!place.FitsFixed()) place = {};
  }
  const FixedPoint rounded = place.RoundedDown();
  entry.x = rounded.x;
  entry.y = rounded.y;
}

DoublePoint RunGeometry::Place(DoublePoint origin, bool hintedAdvances, RasterMode mode) {
  if (glyphs_.empty()) return origin;
  GlyphAdvances advances(font_, &combined_, Design(), TextDirection(), hintedAdvances, mode);
  const auto after = [&](DoublePoint place, const KJGlyphEntry& entry) {
    const DoublePoint advance =
        DoublePoint::FromFixed(MeasureOrNothing([&] { return advances(entry); }));
    return DoublePoint{place.x + advance.x, place.y + advance.y};
  };

  constexpr uint32_t kPositioned = OLMRunGlyphEntries | OLMRunAbsolute;
  // Without both flags the glyphs follow one another from origin, and positions in the entries are
  // ignored. With both, origin plays no part.
  if ((run_.flags & kPositioned) != kPositioned) {
    for (KJGlyphEntry& entry : glyphs_) {
      Store(entry, origin);
      origin = after(origin, entry);
    }
    return origin;
  }

  const bool floats = run_.flags & OLMRunFloatPositions;
  DoublePoint place{};
  for (KJGlyphEntry& entry : glyphs_) {
    // The client's position must be read before Store puts the device place into the same fields.
    place = device_.TransformPoint(
        floats ? DoublePoint{std::bit_cast<float>(entry.x), std::bit_cast<float>(entry.y)}
               : DoublePoint::FromFixed({entry.x, entry.y}));
    Store(entry, place);
  }
  return after(place, glyphs_.back());
}

DoublePoint RunGeometry::PlaceOf(size_t index) const {
  const DoublePoint near = DoublePoint::FromFixed({glyphs_[index].x, glyphs_[index].y});
  // With 10 glyphs and 3 offsets, the offsets belong to glyphs 7 to 9.
  const size_t firstFar = glyphs_.size() - farOffsets_.size();
  if (index < firstFar) return near;
  return {near.x + farOffsets_[index - firstFar].x, near.y + farOffsets_[index - firstFar].y};
}

void RunGeometry::AdjustForVerticalText() {
  // OLMRunVertical wins if both flags are set. Place rewrites x and y, so shifts made before it
  // would be lost.
  if (run_.flags & OLMRunVertical) {
    ShiftToHorizontalOrigins(font_, Design(), combined_, glyphs_);
  } else if (run_.flags & OLMRunVerticalShift) {
    TurnBaselineShifts(font_, Design(), combined_, glyphs_);
  }
}

}  // namespace kerjet
