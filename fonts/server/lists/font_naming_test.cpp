/*
 * Checks how listed names are derived and how the members of a group are ordered. The first test
 * feeds records to `SetFontNames` and compares family, style and full name as one string; the
 * second sets style names and classes by hand on two fonts and compares these.
 */
#include "font_naming.h"

#include <gtest/gtest.h>

#include <string>

#include "font_groups.h"

namespace kerjet {
namespace {

TEST(FontNaming, DerivesWhatTheFileLeavesOut) {
  const struct {
    const char *name, *family, *full, *listed;
    Technology technology = Technology::Type1;
  } cases[] = {
      {"S-BI", "Sample", "Sample Bold Italic", "Sample|Bold Italic|Sample Bold Italic"},
      {"S", "Old Face Text", "Old Face Semi-Bold", "Old Face Text|Semi Bold|Old Face Semi-Bold"},
      {"S", "Sample", "Other", "Sample|Other|Other"},
      {"Sample-Black", "Sample", "Other", "Sample|Black|Other"},
      {"S", "Newest Gothic", "New Heavy Wide", "Newest Gothic|Heavy Wide|New Heavy Wide"},
      {"Sample-Thin", "Sample", "", "Sample|Thin|"},
      {"Kai-W3", "Kai", "Kai-W3", "Kai|W3|Kai-W3", Technology::CID},
      {"KaiLight", "KaiLight", "KaiLight", "Kai|Light|KaiLight", Technology::CID},
      {"Maru-Bold", "RF", "x", "Maru|Bold|Maru-Bold"},
      {"DutchBT-Roman", "Dutch", "Dutch", "Dutch BT|Roman|Dutch BT Roman"},
  };
  for (const auto& test : cases) {
    FontRecord record;
    // `SetFontNames` depends on the technology: as Type 1, "KaiLight" would stay the family and
    // leave no style.
    record.technology = test.technology;
    KJFontDict font(nullptr, &record);
    FontNameRecord names;
    names.fontName = test.name;
    names.familyName = test.family;
    names.fullName = test.full;
    SetFontNames(font, names);
    EXPECT_EQ(std::string(font.familyName.view()) + '|' + font.styleName.c_str() + '|' +
                  font.fullName.c_str(),
              test.listed);
    // The records have no native names, so the native style must be a copy.
    EXPECT_EQ(font.styleNameNative, font.styleName);
  }
}

TEST(FontNaming, MembersGoByClassesThenByStyleWithItsNumbers) {
  KJFontDict a(nullptr, nullptr), b(nullptr, nullptr);
  const char* const ascending[] = {"W", "W2", "W9", "W10", "W10 Italic", "W100", "X"};
  for (size_t i = 0; i < std::size(ascending); ++i) {
    // Each pair is tried both ways round, and each name against itself. "W9" before "W10" would
    // fail if digits were compared as text.
    for (size_t k = 0; k < std::size(ascending); ++k) {
      a.styleName = InternString(ascending[i]);
      b.styleName = InternString(ascending[k]);
      EXPECT_EQ(CompareFamilyMembers(a, b) <=> 0, i <=> k) << ascending[i] << ", " << ascending[k];
    }
  }
  // Both styles are "X" after the loops, so the weight decides.
  a.weight = 700;
  b.weight = 400;
  EXPECT_GT(CompareFamilyMembers(a, b), 0);
  // `a` is still the bolder one, so this holds only if width counts before weight.
  a.width = 3;
  EXPECT_LT(CompareFamilyMembers(a, b), 0);
}

}  // namespace
}  // namespace kerjet
