// From a font's glyph id to a PreparedGlyph, and from there to the scaler or the system.

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "bitmap_transform.h"
#include "bounds_path_sink.h"
#include "prepared_glyph.h"

namespace kerjet {
namespace {

constexpr Fixed kSystemUnit = UnitScale(Technology::System);

// Unwraps a result of the scaler; an absent one becomes a BadGlyph exception, so callers need no
// checks of their own.
template <typename T>
T Scaled(std::optional<T> result) {
  if (!result) throw StatusError(Status::BadGlyph);
  return *result;
}

// The product is tested in 64 bits before it is made in 32. A matrix that grows too large is
// refused and not clamped, since clamping single entries would change the glyph's shape.
FixedMatrix Enlarged(const FixedMatrix& m, int factor) {
  const auto times = [&](Fixed value) {
    if (std::abs(int64_t{value} * factor) > kFixedMax) throw StatusError(Status::Refused);
    return value * factor;
  };
  return {times(m.a), times(m.b), times(m.c), times(m.d)};
}

FixedMatrix Divided(const FixedMatrix& m, Fixed by) {
  return {FixedDivSat(m.a, by), FixedDivSat(m.b, by), FixedDivSat(m.c, by), FixedDivSat(m.d, by)};
}

// The system draws upright glyphs of up to 64 pixels; others are transformed copies of those.
void RenderSystemGlyph(SystemFace& face, uint32_t glyph, const FixedMatrix& m,
                       GlyphBitmap& bitmap) {
  const Fixed size = std::min(LargestEntry(m), kSystemUnit);
  // A zero matrix ends here, before the division by size below.
  if (size == 0) return bitmap.Clear();
  if (!face.Render(glyph, size, bitmap)) throw StatusError(Status::NotDrawn);
  // A matrix that is a plain scale of up to 64 needs no transformation. For an upright glyph of
  // 100 pixels, the system draws 64 and the copy is enlarged by 1.5625.
  if (bitmap.rows && m != ScaleMatrix(size)) TransformGlyphMap(bitmap, Divided(m, size));
}

// Adds a rectangle for each run of inked pixels in a row.
void TracePixels(const GlyphBitmap& bitmap, const FixedMatrix& matrix, GlyphOutline& outline) {
  using Kind = OutlinePoint::Kind;
  const auto add = [&](int32_t x, int32_t y, Kind kind) {
    const FixedPoint at =
        FixedDTransform({IntToFixed(bitmap.left + x), IntToFixed(bitmap.top + y)}, matrix);
    outline.push_back({at.x, at.y, kind});
  };
  for (int32_t y = 0; y < bitmap.rows; ++y) {
    // Bits run from the highest down, so pixel 10 is bit 5 of byte 1. The width is tested first,
    // which ends a run that reaches the edge before a byte behind the row is read.
    const auto inked = [&](int32_t x) {
      return x < bitmap.width && bitmap.Row(y)[x / 8] >> (7 - x % 8) & 1;
    };
    for (int32_t x = 0; x < bitmap.width; ++x) {
      if (!inked(x)) continue;
      const int32_t start = x;
      while (inked(x)) ++x;
      // When the run ends, x is the first pixel without ink, so the rectangle covers start up to
      // but not including x. The outer loop then steps over that blank pixel.
      add(start, y, Kind::Move);
      add(x, y, Kind::Line);
      add(x, y + 1, Kind::Line);
      add(start, y + 1, Kind::Line);
      add(start, y, Kind::Close);
    }
  }
}

Fixed EmBoxMiddle(KJFontDict& font) {
  FixedBox box = kDefaultEmBox;
  font.GetVal(key::embox, box.data(), sizeof box);
  // The edges are added in 64 bits because the sum of two Fixed values may not fit into one.
  return static_cast<Fixed>((int64_t{box[1]} + box[3]) / 2);
}

}  // namespace

bool SwitchesVerticalBaselineShift(KJFontDict& font) {
  constexpr size_t kFlagsByte = 9, kShortestWithFlags = 14;
  // The length is tested before the flag byte is read. If the data is absent, too short or has the
  // bit clear, the separate integer key decides.
  if (const Ref<DictVal> program = font.GetDictVal(key::OKZCFMA);
      program && program->GetDataLength() >= kShortestWithFlags &&
      program->As<uint8_t>()[kFlagsByte] & 1) {
    return true;
  }
  return font.GetInt(key::OKZSwitchVerticalBaselineShift).value_or(0) != 0;
}

FixedBox TransformBox(const FixedBox& box, const FixedMatrix& matrix) {
  // The box starts inside out, so the first corner sets all four edges. All corners are needed
  // because a rotation or a negative scale changes which of them are outermost.
  FixedBox around = {kFixedMax, kFixedMax, kFixedMin, kFixedMin};
  for (Fixed x : {box[0], box[2]}) {
    for (Fixed y : {box[1], box[3]}) {
      const FixedPoint corner = FixedDTransform({x, y}, matrix);
      around = {std::min(around[0], corner.x), std::min(around[1], corner.y),
                std::max(around[2], corner.x), std::max(around[3], corner.y)};
    }
  }
  return around;
}

// ---- Preparing ----

uint32_t FontInstanceCache::CheckGlyph(uint32_t glyph) const {
  if (rearranged_) {
    // Called only for its exceptions: it throws when the glyph's component doesn't exist or has no
    // usable font. The id within the component is checked later, by the component's own instance.
    ComponentOf(glyph);
    return glyph;
  }
  if (glyph < (program_ ? program_->GlyphCount() : kMaxGlyphs)) return glyph;
  // CID fonts show glyph 0 for an unknown id, but ids above INT32_MAX are refused even there.
  if (key_.font->technology() == Technology::CID && glyph <= INT32_MAX) return 0;
  throw StatusError(Status::NoSuchGlyph);
}

const RearrangedComponent& FontInstanceCache::ComponentOf(uint32_t glyph) const {
  const std::span<const RearrangedComponent> components = rearranged_->Components();
  if (ComponentOfGlyph(glyph) >= components.size()) throw StatusError(Status::NoSuchGlyph);
  const RearrangedComponent& component = components[ComponentOfGlyph(glyph)];
  // A component may not itself be a rearranged font. This keeps PrepareGlyph and the measuring
  // methods, which call into the component's instance, from nesting any deeper.
  if (!component.font || component.font->technology() == Technology::Rearranged)
    throw StatusError(Status::BadFont);
  return component;
}

Locked<FontInstanceCache> FontInstanceCache::DefaultInstance() {
  // The design vector is passed on so that a multiple-master font is measured with the same
  // weights as it is drawn.
  return GetFontInst(*key_.font, nullptr, key_.design ? key_.design->data() : nullptr);
}

FontInstanceCache::PreparedGlyph FontInstanceCache::PrepareGlyph(uint32_t glyph,
                                                                 const FixedMatrix& matrix) {
  glyph = CheckGlyph(glyph);
  FauxHandler::GlyphChange change = {.design = key_.design};
  // The handler is asked for its transform with the glyph of the text, before that glyph is
  // replaced. The replacement comes from outside this class and is therefore checked again.
  if (fauxHandler_) {
    const auto asked =
        fauxHandler_->FauxGlyphTransform(glyph, key_.design ? key_.design->data() : nullptr);
    if (!asked) throw StatusError(Status::Refused);
    change = *asked;
    glyph = CheckGlyph(fauxHandler_->FauxGlyphMap(glyph));
  }
  // The handler's matrix applies to the glyph first and the instance's after it, so swapping the
  // arguments would give a different shape whenever one of them slants or rotates.
  const FixedMatrix changed = ConcatFixedMatrix2x2(matrix, change.matrix);

  PreparedGlyph prepared;
  if (rearranged_) {
    const RearrangedComponent& component = ComponentOf(glyph);
    prepared = GetFontInst(*component.font)
                   ->PrepareGlyph(GlyphInComponent(glyph),
                                  ConcatFixedMatrix2x2(changed, component.matrix));
    // The component's instance may have set an offset already, so this one is added to it. It is
    // in ems and passes through the matrix without the component's own part.
    prepared.offset += FixedDTransform(ComponentOffset(glyph, Direction::Horizontal), changed);
  } else {
    prepared.program = program_;
    prepared.systemFace = systemFace_;
    prepared.glyph = glyph;
    prepared.matrix = changed;
    // An inkless glyph draws nothing but keeps its advance, unlike an empty one, for which
    // MeasureInEms returns zeros at once.
    prepared.isInkless = glyph == 0 && quirks_.emptyNotdef;
    if (const MMHandler* blend = program_ && change.design ? program_->GetMMHandler() : nullptr) {
      blend->DesignToWeightVector(change.design->data(), prepared.weights.data());
      prepared.weightCount = blend->Masters().size();
    }
  }
  // The handler's offset is in ems of the instance, so it goes through the instance's matrix alone
  // and isn't scaled by the handler's.
  prepared.offset += FixedDTransform(change.offset, matrix);
  // Both flags are combined with |= because a component's instance may have set them already; a
  // plain assignment would lose that.
  prepared.isEmpty |= change.matrix.a == 0;
  prepared.isBold |= (key_.syntheticStyles & kFontSyntheticBold) != 0;
  return prepared;
}

// How far a component's glyph is moved, in ems.
FixedPoint FontInstanceCache::ComponentOffset(uint32_t glyph, Direction direction) {
  const auto [x, y] = ComponentOf(glyph).offset;
  // Offsets are stored with y upwards, while positions here have y downwards, hence the sign: (x,
  // y) becomes (x, -y), or (y, -x) when the font swaps the axes for vertical text.
  const bool turns = direction == Direction::Vertical && SwitchesVerticalBaselineShift(*key_.font);
  return (turns ? FixedPoint{y, -x} : FixedPoint{x, -y}) + ComponentCentering(glyph, direction);
}

// The shift, in ems, that keeps the middle of a glyph in place under its component's matrix.
FixedPoint FontInstanceCache::ComponentCentering(uint32_t glyph, Direction direction) {
  const RearrangedComponent& component = ComponentOf(glyph);
  const bool vertical = direction == Direction::Vertical;
  const auto [keepsAdvance, centered] = vertical ? component.vertical : component.horizontal;
  if (!centered) return {};

  // Without keepsAdvance the advance stays zero, as it shrinks together with the glyph and needs
  // no centering. With it, an advance of 1 em under a scale of 0.8 has its middle moved from 0.5
  // to 0.4, and the glyph is shifted back by 0.1.
  FixedPoint advance{};
  if (keepsAdvance)
    advance =
        GetFontInst(*component.font)->GetGlyphMetrics(GlyphInComponent(glyph), direction).advance;
  const FixedPoint middle = {advance.x / 2,
                             vertical ? advance.y / 2 : EmBoxMiddle(*component.font)};
  // In horizontal text the heights are matched between two em boxes: the middle of the component
  // font's box is brought to the middle of the whole font's.
  const FixedPoint wanted = {middle.x, vertical ? middle.y : EmBoxMiddle(*key_.font)};
  return wanted - FixedDTransform(middle, component.matrix);
}

// ---- Using what was prepared ----

GlyphJob FontInstanceCache::PreparedGlyph::PlainJob() const {
  return {.glyph = program->ScalerGlyph(glyph), .matrix = matrix, .weights = Weights()};
}

GlyphJob FontInstanceCache::PreparedGlyph::Job(const RasterParameters& raster, bool hinted) const {
  GlyphJob job = PlainJob();
  if (hinted) job.hinting = raster.oversampling == 1 ? Hinting::BiLevel : Hinting::Grey;
  // On the device's own grid, hinting closes the gaps between the strokes of dense ideographs.
  if (raster.hintsFineGrid || program->IsHintedIdeograph(glyph)) {
    // Either branch yields the same number of samples. Here the scaler is given a larger glyph and
    // hints it for the sample grid; with gridFactor the matrix keeps the size in device pixels.
    job.matrix = Enlarged(matrix, raster.oversampling);
  } else {
    job.gridFactor = raster.oversampling;
  }
  return job;
}

SystemFace::Measures FontInstanceCache::PreparedGlyph::SystemMeasuresInEms() const {
  const auto measures = systemFace->Measure(glyph, kSystemUnit);
  if (!measures) throw StatusError(Status::NotDrawn);
  const FixedMatrix toEms = Divided(kIdentityMatrix, kSystemUnit);
  // The system is measured at one large size and the result scaled down to ems, so that any
  // rounding it does weighs little at the sizes asked for.
  return {FixedMulSat(measures->advance, toEms.a), TransformBox(measures->box, toEms)};
}

FixedPoint FontInstanceCache::PreparedGlyph::Advance() const {
  if (systemFace) return FixedDTransform({SystemMeasuresInEms().advance, 0}, matrix);
  const AdvanceTable& table = program->HorizontalMetrics();
  // Without a table of advances the scaler is asked, with no hinting in the job.
  if (table.Empty()) return Scaled(program->Scaler().GetAdvance(PlainJob()));
  // The table's advance is a share of the em, laid along the transformed baseline: 1024 of 2048
  // units with an entry a of 20 pixels gives 10 pixels.
  const double share = 1.0 * table.Advance(program->IndexOfGlyph(glyph)) / program->UnitsPerEm();
  return {FloatToFixed(share * FixedToDouble(matrix.a)),
          FloatToFixed(share * FixedToDouble(matrix.b))};
}

FixedPoint FontInstanceCache::PreparedGlyph::HintedAdvance(const RasterParameters& raster) const {
  // The result is in samples, not pixels, so the caller has to divide it by the oversampling.
  if (program) return Scaled(program->Scaler().GetAdvance(Job(raster, true)));
  const FixedMatrix large = Enlarged(matrix, raster.oversampling);
  // The system can measure only upright glyphs within its range of sizes. For others, or when it
  // has no answer, the unhinted advance is scaled instead.
  if (large == ScaleMatrix(large.a) && large.a >= kFixedOne && large.a <= kSystemUnit) {
    if (const auto measures = systemFace->Measure(glyph, large.a)) return {measures->advance, 0};
  }
  return FixedDTransform({SystemMeasuresInEms().advance, 0}, large);
}

FixedBox FontInstanceCache::PreparedGlyph::Bounds() const {
  // The box is that of the unhinted glyph alone; prepared.offset, bold and slant are left to the
  // callers to add.
  if (systemFace) return TransformBox(SystemMeasuresInEms().box, matrix);
  GlyphOutline outline;
  Scaled(program->Scaler().GetGlyphJobOutline(PlainJob(), outline));
  BoundsPathSink sink;
  sink.Add(outline);
  const BoundsPathSink::Result box = sink.Finish();
  return {IntToFixed(box.xMin), IntToFixed(box.yMin), IntToFixed(box.xMax), IntToFixed(box.yMax)};
}

void FontInstanceCache::PreparedGlyph::Render(const RasterParameters& raster,
                                              GlyphBitmap& bitmap) const {
  // Clearing matters because the bitmap is a reused buffer: the caller takes rows of 0 as the sign
  // that there is no ink.
  if (isEmpty || isInkless) return bitmap.Clear();
  if (program) {
    Scaled(program->Scaler().RenderGlyphJob(Job(raster, raster.isHinted), bitmap));
  } else {
    RenderSystemGlyph(*systemFace, glyph, Enlarged(matrix, raster.oversampling), bitmap);
  }
  if (isBold && bitmap.rows) {
    const auto [dx, dy] = GetSyntheticBoldOffsets(raster.oversampling);
    const int32_t across = dx / kFixedOne, down = dy / kFixedOne;
    // The smear takes sizes without a sign, so a negative offset is made up by moving the bitmap:
    // for -3 it is smeared by 3 and its left edge goes 3 samples to the left.
    bitmap.SmearBitmap(std::abs(across), std::abs(down));
    bitmap.left += std::min(across, 0);
    bitmap.top += std::min(down, 0);
  }
}

void FontInstanceCache::PreparedGlyph::Outline(const RasterParameters& raster, bool hinted,
                                               GlyphOutline& outline) const {
  outline.clear();
  if (isEmpty || isInkless) return;
  if (program) {
    Scaled(program->Scaler().GetGlyphJobOutline(Job(raster, hinted), outline));
  } else {
    // This overwrites the shared sample buffer, so a caller must not still need the samples of an
    // earlier glyph. The glyph is drawn upright at the largest system size, and the matrix is
    // applied to the traced corners.
    RenderSystemGlyph(*systemFace, glyph, ScaleMatrix(kSystemUnit), *sampleBuffer);
    TracePixels(*sampleBuffer, Divided(Enlarged(matrix, raster.oversampling), kSystemUnit),
                outline);
  }
}

FixedPoint FontInstanceCache::PreparedGlyph::GetSyntheticBoldOffsets(int scale) const {
  constexpr double kWider = 0.027, kTaller = 0.0121875;  // ems
  constexpr double kRoundingUp = 0.796875;
  const auto pixels = [&](Fixed byWidth, Fixed byHeight) {
    const double exact =
        (kWider * FixedToDouble(byWidth) + kTaller * FixedToDouble(byHeight)) * scale;
    // The cast truncates, so a fraction above about 0.2 counts as a whole pixel, and an exact 0
    // stays 0. For an upright glyph of 20 pixels at a scale of 1, 0.54 across and 0.24 down both
    // become 1.
    return IntToFixed(static_cast<int32_t>(exact + std::copysign(kRoundingUp, exact)));
  };
  return {pixels(matrix.a, matrix.c), pixels(matrix.b, matrix.d)};
}

void FontInstanceCache::GetGlyphOutline(uint32_t glyph, bool hinted, bool allowOutlineless,
                                        GlyphOutline& outline) {
  const PreparedGlyph prepared = PrepareGlyph(glyph, key_.matrix);
  if (prepared.systemFace && !allowOutlineless) throw StatusError(Status::NotDrawn);
  prepared.Outline(raster_, hinted, outline);
  const int64_t scale = raster_.oversampling;
  const auto place = [&](int64_t value, Fixed offset) {
    // The outline is in samples but the offset in pixels, so the offset is added after the
    // division. Halves round away from zero: with a scale of 4, 10 becomes 3 and -10 becomes -3.
    return SaturateFixed((value + (value < 0 ? -scale : scale) / 2) / scale + offset);
  };
  for (OutlinePoint& point : outline) {
    point.x = place(point.x, prepared.offset.x);
    point.y = place(point.y, prepared.offset.y);
  }
}

}  // namespace kerjet
