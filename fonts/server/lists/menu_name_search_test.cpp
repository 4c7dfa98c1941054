#include "menu_name_search.h"

#include <gtest/gtest.h>

#include "font_naming.h"
#include "test_fonts.h"

namespace kerjet {
namespace {

class MenuNames : public TestFonts {
 protected:
  KJFontDict& Listed(const char* file) {
    FontNameRecord names;
    KJFontDict& font = Load(file, 0, &names);
    SetFontNames(font, names);
    return font;
  }
};

TEST_F(MenuNames, FindFontsByNameAndStyle) {
  KJFontDict& regular = Listed("truetype.ttf");
  KJFontDict& boldItalic = Listed("type1.pfb");
  FontRecord metrics;
  metrics.technology = Technology::PFM;
  metrics.outlinePath = Path("type1.pfm");
  AttachMetricsFile(boldItalic.fontRecord, metrics);

  const std::pair<MenuQuery, KJFontDict*> cases[] = {
      {{"Test TrueType", {}, KJPlatformWindows, KJScriptRoman}, &regular},
      {{"test truetype", {}, KJPlatformWindows, KJScriptRoman}, nullptr},
      {{"test truetype", {}, KJPlatformWindows, KJScriptRoman, true}, &regular},
      {{"test truetype"}, &regular},
      {{"Test TrueType", {true, false}}, nullptr},
      {{"Test TrueType", {}, KJPlatformWindows, KJScriptKorean}, nullptr},
      {{"Test Face", {true, true}, KJPlatformWindows, KJScriptRoman}, &boldItalic},
      {{"Test Face", {}, KJPlatformWindows, KJScriptRoman}, nullptr},
  };
  for (const auto& [query, font] : cases) {
    EXPECT_EQ(FindFontByMenuName(regular.context, query), font) << query.name;
  }
  regular.findOrFauxStatus = FontStatus::Substitute;
  EXPECT_EQ(FindFontByMenuName(regular.context, {"Test TrueType"}), nullptr);
}

TEST_F(MenuNames, OfAFamilyTheFaceCalledSoWinsThenTheNearestWeight) {
  const struct {
    const char* style;
    uint16_t weight;
  } faces[] = {{"Medium", 450}, {"Regular", 300}, {"Thin", 100}, {"Black", 900}, {"Heavy", 650}};
  KJFontContext* context = nullptr;
  for (const auto& [style, weight] : faces) {
    KJFontDict& font = Listed("truetype.ttf");
    font.styleName = InternString(style);
    font.weight = weight;
    context = font.context;
  }
  const auto find = [&](KJBool bold) {
    return FindFontByMenuName(context, {"Test TrueType", {bold, false}})->styleName.view();
  };
  EXPECT_EQ(find(false), "Regular");
  EXPECT_EQ(find(true), "Heavy");
}

TEST_F(MenuNames, TheSearchByMenuRecordTakesOnlyCffFontsOfTheStyle) {
  KJFontContext* context = Listed("opentype.otf").context;
  Listed("truetype.ttf");
  const auto find = [&](const MenuQuery& query) {
    return FindNameByMenuRecord(context, Technology::Any, query).view();
  };
  EXPECT_EQ(find({"Test OpenType", {true, false}}), "TestOpenType");
  EXPECT_EQ(find({"Test OpenType"}), "");
  EXPECT_EQ(find({"Test TrueType"}), "");
}

TEST_F(MenuNames, AShortBufferLearnsTheLength) {
  KJFontContext* context = Listed("truetype.ttf").context;
  char name[13] = "", style[4] = "";
  KJFontNamesRequest request{};
  request.postScriptName = {name, 12};
  request.styleName = {style, 3};
  EXPECT_EQ(FontNamesFromMenuName(context, {"Test TrueType"}, request), Status::TooSmall);
  EXPECT_STREQ(name, "TestTrueType");
  EXPECT_STREQ(style, "");
  EXPECT_EQ(request.styleName.length, 7u);
  EXPECT_EQ(FontNamesFromMenuName(context, {"None"}, request), Status::BadFont);
}

}  // namespace
}  // namespace kerjet
