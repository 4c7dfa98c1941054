// The fonts of a document: each name, in whatever style, script and order it is asked for, gives the
// installed font that has it, and a missing one its stand-in, also while fonts come and go.
#include <algorithm>
#include <array>
#include <numeric>
#include <vector>

#include "test_font_engine.h"
#include "test_memory_stream.h"

namespace {

// A plain request, with both false, isn't the same as none: Ask turns an empty optional into a
// null pointer, which leaves the style to the name.
struct Style {
  bool bold = false, italic = false;
};

// The tests put font files in place, start the engine and compare the name of the font that
// answers. Files meant for the start have to be written before Start. A later change needs
// NoticeChanges or AddFolder.
class FontNames : public FontEngine {
 protected:
  const Path urw = "/usr/share/fonts/opentype/urw-base35", dejaVu = kDejaVuFolder;

  void SetUp() override { UseOwnInstalledFonts(); }

  // The style is the part of the file name after the hyphen, so "NimbusSans" and "Bold" give
  // NimbusSans-Bold.otf. Families that call their faces otherwise pass their own list, as
  // URWGothic does with Book and Demi.
  void InstallFamily(const std::string& family, const std::vector<const char*>& styles = {
                                                    "Regular", "Bold", "Italic", "BoldItalic"}) {
    for (const char* style : styles) Install(urw / (family + "-" + style + ".otf"));
  }

  // The file's bytes with another name, which is as long.
  std::string Renamed(const char* file, const std::string& from, const std::string& to) const {
    // Font files hold names in one-byte characters or in big-endian UTF-16, so the wide spelling
    // has a zero byte before each letter: "De" becomes 00 44 00 65. This holds for ASCII names. An
    // absolute path in file replaces the folder, as the operator of std::filesystem::path does.
    std::string bytes = machine.Read(dejaVu / file), wideFrom, wideTo;
    for (char c : from) (wideFrom += '\0') += c;
    for (char c : to) (wideTo += '\0') += c;
    // The search goes on behind each replacement, so text just written isn't searched again. Equal
    // lengths keep the offsets in the file's tables right. A name with a space leaves the one
    // without it alone: replacing "DejaVu Sans" doesn't touch "DejaVuSans", and several tests
    // recognise a file by the name that stayed.
    for (const auto& [old, name] : {std::pair(from, to), std::pair(wideFrom, wideTo)})
      for (size_t at = 0; (at = bytes.find(old, at)) != bytes.npos; at += name.size())
        bytes.replace(at, name.size(), name);
    return bytes;
  }

  // Font files store the highest byte first, so 00 01 80 00 gives 0x18000. Without the cast to
  // uint8_t a byte from 0x80 up could be negative as a char and would set all the higher bits. The
  // four bytes must lie within the file.
  static uint32_t NumberIn(const std::string& file, size_t place) {
    uint32_t number = 0;
    for (size_t i = 0; i < 4; ++i) number = number << 8 | uint8_t(file[place + i]);
    return number;
  }

  // The file with another 32-bit number at that place of a table.
  std::string WithNumber(std::string file, const char* table, size_t place, uint32_t number) const {
    // An entry of the table directory is the tag, a checksum, the offset and the length, four
    // bytes each, so the offset is 8 bytes after the tag. The first place of the tag counts, which
    // is in the directory at the front. The file must have the table.
    const size_t offset = NumberIn(file, file.find(table) + 8);
    // The shifts are 24, 16, 8 and 0, so the highest byte goes first, as NumberIn reads it. The
    // checksum in the directory stays that of the old number.
    for (int i = 0; i < 4; ++i) file[offset + place + i] = char(number >> (24 - 8 * i));
    return file;
  }

  // Adds to the settings by which fontconfig chooses among the installed fonts.
  void AddSettings(std::string_view settings) const {
    const Path path = machine.Folder() / "fonts.conf";
    std::string all = machine.Read(path);
    // The new rules go inside the root element, behind those already there. The settings file must
    // exist and have its closing tag, for insert throws when find gives npos.
    all.insert(all.find("</fontconfig>"), settings);
    machine.Write(path, all);
  }

  // The font in which text would be shown.
  std::string Ask(const std::string& name, std::optional<Style> style = {},
                  int32_t script = KJScriptAny) const {
    const KJStyleRequest beside = {style && style->bold, style && style->italic};
    // The braces set the members that aren't assigned below to zero or null, so they ask for
    // nothing.
    KJSearchParam param{};
    param.technology = param.altTechnology = KJTechnologyAny;
    param.script = script;
    // With a null style a name such as "Nimbus Sans Bold Italic" decides alone, while a pointer to
    // two false members asks for the plain face.
    param.style = style ? &beside : nullptr;
    KJFontDict* const font = KJFindOrFauxFont(context, name.c_str(), nullptr, &param, nullptr);
    KJFontDict* const shadow = KJGetShadowFont(font);
    return NameOf(shadow ? shadow : font);
  }
};

TEST_F(FontNames, OfAnyKindAndInAnyOrderGiveTheirFace) {
  InstallFamily("NimbusSans");
  InstallFamily("NimbusRoman");
  // This family has no face called Regular or Bold, so the request for a bold one must find Demi
  // by its weight.
  InstallFamily("URWGothic", {"Book", "Demi"});
  Install("/usr/share/fonts/truetype/wqy/wqy-microhei.ttc");
  for (const char* file : {"DejaVuSans.ttf", "DejaVuSans-Bold.ttf", "DejaVuSansMono.ttf"})
    Install(dejaVu / file);
  ASSERT_TRUE(Start(0));
  // The last member is the expected name of the font, and the first three are the arguments of
  // Ask.
  struct Request {
    const char* name;
    std::optional<Style> style;
    int32_t script;
    const char* face;
  };
  constexpr Style kPlain, kBold = {true, false}, kItalic = {false, true};
  // A style in the name outweighs a plain request, so "NimbusSans-Bold" stays bold with kPlain,
  // but a bold request outweighs "Regular" in the name. The script can outweigh the name:
  // DejaVuSans asked for Japanese gives WenQuanYiMicroHei.
  std::vector<Request> requests = {
      {"Nimbus Sans", {}, KJScriptAny, "NimbusSans-Regular"},
      {"Nimbus Sans", kBold, KJScriptAny, "NimbusSans-Bold"},
      {"Nimbus Sans", kItalic, KJScriptRoman, "NimbusSans-Italic"},
      {"nimbus sans", kPlain, KJScriptAny, "NimbusSans-Regular"},
      {"Nimbus Sans Bold Italic", {}, KJScriptAny, "NimbusSans-BoldItalic"},
      {"NimbusSans,Bold", {}, KJScriptAny, "NimbusSans-Bold"},
      {"NimbusSans-Bold", kPlain, KJScriptAny, "NimbusSans-Bold"},
      {"NimbusSans-Regular", kBold, KJScriptAny, "NimbusSans-Bold"},
      {"URW Gothic", kBold, KJScriptAny, "URWGothic-Demi"},
      // The plain face has the family's name.
      {"DejaVuSans", kBold, KJScriptAny, "DejaVuSans-Bold"},
      {"DejaVuSans", {}, KJScriptAny, "DejaVuSans"},
      {"DejaVu Sans", {}, KJScriptGreek, "DejaVuSans"},
      {"DejaVuSans", {}, KJScriptCyrillic, "DejaVuSans"},
      {"DejaVuSans", {}, KJScriptJapanese, "WenQuanYiMicroHei"},
      // A family without such a face, and one that isn't a style of another.
      {"DejaVu Sans Mono", kBold, KJScriptAny, "DejaVuSansMono"},
      {"Nimbus Sans Mono", {}, KJScriptAny, "DejaVuSansMono"},
      {"文泉驿微米黑", kBold, KJScriptAny, "WenQuanYiMicroHei"},
      {"文泉驛等寬微米黑", {}, KJScriptSimplifiedChinese, "WenQuanYiMicroHeiMono"},
      // Missing ones whose names tell the script.
      {"דוד", {}, KJScriptAny, "DejaVuSans"},
      {"AR PL UMing CN", {}, KJScriptAny, "WenQuanYiMicroHei"},
      // Missing ones.
      {"Arial", {}, KJScriptAny, "NimbusSans-Regular"},
      {"Arial", kBold, KJScriptAny, "NimbusSans-Bold"},
      {"Arial", {}, KJScriptGreek, "NimbusSans-Regular"},
      {"Arial", {}, KJScriptHebrew, "DejaVuSans"},
      {"Arial", {}, KJScriptJapanese, "WenQuanYiMicroHei"},
      {"Swis721 BT", {}, KJScriptAny, "NimbusSans-Regular"},
      {"Times New Roman", kItalic, KJScriptEastEuropeanRoman, "NimbusRoman-Italic"}};
  // The second round asks the same in reverse order, so an answer that depended on what the
  // context had found before would differ in one of the rounds.
  for (int round = 0; round < 2; ++round) {
    for (const auto& [name, style, script, face] : requests)
      EXPECT_EQ(Ask(name, style, script), face) << name << ", script " << script;
    std::ranges::reverse(requests);
    // The new context is made and stored before the old one is deleted, so the member doesn't
    // point to a deleted context, and the next round starts without earlier answers.
    KJDeleteFontContext(std::exchange(context, KJCreateFontContext()));
  }
}

TEST_F(FontNames, AnInstalledStyleNeedsNoStandIn) {
  InstallFamily("NimbusSans");
  InstallFamily("NimbusSansNarrow", {"Regular", "Bold", "Oblique"});
  Install("collection.ttc");
  ASSERT_TRUE(Start(0));
  for (const char* name :
       {"Nimbus Sans Narrow,Bold", "Nimbus Sans Narrow Oblique", "Test Member,Two"}) {
    // There is no search parameter at all here, so the style after the comma or at the end of the
    // name is the only hint.
    KJFontDict* const font = KJFindOrFauxFont(context, name, nullptr, nullptr, nullptr);
    EXPECT_EQ(KJGetFindOrFauxFontStatus(font), kjFontGenuine) << name;
  }
}

TEST_F(FontNames, MissingFamiliesKeepTheirStylesApart) {
  InstallFamily("NimbusSans");
  ASSERT_TRUE(Start(0));
  // The index is made of two bits, 1 for bold and 2 for italic: 3 is bold italic. The expressions
  // style % 2 == 1 and style > 1 below take it apart again.
  constexpr const char* kFaces[] = {"NimbusSans-Regular", "NimbusSans-Bold", "NimbusSans-Italic",
                                    "NimbusSans-BoldItalic"};
  std::vector<int> order(4);
  // The permutations must start from the sorted order, since next_permutation reports false once
  // it wraps round to it. From 0, 1, 2, 3 the loop goes through all 24 orders.
  std::iota(order.begin(), order.end(), 0);
  do {
    for (int style : order)
      EXPECT_EQ(Ask("Calibri", Style{style % 2 == 1, style > 1}), kFaces[style]);
    for (int style : order)
      EXPECT_EQ(Ask("Calibri", Style{style % 2 == 1, style > 1}), kFaces[style]);
    KJDeleteFontContext(std::exchange(context, KJCreateFontContext()));
  } while (std::ranges::next_permutation(order).found);

  // PDF files tell the style by the look of the font.
  KJFauxInfo info{};
  // The style request is null here, so the flags in info are the only source of the style. The
  // parameter keeps a pointer to info, and thus a change of the flags below counts for the next
  // search.
  KJSearchParam param = {KJTechnologyAny, KJScriptAny, KJTechnologyAny, nullptr,
                         &info,           nullptr,     nullptr};
  for (uint32_t flags : {uint32_t(KJFauxBold), 0u}) {
    info.flags = flags;
    KJFontDict* const font = KJFindOrFauxFont(context, "Calibri", nullptr, &param, nullptr);
    EXPECT_EQ(NameOf(KJGetShadowFont(font)), kFaces[flags ? 1 : 0]);
    EXPECT_EQ(NameOf(font), flags ? "Calibri,Bold" : "Calibri");
  }
}

TEST_F(FontNames, ADocumentsOwnFontGoesBeforeTheInstalledFamily) {
  for (const char* file : {"DejaVuSans.ttf", "DejaVuSans-Bold.ttf"}) Install(dejaVu / file);
  ASSERT_TRUE(Start(0));
  MemoryStream file(machine.Read(dejaVu / "DejaVuSans.ttf"));
  KJFontDict* const embedded = KJNewFont(context, &file, 0);
  ASSERT_TRUE(embedded);
  KJStyleRequest style = {false, false};
  KJSearchParam param = {KJTechnologyAny, KJScriptRoman, KJTechnologyAny, nullptr,
                         nullptr,         &style,        nullptr};
  // The embedded and the installed font have the same name, so comparing names would prove
  // nothing. The handle tells which of the two was found.
  EXPECT_EQ(KJFindOrFauxFont(context, "DejaVuSans", nullptr, &param, nullptr), embedded);
  // The parameter points to style, so this alters the next searches. The embedded font is plain,
  // and the installed bold face now fits better.
  style.bold = true;
  EXPECT_EQ(NameOf(KJFindOrFauxFont(context, "DejaVuSans", nullptr, &param, nullptr)),
            "DejaVuSans-Bold");

  // A subset goes before the bold face of its family.
  MemoryStream tagged(Renamed("DejaVuSans.ttf", "DejaVuSans", "ABCDEF+Dej"));
  // Six capitals and a plus sign mark a subset in PDF files. The new name has ten characters, as
  // many as "DejaVuSans". The request is still bold here.
  KJFontDict* const ofDocument = KJNewFont(context, &tagged, 0);
  EXPECT_EQ(KJFindOrFauxFont(context, "ABCDEF+Dej", nullptr, &param, nullptr), ofDocument);

  // A subset may lack whatever letter the engine looks for.
  MemoryStream subset(machine.Read(TEST_FONTS_FOLDER "/truetype.ttf"));
  ASSERT_TRUE(KJNewFont(context, &subset, 0));
  EXPECT_EQ(Ask("TestTrueType", {}, KJScriptCyrillic), "TestTrueType");
}

TEST_F(FontNames, NoStyleIsWorthMissingLetters) {
  Install(dejaVu / "DejaVuSans.ttf");
  // The bold serif font joins the family DejaVu Sans by its spaced name, which a blank fills up to
  // the old length. Its name without spaces stays DejaVuSerif-Bold, and by that the expectations
  // know it.
  machine.Write(Fonts() / "bold.ttf",
                Renamed("DejaVuSerif-Bold.ttf", "DejaVu Serif", "DejaVu Sans "));
  ASSERT_TRUE(Start(0));
  // Both fonts can serve when no script is asked for, and the weight decides. For Hebrew the plain
  // font with the letters goes before the bold one.
  EXPECT_EQ(Ask("Sample", Style{true, false}), "DejaVuSerif-Bold");
  EXPECT_EQ(Ask("Sample", Style{true, false}, KJScriptHebrew), "DejaVuSans");
}

// Linux Libertine's bold italic is its only face without Cyrillic letters.
TEST_F(FontNames, WhereABoldFaceLacksLettersTheSemiboldOfItsFamilyServes) {
  const Path libertine = "/usr/share/fonts/opentype/linux-libertine";
  // The fonts come from a package that a machine may lack. The macro leaves the test here, before
  // anything is installed.
  if (!std::filesystem::exists(libertine)) GTEST_SKIP() << "needs fonts-linuxlibertine";
  for (const char* file : {"LinLibertine_R.otf", "LinLibertine_RBI.otf", "LinLibertine_RZI.otf"})
    Install(libertine / file);
  // Another family with a bold italic face is there as a temptation: the answer must stay within
  // Linux Libertine, although its weight is a little lighter.
  InstallFamily("NimbusRoman");
  ASSERT_TRUE(Start(0));
  // The same face is asked for once by family and style and once by its PostScript name.
  for (const char* name : {"Linux Libertine O,BoldItalic", "LinLibertineOBI"})
    EXPECT_EQ(Ask(name, {}, KJScriptCyrillic), "LinLibertineOZI") << name;
}

// DejaVu Sans Mono has the Persian letters, DejaVu Sans also most of the Urdu and the Vietnamese
// ones.
TEST_F(FontNames, TheFontWithMostLettersServesAScript) {
  InstallFamily("NimbusSans");
  for (const char* file : {"DejaVuSans.ttf", "DejaVuSans-Bold.ttf", "DejaVuSansMono.ttf",
                           "DejaVuSansMono-Oblique.ttf"})
    Install(dejaVu / file);
  // With "Fett" in place of "Bold" the name no longer tells the weight, while the file's numbers
  // still do. The request for DejaVuSans-Bold in the cases depends on this.
  machine.Write(Fonts() / "heavy.ttf", Renamed("DejaVuSansMono-Bold.ttf", "Bold", "Fett"));
  Install("/usr/share/fonts/truetype/wqy/wqy-microhei.ttc");
  ASSERT_TRUE(Start(0));
  // The named font stays if it has the letters of the script, as DejaVu Sans Mono does for
  // Persian. For Vietnamese it gives way to DejaVu Sans. Its oblique face gives way for Persian
  // even though the plain one needn't.
  const struct {
    const char* name;
    std::optional<Style> style;
    int32_t script;
    const char* face;
  } cases[] = {
      {"Courier New", {}, KJScriptExtendedArabic, "DejaVuSans"},
      {"Courier New", Style{false, true}, KJScriptExtendedArabic, "DejaVuSans"},
      {"DejaVu Sans Mono", {}, KJScriptExtendedArabic, "DejaVuSansMono"},
      {"DejaVu Sans Mono,Italic", {}, KJScriptExtendedArabic, "DejaVuSans"},
      {"DejaVu Sans Mono", {}, KJScriptVietnamese, "DejaVuSans"},
      {"Jameel Noori Nastaleeq", {}, KJScriptAny, "DejaVuSans"},
      {"WenQuanYi Micro Hei", {}, KJScriptEastEuropeanRoman, "WenQuanYiMicroHei"},
      // The installed font tells what the name leaves open: a face its weight, a family none.
      {"DejaVuSansMono-Fett", {}, KJScriptHebrew, "DejaVuSans-Bold"},
      {"DejaVu Sans Mono", {}, KJScriptHebrew, "DejaVuSans"},
      // No font has these letters.
      {"DejaVu Sans Mono", {}, KJScriptTamil, "DejaVuSansMono"},
      {"D050000L", {}, KJScriptGreek, "D050000L"}};
  // This file arrives after the start, so the engine has to be told before the cases ask for it.
  Install(urw / "D050000L.otf");
  NoticeChanges(context);
  for (const auto& [name, style, script, face] : cases)
    EXPECT_EQ(Ask(name, style, script), face) << name << ", script " << script;
}

TEST_F(FontNames, TheNewerOfTwoVersionsServes) {
  // In the table "head" the revision follows the version's four bytes. It's a fixed-point number
  // with 16 bits of fraction, so 0x10000 is 1.0 and 0x18000 is 1.5.
  constexpr size_t kRevision = 4;
  const std::string font = machine.Read(dejaVu / "DejaVuSans.ttf");
  // The older copies lie in folders before and after that of the newest, so neither the first nor
  // the last file found would pass for the right one.
  machine.Write(Fonts() / "a/DejaVuSans.ttf", WithNumber(font, "head", kRevision, 0x10000));
  machine.Write(Fonts() / "b/DejaVuSans.ttf", font);
  machine.Write(Fonts() / "c/DejaVuSans.ttf", WithNumber(font, "head", kRevision, 0x18000));
  ASSERT_TRUE(Start(0));
  // The three files have the same names inside, and only the path tells them apart. It's the first
  // of the two strings of this value.
  const auto paths = ValueOf<std::array<const char*, 2>>(Find("DejaVuSans"), "fullpath").value();
  EXPECT_EQ(paths[0], (Fonts() / "b/DejaVuSans.ttf").string());
}

TEST_F(FontNames, ACondensedFaceThatCallsItselfPlainIsNotThePlainOne) {
  // In the table "OS/2" the weight is at byte 4 and the width at byte 6, each of 16 bits, so one
  // 32-bit number sets both: 400 << 16 | 5 is 0x01900005, regular weight and normal width.
  constexpr uint32_t kPlain = 400 << 16 | 5;  // weight and width
  const char* condensed = "DejaVuSansCondensed.ttf";
  Install(dejaVu / "DejaVuSans.ttf");
  // The new name comes before "DejaVuSans" in the alphabet, so sorting by name would favour the
  // wrong face. The spaced names stay, and "DejaVu Sans Condensed" still finds the file.
  machine.Write(Fonts() / condensed,
                WithNumber(Renamed(condensed, "DejaVuSansCondensed", "ADejaVSansCondensed"), "OS/2",
                           4, kPlain));
  ASSERT_TRUE(Start(0));
  EXPECT_EQ(Ask("DejaVu Sans", Style()), "DejaVuSans");
  EXPECT_EQ(Ask("DejaVu Sans Condensed"), "ADejaVSansCondensed");
}

TEST_F(FontNames, AFontMayTellItsSlantByItsAngleAlone) {
  // In the table "post" the angle follows the version's four bytes.
  constexpr size_t kItalicAngle = 4;
  // The angle is a signed fixed-point number of degrees, negative for letters that lean to the
  // right. Converted to unsigned, -12 * 0x10000 becomes 0xFFF40000, the bytes that the file needs.
  constexpr uint32_t kTwelveDegreesRight = -12 * 0x10000;
  Install(dejaVu / "DejaVuSerif.ttf");
  // Nothing else in the file is changed, so its style names and flags still call it upright. The
  // new name tells it from the other font in the expectations.
  machine.Write(Fonts() / "slanted.ttf",
                WithNumber(Renamed("DejaVuSans.ttf", "DejaVuSans", "SlantySans"), "post",
                           kItalicAngle, kTwelveDegreesRight));
  ASSERT_TRUE(Start(0));
  // The name is missing and the script is Armenian, so either font could stand in. Only the slant
  // asked for makes the difference between the two requests.
  EXPECT_EQ(Ask("Sample", Style{}, KJScriptArmenian), "DejaVuSerif");
  EXPECT_EQ(Ask("Sample", Style{false, true}, KJScriptArmenian), "SlantySans");
}

TEST_F(FontNames, NoHandForTitlesServesPlainText) {
  for (const char* file : {"DejaVuSerif.ttf", "DejaVuSansMono.ttf"}) Install(dejaVu / file);
  // The file names put one title font first and the other last in the folder, with the serif font
  // that should serve between them.
  machine.Write(Fonts() / "z.ttf", Renamed("DejaVuSans-Bold.ttf", "DejaVu Sans", "Tughra Bold"));
  for (const char* family : {"DejaVu Muol", "My Fasthand", "My Freehand"}) {
    // Each round overwrites the same file, so one such family is present at a time. The name
    // without a space stays DejaVuSans, which is why that is expected below for the family's own
    // name.
    machine.Write(Fonts() / "a.ttf", Renamed("DejaVuSans.ttf", "DejaVu Sans", family));
    // The fonts reach the engine once as installed ones and once through a folder that the host
    // adds. The added 0u turns the enumerator into an unsigned number, as the list needs one type.
    for (const uint32_t flags : {0u, KJFlagNoInstalledFonts + 0u}) {
      ASSERT_TRUE(Start(flags));
      if (flags) {
        ASSERT_TRUE(AddFolder(Fonts()));
      }
      EXPECT_EQ(Ask("Lost Font", {}, KJScriptArmenian), "DejaVuSerif") << family << flags;
      EXPECT_EQ(Ask(family, {}, KJScriptArmenian), "DejaVuSans") << family << flags;
      // The next round rewrites a font file, so the engine must be started anew to read it.
      Stop();
    }
  }
}

TEST_F(FontNames, EastAsianTextStaysUpright) {
  constexpr size_t kItalicAngle = 4;
  constexpr uint32_t kTwelveDegreesRight = -12 * 0x10000;
  const char* microHei = "/usr/share/fonts/truetype/wqy/wqy-microhei.ttc";
  Install(microHei);
  // The path is absolute, so Renamed reads it and not a file in the DejaVu folder. "WenQuanYi" has
  // no space in it, so the family name and the PostScript name both change.
  machine.Write(Fonts() / "slanted.ttc", WithNumber(Renamed(microHei, "WenQuanYi", "SlantedMi"),
                                                    "post", kItalicAngle, kTwelveDegreesRight));
  ASSERT_TRUE(Start(0));
  for (const bool italic : {false, true})
    EXPECT_EQ(Ask("Arial", Style{false, italic}, KJScriptSimplifiedChinese), "WenQuanYiMicroHei");
  // Asked for by its own name, the slanted font does serve.
  EXPECT_EQ(Ask("SlantedMi Micro Hei", Style{false, true}, KJScriptSimplifiedChinese),
            "SlantedMiMicroHei");
}

TEST_F(FontNames, AFontOfSymbolsServesOnlyItsOwnName) {
  Install(dejaVu / "DejaVuSansMono.ttf");
  Install("/usr/share/fonts/truetype/wqy/wqy-microhei.ttc");
  Install(urw / "D050000L.otf");
  // This rule makes fontconfig list the symbol font under the text font's family too. A search
  // that relied on the family alone could then take it for DejaVu Sans Mono. The settings must be
  // there before the start.
  AddSettings(
      "<match target='scan'><test name='family'><string>D050000L</string></test>"
      "<edit name='family' mode='append'><string>DejaVuSans Mono</string></edit></match>");
  ASSERT_TRUE(Start(0));
  EXPECT_EQ(Ask("DejaVu Sans Mono", {}, KJScriptJapanese), "WenQuanYiMicroHei");
  EXPECT_EQ(Ask("D050000L", {}, KJScriptJapanese), "D050000L");
}

TEST_F(FontNames, ATrueTypeFontOfBitmapsAloneServesNoText) {
  // Four blanks fill the name up to the eleven characters of "DejaVu Sans".
  std::string font = Renamed("DejaVuSans.ttf", "DejaVu Sans", "Courier    ");
  const auto entry = font.find("loca");
  // The entries of "loca" are 32-bit offsets here, and a glyph's outline reaches from its own
  // entry to the next one. The second entry is thus the end of glyph 0.
  const uint32_t offsets = NumberIn(font, entry + 8), length = NumberIn(font, entry + 12),
                 first = NumberIn(font, offsets + 4);
  // When all entries from the second on are equal, the glyphs after glyph 0 have outlines of no
  // length. Glyph 0 keeps its own.
  for (size_t i = 4; i < length; i += 4)
    for (int byte = 0; byte < 4; ++byte) font[offsets + i + byte] = char(first >> (24 - 8 * byte));
  // EBLC is the table that locates embedded bitmaps. Giving its tag to a table that isn't needed
  // makes the font look like one with bitmaps.
  font.replace(font.find("FFTM"), 4, "EBLC");
  machine.Write(Fonts() / "bitmaps.ttf", font);
  Install(dejaVu / "DejaVuSansMono.ttf");
  ASSERT_TRUE(Start(KJFlagNoInstalledFonts));
  ASSERT_TRUE(AddFolder(Fonts()));
  // The last name is the one that the altered file still has, as only the spelling with a space
  // was replaced.
  for (const char* name : {"Courier", "Courier New", "DejaVuSans"})
    for (const int32_t script : {KJScriptRoman, KJScriptArabic})
      EXPECT_EQ(Ask(name, {}, script), "DejaVuSansMono") << name << ", script " << script;
}

TEST_F(FontNames, AFontWhoseGlyphsAreNumberedHasLetters) {
  std::string font = machine.Read(TEST_FONTS_FOLDER "/typewriter.ttf");
  const std::string name = "Aprivate", number = "NameMe36";
  // The test has to end here if the glyph name isn't found, since replace would throw on npos.
  // Both names have eight characters, so the table keeps its layout.
  ASSERT_NE(font.find(name), font.npos);
  font.replace(font.find(name), name.size(), number);
  machine.Write(Fonts() / "numbered.ttf", font);
  Install(dejaVu / "DejaVuSans.ttf");
  ASSERT_TRUE(Start(0));
  // If the numbered name were taken for a sign of missing letters, DejaVuSans would serve in place
  // of the named font.
  EXPECT_EQ(Ask("Test Typewriter", Style(), KJScriptRoman), "TestTypewriter");
}

TEST_F(FontNames, OfTwoFacesWithOneNameTheUprightOneServes) {
  constexpr size_t kItalicAngle = 4;
  constexpr uint32_t kTwelveDegreesRight = -12 * 0x10000;
  machine.Write(Fonts() / "a slanted one.ttf",
                WithNumber(machine.Read(dejaVu / "DejaVuSans.ttf"), "post", kItalicAngle,
                           kTwelveDegreesRight));
  Install(dejaVu / "DejaVuSans.ttf");
  for (const uint32_t flags : {0u, KJFlagNoInstalledFonts + 0u}) {
    ASSERT_TRUE(Start(flags));
    if (flags) {
      ASSERT_TRUE(AddFolder(Fonts()));
    }
    // Both files have the same name, so the answer is judged by its angle: 0 is upright.
    EXPECT_EQ(ValueOf(Find("DejaVuSans"), "angleclass"), 0);
    Stop();
  }
}

TEST_F(FontNames, AnotherReleaseOfTheFamilyGoesBeforeOtherFamilies) {
  InstallFamily("NimbusSans");
  InstallFamily("NimbusRoman");
  // "DejaVu" occurs in the names with and without spaces, so both spellings change and the files
  // form a family "Sample Serif" of two weights.
  for (const char* file : {"DejaVuSerif.ttf", "DejaVuSerif-Bold.ttf"})
    machine.Write(Fonts() / file, Renamed(file, "DejaVu", "Sample"));
  ASSERT_TRUE(Start(0));
  // None of these names is installed. Each is the family's name with something added, and the rest
  // must lead to that family rather than to Nimbus Roman or Nimbus Sans.
  for (const char* name : {"Sample Serif O", "Sample Serif Pro", "SampleSerifMT"}) {
    EXPECT_EQ(Ask(name), "SampleSerif") << name;
    EXPECT_EQ(Ask(name, Style{true, false}), "SampleSerif-Bold") << name;
  }
}

TEST_F(FontNames, FontsOfAHostsFolderHaveThemInAllLanguages) {
  ASSERT_TRUE(Start());
  Install("/usr/share/fonts/truetype/wqy/wqy-microhei.ttc");
  Install(dejaVu / "DejaVuSans.ttf");
  ASSERT_TRUE(AddFolder(Fonts()));
  // These are the simplified Chinese, the traditional Chinese and the English name of one face.
  // The fonts come through AddFolder.
  for (const char* name : {"文泉驿等宽微米黑", "文泉驛等寬微米黑", "WenQuanYi Micro Hei Mono"})
    EXPECT_EQ(Ask(name), "WenQuanYiMicroHeiMono") << name;
}

TEST_F(FontNames, TheMachinesSettingsChooseForOtherScripts) {
  for (const char* file : {"DejaVuSans.ttf", "DejaVuSansMono.ttf"}) Install(dejaVu / file);
  Install("/usr/share/fonts/type1/urw-base35/StandardSymbolsPS.t1");
  // The first choice in the list is a font of symbols without Arabic letters. It must be passed
  // over for the second.
  AddSettings(
      "<alias><family>Traditional Arabic</family>"
      "<accept><family>Standard Symbols PS</family>"
      "<family>DejaVu Sans Mono</family></accept></alias>");
  ASSERT_TRUE(Start(0));
  EXPECT_EQ(Ask("Traditional Arabic"), "DejaVuSansMono");
  // The settings don't mention this name, so the engine chooses by itself and comes to another
  // font than the one above.
  EXPECT_EQ(Ask("Sakkal Majalla"), "DejaVuSans");
}

TEST_F(FontNames, ASearchThatLackedMemoryIsMadeAgain) {
  InstallFamily("NimbusSans");
  InstallFamily("NimbusRoman");
  Install(dejaVu / "DejaVuSans.ttf");
  constexpr std::pair<const char*, const char*> kFaces[] = {
      {"Nimbus Sans Bold Italic", "NimbusSans-BoldItalic"},
      {"Times New Roman Bold", "NimbusRoman-Bold"},
      {"David", "DejaVuSans"}};
  for (const auto& [name, face] : kFaces) {
    // The search may make as many allocations as there are grants, and the loop ends when one
    // leaves some over. The number grows by 1 up to 16 and then faster, as 16, 18, 20, so early
    // failures are tried one by one without too many rounds.
    for (long grants = 0, left = 0; left == 0; grants += 1 + grants / 16) {
      ASSERT_TRUE(Start(0));
      // The limit begins after the start, so it hits the search alone.
      memory.grantsLeft = grants;
      // The answer may be anything here. What matters is that the search returns and leaves
      // nothing behind that spoils the next one.
      Ask(name);
      left = std::exchange(memory.grantsLeft, -1);
      EXPECT_EQ(Ask(name), face) << name << ", " << grants;
      Stop();
    }
  }
}

TEST_F(FontNames, AnOpenDocumentSeesFontsComeAndGo) {
  for (const char* file : {"DejaVuSans.ttf", "DejaVuSans-Bold.ttf"}) Install(dejaVu / file);
  ASSERT_TRUE(Start(0));
  const KJStyleRequest bold = {true, false};
  KJSearchParam param = {KJTechnologyAny, KJScriptRoman, KJTechnologyAny, nullptr,
                         nullptr,         &bold,         nullptr};
  // This handle is held across the changes below, as an open document would hold it.
  KJFontDict* const title = KJFindOrFauxFont(context, "Arial", nullptr, &param, nullptr);
  const auto answers = [&] {
    return std::vector{Ask("Nimbus Sans"), Ask("Nimbus Sans", Style{true, false}), Ask("Arial")};
  };
  const std::vector before = answers();
  EXPECT_EQ(before, (std::vector<std::string>{"DejaVuSans", "DejaVuSans-Bold", "DejaVuSans"}));

  InstallFamily("NimbusSans");
  NoticeChanges(context);
  EXPECT_EQ(answers(), (std::vector<std::string>{"NimbusSans-Regular", "NimbusSans-Bold",
                                                 "NimbusSans-Regular"}));
  // The same handle, on the better font.
  EXPECT_EQ(KJFindOrFauxFont(context, "Arial", nullptr, &param, nullptr), title);
  // The old handle itself leads to the new font, so text already laid out with it gets the better
  // one without another search.
  EXPECT_EQ(NameOf(KJGetShadowFont(title)), "NimbusSans-Bold");

  // The call finds std::filesystem::remove through the type of its argument.
  for (const char* style : {"Regular", "Bold", "Italic", "BoldItalic"})
    remove(Fonts() / ("NimbusSans-" + std::string(style) + ".otf"));
  NoticeChanges(context);
  EXPECT_EQ(answers(), before);
}

}  // namespace
