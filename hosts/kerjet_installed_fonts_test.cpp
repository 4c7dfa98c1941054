// Two rules, tried on whatever fonts the machine has: a font comes back from its own menu name, and
// a stand-in can show the script that was asked for.
#include <map>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "glyph_runs.h"
#include "test_font_engine.h"

namespace {

class InstalledFonts : public FontEngine {
 protected:
  void SetUp() override { ASSERT_TRUE(Start(KJFlagSharedFolder)); }

  // The fonts of all groups, each once.
  std::set<KJFontDict*> Listed() const {
    std::set<KJFontDict*> fonts;
    // The walk ends at the first index without a group. A font that stands in several groups is
    // kept once, as the set goes by pointer.
    for (int i = 0; KJFontGroup* group = KJGetIndexedFontGroup(context, "familyname", i); ++i) {
      for (int k = 0; k < KJGetNumFontsInGroup(context, group); ++k)
        fonts.insert(KJGetIndexedFont(context, group, k));
    }
    return fonts;
  }

  static bool Shows(KJFontDict* font, const char* letter) {
    return font && GlyphsOfText(font, letter).at(0).glyph != 0;
  }
};

TEST_F(InstalledFonts, ComeBackFromTheirOwnMenuNames) {
  constexpr int32_t kSemiBold = 600;
  struct Entry {
    std::set<std::string> fonts;
    int32_t script;
  };
  for (int32_t platform : {KJPlatformWindows, KJPlatformMacintosh, KJPlatformAny}) {
    std::map<std::tuple<std::string, bool, bool>, Entry> menu;
    for (KJFontDict* font : Listed()) {
      const int32_t script = ValueOf(font, "writingscript").value_or(KJScriptRoman);
      char name[256];
      // Goes in as the room and comes back as the length of the name.
      size_t length = sizeof name - 1;
      if (KJGetMenuName(font, name, &length, platform, script, 0) != KJStatusOk) continue;
      // A font that doesn't state its weight counts as 0 and so as not bold; 600 itself is bold.
      const bool bold = ValueOf(font, "weightclass").value_or(0) >= kSemiBold;
      const bool italic = ValueOf(font, "angleclass").value_or(0) > 0;
      Entry& entry = menu[{std::string(name, length), bold, italic}];
      entry.fonts.insert(NameOf(font));
      entry.script = script;
    }
    EXPECT_FALSE(menu.empty());
    for (const auto& [key, entry] : menu) {
      const auto& [name, bold, italic] = key;
      // Fonts of one menu name and one style can't be told apart by a request, so no single answer
      // can be expected of them.
      if (entry.fonts.size() > 1) continue;
      const KJStyleRequest style = {bold, italic};
      // The zeros end the string whatever length is written. The status isn't looked at, since a
      // lookup that writes nothing leaves an empty name, which the comparison reports.
      char found[256] = {};
      size_t menuLength = name.size(), length = sizeof found - 1;
      KJGetPSNameFromMenuName(context, name.c_str(), &menuLength, &style, found, &length, platform,
                              entry.script, false);
      EXPECT_EQ(found, *entry.fonts.begin()) << name << ", platform " << platform;
    }
  }
}

// The bold of a light family has the menu name of the plain one.
TEST_F(InstalledFonts, MenuFamiliesHaveTheStylesOfTheirTypeface) {
  const KJStyleRequest style = {.bold = true, .italic = false};
  const std::string family = "DejaVu Sans Light";
  const size_t familyLength = family.size();
  char name[64];
  size_t length = sizeof name;
  EXPECT_EQ(KJGetPSNameFromMenuName(context, family.c_str(), &familyLength, &style, name, &length,
                                    KJPlatformWindows, KJScriptRoman, false),
            KJStatusOk);
  EXPECT_EQ(std::string(name, length), "DejaVuSans-Bold");
}

TEST_F(InstalledFonts, AreKernedByTheMetricsFilesBesideThem) {
  KJFontInst* instance = KJCreateFontInstance(Find("C059-Roman"), nullptr, nullptr, nullptr, 0);
  ASSERT_TRUE(instance);
  // One code a glyph: A and V lean into each other, so the adjustment between them has to be
  // negative.
  const uint8_t text[] = "AV";
  const uint32_t glyphs[] = {KJGet1GlyphID(instance, text, 1, nullptr),
                             KJGet1GlyphID(instance, text + 1, 1, nullptr)};
  KJFixed adjustment = 0;
  EXPECT_EQ(KJGet1Kern(instance, glyphs, 2, &adjustment, nullptr), 1);
  EXPECT_LT(adjustment, 0);
  KJDeleteFontInstance(instance);
}

TEST_F(InstalledFonts, AStandInHasLettersOfTheScript) {
  const struct {
    int32_t script;
    const char* letter;
  } cases[] = {{KJScriptRoman, "a"},
               {KJScriptJapanese, "の"},
               {KJScriptTraditionalChinese, "這"},
               {KJScriptKorean, "한"},
               {KJScriptArabic, "ش"},
               {KJScriptHebrew, "ש"},
               {KJScriptGreek, "λ"},
               {KJScriptCyrillic, "д"},
               {KJScriptDevanagari, "म"},
               {KJScriptThai, "ท"},
               {KJScriptSimplifiedChinese, "这"}};
  for (const auto& [script, letter] : cases) {
    SCOPED_TRACE(letter);
    KJSearchParam param = {KJTechnologyAny, script, KJTechnologyType1, nullptr, nullptr,
                           nullptr,         nullptr};
    // A name made up from the script's number, so that the search can't go by the name and has to
    // use the script.
    const std::string name = "Missing" + std::to_string(script);
    KJFontDict* font = KJFindOrFauxFont(context, name.c_str(), nullptr, &param, nullptr);
    ASSERT_TRUE(font);
    if (Shows(font, letter)) continue;
    for (KJFontDict* other : Listed()) {
      EXPECT_FALSE(Shows(other, letter)) << NameOf(font) << " instead of " << NameOf(other);
    }
  }
}

}  // namespace
