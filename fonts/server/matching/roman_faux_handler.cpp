/*
 * Makes a base font pass for another one by giving each glyph its own substitute, scale, slant,
 * compression and design, as the wanted widths, heights and stems demand. The constructor fills a
 * table with an entry per glyph: its listed width, whether it is a small letter, and which glyph
 * is drawn for it. Fitted works out the rest of an entry when it is first needed and keeps it
 * until AddWidths voids it. The recipe keeps what was asked, so that Refit can start anew on
 * another base.
 */
#include "roman_faux_handler.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "small_letters.h"
#include "string_decoder.h"
#include "usual_metrics.h"

namespace kerjet {
namespace {

// The stems at both ends of the weight axis, for a font that doesn't tell those of its masters.
std::pair<int32_t, int32_t> StemRangeOf(std::string_view fontName) {
  constexpr struct {
    std::string_view name;
    int32_t lightest, boldest;
  } kKnown[] = {{"TessaMM", 75, 134},        {"TessaMM-It", 72, 130},
                {"QuennelSerifMM", 41, 261}, {"QuennelSansMM", 23, 296},
                {"QuennelSansXMM", 40, 190}, {"DorvalScriptMM", 42, 98}};
  for (const auto& [name, lightest, boldest] : kKnown) {
    if (name == fontName) return {lightest, boldest};
  }
  return {20, 30};
}

Fixed FromThousandths(int32_t length) { return FloatToFixed(length / 1000.0); }

uint32_t GlyphOfCode(StringDecoder& decoder, size_t code) {
  const uint8_t text[] = {uint8_t(code)};
  return decoder.Decode(text).glyph;
}

double AdvanceOf(KJFontDict& font, uint32_t glyph, const Fixed* design = nullptr) {
  return FixedToDouble(
      GetFontInst(font, nullptr, design)->GetGlyphMetrics(glyph, Direction::Horizontal).advance.x);
}

}  // namespace

RomanFauxHandler::WidthList::WidthList(const int16_t* first, int32_t count, const KJEncoding* codes)
    : widths(first, first + (first ? std::clamp<int32_t>(count, 0, kCodeCount) : 0)),
      encoding(KeepEncoding(codes ? codes : GetPredefinedEncoding(KJEncodingPDFDocBuiltin))) {}

RomanFauxHandler::Recipe::Recipe(const KJFauxInfo& given, bool baseIsImposed)
    : info(given),
      widthLists{WidthList(given.widths, given.widthCount, given.encoding)},
      metricsDefaulted(given.capHeight <= 0 || given.xHeight < kLowestXHeight),
      knowsXHeight(given.xHeight >= kLowestXHeight),
      keepsAxes(baseIsImposed) {
  info.widthCount = 0;
  info.widths = nullptr;
  info.encoding = nullptr;
  info.sourceFontType =
      info.flags & KJFauxHasOrigin ? InternString(given.sourceFontType).c_str() : nullptr;
  if (info.capHeight <= 0) info.capHeight = kUsualCapHeight;
}

RomanFauxHandler::RomanFauxHandler(KJFontDict& base, Recipe recipe)
    : FittedHandler(base), recipe_(std::move(recipe)) {
  // A base that tells no number of glyphs gets an empty table; FauxGlyphMap then answers each
  // glyph itself, and FauxGlyphTransform answers nothing.
  glyphs_.resize(std::clamp<int32_t>(base.GetInt(key::numglyphs).value_or(0), 0, kMaxGlyphs));
  for (uint32_t glyph = 0; glyph < glyphs_.size(); ++glyph) glyphs_[glyph].drawn = glyph;
  // Only the difference of the angles is added, so a base that already leans isn't slanted twice:
  // -12 over a base of -12 gives 0.
  const double degrees = double(recipe_.info.italicAngle) - ItalicAngleOf(base);
  slant_ = FloatToFixed(std::tan(degrees * std::numbers::pi / 180));
  for (const WidthList& list : recipe_.widthLists) ApplyWidths(list);
  MarkLowercase();
  // This must come before MeasureLowercaseScale, which reads the height. knowsXHeight stays false,
  // so Refit measures the new base instead of keeping this value. The top of the box is negative:
  // -0.45 gives 450.
  if (!recipe_.knowsXHeight) {
    const auto box = GetCharBBox(base, u'x');
    recipe_.info.xHeight = box ? std::lround(-1000 * FixedToDouble((*box)[1])) : kUsualXHeight;
  }
  if (!Asks(KJFauxKeepBaseMetrics)) {
    lowercaseScale_ = MeasureLowercaseScale();
    PrepareMasters();
  }
}

// A wanted x-height of 450 over an x of 0.5 em gives 0.9. Small capitals are measured by the X
// instead, as capitals are drawn to the height of small letters. The result is at most kFixedOne,
// so letters are never enlarged, and at least the smallest positive Fixed.
Fixed RomanFauxHandler::MeasureLowercaseScale() const {
  const bool smallCapitals = Asks(KJFauxSmallCapitals);
  if (!smallCapitals && (Asks(KJFauxAllCapitals) || !recipe_.knowsXHeight)) return kFixedOne;
  const auto box = GetCharBBox(Base(), smallCapitals ? u'X' : u'x');
  const Fixed height = box && (*box)[1] < 0
                           ? -(*box)[1]
                           : FromThousandths(smallCapitals ? kUsualCapHeight : kUsualXHeight);
  return std::clamp(FixedDivSat(FromThousandths(recipe_.info.xHeight), height), 1, kFixedOne);
}

// Small letters are told by their characters, whatever the format of the font and the encoding of texts.
// Among capitals the micro sign stays as it is, as in "5 µm", also if the Greek letter shares its glyph.
void RomanFauxHandler::MarkLowercase() {
  constexpr char16_t kMicroSign = 0x00B5;
  const bool makesCapitals = Asks(KJFauxAllCapitals | KJFauxSmallCapitals);
  const auto decoder = GetStringDecoder(Base(), GetPredefinedEncoding(KJEncodingUTF16BigEndian));
  const auto glyphOf = [&](char16_t character) -> FauxGlyphEntry* {
    const uint32_t glyph = decoder->Decode(Code::TwoBytes(character).Bytes()).glyph;
    const bool isMissing = glyph == 0 || glyph == decoder->NotdefGlyph();
    return isMissing || glyph >= glyphs_.size() ? nullptr : &glyphs_[glyph];
  };
  const FauxGlyphEntry* const micro = makesCapitals ? glyphOf(kMicroSign) : nullptr;
  for (const auto& [letter, capital] : SmallLetters()) {
    FauxGlyphEntry* small = glyphOf(letter);
    if (!small || small == micro) continue;
    small->isLowercase = true;
    if (!makesCapitals || !capital) continue;
    if (const FauxGlyphEntry* drawn = glyphOf(capital)) small->drawn = drawn - glyphs_.data();
  }
}

void RomanFauxHandler::ApplyWidths(const WidthList& list) {
  const auto decoder = GetStringDecoder(Base(), list.encoding.get());
  for (size_t code = 0; code < list.widths.size(); ++code) {
    const uint32_t glyph = GlyphOfCode(*decoder, code);
    // The first nonzero width of a glyph stays, so earlier lists and lower codes win. A 0 counts
    // as no width, and a later code may replace it.
    if (glyph < glyphs_.size() && !glyphs_[glyph].width) {
      glyphs_[glyph].width = FromThousandths(list.widths[code]);
    }
  }
}

// All fits are voided, not only those of the listed glyphs, since Fitted may use the width of
// another entry, that of the capital. The list joins the recipe for Refit and TakeAddedWidths.
void RomanFauxHandler::AddWidths(WidthList list) {
  ApplyWidths(list);
  for (FauxGlyphEntry& entry : glyphs_) entry.isFitted = false;
  PurgeFauxFontInstances(*this);
  recipe_.widthLists.push_back(std::move(list));
}

void RomanFauxHandler::PrepareMasters() {
  KJFontDict& base = Base();
  Ref<FontProgram> program = GetFontProgram(base);
  const MMHandler* space = program ? program->GetMMHandler() : nullptr;
  // masters_ stays null for a base without masters or with too many axes, and the other methods
  // then treat it as a plain font.
  if (!space || space->Axes().size() >= kMaxDesignAxes) return;
  masters_ = std::move(program);

  if (!base.GetVal(key::defaultdesignvector, defaultDesign_.data(), sizeof defaultDesign_)) {
    space->ToDesignVector({0.5, 0.5, 0.5, 0.5}, defaultDesign_.data());
  }
  for (size_t i = 0; i < space->Axes().size(); ++i) {
    const MMHandler::Axis& axis = space->Axes()[i];
    if (axis.name == "Width") widthAxis_ = i;
    if (axis.name != "Weight") continue;
    weightAxis_ = i;
    const auto [lightest, boldest] = StemRangeOf(base.FontName().view());
    // With stems from 75 to 134, a wanted 100 gives 25 / 59, about 0.42 of the way along the axis;
    // a stem outside the range gets the nearer end.
    const double share = (double(recipe_.info.stemWidth) - lightest) / (boldest - lightest);
    defaultDesign_[i] = FloatToFixed(
        std::lerp(axis.map.front().design, axis.map.back().design, std::clamp(share, 0.0, 1.0)));
  }
}

// Sets the design vector of a glyph of a multiple-master base, and answers its scaled advance
// there.
double RomanFauxHandler::Blend(FauxGlyphEntry& entry, Fixed wanted) const {
  const MMHandler& space = *masters_->GetMMHandler();
  // Stems and advances are scaled before solving, since the targets are for the letter at its
  // final size.
  const double scale = FixedToDouble(ScaleOf(entry));
  Vector<double> stems, advances;
  for (const MMHandler::Master& master : space.Masters()) {
    DesignVector corner{};
    space.ToDesignVector(master.position, corner.data());
    stems.push_back(master.stdVW * scale);
    advances.push_back(AdvanceOf(Base(), entry.drawn, corner.data()) * scale);
  }

  const auto solve = [&](std::span<const MMHandler::Target> targets) {
    const auto solution = space.SolveDesignForTargets(targets);
    if (!solution) return false;
    DesignVector solved{};
    space.ToDesignVector(*solution, solved.data());
    for (const MMHandler::Target& target : targets) entry.design[target.axis] = solved[target.axis];
    return true;
  };
  Vector<MMHandler::Target> targets;
  if (weightAxis_) targets.push_back({*weightAxis_, double(recipe_.info.stemWidth), stems});
  if (widthAxis_ && wanted) targets.push_back({*widthAxis_, FixedToDouble(wanted), advances});
  entry.design = defaultDesign_;
  // If no design meets both targets at once, each axis is solved alone; an axis that still fails
  // keeps its default.
  if (!solve(targets)) {
    for (const MMHandler::Target& target : targets) solve({&target, 1});
  }

  // The solved design may miss the width, so the advance is blended from the masters: weights of
  // 0.25 and 0.75 for 0.4 and 0.6 em give 0.55.
  std::array<Fixed, kMaxMasters> weights{};
  space.DesignToWeightVector(entry.design.data(), weights.data());
  double advance = 0;
  for (size_t i = 0; i < advances.size(); ++i) advance += FixedToDouble(weights[i]) * advances[i];
  return advance;
}

// Callers must check the glyph against the table first. A glyph too wide is compressed, 0.6 em
// into 0.5 by 0.83; one too narrow keeps its shape and is centred, 0.5 em in 0.6 by an offset of
// 0.05. With KJFauxKeepBaseMetrics the wanted width becomes the advance, but the shape stays.
const RomanFauxHandler::FauxGlyphEntry& RomanFauxHandler::Fitted(uint32_t glyph) {
  constexpr double kNarrowestToFit = 0.01, kCloseEnough = 0.0005;  // ems
  FauxGlyphEntry& entry = glyphs_[glyph];
  if (entry.isFitted) return entry;

  const Fixed ofCapital = Asks(KJFauxAllCapitals) ? glyphs_[entry.drawn].width : 0;
  const Fixed wanted = ofCapital ? ofCapital : entry.width;
  const double own = masters_ ? Blend(entry, wanted)
                              : AdvanceOf(Base(), entry.drawn) * FixedToDouble(ScaleOf(entry));
  const double spare = FixedToDouble(wanted) - own;
  entry.advance = wanted ? wanted : FloatToFixed(own);
  entry.compression = kFixedOne;
  entry.offset = 0;
  // An accent without an advance stands over the letter before it, whatever widths the host has.
  if (wanted && own >= kNarrowestToFit && !Asks(KJFauxKeepBaseMetrics)) {
    if (spare < -kCloseEnough) {
      entry.compression = FloatToFixed(FixedToDouble(wanted) / own);
    } else if (spare > kCloseEnough) {
      entry.offset = FloatToFixed(spare / 2);
    }
  }
  entry.isFitted = true;
  return entry;
}

Ref<FittedHandler> RomanFauxHandler::Refit(KJFontDict& newBase) const {
  return MakeRef<RomanFauxHandler>(newBase, recipe_);
}

void RomanFauxHandler::TakeAddedWidths(const FittedHandler& other) {
  const auto* roman = dynamic_cast<const RomanFauxHandler*>(&other);
  if (!roman) return;
  // The first list came with the recipe itself, and one is made even for null widths, so
  // subspan(1) is in range.
  for (const WidthList& list : std::span(roman->recipe_.widthLists).subspan(1)) AddWidths(list);
}

void RomanFauxHandler::AttachTo(KJFontDict& font) {
  FittedHandler::AttachTo(font);
  const KJFauxInfo& info = recipe_.info;
  font.DefineRawVal(key::fontbbox, info.fontBBox);
  font.DefineRawVal(key::fauxinfo, &info);
  font.DefineVal(key::italicangle, MakeRef<IntObj>(info.italicAngle), false);
  if (recipe_.keepsAxes) return;
  font.axisCount = 0;
  font.fontRecord.axisCount = 0;
  font.installedInstances.clear();
  font.defaultDesignVector.reset();
  for (Atom ofMasters : {key::installedmminstances, key::installedmminstancenames,
                         key::defaultdesignvector, key::numdesignaxes, key::designaxes}) {
    font.UndefKey(ofMasters);
  }
}

uint32_t RomanFauxHandler::FauxGlyphMap(uint32_t glyph) {
  return glyph < glyphs_.size() ? glyphs_[glyph].drawn : glyph;
}

std::optional<FauxHandler::GlyphChange> RomanFauxHandler::FauxGlyphTransform(uint32_t glyph,
                                                                             const Fixed* design) {
  if (glyph >= glyphs_.size()) return std::nullopt;
  const FauxGlyphEntry& entry = Fitted(glyph);
  const Fixed scale = ScaleOf(entry);
  GlyphChange change;
  // Compression narrows only the horizontal, while the scale works on both: 0.8 and 0.9 give 0.72
  // across and 0.9 upwards.
  change.matrix = {FixedMulSat(entry.compression, scale), 0, FixedMulSat(slant_, scale), scale};
  change.offset.x = entry.offset;
  // PrepareMasters doesn't run under KJFauxKeepBaseMetrics, so these two cases don't overlap; in
  // the second the design comes from the caller.
  if (masters_) {
    change.design = entry.design;
  } else if (Asks(KJFauxKeepBaseMetrics)) {
    change.design = CopyDesignVector(Base(), design);
  }
  return change;
}

FixedPoint RomanFauxHandler::FauxGlyphWidth(uint32_t glyph) {
  return {glyph < glyphs_.size() ? Fitted(glyph).advance : 0, kFixedOne};
}

}  // namespace kerjet
