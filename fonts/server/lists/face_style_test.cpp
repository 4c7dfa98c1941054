/*
 * Checks how styles are read from PostScript names, against a table of expected values, and how
 * candidates are ranked by design size and by style.
 */
#include "face_style.h"

#include <gtest/gtest.h>

namespace kerjet {
namespace {

TEST(FaceStyles, AreToldByTheWordsOfAPostScriptName) {
  const struct {
    const char* name;
    // Empty braces expect the default style, which is also the answer for an empty name.
    FaceStyle style;
  } cases[] = {
      {"Sample", {}},
      {"Sample-Regular", {}},
      {"Sample-BoldItalicMT", {700, 5, true}},
      {"Sample,BoldItalic", {700, 5, true}},
      {"Sample-SemiboldIt", {600, 5, true}},
      {"Sample-LightObl", {300, 5, true}},
      {"SampleStd-BdCn", {700, 3, false}},
      {"Sample-Narrow-Bold", {700, 4, false}},
      {"SampleNarrow,Italic", {400, 4, true}},
      {"SampleLight-Italic", {300, 5, true}},
      {"Sample-Black", {900, 5, false}},
      {"Blackletter-Regular", {}},
      {"DFKaiShu-SB-Estd-BF", {}},
      {"DFKaiShu-SB-Estd-BF,Bold", {700, 5, false}},
      {"SampleGothic-W7", {700, 5, false}},
      {"SampleGothic-W5,Bold", {700, 5, false}},
      {"Sample-Light,Bold", {700, 5, false}},
      {"Sample-LightCn,Italic", {300, 3, true}},
      {"Sample Fett", {700, 5, false}},
      {"Sample,Gras Italique", {700, 5, true}},
      {"Sample-FettKursiv", {700, 5, true}},
      {"Sample Полужирный Курсив", {700, 5, true}},
      {"SampleLTStd-MdCnO", {500, 3, true}},
      {"SamplePro-BoldIta", {700, 5, true}},
      {"LinSampleO", {}},
      {"SampleMincho-W3-90ms-RKSJ-H", {}},
      {"CMBXTI10", {700, 5, true}},
      {"CMTT10", {}},
      {"NimbusRomNo9L-MediItal", {700, 5, true}},
      {"NimbusMonL-BoldObli", {700, 5, true}},
      {"", {}},
  };
  for (const auto& [name, style] : cases) {
    // Several names guard against false matches: "Blackletter" must not be black, DFKai's "-SB"
    // not semibold, and a final O means oblique in "MdCnO" but not in "LinSampleO".
    const FaceStyle told = StyleOfPSName(name);
    // The fields are printed one by one, so that a failure shows what was read.
    EXPECT_TRUE(told == style) << name << ": " << told.weight << ", " << told.width << ", "
                               << told.italic;
  }
}

TEST(FaceStyles, BetweenTwoDesignSizesTheLargerIsNearer) {
  const int32_t usual = DesignSizeOf("Sample");
  // The distances from 10 are 0, 3, 4 and 7.
  const char* const byDistance[] = {"Sample10-Regular", "Sample12-Regular", "Sample08-Regular",
                                    "Sample14-Regular"};
  // Comparing neighbours is enough: with a strict order between each pair, the whole list is in
  // order.
  for (size_t i = 1; i < std::size(byDistance); ++i)
    EXPECT_LT(DesignSizeDistance(usual, byDistance[i - 1]),
              DesignSizeDistance(usual, byDistance[i]))
        << byDistance[i];
}

TEST(FaceStyles, TheNearestIsOfTheSameBoldnessThenSlantThenWidth) {
  const FaceStyle wanted = {700, 3, true};
  // The distances are 0, 199, 200, 350, 2000 and 3600: a change of width side costs less than a
  // change of slant, and that less than a change of boldness.
  const FaceStyle byDistance[] = {wanted,         {800, 3, true},  {600, 3, true},
                                  {700, 5, true}, {700, 3, false}, {400, 3, true}};
  for (size_t i = 1; i < std::size(byDistance); ++i) {
    EXPECT_LT(StyleDistance(wanted, byDistance[i - 1]), StyleDistance(wanted, byDistance[i])) << i;
  }
}

}  // namespace
}  // namespace kerjet
