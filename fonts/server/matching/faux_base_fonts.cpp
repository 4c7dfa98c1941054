// The fonts that faux fonts are built on, the best first.
#include "genuine_fonts.h"
#include "roman_faux_handler.h"

namespace kerjet {
namespace {

// clang-format off
constexpr std::string_view kScript[] = {
    "DorvalScriptMM", "GalinaScript", "DorchesterScriptMT", "Mistral", "BrushScriptMT",
    "LucidaHandwriting", "FrenchScriptMT", "Palimo-Regular", "MonotypeCorsiva", "Belvira-Roman",
    "Z003-MediumItalic"};
constexpr std::string_view kSerif[] = {
    "QuennelSerifMM", "TessaMM", "Times-Roman", "TimesNew-Roman", "TimesNewRomanPSMT",
    "CenturySchoolbook", "NewYork", "NimbusRoman-Regular", "C059-Roman", "DejaVuSerif"};
constexpr std::string_view kSerifItalic[] = {
    "TessaMM-It", "Times-Italic", "TimesNew-Italic", "TimesNewRomanPS-ItalicMT", "Hoefler-Italic",
    "ZapfChancery-MediumItalic", "Courier-Oblique", "NimbusRoman-Italic", "C059-Italic",
    "DejaVuSerif-Italic"};
constexpr std::string_view kSerifBold[] = {
    "QuennelSerifMM", "Times-Bold", "TimesNew-Bold", "TimesNewRomanPS-BoldMT",
    "CenturySchoolbook-Bold", "NimbusRoman-Bold", "C059-Bold", "DejaVuSerif-Bold"};
constexpr std::string_view kSerifBoldItalic[] = {
    "Times-BoldItalic", "TimesNewBold-Italic", "SchoolBook Bold Italic",
    "TimesNewRomanPS-BoldItalicMT", "CenturySchoolbook-BoldItalic", "NimbusRoman-BoldItalic",
    "C059-BdIta", "DejaVuSerif-BoldItalic"};
constexpr std::string_view kSans[] = {
    "QuennelSansMM", "QuennelSansXMM", "Helvetica", "GillSans", "ArialMT", "CenturyGothic",
    "Monaco", "NimbusSans-Regular", "URWGothic-Book", "DejaVuSans"};
constexpr std::string_view kSansBold[] = {
    "QuennelSansMM", "Helvetica-Bold", "Arial-BoldMT", "CenturyGothic-Bold", "GillSans-Bold",
    "NimbusSans-Bold", "URWGothic-Demi", "DejaVuSans-Bold"};
constexpr std::string_view kSansBoldItalic[] = {
    "Helvetica-BoldOblique", "Arial-BoldItalicMT", "CenturyGothic-BoldItalic",
    "GillSans-BoldItalic", "NimbusSans-BoldItalic", "URWGothic-DemiOblique",
    "DejaVuSans-BoldOblique"};
constexpr std::string_view kSerifMasters[] = {"QuennelSerifMM"};
constexpr std::string_view kSansMasters[] = {"QuennelSansMM"};
// clang-format on

std::array<FontNames, 3> ListsFor(uint32_t flags) {
  const bool serif = flags & KJFauxSerif, bold = flags & KJFauxBold, italic = flags & KJFauxItalic;
  if (flags & KJFauxScriptFace) return {kScript};
  if (flags & KJFauxUseMasters) return {serif ? kSerifMasters : kSansMasters};
  if (serif) {
    if (bold && italic) return {kSerifBoldItalic, kSerifItalic, kSerif};
    if (bold) return {kSerifBold, kSerif};
    if (italic) return {kSerifItalic, kSerif};
    return {kSerif};
  }
  if (bold && italic) return {kSansBoldItalic, kSans};
  if (bold) return {kSansBold, kSans};
  return {kSans};
}

}  // namespace

KJFontDict* FindFauxBaseFont(KJFontContext* context, uint32_t flags) {
  for (FontNames names : ListsFor(flags)) {
    if (KJFontDict* font = FirstFontNamed(context, names)) return font;
  }
  return nullptr;
}

}  // namespace kerjet
