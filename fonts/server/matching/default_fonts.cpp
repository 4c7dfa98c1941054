#include "default_fonts.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "code_pages.h"
#include "coded_names.h"
#include "engine_status.h"
#include "face_style.h"
#include "genuine_fonts.h"
#include "installed_fonts_handler.h"
#include "known_fonts.h"
#include "name_words.h"
#include "style_names.h"

namespace kerjet {
namespace {

// Well-known fonts of each script: first those of other systems, then those of Linux. A font's code
// pages wouldn't do, since they often name several scripts.
// clang-format off
constexpr std::string_view kRoman[] = {
    "TimesNewRomanPSMT", "ArialMT", "Algerian", "CourierNewPSMT", "NimbusRoman-Regular",
    "LiberationSerif", "Tinos", "TeXGyreTermes-Regular", "NimbusSans-Regular", "DejaVuSerif",
    "DejaVuSans", "NimbusMonoPS-Regular", "DejaVuSansMono"};
constexpr std::string_view kJapanese[] = {
    "MS-Gothic", "MS-PGothic", "MS-Mincho", "MS-PMincho", "Asuka-W06", "FGPCandGHankoin-M",
    "FGPReishoINT-BD", "FGPReishoINT-MD", "FGPGyoshoINT-MD", "FGPntcNewKaisyotai",
    "FGPntcSouchochotai", "FGPntcCyumaruGothictai", "FGPIWTKyookashotai-L", "FGPIWTMinchootai-L",
    "FGPIWTKyookashotai-D", "FGPSeibiSHIROGANE-L", "FGPMaruGothicCa-B", "FGPMaruGothicCa-L",
    "FGPKyokashoNT-M", "FGPGokufutoGothic", "FGPKunkouGokufutoMinchotai", "FGPKoreishoMAAR",
    "FGPGyoshoCC-M", "FGPGyoshoLC-M", "FGPShokeiGyosh", "FGPSenjamojiMAAR", "FGPSOEIPP2-Bold",
    "FGPSOEIED1-UltraBold", "FGPHeiseiKakuGothic-W3", "FGPHeiseiKakuGothic-W5",
    "FGPHeiseiKakuGothic-W7", "FGPHeiseiKakuGothic-W9", "FGPHeiseiMincho-W3", "FGPHeiseiMincho-W5",
    "FGPHeiseiMincho-W7", "FGPHeiseiMincho-W9", "FGPKaishoNT-M", "FGCandGHankoin-M",
    "FGReishoINT-BD", "FGReishoINT-MD", "FGGyoshoINT-MD", "FGntcNewKaisyotai", "FGntcSouchochotai",
    "FGntcCyumaruGothictai", "FGIWTKyookashotai-L", "FGIWTMinchootai-L", "FGIWTKyookashotai-D",
    "FGSeibiSHIROGANE-L", "FGMaruGothicCa-B", "FGMaruGothicCa-L", "FGKyokashoNT-M",
    "FGGokufutoGothic", "FGKunkouGokufutoMinchotai", "FGKoreishoMAAR", "FGGyoshoCC-M",
    "FGGyoshoLC-M", "FGShokeiGyosh", "FGSenjamojiMAAR", "FGSOEIPP2-Bold", "FGSOEIED1-UltraBold",
    "FGHeiseiKakuGothic-W3", "FGHeiseiKakuGothic-W5", "FGHeiseiKakuGothic-W7",
    "FGHeiseiKakuGothic-W9", "FGHeiseiMincho-W3", "FGHeiseiMincho-W5", "FGHeiseiMincho-W7",
    "FGHeiseiMincho-W9", "FGKaishoNT-M", "Genroku-W17", "Higashiyama-W09", "Higashiyama-W17",
    "Ikaruga-W06", "Kamakura-W06", "Kamakura-W08", "Kitayama-W17", "Momoyama-W06", "Momoyama-W17",
    "CandGCutCollection-1", "FA-P-Gothic", "FA-P-Minchou", "FA-Popol", "FA-ClearLetter",
    "FA-Gothic", "FA-FumiyuGothic", "FA-FumiyuMinchou", "FA-Minchou", "SOEIpopil",
    "NotoSansCJKjp-Regular", "IPAGothic", "IPAPGothic", "IPAexGothic", "TakaoPGothic",
    "VL-PGothic-Regular", "NotoSerifCJKjp-Regular"};
constexpr std::string_view kKorean[] = {
    "Gulim", "GulimChe", "Dotum", "DotumChe", "Batang", "BatangChe", "Gungsuh", "GungsuhChe",
    "NotoSansCJKkr-Regular", "NanumGothic", "UnDotum", "NotoSerifCJKkr-Regular"};
constexpr std::string_view kSimplifiedChinese[] = {
    "SimSun", "NSimSun", "SimHei", "KaiTi_GB2312", "FangSong_GB2312", "MS-Song", "MS-Hei",
    "NotoSansCJKsc-Regular", "WenQuanYiMicroHei", "WenQuanYiZenHei", "NotoSerifCJKsc-Regular"};
constexpr std::string_view kTraditionalChinese[] = {
    "DFKaiShu-SB-Estd-BF", "MingLiU", "PMingLiU", "MingLi", "PMingLi", "NotoSansCJKtc-Regular",
    "WenQuanYiMicroHei", "WenQuanYiZenHei", "NotoSerifCJKtc-Regular"};
// Fontconfig doesn't rank these fonts, and lists one for titles first.
constexpr std::string_view kExtendedArabic[] = {
    "NotoNaskhArabic-Regular", "Amiri-Regular", "NotoSansArabic-Regular"};
constexpr std::string_view kJapaneseSerif[] = {"NotoSerifCJKjp-Regular", "IPAexMincho",
    "IPAPMincho", "IPAMincho", "TakaoPMincho", "BIZUDPMincho-Regular"};
constexpr std::string_view kKoreanSerif[] = {"NotoSerifCJKkr-Regular", "NanumMyeongjo", "UnBatang",
    "Baekmuk-Batang"};
constexpr std::string_view kSimplifiedChineseSerif[] = {"NotoSerifCJKsc-Regular", "UMingCN"};
constexpr std::string_view kTraditionalChineseSerif[] = {"NotoSerifCJKtc-Regular", "UMingTW",
    "TW-Sung-98_1"};
constexpr std::string_view kJapaneseFixed[] = {"NotoSansMonoCJKjp-Regular", "IPAGothic",
    "TakaoGothic", "BIZUDGothic-Regular", "VL-Gothic-Regular", "Ume-Gothic", "UmePlus-Gothic"};
constexpr std::string_view kJapaneseFixedSerif[] = {"IPAMincho", "TakaoMincho",
    "BIZUDMincho-Regular", "Ume-Mincho"};
constexpr std::string_view kKoreanFixed[] = {"NotoSansMonoCJKkr-Regular", "NanumGothicCoding"};
constexpr std::string_view kSimplifiedChineseFixed[] = {"NotoSansMonoCJKsc-Regular",
    "WenQuanYiMicroHeiMono"};
constexpr std::string_view kTraditionalChineseFixed[] = {"NotoSansMonoCJKtc-Regular",
    "WenQuanYiMicroHeiMono"};
// clang-format on

// Each list begins with the best. A script without a row has the fonts that show it best.
struct DefaultNames {
  int32_t script;
  FontNames usual, serif, fixed, fixedSerif;
};
constexpr DefaultNames kDefaults[] = {
    {KJScriptRoman, kRoman, {}, {}, {}},
    {KJScriptJapanese, kJapanese, kJapaneseSerif, kJapaneseFixed, kJapaneseFixedSerif},
    {KJScriptTraditionalChinese,
     kTraditionalChinese,
     kTraditionalChineseSerif,
     kTraditionalChineseFixed,
     {}},
    {KJScriptKorean, kKorean, kKoreanSerif, kKoreanFixed, {}},
    {KJScriptSimplifiedChinese,
     kSimplifiedChinese,
     kSimplifiedChineseSerif,
     kSimplifiedChineseFixed,
     {}},
    {KJScriptExtendedArabic, kExtendedArabic, {}, {}, {}},
};
static_assert(std::ranges::is_sorted(kDefaults, std::ranges::less_equal(), &DefaultNames::script));

constexpr FaceStyle kPlainStyle;

const DefaultNames& DefaultsOf(int32_t script) {
  static constexpr DefaultNames kNone = {};
  const auto row = std::ranges::lower_bound(kDefaults, script, {}, &DefaultNames::script);
  return row != std::end(kDefaults) && row->script == script ? *row : kNone;
}

KJFontDict* InstalledFont(Atom name) {
  return FindFontByName(nullptr, name, {.genuineOnly = true});
}

}  // namespace

int32_t ScriptOfWellKnownFont(std::string_view name) {
  for (int32_t script = 0; script < KJScriptCount; ++script) {
    if (std::ranges::count(DefaultsOf(script).usual, name)) return script;
  }
  return ScriptOfNameWords(name);
}

bool IsDrawnWithLatin(int32_t script) {
  return script == KJScriptRoman || script == KJScriptGreek || script == KJScriptCyrillic ||
         script == KJScriptEastEuropeanRoman || script == KJScriptVietnamese;
}

void DefaultFonts::Forget(const KJFontDict& font) noexcept {
  std::ranges::replace(fonts_, &font, nullptr);
  withLetters_.clear();
}

void DefaultFonts::FillDefaultFonts() {
  machineFonts_ = {};
  machineFamilies_.clear();
  withLetters_.clear();
  for (int32_t script = 0; script < KJScriptCount; ++script) {
    if (!fonts_[script]) fonts_[script] = FirstFontNamed(nullptr, DefaultsOf(script).usual);
  }
}

KJFontDict* DefaultFonts::FirstNamed(KJFontContext* context, FontNames names,
                                     int32_t script) const {
  return FirstFontNamed(context, names,
                        [&](KJFontDict& font) { return known_->ShowsMost(context, font, script); });
}

bool DefaultFonts::IsChosen(int32_t script) const {
  return Get(script) && Get(script) != FirstFontNamed(nullptr, DefaultsOf(script).usual);
}

KJFontDict* DefaultFonts::FindScriptDefault(KJFontContext* context, int32_t script) {
  if (KJFontDict* font = Get(script);
      font && font->IsUsable() && (IsChosen(script) || known_->ShowsMost(context, *font, script)))
    return font;
  if (KJFontDict* font = FirstNamed(context, DefaultsOf(script).usual, script)) return font;
  if (IsDrawnWithLatin(script)) {
    if (KJFontDict* font = FirstNamed(context, DefaultsOf(KJScriptRoman).usual, script))
      return font;
  }
  return script == KJScriptRoman ? FindMachineFont(context, script)
                                 : FindFontWithLetters(context, script);
}

KJFontDict* DefaultFonts::FindDefaultOfDesign(KJFontContext* context, int32_t script,
                                              EastAsianDesign design) {
  if ((!design.hasSerifs && !design.isFixed) || IsChosen(script)) return nullptr;
  KJFontDict* font = nullptr;
  const DefaultNames& names = DefaultsOf(script);
  if (design.isFixed)
    font = FirstNamed(context, design.hasSerifs ? names.fixedSerif : names.fixed, script);
  if (!font && design.hasSerifs) font = FirstNamed(context, names.serif, script);
  return font;
}

// Ranks the fonts by their faults, then by script, style and name. To read few font files, it sorts
// them by the faults that are known without reading, and stops where no font can be better than the
// best so far.
KJFontDict* DefaultFonts::FontWithLetters(KJFontContext* context, const KJFontContext* owner,
                                          int32_t script) {
  const auto rankOf = [&](const KJFontDict& font, const Faults& faults) {
    return std::tuple(IsCJKScript(font.script) && !IsCJKScript(script), faults,
                      font.script != script, StyleDistance(kPlainStyle, StyleOf(font)),
                      font.FontName().view());
  };
  using Rank = decltype(rankOf(std::declval<KJFontDict&>(), Faults()));
  Vector<std::pair<Rank, KJFontDict*>> fonts;
  for (KJFontDict& font : AllFonts())
    if (font.context == owner && IsUsableBaseFont(font))
      fonts.emplace_back(rankOf(font, ToldFaultsOf(font)), &font);
  std::ranges::stable_sort(fonts, {}, &std::pair<Rank, KJFontDict*>::first);

  KJFontDict* best = nullptr;
  Rank ofBest;
  for (const auto& [told, font] : fonts) {
    if (best && told >= ofBest) break;
    if (!known_->ShowsMost(context, *font, script)) continue;
    const Rank rank = rankOf(*font, FaultsOf(context, *font, script));
    if (best && rank >= ofBest) continue;
    best = font;
    ofBest = rank;
  }
  return best;
}

KJFontDict* DefaultFonts::FindFontWithLetters(KJFontContext* context, int32_t script) {
  const std::pair<const KJFontContext*, int32_t> key(context, script);
  if (const auto known = withLetters_.find(key);
      known != withLetters_.end() && (!known->second || IsUsableBaseFont(*known->second)))
    return known->second;
  KJFontDict* const font = SearchFontWithLetters(context, script);
  return withLetters_[key] = font;
}

KJFontDict* DefaultFonts::SearchFontWithLetters(KJFontContext* context, int32_t script) {
  const auto suits = [&](const KJFontDict* font) {
    return font && (IsCJKScript(script) || !IsCJKScript(font->script));
  };
  const KJFontContext* const system = GetSystemFontContext();
  const bool hasOwn = context && context != system;
  KJFontDict* const own = hasOwn ? FontWithLetters(context, context, script) : nullptr;
  if (suits(own)) return own;
  KJFontDict* font = FindMachineFont(context, script);
  // Fontconfig doesn't know all of the system's fonts, and may prefer an East Asian one.
  if (!font || (script == KJScriptRoman && !suits(font)))
    font = FontWithLetters(context, system, script);
  return own && !suits(font) ? own : font;
}

const Vector<Atom>& DefaultFonts::MachineFonts(int32_t script) {
  if (!machineFonts_[script]) {
    Vector<Atom> names = InstalledFontsFor(LettersOfScript(script).language);
    std::erase_if(names, [&](Atom name) {
      KJFontDict* const font = InstalledFont(name);
      return !font || !known_->ShowsMost(nullptr, *font, script);
    });
    machineFonts_[script] = std::move(names);
  }
  return *machineFonts_[script];
}

bool DefaultFonts::IsForOtherUse(KJFontDict& font, const KJFontDict* like, bool isFixed) {
  return IsOrnate(font) != (like && IsOrnate(*like)) || (known_->IsFixedPitch(font) && !isFixed);
}

DefaultFonts::Faults DefaultFonts::ToldFaultsOf(const KJFontDict& font) {
  const FaceStyle style = StyleOf(font);
  return {false, style.italic, IsOrnate(font), !IsSameStyleClass(kPlainStyle, style)};
}

DefaultFonts::Faults DefaultFonts::FaultsOf(KJFontContext* context, KJFontDict& font,
                                            int32_t script) {
  auto [lacksRare, isSlanted, isForOtherUse, isOfOtherStyle] = ToldFaultsOf(font);
  lacksRare = !known_->HasMostRare(context, font, script);
  if (!IsCJKScript(script)) isForOtherUse |= known_->IsFixedPitch(font);
  return {lacksRare, isSlanted, isForOtherUse, isOfOtherStyle};
}

// Fontconfig's order alone won't do: it ignores whether a font is a typewriter font or lacks rare
// letters, and a font's family counts more there than its slant.
KJFontDict* DefaultFonts::FindMachineFont(KJFontContext* context, int32_t script) {
  if (!IsScript(script)) return nullptr;
  KJFontDict* best = nullptr;
  Faults ofBest;
  for (Atom name : MachineFonts(script)) {
    KJFontDict* const font = InstalledFont(name);
    if (!font || !known_->ShowsMost(context, *font, script)) continue;
    const Faults faults = FaultsOf(context, *font, script);
    if (faults == Faults()) return font;
    if (best && faults >= ofBest) continue;
    best = font;
    ofBest = faults;
  }
  return best;
}

KJFontDict* DefaultFonts::FindMachineFontLike(KJFontContext* context, int32_t script,
                                              KJFontDict& other, const FaceStyle& style) {
  if (!IsScript(script)) return nullptr;
  const bool isFixed = known_->IsFixedPitch(other);
  for (Atom name : MachineFonts(script)) {
    KJFontDict* const font = InstalledFont(name);
    if (font && IsSameStyleClass(style, StyleOf(*font)) &&
        known_->ShowsMost(context, *font, script) && known_->ShowsAsMuch(*font, other, script) &&
        (IsCJKScript(script) || !IsForOtherUse(*font, &other, isFixed)))
      return font;
  }
  return nullptr;
}

const Vector<String>& DefaultFonts::MachineFamiliesFor(std::string_view missingName) {
  const String key(missingName);
  if (const auto known = machineFamilies_.find(key); known != machineFamilies_.end())
    return known->second;
  Vector<String> families;
  String spelt = SpellOutPSName(missingName), family, style;
  std::ranges::replace(spelt, ',', '-');
  DeriveFamilyAndStyle({spelt, "", ""}, family, style, false);
  for (const String& name : {spelt.substr(0, spelt.find('-')), family}) {
    for (const String& other : FamiliesInPlaceOf(name)) {
      String letters = PlainLetters(other);
      if (!std::ranges::count(families, letters)) families.push_back(std::move(letters));
    }
  }
  return machineFamilies_[key] = std::move(families);
}

}  // namespace kerjet
