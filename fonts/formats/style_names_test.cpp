#include "style_names.h"

#include <gtest/gtest.h>

namespace kerjet {
namespace {

TEST(StyleNames, FamilyAndStyleAreDerived) {
  const struct {
    const char *postScript, *statedFamily, *full, *family, *style;
  } cases[] = {
      {"Sample-BoldIt", "", "", "Sample", "Bold Italic"},
      {"FooSansPS-BoldItalicMT", "", "", "Foo Sans PSMT", "Bold Italic"},
      {"SampleSemiBold", "", "", "Sample", "Semibold"},
      {"SampleLTStd", "", "Sample LT Standard", "Sample LT Standard", "Regular"},
      {"SampleCyr-Bold", "", "", "Sample", "Cyrillic Bold"},
      {"SampleAlt-Bold", "", "", "Sample", "Bold Alt"},
      {"Sample55-Reg", "", "", "Sample 55", "Regular"},
      {"Sample-FontBold", "", "", "Sample", "Regular"},
      {"Sample-RomanOsF", "", "", "Sample", "OsF"},
      {"Sample-SwashCnObl", "", "", "Sample", "Condensed Oblique Swash"},
      {"Galliard-Roman", "", "", "ITC Galliard", "Roman"},
      {"Galliard-Thin", "", "", "Galliard", "Thin"},
      {"Sample-Bold", "Sample Bold", "Sample Bold", "Sample Bold", "Regular"},
      {"X", "Sample Sans", "Sample Sans Bold-Italic", "Sample Sans", "Bold Italic"},
      {"X", "Sample Sans Pro", "Sample Sans Light", "Sample Sans Pro", "Light"},
      {"X", "SampleSans", "Sample Sans Light", "SampleSans", "Light"},
  };
  for (const auto& c : cases) {
    String family = c.statedFamily, style;
    DeriveFamilyAndStyle({c.postScript, "", c.full}, family, style, false);
    EXPECT_EQ(family, c.family) << c.postScript;
    EXPECT_EQ(style, c.style) << c.postScript;
  }
}

TEST(StyleNames, StylesAreClassified) {
  EXPECT_EQ(ClassifyStyleName(""), (StyleClasses{400, 5, false}));
  EXPECT_EQ(ClassifyStyleName("Black Oblique"), (StyleClasses{900, 5, true}));
  EXPECT_EQ(ClassifyStyleName("SemiBold Condensed"), (StyleClasses{600, 3, false}));
  EXPECT_EQ(ClassifyStyleName("Extra Bold Semi Condensed"), (StyleClasses{800, 4, false}));
}

}  // namespace
}  // namespace kerjet
