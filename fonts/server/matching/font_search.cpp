#include "font_search.h"

#include <algorithm>
#include <limits>
#include <new>

#include "cmap_obj.h"
#include "code_pages.h"
#include "default_search.h"
#include "face_choice.h"
#include "genuine_fonts.h"
#include "known_families.h"
#include "logical_font.h"
#include "name_words.h"
#include "named_face.h"
#include "population.h"
#include "postscript_names.h"
#include "roman_faux_handler.h"
#include "rux_driver.h"
#include "shadow_font_table.h"
#include "usual_metrics.h"

namespace kerjet {
namespace {

using Text = std::string_view;

constexpr KJPanoseRequest kDefaultPanoseRequest = {nullptr, 90};

// The name by which to search: the plain one of a subset, unless there is a font named like the
// subset itself.
Text NameToSearch(KJFontContext* context, Text name) {
  for (Text plain = WithoutSubsetTag(name); plain != name; plain = WithoutSubsetTag(name)) {
    if (FindFontByPSName(context, name, {.genuineOnly = true}).font) break;
    name = plain;
  }
  return name;
}

std::span<const int32_t> StepsOf(KJFontPolicy policy) {
  size_t count = 0;
  while (count < kMaxPolicySteps && policy[count] != kjPolicyEnd) ++count;
  return {policy, count};
}

bool NeedsContext(int32_t step) {
  return step == kjFindCIDBaseName || (step >= kjFauxRoman && step < kjFindScriptDefault) ||
         (step >= kjSyntheticBold && step <= kjCopyAnyFont);
}

String ResolveFontAlias(Text name) {
  for (Text family : {"Arial", "TimesNewRomanPS", "CourierNewPS"}) {
    if (!name.starts_with(family)) continue;
    for (Text style : {"", "-Bold", "-Italic", "-BoldItalic"}) {
      if (name.substr(family.size()) == style) return String(name) + "MT";
    }
  }
  return String(name);
}

bool IsIdentityCMap(Atom name) { return name == atom::kIdentityH || name == atom::kIdentityV; }

bool IsOfSystemFamily(const KJFontDict& font, Text family) {
  return font.fontRecord.logFont && GetFaceName(font.fontRecord) == family;
}

// Adds the font that the type-manager driver has of that name to the system context. The driver
// knows a CID-keyed font by its name and that of a CMap. Null when there is none.
KJFontDict* AddFontOfTypeManager(Text baseName, Atom cmapName) {
  String name(baseName);
  if (cmapName) name.append("-").append(cmapName.view());
  const std::optional<ScannedFont> found = BuildDriverFontRecord(name);
  if (!found) return nullptr;
  const Text expected = found->record.technology == Technology::CID ? baseName : Text(name);
  if (found->names.fontName != expected) return nullptr;
  KJFontDict* font = AddFontFromRecord(found->record, found->names);
  if (font) SetFontChangeFlag(FontChange::Forced);
  return font;
}

// The style that the parameters of a search ask for, whatever the name tells.
KJStyleRequest StyleBesideName(const KJSearchParam& param) {
  const uint32_t flags = param.fauxInfo ? param.fauxInfo->flags : 0;
  const bool isSlanted = param.fauxInfo && param.fauxInfo->italicAngle < 0;
  return {(param.style && param.style->bold) || (flags & KJFauxBold),
          (param.style && param.style->italic) || (flags & KJFauxItalic) || isSlanted};
}

// The style that the name and the parameters of a search tell together.
FaceStyle StyleOfSearch(Text name, const KJSearchParam& param) {
  FaceStyle style = StyleOfPSName(name);
  const KJStyleRequest beside = StyleBesideName(param);
  if (beside.bold && !style.IsBold()) style.weight = kBoldWeight;
  if (beside.italic) style.italic = true;
  return style;
}

// The result of a step: a font as it is, or the plan of a stand-in.
struct Finding {
  Finding() = default;
  Finding(KJFontDict* font) { match.font = font; }
  Finding(const PSNameMatch& found) : match(found) {}
  Finding(StandInPlan wanted) : plan(std::move(wanted)) {}

  explicit operator bool() const { return match.font || plan.base; }
  Finding ReportedAs(int32_t otherStep) && {
    step = otherStep;
    return std::move(*this);
  }

  PSNameMatch match;
  StandInPlan plan;
  std::optional<int32_t> step;  // to report in place of the policy's
  bool isSubstitute = false;    // whatever the font's status says
  KJFontDict* reportedBase = nullptr;
};

class FontSearch {
 public:
  // With `forShadow` only genuine fonts are found, and stand-ins are planned but not made. Without
  // `knownStyle` the name and the parameters tell the missing font's style.
  FontSearch(ShadowFontTable& table, KJFontContext* context, Text name, const KJSearchParam& param,
             std::optional<FaceStyle> knownStyle, bool forShadow)
      : table_(table),
        known_(table.known),
        context_(context),
        name_(NameToSearch(context, name)),
        askedName_(name),
        askedScript_(param.script),
        subsetName_(name_ == name ? "" : name),
        param_(param),
        knownStyle_(knownStyle),
        forShadow_(forShadow),
        named_(ScriptOfPSName(context, name_, Technology(param.technology))),
        textScript_(param.script) {
    if (textScript_ == KJScriptAny && named_.cmapName && !IsIdentityCMap(named_.cmapName))
      textScript_ = named_.script;
    if (param_.script == KJScriptAny) param_.script = named_.script;
    if (param_.script == KJScriptAny) param_.script = ScriptOfWellKnownFont(name_);
  }

  int32_t ScriptOfName() const { return named_.script; }
  // The script of the text that the font is to show, as far as it is known.
  int32_t TextScriptFor(const Finding& found) const {
    if (textScript_ != KJScriptAny) return textScript_;
    return found.isSubstitute ? param_.script : found.match.font->script;
  }

  Finding Run(std::span<const int32_t> steps) {
    for (int32_t step : steps) {
      Finding found = Attempt(step);
      if (!found) continue;
      if (!found.step) found.step = step;
      return found;
    }
    return outdated_ ? Finding(outdated_).ReportedAs(outdatedStep_) : Finding();
  }

  void Report(const Finding& found, KJFindOrFauxFontResult& result) const {
    const KJFontDict& font = *found.match.font;
    const bool isPlain =
        font.technology() == Technology::Type1 || font.technology() == Technology::TrueType;
    Atom cmapName = found.match.cmapName;
    if (!cmapName && !(isPlain && font.IsGenuine() && font.FontName().view() == name_)) {
      cmapName = named_.cmapName;
    }
    result.technology = int32_t(font.technology());
    result.script = font.script;
    result.step = *found.step;
    result.relation = found.isSubstitute ? kjFontSubstitute : int32_t(font.findOrFauxStatus);
    result.baseFont = found.reportedBase;
    result.cmapName = cmapName.c_str();
    if (CMapObj* cmap = cmapName ? FindCMapObj(cmapName) : nullptr) {
      result.cmapValue = Guarded([&] { return cmap->IsVertical(); });
    }
    std::ranges::transform(found.match.design, result.designVector, FixedToDouble);
    result.designVectorCount = found.match.designCount;
  }

 private:
  // A step that fails finds nothing. But lack of memory ends the search of a new base for a
  // stand-in, which would keep the poorer one of a later step for good. It searches again at its
  // next use.
  Finding Attempt(int32_t step) {
    try {
      return Completed(Try(step));
    } catch (const std::bad_alloc&) {
      if (forShadow_) throw;
    } catch (const std::exception&) {
    }
    return {};
  }

  // Accepts the genuine fonts that could be the one asked for. An embedded font answers only to the
  // very name that was asked for.
  FontFilter Filter() const {
    return {Technology(param_.technology), KJScriptAny, true, name_ != askedName_};
  }
  // Accepts the fonts that may stand in for it.
  FontFilter StandInFilter() const { return {Technology(param_.technology), param_.script}; }

  bool CanShow(KJFontDict& font) const { return known_.CanShow(context_, font, textScript_); }

  Finding FindByPSName(const FontFilter& filter) const {
    const PSNameMatch found = FindFontByPSName(context_, name_, filter);
    return found.font && CanShow(*found.font) ? Finding(found) : Finding();
  }

  NamedFace FindNamed(int32_t script, Releases releases = Releases::This) const {
    FontFilter filter = Filter();
    filter.script = script;
    const KJStyleRequest beside = StyleBesideName(param_);
    const bool isTold = param_.style || beside.bold || beside.italic;
    return FindNamedFace(known_, context_, name_, isTold ? std::optional(beside) : std::nullopt,
                         filter, releases);
  }

  // The installed font of that name, though it may lack the letters of the text.
  const NamedFace& InstalledFace() const {
    if (!installedFace_) installedFace_ = name_.empty() ? NamedFace() : FindNamed(KJScriptAny);
    return *installedFace_;
  }

  // The name under which a stand-in is kept: that asked for, with the style that only the other
  // parameters tell, as "Sample,Bold".
  String StandInName() const {
    String name = subsetName_.empty() ? name_ : subsetName_;
    const FaceStyle told = StyleOfPSName(name_), wanted = StyleOfSearch(name_, param_);
    const bool bold = wanted.IsBold() && !told.IsBold(), italic = wanted.italic && !told.italic;
    if (bold || italic) name += ',';
    if (bold) name += "Bold";
    if (italic) name += "Italic";
    return name;
  }

  bool AreWidthsKnown() const {
    const KJFauxInfo* info = param_.fauxInfo;
    return info && info->widths && info->widthCount > 0;
  }

  // The stand-in that an earlier search for the same made. If it is outdated, the search goes on
  // and renews it.
  Finding FindStandIn(int32_t step, int32_t technology) {
    if (forShadow_) return {};
    KJFontDict* font = table_.FindStandIn(context_, StandInName(), param_.script,
                                          Technology(technology), AreWidthsKnown());
    if (!font || !table_.IsOutdated(*font)) return font;
    outdated_ = font;
    outdatedStep_ = step;
    return {};
  }

  KJFontDict* FindByAnyName() const {
    const NamedFace named = FindNamed(textScript_);
    return named.hasWidth ? named.font : nullptr;
  }

  // Searches by another name from now on, and drops what is cached about the old one. False if both
  // are the same.
  bool TakeName(String name) {
    if (name == name_) return false;
    name_ = std::move(name);
    installedFace_.reset();
    hasNoDesignMatch_ = false;
    return true;
  }

  Finding FindItself() {
    if (Finding found = FindByPSName(Filter())) return found;
    return FindStandIn(kjFindPSName, param_.technology);
  }

  Finding Try(int32_t step) {
    switch (step) {
      case kjFindAliasedName: {
        Finding found = FindByAnyName();
        // A name that no font has gives way to its alias for all later steps, too.
        if (!found && TakeName(ResolveFontAlias(name_))) found = FindByAnyName();
        return found ? found : FindStandIn(kjFindAliasedName, param_.technology);
      }
      case kjFindPSName:
        return FindItself();
      case kjFindCIDBaseName:
        return forShadow_ ? Finding() : FindCIDBaseName();
      case kjFindStyleLinked:
        return param_.style ? FindStyleLinked(*param_.style) : Finding();
      case kjFindAnyTechnology:
        return FindInOtherTechnology(forShadow_);
      case kjFauxRoman:
        return param_.fauxInfo ? MakeRomanFaux(*param_.fauxInfo) : Finding();
      case kjFindPanose:
        return FindByPanose();
      case kjFindScriptDefault:
        return FindScriptDefault();
      case kjFindAnyFont:
        return FindAnyFont();
      case kjSyntheticBold:
        return MakeSyntheticStyle({.bold = true, .italic = false});
      case kjSyntheticStyle:
        return param_.style ? MakeSyntheticStyle(*param_.style) : Finding();
      case kjCopyAnyTechnology:
        return CopyAsSubstitute(FindInOtherTechnology(true));
      case kjCopyScriptDefault:
        return CopyAsSubstitute(FindScriptDefault());
      case kjCopyAnyFont:
        return CopyAsSubstitute(FindAnyFont());
      default:
        return {};
    }
  }

  // Makes the stand-in that a step planned.
  Finding Completed(Finding found) const {
    if (!found.plan.base || forShadow_) return found;
    KJSearchParam asked = param_;
    asked.script = askedScript_;
    auto request = MakeRef<SearchRequest>(askedName_, asked);
    if (outdated_) {
      found.match.font = outdated_;
      table_.Renew(*outdated_, std::move(request), found.plan);
    } else {
      found.match.font = &table_.NewStandIn(context_, StandInName(), param_.script,
                                            std::move(request), found.plan);
    }
    return found;
  }

  Finding FindInOtherTechnology(bool genuineOnly) {
    FontFilter filter = Filter();
    filter.technology = Technology(param_.altTechnology);
    Finding found = FindByPSName(filter);
    found.isSubstitute = bool(found);
    return found || genuineOnly ? found : FindStandIn(kjFindAnyTechnology, param_.altTechnology);
  }

  Finding FindCIDBaseName() const {
    Text name = Text(name_).substr(0, name_.find('_'));
    const FontFilter filter = Filter();
    KJFontDict* font = FindFontByExactName(name, filter);
    if (!font && named_.cmapName) {
      name.remove_suffix(std::min(name.size(), named_.cmapName.view().size()));
      if (name.ends_with('-')) name.remove_suffix(1);
      font = FindFontByExactName(name, filter);
    }
    if (font) return WithDetails(font, filter).ReportedAs(kjFindAliasedName);
    KJFontDict* added = AddFontOfTypeManager(name, named_.cmapName);
    return added ? WithDetails(added, filter) : Finding();
  }

  KJFontDict* FindFontByExactName(Text name, const FontFilter& filter) const {
    KJFontDict* font = FindFontByName(context_, FindAtom(name), filter);
    return font && CanShow(*font) ? font : nullptr;
  }

  // The font, with the CMap and the design vector that the requested name gives it.
  Finding WithDetails(KJFontDict* font, const FontFilter& filter) const {
    const PSNameMatch details = FindFontByPSName(context_, name_, filter);
    return details.font == font ? Finding(details) : Finding(font);
  }

  Finding FindStyleLinked(const KJStyleRequest& wanted) {
    if (KJFontDict* font = FindFontByExactName(StandInName(), Filter())) {
      return Finding(font).ReportedAs(kjFindAliasedName);
    }
    if (Finding found = FindStandIn(kjFindAliasedName, param_.technology))
      return std::move(found).ReportedAs(kjFindAliasedName);

    const FaceStyle style = StyleOfRequest(wanted);
    KJFontDict* nearest = nullptr;
    const auto isNearer = [&](KJFontDict& font) {
      return IsOfSystemFamily(font, name_) && CanShow(font) &&
             (!nearest ||
              StyleDistance(style, StyleOf(font)) < StyleDistance(style, StyleOf(*nearest)));
    };
    while (KJFontDict* font = FindFontByPredicate(context_, isNearer, Filter())) nearest = font;
    if (!nearest) return {};
    if (nearest->IsBold() == style.IsBold() && nearest->IsItalic() == style.italic) return nearest;
    if (param_.script != KJScriptRoman || !context_) return {};
    return Finding(MakeStyledFauxFromSimilar(*nearest, wanted)).ReportedAs(kjFauxRoman);
  }

  static StandInPlan MakeStyledFauxFromSimilar(KJFontDict& similar, const KJStyleRequest& wanted) {
    constexpr int32_t kItalicAngle = -12;
    KJFauxInfo info = AnalyseFontForFaux(similar);
    if (wanted.italic && !similar.fontRecord.logFont->italic) info.italicAngle = kItalicAngle;
    similar.GetVal(key::fontbbox, info.fontBBox, sizeof info.fontBBox);

    std::array<int16_t, kCodeCount> widths;
    KJFontInst instance(similar, nullptr, nullptr, GetPredefinedEncoding(KJEncodingPDFDocBuiltin));
    for (size_t i = 0; i < widths.size(); ++i) {
      const uint8_t code = i;
      const Fixed advance = instance.Metrics(instance.GlyphID({&code, 1})).advance.x;
      widths[i] = int16_t(std::lround(1000 * FixedToDouble(advance)));
    }
    info.widths = widths.data();
    info.widthCount = widths.size();
    return {&similar, MakeRef<RomanFauxHandler>(similar, RomanFauxHandler::Recipe(info, true))};
  }

  Finding MakeRomanFaux(KJFauxInfo info, KJFontDict* imposedBase = nullptr) const {
    if (param_.script != KJScriptRoman) return {};
    KJFontDict* base =
        imposedBase ? imposedBase : InStyle(FindFauxBaseFont(known_, context_, info.flags));
    if (!base) return {};
    if (imposedBase) info.flags |= KJFauxKeepBaseMetrics;
    Finding found = StandInPlan{
        base, imposedBase ? MakeRef<RomanFauxHandler>(*base, RomanFauxHandler::Recipe(info, true))
                          : FittedTo(info, *base)};
    found.reportedBase = base;
    return found;
  }

  // Remembers a failure, since the default policy has this step twice.
  Finding FindByPanose() {
    if (hasNoDesignMatch_) return {};
    Finding found = MatchDesign();
    hasNoDesignMatch_ = !found;
    return found;
  }

  Finding MatchDesign() {
    if (Finding itself = FindItself()) {
      itself.reportedBase = itself.match.font;
      return std::move(itself).ReportedAs(kjFindPSName);
    }
    KJFontDict* const installed = InstalledFace().font;
    const NamedFace named = FindNamed(textScript_, installed ? Releases::This : Releases::Others);
    if (named.font && named.hasWidth) return SubstituteOf(named.font);
    const KJPanoseRequest& request =
        param_.panoseRequest ? *param_.panoseRequest : kDefaultPanoseRequest;
    FaceStyle style = Style();
    const PanoseDatabase& database = known_.Database();
    std::optional<Panose> design = database.LookupPanoseByName(name_);
    if (!design) design = database.LookupPanoseOfFamily(name_, style);
    if (!design && installed) design = known_.PanoseOf(*installed);
    const bool isEastAsian = IsCJKScript(param_.script);
    if (!design && !isEastAsian)
      design = database.LookupPanoseOfFamily(FontOfDesignWords(name_), style);
    if (design && !installed) {
      const FaceStyle ofDesign = StyleOfPanose(*design);
      if (style == FaceStyle()) style = ofDesign;
      if (WidthSide(style.width) == 0) style.width = ofDesign.width;
    }
    // The design that a name tells is more reliable than the PANOSE number that a host passes.
    KJFontDict* font =
        isEastAsian ? nullptr
                    : FindFaceOfStandInFamily(known_, context_, name_, style, StandInFilter());
    // If no similar family has a face of that width, the missing font's own family will do.
    if (named.font && !(font && WidthSide(StyleOf(*font).width) == WidthSide(style.width)))
      font = named.font;
    if (font) return SubstituteOf(font);
    const bool isTold = request.panose && TellsKindOfFace(CopyPanose(request.panose));
    if (isTold) design = CopyPanose(request.panose);
    // Numbers of Latin designs tell little of East Asian fonts.
    if (!design || (isEastAsian && !isTold)) return {};
    if (style == FaceStyle() && !installed) style = StyleOfPanose(*design);
    if (!isEastAsian && !IsDrawnWithLatin(param_.script)) {
      font = FindFaceForAlphabet(known_, context_, *design, style, StandInFilter());
      return font ? SubstituteOf(font) : Finding();
    }

    const auto find = [&](const Panose& wanted, int32_t limit) {
      return FindFaceByDesign(known_, context_, wanted, style, StandInFilter(), limit);
    };
    const std::optional<Panose>& fallback = known_.matcher.DefaultPanose();
    font = find(*design, known_.matcher.Limit(request.threshold));
    if (!font && fallback) font = find(*fallback, std::numeric_limits<int32_t>::max());
    return font ? SubstituteOf(font) : Finding();
  }

  Finding SubstituteOf(KJFontDict* font) const {
    Finding found = StandInPlan{font, FittedToWidths(*font)};
    found.reportedBase = font;
    return found;
  }

  // Null when the host didn't pass the widths of the missing font. In East Asian text they aren't
  // those of its codes.
  Ref<FittedHandler> FittedToWidths(KJFontDict& base) const {
    if (!AreWidthsKnown() || IsCJKScript(param_.script)) return nullptr;
    return Guarded([&]() -> Ref<FittedHandler> { return FittedTo(*param_.fauxInfo, base); });
  }

  // A host that doesn't know the angle of an italic font passes 0.
  Ref<RomanFauxHandler> FittedTo(KJFauxInfo info, KJFontDict& base) const {
    if (!info.italicAngle && Style().italic) info.italicAngle = ItalicAngleOf(base);
    return MakeRef<RomanFauxHandler>(base, RomanFauxHandler::Recipe(info, false));
  }

  // The wanted style. Where the name and the parameters leave it open, that of the installed font
  // counts: a family without a plain face shows all its text in another style.
  FaceStyle Style() const {
    if (knownStyle_) return *knownStyle_;
    FaceStyle style = StyleOfSearch(name_, param_);
    KJFontDict* const font = InstalledFace().font;
    if (!font) return style;
    const FaceStyle own = StyleOf(*font);
    if (!style.IsBold()) style.weight = own.weight;
    if (own.italic) style.italic = true;
    if (WidthSide(style.width) == 0) style.width = own.width;
    return style;
  }

  KJFontDict* InStyle(KJFontDict* font) const {
    return font ? FindFaceInStyle(known_, context_, font, Style(), param_.script) : nullptr;
  }

  Finding Replacement(KJFontDict* font) const {
    font = InStyle(font);
    Ref<FittedHandler> handler = font ? FittedToWidths(*font) : nullptr;
    if (handler) return StandInPlan{font, std::move(handler)};
    Finding found = font;
    found.isSubstitute = !name_.empty();
    return found;
  }

  // A font for text of the script that resembles a well-known Latin font.
  KJFontDict* FindFaceLike(Text latinFont) const {
    const FaceStyle style = Style();
    if (KJFontDict* font =
            FindFaceOfStandInFamily(known_, context_, latinFont, style, StandInFilter()))
      return font;
    const auto design = known_.Database().LookupPanoseOfFamily(latinFont, style);
    if (!design) return nullptr;
    return IsDrawnWithLatin(param_.script)
               ? FindFaceByDesign(known_, context_, *design, style, StandInFilter(),
                                  kDefaultPanoseRequest.threshold)
               : FindFaceForAlphabet(known_, context_, *design, style, StandInFilter());
  }

  Finding FindScriptDefault() const {
    KJFontDict* font = nullptr;
    if (IsCJKScript(param_.script)) {
      const StandInFamilies latin = StandInFamiliesFor(name_);
      EastAsianDesign design = ReadEastAsianDesign(name_);
      design.hasSerifs |= latin.haveSerifs;
      design.isFixed |= latin.areFixed;
      font = known_.defaults.FindDefaultOfDesign(context_, param_.script, design);
    } else if (param_.script != KJScriptRoman && param_.fauxInfo &&
               !known_.defaults.IsChosen(param_.script)) {
      font = FindFaceLike(param_.fauxInfo->flags & KJFauxSerif ? "Times-Roman" : "Helvetica");
    }
    return Replacement(font ? font : known_.defaults.FindScriptDefault(context_, param_.script));
  }

  // Text would be unreadable in a font of symbols or of another script, so one with letters is
  // preferred: with those of the script, else with Roman ones.
  Finding FindAnyFont() const {
    DefaultFonts& defaults = known_.defaults;
    KJFontDict* font = defaults.FindFontWithLetters(context_, param_.script);
    if (!font && param_.script != KJScriptRoman) font = FirstGenuineFont(context_, param_.script);
    if (!font) font = defaults.FindScriptDefault(context_, KJScriptRoman);
    if (!font) font = defaults.FindFontWithLetters(context_, KJScriptRoman);
    if (!font) font = FirstGenuineFont(context_, param_.script);
    if (!font) font = FirstGenuineFont(context_, KJScriptAny);
    return Replacement(font ? font : FullestEmbeddedFont());
  }

  // The font with the most Latin characters, embedded ones included. For machines without installed
  // fonts.
  KJFontDict* FullestEmbeddedFont() const {
    KJFontDict* fullest = nullptr;
    for (KJFontDict& font : AllFonts()) {
      if (IsVisibleIn(font.context, context_) && IsUsableGenuineFont(font) &&
          (!fullest || known_.CharactersOf(font).latin > known_.CharactersOf(*fullest).latin))
        fullest = &font;
    }
    return fullest;
  }

  Finding MakeSyntheticStyle(const KJStyleRequest& style) {
    const Text baseName = param_.baseName ? param_.baseName : "";
    FontFilter filter = {Technology(param_.technology)};
    if (!style.bold && !style.italic) return FindFontByPSName(context_, baseName, filter);
    if (Finding itself = FindItself()) return std::move(itself).ReportedAs(kjFindPSName);
    filter.genuineOnly = true;
    KJFontDict* base = FindFontByPSName(context_, baseName, filter).font;
    if (!base) return {};

    Finding found;
    if (param_.script == KJScriptRoman) {
      found = MakeRomanFaux(param_.fauxInfo ? *param_.fauxInfo : StyledInfo(*base, style), base);
    } else {
      found = StandInPlan{base, MakeSlantFaux(*base, style.italic)};
    }
    found.reportedBase = base;
    found.plan.syntheticStyles = kFontUnlisted;
    if (style.bold) found.plan.syntheticStyles |= kFontSyntheticBold;
    if (style.italic) found.plan.syntheticStyles |= kFontSyntheticItalic;
    return std::move(found).ReportedAs(style.italic ? kjSyntheticStyle : kjSyntheticBold);
  }

  static KJFauxInfo StyledInfo(KJFontDict& base, const KJStyleRequest& style) {
    constexpr int32_t kAddedSlant = 10, kSteepestAngle = -80;
    KJFauxInfo info{};
    info.stemWidth = kUsualStemWidth;
    info.italicAngle = ItalicAngleOf(base);
    if (style.italic) info.italicAngle = std::max(info.italicAngle - kAddedSlant, kSteepestAngle);
    base.GetVal(key::fontbbox, info.fontBBox, sizeof info.fontBBox);
    return info;
  }

  // Plans a copy of the font found. If that is a stand-in itself, its shadow font is copied.
  Finding CopyAsSubstitute(Finding found) const {
    if (!found || found.plan.base) return found;
    KJFontDict* font = std::exchange(found.match.font, nullptr);
    found.plan.base = font->IsGenuine() ? font : table_.FindShadow(*font);
    return found;
  }

  ShadowFontTable& table_;
  KnownFonts& known_;
  KJFontContext* const context_;
  String name_;
  const String askedName_;
  const int32_t askedScript_;
  const String subsetName_;  // the name asked for, when it has the tag of a subset
  KJSearchParam param_;
  const std::optional<FaceStyle> knownStyle_;
  const bool forShadow_;
  mutable std::optional<NamedFace> installedFace_;
  bool hasNoDesignMatch_ = false;  // no font's design was near enough
  const NameScript named_;
  int32_t textScript_;              // KJScriptAny when neither the host nor a CMap tells it
  KJFontDict* outdated_ = nullptr;  // the stand-in of an earlier search
  int32_t outdatedStep_ = 0;        // the step that found it
};

}  // namespace

KJFontDict* FindOrFauxFontFor(ShadowFontTable& table, KJFontContext* context, Text name,
                              const KJFontPolicy* policy, KJSearchParam* searchParam,
                              KJFindOrFauxFontResult& result) {
  const auto steps = StepsOf(policy && *policy ? *policy : kDefaultPolicy);
  if (!context && std::ranges::any_of(steps, NeedsContext)) return nullptr;
  const KJSearchParam& param = searchParam ? *searchParam : kDefaultSearchParam;
  table.NoticeFilesThatAreBack();
  FontSearch search(table, context, name, param, std::nullopt, false);
  if (searchParam && searchParam->script == KJScriptAny)
    searchParam->script = search.ScriptOfName();
  const Finding found = search.Run(steps);
  if (!found) return nullptr;
  search.Report(found, result);
  if (found.match.font->IsGenuine()) table.NoteText(*found.match.font, search.TextScriptFor(found));
  return found.match.font;
}

SearchRequest::SearchRequest(Text askedName, const KJSearchParam& asked)
    : name(askedName), param(asked) {
  if (asked.baseName) param.baseName = (baseName_ = asked.baseName).c_str();
  if (asked.style) param.style = &(style_ = *asked.style);
  if (asked.fauxInfo) {
    param.fauxInfo = &(info_ = *asked.fauxInfo);
    widths_.emplace(info_.widths, info_.widthCount, info_.encoding);
    info_.widths = widths_->widths.data();
    info_.widthCount = int32_t(widths_->widths.size());
    info_.encoding = widths_->encoding.get();
    if (info_.sourceFontType) info_.sourceFontType = InternString(info_.sourceFontType).c_str();
  }
  if (asked.panoseRequest) {
    param.panoseRequest = &(panoseRequest_ = *asked.panoseRequest);
    if (panoseRequest_.panose) {
      panose_ = CopyPanose(panoseRequest_.panose);
      panoseRequest_.panose = panose_.data();
    }
  }
}

StandInPlan FindShadowFor(ShadowFontTable& table, KJFontDict& font) {
  const ShadowFontTable::Wish wish = table.WishOf(font);
  const auto steps = StepsOf(*font.GetPolicy(true));
  const auto findFor = [&](KJFontContext* context, const KJSearchParam& param) -> StandInPlan {
    Finding found =
        FontSearch(table, context, wish.request->name, param, wish.style, true).Run(steps);
    if (found.plan.base) return std::move(found.plan);

    KJFontDict* base = found.match.font;
    if (base && !base->IsGenuine()) base = table.FindShadow(*base);
    if (base && IsUsableGenuineFont(*base)) return {base, nullptr};
    const FaceStyle style = wish.style.value_or(StyleOf(font));
    base = FirstGenuineFont(context, font.script);
    return {FindFaceInStyle(table.known, context, base, style, font.script), nullptr};
  };
  // The font may have shown text of several scripts. The plan that serves most of them wins, but a font made for
  // another script than Roman has shown that above all.
  const auto findIn = [&](KJFontContext* context) {
    if (font.searchParam) return findFor(context, *font.searchParam);
    StandInPlan best;
    int32_t most = 0;
    for (int32_t script : wish.scripts) {
      KJSearchParam param = wish.request->param;
      param.script = script;
      StandInPlan plan = findFor(context, param);
      if (!plan.base) continue;
      int32_t shown = 0;
      for (int32_t each : wish.scripts) {
        if (table.known.ShowsMost(context, *plan.base, each))
          shown += each == wish.ownScript ? KJScriptCount : 1;
      }
      if (best.base && shown <= most) continue;
      best = std::move(plan);
      most = shown;
    }
    return best;
  };
  StandInPlan plan = findIn(font.context);
  if (plan.base || font.context != GetSystemFontContext()) return plan;
  // When no installed font is left, those of documents may serve.
  for (KJFontDict& other : AllFonts()) {
    if (other.context != font.context && other.context->type != KJContextDying &&
        IsUsableBaseFont(other))
      return findIn(other.context);
  }
  return plan;
}

Text WithoutSubsetTag(Text name) {
  constexpr size_t kTagLength = 6;
  const bool isTagged = name.find('+') == kTagLength &&
                        std::ranges::all_of(name.substr(0, kTagLength), [](char letter) {
                          return letter >= 'A' && letter <= 'Z';
                        });
  return isTagged ? name.substr(kTagLength + 1) : name;
}

Atom FindCMapSuffix(Text name) {
  for (size_t dash = FindCMapDash(name, 1); dash != name.npos;
       dash = FindCMapDash(name, dash + 1)) {
    const Text suffix = name.substr(dash + 1);
    if (suffix == "Roman") continue;  // a style far more often than the CMap
    if (const CMapObj* cmap = FindCMapObj(suffix)) return cmap->Name();
  }
  return {};
}

NameScript ScriptOfPSName(KJFontContext* context, Text name, Technology technology) {
  const FontFilter filter = {.technology = technology, .genuineOnly = true};
  if (const KJFontDict* font = FindFontByName(context, FindAtom(name), filter)) {
    return {font->script, true, {}};
  }
  const Atom cmapName = FindCMapSuffix(name);
  if (!cmapName) return {};
  if (IsIdentityCMap(cmapName)) return {KJScriptJapanese, false, cmapName};
  const int32_t script = ScriptOfOrdering(FindCMapObj(cmapName)->Ordering().view());
  return {script == KJScriptRoman ? KJScriptAny : script, false, cmapName};
}

}  // namespace kerjet
