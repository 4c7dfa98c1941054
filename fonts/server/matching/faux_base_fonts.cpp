// The plain faces of the families that faux fonts are built on, the best first. Where none of them
// is installed, the families that stand in for missing fonts serve.
#include "face_choice.h"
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
    "CenturySchoolbook", "NewYork"};
constexpr std::string_view kSans[] = {
    "QuennelSansMM", "QuennelSansXMM", "Helvetica", "GillSans", "ArialMT", "CenturyGothic",
    "Monaco"};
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

KJFontDict* FindFauxBaseFont(KnownFonts& known, KJFontContext* context, uint32_t flags) {
  if (KJFontDict* font = FirstFontNamed(context, ListFor(flags))) return font;
  if (flags & (KJFauxScriptFace | KJFauxUseMasters)) return nullptr;
  return FindFaceOfStandInFamily(known, context, flags & KJFauxSerif ? "Times-Roman" : "Helvetica",
                                 {}, {.script = KJScriptRoman, .genuineOnly = true});
}

}  // namespace kerjet
