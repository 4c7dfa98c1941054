/*
 * Loads one font file three times under different or equal PostScript names and checks which of
 * the fonts the groups accept.
 */
#include "font_groups.h"

#include <gtest/gtest.h>

#include "font_naming.h"
#include "test_fonts.h"

namespace kerjet {
namespace {

struct FontGroups : TestFonts {
  ~FontGroups() override { FreeFontGroups(); }
};

TEST_F(FontGroups, LeaveOutOnlyAnotherFontOfTheSameName) {
  // The third is refused because the first, of the same technology, is still listed.
  for (const auto& [name, isListed] :
       {std::pair{"Sample-Bold", true}, {"Claimant-Bold", true}, {"Sample-Bold", false}}) {
    FontNameRecord names;
    KJFontDict& font = Load("truetype.ttf", 0, &names);
    names.fontName = name;
    SetFontNames(font, names);
    EXPECT_EQ(AddToFontGroups(font), isListed) << name;
  }
}

}  // namespace
}  // namespace kerjet
