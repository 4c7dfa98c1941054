#include "default_fonts.h"

#include <fontconfig/fontconfig.h>

#include <algorithm>
#include <memory>

#include "engine_settings.h"
#include "genuine_fonts.h"

namespace kerjet {
namespace {

// clang-format off
constexpr std::string_view kRoman[] = {
    "TimesNewRomanPSMT", "ArialMT", "Algerian", "CourierNewPSMT", "NimbusRoman-Regular",
    "NimbusSans-Regular", "DejaVuSerif", "DejaVuSans", "NimbusMonoPS-Regular", "DejaVuSansMono"};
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
    "FA-Gothic", "FA-FumiyuGothic", "FA-FumiyuMinchou", "FA-Minchou", "SOEIpopil"};
constexpr std::string_view kKorean[] = {
    "Gulim", "GulimChe", "Dotum", "DotumChe", "Batang", "BatangChe", "Gungsuh", "GungsuhChe"};
constexpr std::string_view kSimplifiedChinese[] = {
    "SimSun", "NSimSun", "SimHei", "KaiTi_GB2312", "FangSong_GB2312", "MS-Song", "MS-Hei"};
constexpr std::string_view kTraditionalChinese[] = {
    "DFKaiShu-SB-Estd-BF", "MingLiU", "PMingLiU", "MingLi", "PMingLi"};
// clang-format on

FontNames CandidatesOf(int32_t script) {
  switch (script) {
    case KJScriptRoman:
      return kRoman;
    case KJScriptJapanese:
      return kJapanese;
    case KJScriptKorean:
      return kKorean;
    case KJScriptSimplifiedChinese:
      return kSimplifiedChinese;
    case KJScriptTraditionalChinese:
      return kTraditionalChinese;
    default:
      return {};
  }
}

// The PostScript name of fontconfig's match for "serif"; no atom without one.
Atom AskMachineForSerif() {
  using Pattern = std::unique_ptr<FcPattern, decltype(&FcPatternDestroy)>;
  const std::unique_ptr<FcConfig, decltype(&FcConfigDestroy)> config(FcInitLoadConfigAndFonts(),
                                                                     FcConfigDestroy);
  const Pattern wanted(FcNameParse(reinterpret_cast<const FcChar8*>("serif")), FcPatternDestroy);
  if (!config || !wanted) return {};
  FcConfigSubstitute(config.get(), wanted.get(), FcMatchPattern);
  FcDefaultSubstitute(wanted.get());
  FcResult result;
  const Pattern match(FcFontMatch(config.get(), wanted.get(), &result), FcPatternDestroy);
  FcChar8* name = nullptr;
  if (match) FcPatternGetString(match.get(), FC_POSTSCRIPT_NAME, 0, &name);
  return InternString(reinterpret_cast<const char*>(name));
}

}  // namespace

void DefaultFonts::Forget(const KJFontDict& font) noexcept {
  std::ranges::replace(fonts_, &font, nullptr);
}

void DefaultFonts::FillDefaultFonts() {
  for (int32_t script = 0; script < KJScriptCount; ++script) {
    if (!fonts_[script]) fonts_[script] = FirstFontNamed(nullptr, CandidatesOf(script), script);
  }
}

KJFontDict* DefaultFonts::FindScriptDefault(KJFontContext* context, int32_t script) {
  if (KJFontDict* font = Get(script); font && font->IsUsable()) return font;
  if (KJFontDict* font = FirstFontNamed(context, CandidatesOf(script), script)) return font;
  if (script != KJScriptRoman) {
    if (KJFontDict* font = FirstGenuineFont(context, script)) return font;
  }
  if (engineFlags & KJFlagNoInstalledFonts) return nullptr;
  if (!machineSerif_) machineSerif_ = AskMachineForSerif();
  return FindFontByName(context, *machineSerif_, {.genuineOnly = true});
}

}  // namespace kerjet
