// Advances, origins and bounds. A default instance measures glyphs at its unit scale and keeps the
// results in ems; any other instance transforms those, except for hinted horizontal advances.

#include <algorithm>
#include <cstdlib>

#include "char_measures.h"
#include "prepared_glyph.h"

namespace kerjet {
namespace {

constexpr Fixed kObliqueSlant = 11556;  // the tangent of 10 degrees

FixedPoint Divided(FixedPoint point, Fixed by) {
  return {FixedDivSat(point.x, by), FixedDivSat(point.y, by)};
}

FixedBox Moved(const FixedBox& box, FixedPoint by) {
  return {FixedAdd(box[0], by.x), FixedAdd(box[1], by.y), FixedAdd(box[2], by.x),
          FixedAdd(box[3], by.y)};
}

// With 2048 units to the em, 1024 units give 500.
Fixed InThousandths(const FontProgram& program, int32_t units) {
  return FloatToFixed(1000.0 * units / program.UnitsPerEm());
}

// A glyphlet is a font of one supplementary glyph, with a 'SING' table in place of names.
std::optional<Fixed> GlyphletVerticalOrigin(const Sfnt& tables) {
  constexpr size_t kVertOrigin = 14;
  const platform::ByteView sing = tables.Table("SING"_tag);
  // The table's length is checked before its fields are read, so a truncated table counts as
  // having no origin, just as a stated origin of 0 does.
  if (tables.HasTable("name"_tag) || !sing.Has(kVertOrigin, 2) || sing.U16(0) != 1 ||
      sing.I16(kVertOrigin) == 0) {
    return std::nullopt;
  }
  return IntToFixed(sing.I16(kVertOrigin));
}

}  // namespace

// The quirks are bound to exact font names and apply to TrueType fonts alone; for any other
// technology the defaults are returned before the name is looked at.
FontInstanceCache::Quirks FontInstanceCache::QuirksOf(KJFontDict& font) {
  Quirks quirks;
  if (font.technology() != Technology::TrueType) return quirks;
  const std::string_view name = font.FontName().view();
  const bool japanese = font.script == KJScriptJapanese;
  if (name == "Osaka" && HasLargeBoxGlyph(font)) quirks.verticalOriginShift = FloatToFixed(140.625);
  if (name == "NIS-NPU-83pv-RKSJ-H" || name == "NIS-NPUP-83pv-RKSJ-H")
    quirks.verticalOriginShift = IntToFixed(120);
  quirks.emptyNotdef = japanese;
  quirks.verticalAdvanceIsEm = name == "SimHei" || name == "SimSun" || name == "NSimSun";
  quirks.shiftsTallGlyphs = japanese && name == "PS-NOW-GE-83pv-RKSJ-H";
  quirks.lacksVerticalAdvances = name == "AppleGothic" || name == "AppleMyungjo";
  return quirks;
}

// ---- Advances and origins ----

GlyphMetrics FontInstanceCache::AddGlyphMetrics(uint32_t glyph, Direction direction) {
  // CheckGlyph may put glyph 0 in place of an id out of range. The request then starts again under
  // the replacement, so nothing is stored under the bad id.
  if (const uint32_t checked = CheckGlyph(glyph); checked != glyph)
    return GetGlyphMetrics(checked, direction);
  const GlyphMetrics metrics =
      key_.isDefault ? MeasureInEms(glyph, direction) : MeasureInPixels(glyph, direction);
  // Stored only after measuring has succeeded; when measuring throws, the table keeps no half-made
  // entry.
  metrics_[size_t(direction)][glyph] = metrics;
  return metrics;
}

// The bounds go together with the metrics because BoundsInEms places a vertical box by the glyph's
// advances and origin.
void FontInstanceCache::ForgetGlyphAdvance(uint32_t glyph, Direction direction) {
  if (auto& table = metrics_[size_t(direction)]; table.Find(glyph)) table[glyph].reset();
  if (auto& table = bounds_[size_t(direction)]; table.Find(glyph)) table[glyph].reset();
}

GlyphMetrics FontInstanceCache::MeasureInEms(uint32_t glyph, Direction direction) {
  const bool vertical = direction == Direction::Vertical;
  // The default instance's matrix is an upright scale, so dividing by its one entry turns
  // unit-scale values into ems.
  const Fixed unit = key_.matrix.a;
  PreparedGlyph prepared = PrepareGlyph(glyph, key_.matrix);
  if (prepared.isEmpty) return {};

  GlyphMetrics metrics{};
  // The component's default instance already answers in ems, so this branch skips the division by
  // the unit that ends the other one.
  if (rearranged_) {
    metrics = MeasureComponent(glyph, direction);
  } else {
    if (vertical) {
      metrics = MeasureVertical(glyph, prepared);
    } else {
      metrics.advance = prepared.Advance();
      // Some CJK fonts leave the advances of their ideographs out.
      const uint32_t firstCharacter = key_.font->technology() == Technology::TrueType ? 2 : 1;
      // The first glyph ids, 0 and 1 in TrueType and 0 elsewhere, may rightly have no advance and
      // are left alone. The width found is in ems and is scaled up, because the division below
      // expects unit scale.
      if (metrics.advance.x == 0 && glyph >= firstCharacter)
        metrics.advance.x = FixedMulSat(eastAsianWidths_(*key_.font, glyph), unit);
    }
    metrics = {Divided(metrics.advance, unit), Divided(metrics.origin + prepared.offset, unit)};
  }

  // The handler's width replaces the measured advance altogether, while the origin stays as
  // measured. This must come before the bold step, whose widening is added to either kind of
  // advance.
  if (fauxHandler_) {
    const FixedPoint width = fauxHandler_->FauxGlyphWidth(glyph);
    metrics.advance = vertical ? FixedPoint{0, width.y} : FixedPoint{width.x, 0};
  }
  if (key_.syntheticStyles & kFontSyntheticBold && !vertical)
    metrics.advance += {FixedDivSat(prepared.GetSyntheticBoldOffsets(1).x, unit), 0};
  return metrics;
}

GlyphMetrics FontInstanceCache::MeasureComponent(uint32_t glyph, Direction direction) {
  const bool vertical = direction == Direction::Vertical;
  const RearrangedComponent& component = ComponentOf(glyph);
  // This asks the component font's own default instance, so that font's quirks and faux handler
  // have already had their effect on the numbers.
  GlyphMetrics metrics =
      GetFontInst(*component.font)->GetGlyphMetrics(GlyphInComponent(glyph), direction);
  // With keepsAdvance the glyph is scaled but its advance isn't. BoundsInEms and MeasureInPixels
  // check the same flag to make up for that.
  if (!(vertical ? component.vertical : component.horizontal).keepsAdvance)
    metrics.advance = FixedDTransform(metrics.advance, component.matrix);
  metrics.origin = FixedDTransform(metrics.origin, component.matrix);
  metrics.origin += ComponentOffset(glyph, direction);
  // In horizontal text y is the shift of the baseline, without the centering.
  if (!vertical) metrics.origin -= {0, ComponentCentering(glyph, direction).y};
  return metrics;
}

// Vertical metrics at the unit scale.
GlyphMetrics FontInstanceCache::MeasureVertical(uint32_t glyph, PreparedGlyph& prepared) {
  const Fixed unit = key_.matrix.a;
  Fixed advance = unit;
  std::optional<Fixed> top;  // below the origin
  if (program_) {
    const uint32_t index = program_->IndexOfGlyph(prepared.glyph);
    if (const AdvanceTable& table = program_->VerticalMetrics(); !table.Empty()) {
      advance = InThousandths(*program_, table.Advance(index));
      top = InThousandths(*program_, table.Bearing(index));
    }
    const platform::ByteView origins = program_->Tables().Table("VORG"_tag);
    // VORG states the origin's height above the baseline, whereas top is the distance down to the
    // ink. As y grows downwards, an origin of 880 and an upper edge at -700 give a top of 180.
    if (const auto origin = program_->Cff() ? FindVerticalOrigin(origins, index) : std::nullopt)
      top = FixedAdd(InThousandths(*program_, *origin), prepared.Bounds()[1]);
  }

  // Only a top that the font states is corrected; the default one is set after all quirks and so
  // is not shifted.
  if (top) top = FixedAdd(*top, -quirks_.verticalOriginShift);
  if (quirks_.verticalAdvanceIsEm) advance = unit;
  // With a unit of 1000, a glyph that advances by 1200 is cut to 1000 and its top moves up by 200;
  // one of 1100 stays as it is.
  if (quirks_.shiftsTallGlyphs && advance > unit + IntToFixed(100)) {
    if (top) top = FixedAdd(*top, IntToFixed(-200));
    advance = unit;
  }
  if (quirks_.lacksVerticalAdvances && advance == 0 && glyph > 1) advance = unit;
  if (!top) top = FixedAdd(DefaultVerticalOrigin(), prepared.Bounds()[1]);
  return {{0, advance}, {0, *top}};
}

// How far the vertical origin lies above the baseline, at the unit scale.
Fixed FontInstanceCache::DefaultVerticalOrigin() {
  if (defaultVerticalOrigin_) return *defaultVerticalOrigin_;
  const Fixed unit = key_.matrix.a;
  FixedBox emBox;
  // The em box's upper edge is negative above the baseline, hence the negated unit: an edge at
  // -0.88 em gives an origin of 0.88 em, the same as the fallback for fonts without an em box.
  Fixed origin = key_.font->GetVal(key::embox, emBox.data(), sizeof emBox)
                     ? FixedMulSat(emBox[1], -unit)
                     : IntToFixed(static_cast<int32_t>(std::lround(0.88 * FixedToDouble(unit))));
  // A glyphlet's stated origin wins over both the em box and the fallback.
  if (program_) origin = GlyphletVerticalOrigin(program_->Tables()).value_or(origin);
  return *(defaultVerticalOrigin_ = origin);
}

GlyphMetrics FontInstanceCache::MeasureInPixels(uint32_t glyph, Direction direction) {
  // The ems come from the default instance, which has the same design vector, so its cache serves
  // every size of the font.
  const GlyphMetrics ems = DefaultInstance()->GetGlyphMetrics(glyph, direction);
  GlyphMetrics metrics = {FixedDTransform(ems.advance, key_.matrix),
                          FixedDTransform(ems.origin, key_.matrix)};
  if (direction == Direction::Vertical) return metrics;
  const PreparedGlyph prepared = PrepareGlyph(glyph, key_.matrix);
  if (prepared.isEmpty) return metrics;

  // Hints change the advance that the glyph itself has; what faux handlers, components and
  // synthetic bold add to that stays, except that bold adds whole pixels.
  const int scale = raster_.oversampling;
  const FixedPoint hinted = prepared.HintedAdvance(raster_);
  // Hinted values are in samples. Adding half the divisor rounds the last fractional bit and not
  // to whole pixels: with a scale of 4, a raw value of 10 becomes 3.
  const auto reduced = [&](Fixed value) { return FixedAdd(value, scale / 2) / scale; };
  FixedPoint advance = {reduced(hinted.x), reduced(hinted.y)};
  if (prepared.isBold) {
    const FixedPoint thickening = prepared.GetSyntheticBoldOffsets(scale);
    // Only the part along the baseline, which may be vertical.
    advance += {key_.matrix.a ? thickening.x / scale : 0, key_.matrix.b ? thickening.y / scale : 0};
  }
  if (fauxHandler_) {
    const FixedPoint wanted = {fauxHandler_->FauxGlyphWidth(glyph).x, 0};
    // Only the difference from the unhinted advance is added, so that what hinting changed
    // survives. If the glyph has 10 pixels, its hinted form 11 and the handler wants 12, the
    // result is 13.
    advance += FixedDTransform(wanted, key_.matrix) - prepared.Advance();
  }
  const bool keepsOwn = rearranged_ && ComponentOf(glyph).horizontal.keepsAdvance;
  // A hinted advance of zero tells nothing, so the transformed ems stay. They may hold an East
  // Asian width that MeasureInEms filled in for a glyph whose font gives it no advance.
  if (!keepsOwn && (hinted != FixedPoint{} || fauxHandler_)) metrics.advance = advance;
  return metrics;
}

// ---- Bounds ----

FixedBox FontInstanceCache::GetGlyphBounds(uint32_t glyph, Direction direction) {
  // Bounds are stored under the checked id, so ids that are replaced by glyph 0 share its entry.
  glyph = CheckGlyph(glyph);
  auto& table = bounds_[size_t(direction)];
  if (const auto known = table.Find(glyph)) return *known;
  // Bounds are never hinted: other instances transform the em box of the default one, and under a
  // rotation the result is the box around the turned box, which may be larger than the ink's.
  const FixedBox box =
      key_.isDefault
          ? BoundsInEms(glyph, direction)
          : TransformBox(DefaultInstance()->GetGlyphBounds(glyph, direction), key_.matrix);
  table[glyph] = box;
  return box;
}

FixedBox FontInstanceCache::BoundsInEms(uint32_t glyph, Direction direction) {
  const Fixed unit = key_.matrix.a;
  const PreparedGlyph prepared = PrepareGlyph(glyph, key_.matrix);
  FixedBox box = prepared.isEmpty ? FixedBox{} : prepared.Bounds();
  // A glyph without ink returns here, before the moves and the widening below could turn its empty
  // box into one with a position or a size.
  if (box == FixedBox{}) return box;
  for (Fixed& edge : box) edge = FixedDivSat(edge, unit);

  if (direction == Direction::Horizontal) {
    box = Moved(box, Divided(prepared.offset, unit));
  } else {
    // The horizontal advance is needed in vertical text too, since the glyph is centred on the
    // line by half of it. When the component keeps its advance, that number is unscaled and must
    // first be brought to the size at which the glyph is drawn.
    FixedPoint width = GetGlyphMetrics(glyph, Direction::Horizontal).advance;
    if (rearranged_ && ComponentOf(glyph).horizontal.keepsAdvance)
      width = FixedDTransform({width.x, kFixedOne}, ComponentOf(glyph).matrix);
    // The origin's y says where the top of the box belongs, so the box's own top is taken off:
    // with an origin of 0.12 and a top of -0.7, the box moves down by 0.82 and its top lands at
    // 0.12.
    const auto [advance, origin] = GetGlyphMetrics(glyph, Direction::Vertical);
    box = Moved(
        box, origin + FixedPoint{VerticalCentering(width.x, advance.y), 0} - FixedPoint{0, box[1]});
  }

  // A faux handler slants the glyph itself.
  if (key_.syntheticStyles & kFontSyntheticItalic && !fauxHandler_)
    box[2] = FixedAdd(box[2], FixedMulSat(SaturateFixed(int64_t{box[3]} - box[1]), kObliqueSlant));
  // A scale of 1 yields the thickening at the unit scale, which is divided into ems like the edges
  // were.
  if (prepared.isBold) {
    const FixedPoint thickening = Divided(prepared.GetSyntheticBoldOffsets(1), unit);
    box[2] = FixedAdd(box[2], thickening.x);
    box[3] = FixedAdd(box[3], thickening.y);
  }
  return box;
}

// The horizontal shift, in ems, that centres a glyph on a vertical line.
Fixed FontInstanceCache::VerticalCentering(Fixed horizontalAdvance, Fixed verticalAdvance) {
  KJFontDict& font = *key_.font;
  // Fonts with this vendor ID are shifted by half an em whatever the glyph's width, unless the
  // vertical advance is exactly one em. Otherwise the shift is half the width: an advance of 0.5
  // gives -0.25.
  if (font.technology() == Technology::TrueType && verticalAdvance != kFixedOne &&
      font.GetAtom(key::kj_OS2VendorID).view() == "RICO") {
    return -kFixedOne / 2;
  }
  return -(horizontalAdvance >> 1);
}

}  // namespace kerjet
