// How a font goes to the printer, and which component and code each glyph gets. font_setup.cpp
// writes what follows from that.

#include "font_glyph_tree.h"

#include <algorithm>

#include "faux_font_download.h"
#include "faux_handler.h"
#include "font_program.h"
#include "font_queries.h"

namespace kerjet {
namespace {

constexpr uint16_t kFirstFreeCode = 32;
// The usual codes of characters that texts can spare, for glyphs without a usual code.
constexpr std::string_view kRareCharacters = "~`^|{}_@#$%&*+<=>[]";
constexpr uint32_t kSmallFontGlyphs = 350;

bool IsIncremental(Technology technology, uint32_t glyphCount, const PrintDevice& device) {
  const bool large = glyphCount > kSmallFontGlyphs;
  if (technology == Technology::System) return true;
  if (technology != Technology::TrueType) {
    const int32_t setting = device.Call<&Controller::GetPSFontDownload>();
    if (setting == KJPSDownloadLargeByGlyph) return large || technology == Technology::CID;
    return setting == KJPSDownloadDefault || setting == KJPSDownloadByGlyph;
  }
  switch (device.Call<&Controller::GetTTFontDownload>()) {
    case KJTTDownloadDefault:
    case KJTTDownloadCID:
    case KJTTDownloadType1:
    case KJTTDownloadBitmaps:
    case KJTTDownloadType42:
      return true;
    case KJTTDownloadCIDLarge:
    case KJTTDownloadType1Large:
    case KJTTDownloadBitmapsLarge:
    case KJTTDownloadType42Large:
      return large;
    default:
      return false;
  }
}

// Printers may hold these fonts without the host's knowing; an OpenType CID font they don't.
bool MayBeInPrinter(KJFontDict& font) {
  if (!IsCJKScript(font.script)) return false;
  return font.technology() != Technology::CID || !font.fontRecord.isCFF ||
         font.GetInt(key::type13Font).value_or(0);
}

bool BlendsInPrinter(KJFontDict& font) {
  return !font.Has(kFontSyntheticBold) && !font.Has(kFontSyntheticItalic) && BlendedShadowOf(font);
}

// A printer that has such a font chooses the names of its glyphs itself, so it is sent if it may be.
// Most choose those of the characters, as we do.
bool LacksGlyphNames(KJFontDict& font) {
  if (font.technology() != Technology::TrueType || IsCompositeInPrinter(font)) return false;
  const Ref<FontProgram> program = GetFontProgram(font);
  return program && program->GlyphNames().empty();
}

}  // namespace

FontGlyphTree::FontGlyphTree(KJFontDict& font, const PrinterFontName& name, KJPSResource& record,
                             const PrintDevice& device)
    : font_(font),
      record_(record),
      name_(name),
      glyphCount_(GlyphCountOf(font)),
      notdef_(font.GetInt(key::notdefglyphid).value_or(0)),
      composite_(IsCompositeInPrinter(font)),
      downloadName_(name.ComposeCMapFontName()) {
  if (notdef_ >= glyphCount_) throw StatusError(Status::BadFont);
  uint8_t download = true, keep = false;
  device.Call<&Controller::QueryPrinterRes>("font", downloadName_.c_str(), &download, &keep);
  mustDownload_ = download || name.identity;
  if (!mustDownload_ && LacksGlyphNames(font)) {
    const int32_t setting = device.Call<&Controller::GetTTFontDownload>();
    mustDownload_ = setting != KJTTDownloadNever;
    if (!mustDownload_) glyphNames_ = PrinterGlyphNames(font, glyphCount_);
  }
  keep_ = keep;
  // An identity tree only supplements another, which may have sent the whole font already.
  incremental_ = name.identity || IsIncremental(font.technology(), glyphCount_, device);
  conditional_ = composite_ && mustDownload_ && !name.identity && MayBeInPrinter(font);

  if (name.identity) {
    downloadName_ += '+';
  } else if (mustDownload_ && !conditional_ && name.cmap == atom::kIdentityH) {
    downloadName_ = name.base.view();  // the download appends this CMap's name itself
  }
  claim_.emplace(downloadName_, record, device);
  if (mustDownload_) downloadName_ = claim_->Name();
  ownName_ = downloadName_;
  blended_ = mustDownload_ && downloadName_ == font.FontName().view() && BlendsInPrinter(font);
  // A printer may load a font of the plain name at any time, for a text that names another one, and
  // composes its fonts of the CIDFont that has it. What the job sent, and adds to, must not be lost.
  const bool isPlain = !name.cmap || (!conditional_ && name.cmap == atom::kIdentityH);
  if (mustDownload_ && !blended_ && !name.identity && isPlain) ownName_ += '+';
}

// ---- Codes ----

const PrinterCodes& FontGlyphTree::Codes() {
  if (!printerCodes_) printerCodes_ = std::make_unique<PrinterCodes>(font_, name_);
  return *printerCodes_;
}

std::optional<uint16_t> FontGlyphTree::UsualCode(uint32_t glyph) {
  if (name_.identity) return std::nullopt;
  const Code code = Codes().CodeOf(glyph);
  return code.Length() == 1 ? std::optional<uint16_t>(code.Value()) : std::nullopt;
}

Fixed FontGlyphTree::FauxWidth(uint32_t glyph) const {
  return font_.GetFauxHandler<FauxHandler>()->FauxGlyphWidth(glyph).x;
}

bool FontGlyphTree::IsDamaged(uint32_t glyph) const {
  if (font_.technology() != Technology::Type1) return false;
  const Ref<FontProgram> program = GetFontProgram(font_);
  return program && !program->Scaler().GetAdvance({.glyph = glyph});
}

// The printer has all glyphs of the font, under the codes that the engine knows.
bool FontGlyphTree::BuiltInEncodingServes() const {
  return font_.technology() == Technology::Type1 && !font_.GetFauxBaseFont() &&
         (!mustDownload_ || (!incremental_ && stream_->Kind() == PSFontKind::Type1));
}

std::optional<GlyphCode> FontGlyphTree::AssignGlyphCode(uint32_t glyph, const PrintDevice& device) {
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
          : AssignUnnamedGlyph(glyph, mustDownload_ ? Code::TwoBytes(glyph) : character);
  if (conditional_) assigned.alternate = character;
  if (HasGlyphNames() && IsDamaged(glyph)) damagedGlyphs_.insert(glyph);
  return codes_[glyph] = assigned;
}

GlyphCode FontGlyphTree::AssignUnnamedGlyph(uint32_t glyph, Code code) {
  if (components_.empty() ||
      (SendsGlyphsLater() &&
       (components_.back().defined || components_.back().glyphs.size() == kCodeCount))) {
    components_.emplace_back();
  }
  components_.back().glyphs.push_back(glyph);
  return {static_cast<uint32_t>(components_.size() - 1), code};
}

// A glyph gets its usual code where that is free, which keeps the job's strings readable. The others
// leave the space its code as long as they can: if it needed another encoding in later calls, these
// would switch between the two at every word.
GlyphCode FontGlyphTree::AssignNamedGlyph(uint32_t glyph) {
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

// For the letters of later calls, which would else need an encoding of their own each time.
void FontGlyphTree::ListUsualGlyphs(Component& component) {
  for (uint16_t code = kFirstFreeCode; code < kCodeCount; ++code) {
    if (component.names[code]) continue;
    const uint32_t glyph = Codes().GlyphOf(static_cast<uint8_t>(code));
    if (glyph != notdef_ && glyph < glyphCount_ && !codes_.contains(glyph))
      component.names[code] = &glyphNames_->names.at(glyph);
  }
}

// ---- Names ----

// The font that the job itself defines for the component, if any.
String FontGlyphTree::OwnFontName(uint32_t component) const {
  if (!HasGlyphNames()) return FormatText("%s-Identity-H", ownName_);
  if (components_[component].unchanged) return ownName_;
  return FormatText("%s*%d", claim_->Name(), component + 1);
}

String FontGlyphTree::ShownFontName(uint32_t component) const {
  if (!conditional_) return OwnFontName(component);
  return HasGlyphNames() ? FormatText("%s+%d", downloadName_, component + 1) : downloadName_ + '+';
}

String FontGlyphTree::FindFontText(uint32_t component,
                                   const std::optional<DesignVector>& design) const {
  if (composite_ && !mustDownload_) {
    const std::string_view cmap = name_.cmap.view();
    if (cmap.empty()) return FormatText("%s findfont", PSName(downloadName_));
    if (name_.cmapIsImplied)
      return FormatText("%s (%s) scff", PSName(name_.base.view()), BalancedPSString(cmap, true));
    return FormatText("%s %d scff", PSName(downloadName_), cmap.size());
  }
  String name = ShownFontName(component);
  if (design && font_.axisCount > 0 && HasGlyphNames() && !font_.fauxHandler) {
    name += '_';
    for (size_t i = 0; i < font_.axisCount; ++i)
      name += FormatReal(FixedToDouble((*design)[i])) + '_';
  }
  return FormatText("%s findfont", PSName(name));
}

// ---- Purging ----

void FontGlyphTree::Purge(int32_t kind, ZEVContainer* controller) noexcept {
  if (kind == KJPurgeUndefine && (mustDownload_ || HasGlyphNames())) {
    Guarded([&] {
      const PrintDevice device(controller);
      const auto undefine = [&](const String& name) { device.WriteLine("%s ufnt", PSName(name)); };
      for (uint32_t i = 0; i < components_.size() && (i == 0 || HasGlyphNames()); ++i) {
        if (!components_[i].defined || components_[i].unchanged) continue;
        if (conditional_) undefine(ShownFontName(i));
        undefine(OwnFontName(i));
      }
      if (defined_ && mustDownload_ && !keep_ && !incremental_ && !conditional_) undefine(ownName_);
    });
  }
  if (kind == KJPurgeEncodings && !incremental_ && !conditional_) {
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
