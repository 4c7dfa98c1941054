// The names of a font in the printer, and the component and code that each of its glyphs gets.
// font_setup.cpp writes what follows from that.

#include "printer_font.h"

#include <algorithm>

#include "faux_font_download.h"
#include "faux_handler.h"
#include "font_program.h"

namespace kerjet {
namespace {

constexpr uint16_t kFirstFreeCode = 32;
// The usual codes of characters that texts can spare, for glyphs without a usual code.
constexpr std::string_view kRareCharacters = "~`^|{}_@#$%&*+<=>[]";

// The suffix in the name of an instance, as "_400_600_". The values are clamped to the ends of the
// axes, which not every font tells the printer.
String InstanceSuffix(KJFontDict& font, const DesignVector& design) {
  const Ref<FontProgram> program = GetFontProgram(font);
  const MMHandler* const space = program ? program->GetMMHandler() : nullptr;
  String suffix = "_";
  for (size_t i = 0; i < font.axisCount; ++i) {
    double value = FixedToDouble(design[i]);
    if (space) {
      const auto& map = space->Axes()[i].map;
      value = std::clamp(value, map.front().design, map.back().design);
    }
    suffix += FormatReal(value) + '_';
  }
  return suffix;
}

bool BlendsInPrinter(KJFontDict& font) {
  return !font.Has(kFontSyntheticBold) && !font.Has(kFontSyntheticItalic) && BlendedShadowOf(font);
}

}  // namespace

PrinterFont::PrinterFont(KJFontDict& font, const PrinterFontName& name, KJPSResource& record,
                         const PrintDevice& device)
    : font_(font),
      record_(record),
      name_(name),
      glyphCount_(GlyphCountOf(font)),
      notdef_(font.GetInt(key::notdefglyphid).value_or(0)),
      composite_(IsCompositeInPrinter(font)),
      plan_(PlanDownload(font, name, device)),
      downloadName_(name.ComposeCMapFontName()) {
  if (notdef_ >= glyphCount_) throw StatusError(Status::BadFont);
  if (name.identity) {
    downloadName_ += '+';
  } else if (MustDownload() && !IsConditional() && name.cmap == atom::kIdentityH) {
    downloadName_ = name.base.view();  // the download appends this CMap's name itself
  }
  claim_.emplace(downloadName_, record, device);
  if (MustDownload()) downloadName_ = claim_->Name();
  ownName_ = downloadName_;
  blended_ = MustDownload() && downloadName_ == font.FontName().view() && BlendsInPrinter(font);
  // The plain name isn't safe for the job's own font. A printer may load its font of that name at
  // any time, when it replaces another font by it, and composes fonts from the CIDFont of that
  // name. The job's font would be lost, and the glyphs added later with it.
  const bool isPlain = !name.cmap || (!IsConditional() && name.cmap == atom::kIdentityH);
  if (MustDownload() && !blended_ && !name.identity && isPlain) ownName_ += '+';
}

// ---- Codes ----

const PrinterCodes& PrinterFont::Codes() {
  if (!printerCodes_) printerCodes_ = std::make_unique<PrinterCodes>(font_, name_);
  return *printerCodes_;
}

std::optional<uint16_t> PrinterFont::UsualCode(uint32_t glyph) {
  if (name_.identity) return std::nullopt;
  const Code code = Codes().CodeOf(glyph);
  return code.Length() == 1 ? std::optional<uint16_t>(code.Value()) : std::nullopt;
}

Fixed PrinterFont::FauxWidth(uint32_t glyph) const {
  return font_.GetFauxHandler<FauxHandler>()->FauxGlyphWidth(glyph).x;
}

bool PrinterFont::IsDamaged(uint32_t glyph) const {
  if (font_.technology() != Technology::Type1) return false;
  const Ref<FontProgram> program = GetFontProgram(font_);
  return program && !program->Scaler().GetAdvance({.glyph = glyph});
}

// Whether the printer's font has all glyphs, under the codes that the engine knows.
bool PrinterFont::BuiltInEncodingServes() const {
  return font_.technology() == Technology::Type1 && !font_.GetFauxBaseFont() &&
         (!MustDownload() || (!plan_.byGlyph && stream_->Kind() == PSFontKind::Type1));
}

std::optional<GlyphCode> PrinterFont::AssignGlyphCode(uint32_t glyph, const PrintDevice& device) {
  if (glyph >= glyphCount_) glyph = notdef_;
  if (glyph < blendedWidths_.size() && blendedWidths_[glyph] != FauxWidth(glyph))
    return std::nullopt;
  if (const auto found = codes_.find(glyph); found != codes_.end()) return found->second;

  Code character;
  if (NeedsCharacterCodes()) {
    character = glyph == notdef_ ? Codes().NotdefCode() : Codes().CodeOf(glyph);
    if (!character) return codes_[glyph] = std::nullopt;
  }
  if (!opened_) OpenFont(device);
  GlyphCode assigned =
      HasGlyphNames()
          ? AssignNamedGlyph(glyph)
          : AssignUnnamedGlyph(glyph, MustDownload() ? Code::TwoBytes(glyph) : character);
  if (IsConditional()) assigned.alternate = character;
  if (HasGlyphNames() && IsDamaged(glyph)) damagedGlyphs_.insert(glyph);
  return codes_[glyph] = assigned;
}

GlyphCode PrinterFont::AssignUnnamedGlyph(uint32_t glyph, Code code) {
  if (components_.empty() ||
      (SendsGlyphsLater() &&
       (components_.back().defined || components_.back().glyphs.size() == kCodeCount))) {
    components_.emplace_back();
  }
  components_.back().glyphs.push_back(glyph);
  return {static_cast<uint32_t>(components_.size() - 1), code};
}

// A glyph gets its usual code where that is free, which keeps the job's strings readable. Other
// glyphs take the code of the space last: if the space needed another encoding in later calls,
// their text would switch between two encodings at every word.
GlyphCode PrinterFont::AssignNamedGlyph(uint32_t glyph) {
  const std::optional<uint16_t> usual = UsualCode(glyph);
  const String* name = &glyphNames_->names.at(glyph);
  const auto freeCode = [&](const Component& component) -> std::optional<uint16_t> {
    if (component.defined) {
      const bool isListed = component.unchanged || (usual && component.names[*usual] == name);
      return isListed ? usual : std::nullopt;
    }
    const auto isFree = [&](uint16_t code) { return !component.names[code]; };
    if (usual && isFree(*usual)) return usual;
    const auto rare = std::ranges::find_if(kRareCharacters, isFree);
    if (rare != kRareCharacters.end()) return *rare;
    for (uint16_t code = ' ' + 1; code < kCodeCount; ++code) {
      if (isFree(code)) return code;
    }
    return isFree(' ') ? std::optional<uint16_t>(' ') : std::nullopt;
  };

  auto component = std::ranges::find_if(
      components_, [&](const Component& candidate) { return freeCode(candidate).has_value(); });
  if (component == components_.end()) {
    const bool unchanged = BuiltInEncodingServes();
    component = components_.emplace(component);
    component->unchanged = unchanged;
  }
  const uint16_t code = *freeCode(*component);
  component->unchanged &= code == usual;
  component->glyphs.push_back(glyph);
  component->codes.push_back(code);
  component->names[code] = name;
  return {static_cast<uint32_t>(component - components_.begin()), Code::OneByte(code)};
}

// Adds the font's usual glyphs to the encoding vector, for the text of later calls: otherwise each
// call with new letters would need an encoding of its own.
void PrinterFont::ListUsualGlyphs(Component& component) {
  for (uint16_t code = kFirstFreeCode; code < kCodeCount; ++code) {
    if (component.names[code]) continue;
    const uint32_t glyph = Codes().GlyphOf(static_cast<uint8_t>(code));
    if (glyph != notdef_ && glyph < glyphCount_ && !codes_.contains(glyph))
      component.names[code] = &glyphNames_->names.at(glyph);
  }
}

// ---- Names ----

// The font that the job itself defines for the component, if any.
String PrinterFont::OwnFontName(uint32_t component) const {
  if (!HasGlyphNames()) return FormatText("%s-Identity-H", ownName_);
  if (components_[component].unchanged) return ownName_;
  return FormatText("%s*%d", claim_->Name(), component + 1);
}

String PrinterFont::ShownFontName(uint32_t component) const {
  if (!IsConditional()) return OwnFontName(component);
  return HasGlyphNames() ? FormatText("%s+%d", downloadName_, component + 1) : downloadName_ + '+';
}

String PrinterFont::FindFontText(uint32_t component, const std::optional<DesignVector>& design) {
  if (composite_ && !MustDownload()) {
    const std::string_view cmap = name_.cmap.view();
    if (cmap.empty()) return FormatText("%s findfont", PSName(downloadName_));
    if (name_.cmapIsImplied)
      return FormatText("%s (%s) scff", PSName(name_.base.view()), BalancedPSString(cmap, true));
    return FormatText("%s %d scff", PSName(downloadName_), cmap.size());
  }
  String name = ShownFontName(component);
  if (design && font_.axisCount > 0 && HasGlyphNames() && !font_.fauxHandler) {
    name += InstanceSuffix(font_, *design);
    if (MustDownload() || !components_[component].unchanged) instances_.insert(name);
  }
  return FormatText("%s findfont", PSName(name));
}

// ---- Purging ----

void PrinterFont::Purge(int32_t kind, ZEVContainer* controller) noexcept {
  if (kind == KJPurgeUndefine && (MustDownload() || HasGlyphNames())) {
    Guarded([&] {
      const PrintDevice device(controller);
      const auto undefine = [&](const String& name) { device.WriteLine("%s ufnt", PSName(name)); };
      for (const String& instance : instances_) undefine(instance);
      for (uint32_t i = 0; i < components_.size() && (i == 0 || HasGlyphNames()); ++i) {
        if (!components_[i].defined || components_[i].unchanged) continue;
        if (IsConditional()) undefine(ShownFontName(i));
        undefine(OwnFontName(i));
      }
      if (defined_ && MustDownload() && !plan_.keep && !plan_.byGlyph && !IsConditional())
        undefine(ownName_);
    });
  }
  instances_.clear();
  if (kind == KJPurgeEncodings && !plan_.byGlyph && !IsConditional()) {
    for (Component& component : components_) {
      component.defined = component.unchanged = false;
      // Codes that were only listed are free again.
      component.names = {};
      for (size_t i = 0; i < component.codes.size(); ++i)
        component.names[component.codes[i]] = &glyphNames_->names.at(component.glyphs[i]);
    }
    return;
  }
  codes_.clear();
  blendedWidths_.clear();
  components_.clear();
  stream_.reset();
  printerCodes_.reset();
  opened_ = defined_ = false;
}

}  // namespace kerjet
