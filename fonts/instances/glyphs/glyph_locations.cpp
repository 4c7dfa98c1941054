/*
 * Places glyphs along a line of text and adjusts the places for vertical writing. GlyphAdvances
 * decides at construction whether its instance already includes the matrix; `rest_` holds what is
 * still to be applied. ComputeGlyphLocations overwrites the coordinates, while the two functions
 * after it add to them and so must run later.
 */
#include "glyph_locations.h"

#include <cstdlib>

#include "char_measures.h"

namespace kerjet {
namespace {

bool SuitsHintedAdvances(const KJFontDict& font, const FixedMatrix& matrix) {
  // Widened first, since the absolute value of the smallest 32-bit number would overflow. Mirrored
  // text passes by its size, and both limits, 6 and 40, are included.
  const int64_t size = std::abs(int64_t{matrix.a});
  return matrix.b == 0 && matrix.c == 0 && size >= IntToFixed(6) && size <= IntToFixed(40) &&
         font.script != KJScriptArabic && font.script != KJScriptHebrew;
}

void Move(KJGlyphEntry& entry, FixedPoint by) {
  entry.x = FixedAdd(entry.x, by.x);
  entry.y = FixedAdd(entry.y, by.y);
}

}  // namespace

GlyphAdvances::GlyphAdvances(KJFontDict& font, const FixedMatrix* matrix, const Fixed* design,
                             Direction direction, bool hinted, RasterMode mode)
    : matrix_(matrix ? *matrix : kIdentityMatrix), direction_(direction) {
  hinted = hinted && matrix && direction == Direction::Horizontal && mode == RasterMode::BiLevel &&
           SuitsHintedAdvances(font, *matrix);
  // A hinted instance is made at the final size, so its advances must not be transformed again.
  instance_ = GetFontInst(font, hinted ? matrix : nullptr, design);
  rest_ = hinted ? kIdentityMatrix : matrix_;
}

FixedPoint GlyphAdvances::AdvanceOf(Blank blank) {
  if (const char16_t model = ModelOf(blank)) {
    if (const auto glyph = GlyphOfCharacter(*instance_->Key().font, model)) return (*this)(*glyph);
  }
  // This width comes from no instance, so it needs the whole matrix even where `rest_` is the
  // identity.
  const Fixed width = WidthOf(blank);
  const bool isVertical = direction_ == Direction::Vertical;
  return FixedDTransform(isVertical ? FixedPoint{0, width} : FixedPoint{width, 0}, matrix_);
}

void GlyphAdvances::ComputeGlyphLocations(std::span<KJGlyphEntry> glyphs, FixedPoint& position) {
  FixedPoint at = position;
  for (KJGlyphEntry& entry : glyphs) {
    entry.x = at.x;
    entry.y = at.y;
    at += (*this)(entry);
  }
  // Written only at the end: if measuring a glyph throws, the caller's position is unchanged.
  position = at;
}

void ShiftToHorizontalOrigins(KJFontDict& font, const Fixed* design, const FixedMatrix& matrix,
                              std::span<KJGlyphEntry> glyphs) {
  const Locked instance = GetFontInst(font, nullptr, design);
  const auto corner = [&](uint32_t glyph, Direction direction) {
    const FixedBox box =
        MeasureOrNothing([&] { return instance->GetGlyphBounds(glyph, direction); });
    return FixedPoint{box[0], box[1]};
  };
  for (KJGlyphEntry& entry : glyphs) {
    // The move is the distance between the corners of the glyph's two boxes, measured unscaled and
    // then transformed.
    const FixedPoint shift =
        corner(entry.glyph, Direction::Vertical) - corner(entry.glyph, Direction::Horizontal);
    Move(entry, FixedDTransform(shift, matrix));
  }
}

void TurnBaselineShifts(KJFontDict& font, const Fixed* design, const FixedMatrix& matrix,
                        std::span<KJGlyphEntry> glyphs) {
  if (font.technology() != Technology::Rearranged || !SwitchesVerticalBaselineShift(font)) return;
  const Locked instance = GetFontInst(font, nullptr, design);
  for (KJGlyphEntry& entry : glyphs) {
    const auto [advance, origin] = MeasureOrNothing(
        [&] { return instance->GetGlyphMetrics(entry.glyph, Direction::Horizontal); });
    const Fixed shift = origin.y;
    // A shift of 0.25 moves the entry by -0.25 along both axes before the matrix: it is taken out
    // of y and put into x.
    Move(entry, FixedDTransform(FixedPoint{} - FixedPoint{shift, shift}, matrix));
  }
}

}  // namespace kerjet
