/*
 * Checks which family stands in for a missing one, on machines made up of lists of family names.
 * StandInFor walks the families of StandInFamiliesFor in their order and returns the first that
 * one of the lists holds. The cases therefore bind the order of the tables as well as the matching
 * of names.
 */
#include "known_families.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "name_words.h"

namespace kerjet {
namespace {

// The order inside such a list decides nothing, since StandInFor looks for one family at a time.
constexpr std::string_view kLiberation = "Liberation Sans,Liberation Serif,Liberation Mono";
constexpr std::string_view kFreeFont = "FreeSans,FreeSerif,FreeMono";
constexpr std::string_view kDejaVu = "DejaVu Sans,DejaVu Serif,DejaVu Sans Mono";
constexpr std::string_view kCrosextra = "Carlito,Caladea";
constexpr std::string_view kUrw =
    "URW Gothic,C059,URW Bookman,P052,Nimbus Roman,Nimbus Sans Narrow,Nimbus Sans,Nimbus Mono PS,"
    "Z003,Standard Symbols PS,D050000L";
constexpr std::string_view kTeXGyre =
    "TeX Gyre Adventor,TeX Gyre Schola,TeX Gyre Bonum,TeX Gyre Pagella,TeX Gyre Termes,"
    "TeX Gyre Heros Cn,TeX Gyre Heros,TeX Gyre Cursor,TeX Gyre Chorus";

// The best of the families on a machine with these lists of them.
std::string StandInFor(std::string_view missing,
                       std::initializer_list<std::string_view> installed) {
  // The wanted families form the outer loop: with the lists outside, the first list would win over
  // the better family.
  for (std::string_view letters : StandInFamiliesFor(missing).names) {
    for (std::string_view list : installed) {
      for (size_t start = 0, end = 0; end < list.size(); start = end + 1) {
        // The last family has no comma after it: find gives npos, which is cut to the size and so
        // ends the loop.
        end = std::min(list.find(',', start), list.size());
        const std::string_view family = list.substr(start, end - start);
        // The whole name must match, so "nimbussans" passes over "Nimbus Sans Narrow", which
        // stands before "Nimbus Sans" in kUrw.
        if (IsSpeltWith(family, letters)) return std::string(family);
      }
    }
  }
  // The expected answer for "Symbola" and "Sometimes", which contain the letters of a known family
  // but not as whole words.
  return "";
}

TEST(KnownFamilies, TheBestOfTheInstalledOnesStandsIn) {
  // Some rows name the poorer list first, such as FreeFont before Liberation for
  // "TimesNewRomanPS-BoldMT", so a search that followed the installed order would fail.
  const struct {
    std::string_view missing;
    std::initializer_list<std::string_view> installed;
    std::string_view standIn;
  } cases[] = {
      {"TimesNewRomanPS-BoldMT", {kFreeFont, kLiberation, kDejaVu}, "Liberation Serif"},
      {"Times-Roman", {kFreeFont, kLiberation, kDejaVu}, "Liberation Serif"},
      {"Times-Roman", {kLiberation, kUrw}, "Nimbus Roman"},
      {"Times New Roman,Bold", {kLiberation, kUrw}, "Liberation Serif"},
      {"HelveticaNeueLTStd-Bd", {kLiberation, kUrw}, "Nimbus Sans"},
      {"Calibri-Bold", {kUrw, kDejaVu, kLiberation, kCrosextra}, "Carlito"},
      {"Calibri-Bold", {kUrw, kDejaVu, kLiberation}, "Liberation Sans"},
      {"ComicSansMS", {kUrw, kDejaVu}, "Nimbus Sans"},
      {"CambriaMath", {kUrw, kCrosextra}, "Caladea"},
      {"Cambria", {kUrw, kDejaVu}, "Nimbus Roman"},
      {"BookmanOldStyle", {kUrw, kLiberation}, "URW Bookman"},
      {"Century Schoolbook", {kTeXGyre, kLiberation}, "TeX Gyre Schola"},
      {"PalatinoLinotype-Roman", {kTeXGyre, kDejaVu}, "TeX Gyre Pagella"},
      {"BookAntiqua", {kTeXGyre, kDejaVu}, "TeX Gyre Pagella"},
      {"Garamond", {kTeXGyre, kDejaVu}, "TeX Gyre Pagella"},
      {"CourierNewPSMT", {kTeXGyre, kDejaVu}, "TeX Gyre Cursor"},
      {"CourierNewPSMT", {kDejaVu}, "DejaVu Sans Mono"},
      {"CenturyGothic-Bold", {kTeXGyre, kLiberation}, "TeX Gyre Adventor"},
      {"Verdana", {"Open Sans", kLiberation, kDejaVu}, "DejaVu Sans"},
      {"Arimo-Bold", {kUrw, kDejaVu}, "Nimbus Sans"},
      {"Cousine", {kUrw, kLiberation}, "Liberation Mono"},
      {"NimbusSanL-BoldItal", {kTeXGyre}, "TeX Gyre Heros"},
      {"NimbusRomNo9L-Medi", {kUrw}, "Nimbus Roman"},
      {"StandardSymL", {kUrw}, "Standard Symbols PS"},
      {"SymbolMT", {kUrw}, "Standard Symbols PS"},
      {"Symbola", {kUrw}, ""},
      {"CMTT10", {kUrw}, "Nimbus Mono PS"},
      {"CMSSBX10", {kLiberation, "Latin Modern Sans"}, "Latin Modern Sans"},
      {"SFRM1095", {kLiberation, "Latin Modern Roman"}, "Latin Modern Roman"},
      {"CMR10", {kLiberation, "CMU Serif"}, "CMU Serif"},
      {"CMUTypewriter-Regular", {kUrw}, "Nimbus Mono PS"},
      {"AdobeGaramondPro-Regular", {kUrw}, "P052"},
      {"ITCFranklinGothicStd-Book", {kUrw}, "Nimbus Sans"},
      {"TwentiethCentury", {kUrw}, "URW Gothic"},
      {"Sometimes", {kUrw}, ""},
      {"ITC Symbol", {kUrw}, "Nimbus Sans"},
      {"RobotoMono-Regular", {kUrw, kDejaVu}, "DejaVu Sans Mono"},
      {"SampleSans", {kUrw, kDejaVu}, "Nimbus Sans"},
      {"Sample", {kUrw}, ""},
  };
  // The missing name is printed, as the two results alone don't tell which row failed.
  for (const auto& [missing, installed, standIn] : cases)
    EXPECT_EQ(StandInFor(missing, installed), standIn) << missing;
}

}  // namespace
}  // namespace kerjet
