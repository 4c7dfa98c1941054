// The plain faces of the families that faux fonts are built on, the best first.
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
constexpr std::string_view kSans[] = {
    "QuennelSansMM", "QuennelSansXMM", "Helvetica", "GillSans", "ArialMT", "CenturyGothic",
    "Monaco", "NimbusSans-Regular", "URWGothic-Book", "DejaVuSans"};
constexpr std::string_view kSerifMasters[] = {"QuennelSerifMM"};
constexpr std::string_view kSansMasters[] = {"QuennelSansMM"};
// clang-format on

FontNames ListFor(uint32_t flags) {
  const bool serif = flags & KJFauxSerif;
  if (flags & KJFauxScriptFace) return kScript;
  if (flags & KJFauxUseMasters) return serif ? FontNames(kSerifMasters) : kSansMasters;
  return serif ? FontNames(kSerif) : kSans;
}

}  // namespace

KJFontDict* FindFauxBaseFont(KJFontContext* context, uint32_t flags) {
  return FirstFontNamed(context, ListFor(flags));
}

}  // namespace kerjet
