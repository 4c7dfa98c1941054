// Lays glyphs out along a line. All of this throws like FontInstanceCache.
#pragma once

#include <span>

#include "blank_glyphs.h"
#include "font_instance_cache.h"

namespace kerjet {

// Calls `measure` for one glyph of a run. Answers zeros if the font lacks the glyph or its data are
// damaged, so that the other glyphs can be shown.
template <typename Measure>
auto MeasureOrNothing(Measure measure) -> decltype(measure()) {
  try {
    return measure();
  } catch (const StatusError& error) {
    if (!IsAboutGlyph(error.status)) throw;
  } catch (const platform::DamagedData&) {
  }
  return {};
}

// The advances of a font's glyphs under a matrix (null: in ems).
class GlyphAdvances {
 public:
  // Even with `hinted` only upright horizontal text of 6 to 40 pixels in bi-level maps is hinted,
  // and not in the joined letters of Arabic and Hebrew fonts.
  GlyphAdvances(KJFontDict& font, const FixedMatrix* matrix, const Fixed* design,
                Direction direction, bool hinted = false, RasterMode mode = RasterMode::BiLevel);

  FixedPoint operator()(uint32_t glyph) {
    return FixedDTransform(instance_->GetGlyphMetrics(glyph, direction_).advance, rest_);
  }

  FixedPoint operator()(const KJGlyphEntry& entry) {
    const Blank blank = BlankOf(entry);
    return blank == Blank::None ? (*this)(entry.glyph) : AdvanceOf(blank);
  }

  // Sets the glyphs' positions from `position` on, and moves that to the end.
  void ComputeGlyphLocations(std::span<KJGlyphEntry> glyphs, FixedPoint& position);

 private:
  FixedPoint AdvanceOf(Blank blank);

  Locked<FontInstanceCache> instance_;
  FixedMatrix matrix_;
  FixedMatrix rest_;  // the part of `matrix_` that the instance doesn't apply
  Direction direction_;
};

// Positions in vertical text are vertical origins. This moves them to the horizontal origins, at
// which maps and outlines are drawn.
void ShiftToHorizontalOrigins(KJFontDict& font, const Fixed* design, const FixedMatrix& matrix,
                              std::span<KJGlyphEntry> glyphs);

// For a rearranged font that asks for it, rotates each component's baseline shift by 90 degrees:
// the glyphs are those of a horizontal run that is to be read as a vertical one.
void TurnBaselineShifts(KJFontDict& font, const Fixed* design, const FixedMatrix& matrix,
                        std::span<KJGlyphEntry> glyphs);

}  // namespace kerjet
