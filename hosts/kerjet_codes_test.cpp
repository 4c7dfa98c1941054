// From text to glyphs and back, through the exports of libKerjet.so.
#include <iconv.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <string>
#include <vector>

#include "test_font_engine.h"
#include "test_memory_stream.h"

namespace {

using namespace std::string_literals;
using Glyphs = std::vector<uint32_t>;

const std::filesystem::path kCodedFonts = TEST_FONTS_FOLDER "/../coded_fonts";
constexpr const char* kNotoFile = "/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc";
constexpr const char* kNoto = "NotoSansCJKjp-Regular";

const uint8_t* BytesOf(const std::string& text) {
  return reinterpret_cast<const uint8_t*>(text.data());
}

// High byte first.
std::string U(std::u16string_view units) {
  std::string bytes;
  for (char16_t unit : units) bytes += {static_cast<char>(unit >> 8), static_cast<char>(unit)};
  return bytes;
}

std::string Swapped(std::string bytes) {
  for (size_t i = 0; i + 1 < bytes.size(); i += 2) std::swap(bytes[i], bytes[i + 1]);
  return bytes;
}

// Every code that iconv knows in a code page, with its character.
std::map<std::string, char16_t> CodesOf(const char* codePage) {
  std::map<std::string, char16_t> codes;
  const iconv_t converter = iconv_open("UTF-16LE", codePage);
  for (unsigned value = ' '; value <= 0xFFFF; ++value) {
    const std::string code = U(std::u16string(1, value)).substr(value <= 0xFF);
    std::string input = code;
    char16_t unit = 0;
    char* from = input.data();
    char* to = reinterpret_cast<char*>(&unit);
    size_t inputLeft = input.size(), outputLeft = sizeof unit;
    iconv(converter, nullptr, nullptr, nullptr, nullptr);
    if (iconv(converter, &from, &inputLeft, &to, &outputLeft) != 0) continue;
    if (iconv(converter, nullptr, nullptr, &to, &outputLeft) == 0 &&
        (value <= 0xFF || value > 0x8000))
      codes[code] = unit;
  }
  iconv_close(converter);
  return codes;
}

struct Translation {
  KJStatus status;
  std::string text;
  int32_t consumed, needed;
};

class Codes : public FontEngine {
 protected:
  // Translators that a test leaves are the engine's to delete.
  ~Codes() override {
    for (KJEncoding* encoding : encodings_) KJDeleteEncoding(encoding);
  }

  void StartWith(std::initializer_list<Path> files, uint32_t flags = kCMapsOnly) {
    ASSERT_TRUE(Start(flags));
    create_directories(Fonts());
    for (const Path& file : files) {
      create_symlink(TEST_FONTS_FOLDER / file, Fonts() / file.filename());
    }
    ASSERT_TRUE(AddFolder(Fonts()));
  }
  void StartWithCodedFonts() {
    ASSERT_TRUE(Start(kCMapsOnly));
    for (const auto& file : std::filesystem::directory_iterator(kCodedFonts)) {
      if (file.path().extension() != ".cmap") Install(file);
    }
    ASSERT_TRUE(AddFolder(Fonts()));
  }

  static const KJEncoding* Predefined(int32_t number) { return KJGetPreDefinedEncoding(number); }
  KJEncoding* OfCMap(const char* name) {
    KJEncoding* encoding = encodings_.emplace_back(KJNewEncoding());
    KJSetCIDEncoding(encoding, name, true);
    return encoding;
  }
  KJEncoding* OfSubtable(int32_t platform, int32_t encodingID) {
    KJEncoding* encoding = encodings_.emplace_back(KJNewEncoding());
    KJSetTrueTypeEncoding(encoding, platform, encodingID, 0, -1);
    return encoding;
  }
  KJEncoding* OfCodePage(int32_t codePage) {
    KJEncoding* encoding = encodings_.emplace_back(KJNewEncoding());
    KJSetTrueTypeEncodingCodePage(encoding, codePage);
    return encoding;
  }

  static Glyphs Decode(KJFontDict* font, const std::string& text, const KJEncoding* encoding,
                       int32_t direction = 0) {
    std::vector<KJGlyphEntry> entries(text.size());
    int32_t count = entries.size();
    const KJStatus status = KJGetGlyphIDs(font, BytesOf(text), text.size(), encoding, direction,
                                          entries.data(), &count);
    EXPECT_EQ(status, KJStatusOk);
    Glyphs glyphs;
    for (int32_t i = 0; status == KJStatusOk && i < count; ++i) glyphs.push_back(entries[i].glyph);
    return glyphs;
  }
  static Glyphs Decode(KJFontDict* font, std::u16string_view text) {
    return Decode(font, U(text), Predefined(KJEncodingUTF16BigEndian));
  }

  static std::string CodeOf(KJTranslator* translator, uint32_t glyph, uint32_t flags = 0) {
    char code[32];
    int32_t size = sizeof code;
    KJTranslateGlyphID(translator, glyph, reinterpret_cast<uint8_t*>(code), &size, flags);
    return {code, static_cast<size_t>(size % sizeof code)};
  }

  template <typename Call>
  static Translation Run(const std::string& text, int32_t room, Call call) {
    std::string output(room, '\0');
    int32_t consumed = text.size(), written = 0;
    const KJStatus status =
        call(BytesOf(text), &consumed, reinterpret_cast<uint8_t*>(output.data()), &room, &written);
    return {status, output.substr(0, written), consumed, room};
  }
  static Translation Translate(KJTranslator* translator, const std::string& text,
                               const KJEncoding* encoding, uint32_t flags = 0, int32_t room = 64) {
    return Run(text, room, [&](auto source, auto length, auto... output) {
      return KJTranslateEncoding(translator, source, length, encoding, output..., flags);
    });
  }
  static Translation Translate(KJUniTranslator* translator, const std::string& text,
                               uint32_t flags = 0, int32_t room = 64) {
    return Run(text, room, [&](auto... arguments) {
      return KJTranslateUnicode(translator, arguments..., flags);
    });
  }

  // Text and glyphs correspond in both directions, and so do the text and its UTF-16.
  static void ExpectBothWays(KJFontDict* font, const KJEncoding* encoding, const std::string& text,
                             const Glyphs& glyphs, std::u16string_view characters = {}) {
    SCOPED_TRACE(NameOf(font) + " " + testing::PrintToString(text));
    EXPECT_EQ(Decode(font, text, encoding), glyphs);
    KJTranslator* translator = KJNewTranslator(font, encoding);
    ASSERT_NE(translator, nullptr);
    std::string codes;
    for (uint32_t glyph : glyphs) codes += CodeOf(translator, glyph, KJTranslateEquivalents);
    EXPECT_EQ(codes, text);
    for (int32_t number : {KJEncodingUTF16BigEndian, KJEncodingUCS2BigEndian}) {
      if (characters.empty()) break;
      KJTranslator* toUnicode = KJNewTranslator(font, Predefined(number));
      EXPECT_EQ(
          Translate(translator, U(characters), Predefined(number), KJTranslateEquivalents).text,
          text)
          << number;
      EXPECT_EQ(Translate(toUnicode, text, encoding, KJTranslateEquivalents).text, U(characters))
          << number;
      KJDeleteTranslator(toUnicode);
    }
    KJDeleteTranslator(translator);
  }

  static void ExpectUnicodeBothWays(KJFontDict* font, std::u16string_view text,
                                    const Glyphs& glyphs) {
    ExpectBothWays(font, Predefined(KJEncodingUTF16BigEndian), U(text), glyphs);
    ExpectBothWays(font, Predefined(KJEncodingUTF16LittleEndian), Swapped(U(text)), glyphs);
    ExpectBothWays(font, Predefined(KJEncodingUCS2BigEndian), U(text), glyphs);
    ExpectBothWays(font, Predefined(KJEncodingUCS2LittleEndian), Swapped(U(text)), glyphs);
  }

  std::vector<KJFontDict*> AllFonts() const {
    std::vector<KJFontDict*> fonts;
    for (int i = 0; KJFontGroup* group = KJGetIndexedFontGroup(context, "familyname", i); ++i) {
      for (int k = 0; KJFontDict* font = KJGetIndexedFont(context, group, k); ++k)
        fonts.push_back(font);
    }
    return fonts;
  }

  // Every character has the glyph that fontTools finds, and every such glyph leads back to one.
  void ExpectAllCharacters(const std::string& name) {
    KJFontDict* font = Find(name);
    KJTranslator* translator = KJNewTranslator(font, Predefined(KJEncodingUTF16BigEndian));
    std::ifstream list(kCodedFonts / (name + ".cmap"));
    int count = 0;
    for (uint32_t value, glyph; list >> value >> glyph; ++count) {
      ASSERT_EQ(Decode(font, std::u16string(1, value)), Glyphs{glyph}) << name << " " << value;
      const bool isForm = value >= 0xFB1D && value < 0xFF00;  // whose glyph leads to letters
      if (isForm) continue;
      ASSERT_EQ(Decode(font, CodeOf(translator, glyph), Predefined(KJEncodingUTF16BigEndian)),
                Glyphs{glyph});
    }
    EXPECT_GT(count, 500) << name;
  }

 private:
  std::vector<KJEncoding*> encodings_;
};

TEST_F(Codes, InstalledFontsAgreeWithFontTools) {
  StartWith({kDejaVuFolder + "/DejaVuSans.ttf"s,
             "/usr/share/fonts/opentype/urw-base35/NimbusSans-Regular.otf"});
  ExpectAllCharacters("DejaVuSans");
  ExpectAllCharacters("NimbusSans-Regular");
}

TEST_F(Codes, EveryKindOfSubtableServesEveryEncoding) {
  StartWithCodedFonts();
  const struct {
    const char* font;
    int32_t encoding;
    std::string text;
    std::u16string characters;
  } kCases[] = {
      {"Unicode-JP", KJEncodingWindows, "A\x82\xA0", u"Aあ"},
      {"Unicode-JP", KJEncodingMacintosh, "A\x82\xA0", u"Aあ"},
      {"ShiftJIS2", KJEncodingWindows, "A\x82\xA0", u"Aあ"},
      {"ShiftJIS4", KJEncodingWindows, "A\x82\xA0", u"Aあ"},
      {"MacJapanese", KJEncodingMacintosh, "A\x82\xA0", u"Aあ"},
      {"GBK", KJEncodingWindows, "A\xD6\xD0", u"A中"},
      {"Big5", KJEncodingWindows, "A\xA4\xA4", u"A中"},
      {"AllOfCJK", KJEncodingWindows, "A\xB0\xA1", u"A가"},
      {"AllOfCJK", KJEncodingMacintosh, "A\xB0\xA1", u"A가"},
      {"ArabicOnly", KJEncodingWindows, "A\xC7", u"A\u0627"},
      {"UniNamed", KJEncodingWindows, "A\xB2", u"A²"},
      {"Wansung", KJEncodingWindows, "A\xB0\xA1", u"A가"},
      {"SymbolMT", KJEncodingWindows, "Aa", u"Αα"},
      {"MacRoman0", KJEncodingMacintosh, "A\x8A", u"Aä"},
      {"MacRoman6", KJEncodingMacintosh, "A\x8A", u"Aä"},
      {"MacNamed", KJEncodingMacintosh, "A\x8A", u"Aä"},
      {"UnicodeOnly", KJEncodingWindows, "A\xE4", u"Aä"},
      {"UnicodeOnly", KJEncodingMacintosh, "A\x8A", u"Aä"},
      {"UnicodeOnly", KJEncodingPDFDoc, "A\xE4", u"Aä"},
      {"UniNamed", KJEncodingFont, "A\xB2", u"A²"},
      {"UniNamed", KJEncodingFontBuiltin, "A\xB2", u"A²"},
  };
  for (const auto& [name, encoding, text, characters] : kCases) {
    ExpectBothWays(Find(name), Predefined(encoding), text, {2, 3}, characters);
    ExpectUnicodeBothWays(Find(name), characters, {2, 3});
  }
  ExpectBothWays(Find("Unicode-JP"), OfCMap("EUC-H"), "A\xA4\xA2", {2, 3}, u"Aあ");
  ExpectBothWays(Find("Unicode-JP"), OfCMap("Identity-H"), U(std::u16string{34, 843}), {2, 3});
  ExpectBothWays(Find("MacJapanese"), OfCMap("EUC-H"), "\xA4\xA2\xA1\xA2", {3, 4}, u"あ、");
  for (const char* name : {"MacJapanese", "ShiftJIS2"})
    ExpectBothWays(Find(name), OfCMap("Identity-H"), U(std::u16string{843, 634}), {3, 4});
  ExpectBothWays(Find("ShiftJIS2"), OfCMap("UniJIS-UCS2-H"), U(u"Aあ"), {2, 3}, u"Aあ");
  ExpectBothWays(Find("UniNamed"), OfCodePage(1252), "A\xB2", {2, 3}, u"A²");
  // An OpenType font without an encoding of its own has that of its code page.
  KJTranslator* toOwn = KJNewTranslator(Find("UniNamed"), Predefined(KJEncodingFont));
  EXPECT_EQ(Translate(toOwn, U(u"–"), Predefined(KJEncodingUTF16BigEndian)).text, "\x96");
  KJDeleteTranslator(toOwn);
  ExpectBothWays(Find("UniNamed"), OfCMap("UniJIS-UCS2-H"), U(u"AΩ"), {2, 4}, u"AΩ");
  ExpectUnicodeBothWays(Find("MacNamed"), u"Ł", {4});  // has a name but no code
  ExpectBothWays(Find("GBK"), Predefined(KJEncodingWindows), "\x81\x40", {4}, u"丂");
  ExpectBothWays(Find("Pi"), Predefined(KJEncodingWindows), "Aa", {2, 3});
  ExpectBothWays(Find("Pi"), Predefined(KJEncodingUCS2BigEndian), U(u"Aa"), {2, 3});
}

TEST_F(Codes, TextIsTranslatedIntoTheCodesOfASubtable) {
  StartWithCodedFonts();
  const KJEncoding* encoding = OfSubtable(3, 1);
  for (const auto& [name, characters] :
       {std::pair("Unicode-JP", u"Aあ"), std::pair("UnicodeOnly", u"Aä")}) {
    ExpectBothWays(Find(name), encoding, U(characters), {2, 3}, characters);
  }
  KJTranslator* translator = KJNewTranslator(Find("UnicodeOnly"), encoding);
  EXPECT_EQ(Translate(translator, "A\nA", Predefined(KJEncodingWindows)).text, U(u"A\nA"));
  KJDeleteTranslator(translator);
  // The CIDs of a CJK font include no line break.
  translator = KJNewTranslator(Find("Unicode-JP"), OfCMap("Identity-H"));
  const KJEncoding* utf16 = Predefined(KJEncodingUTF16BigEndian);
  EXPECT_EQ(Translate(translator, U(u"A\n"), utf16, KJTranslateControls).text,
            Translate(translator, U(u"A"), utf16).text);
  KJDeleteTranslator(translator);
}

TEST_F(Codes, MissingGlyphsAreFoundByTheirKin) {
  StartWithCodedFonts();
  EXPECT_EQ(Decode(Find("Pi"), u"a\uF061\u0161"), (Glyphs{3, 3, 0}));
  EXPECT_EQ(Decode(Find("Pi"), U(u"\u0161a"), Predefined(KJEncodingUCS2BigEndian)), (Glyphs{0, 3}));
  EXPECT_EQ(Decode(Find("UnicodeOnly"), u"\u03A9"), Glyphs{4});
  EXPECT_EQ(Decode(Find("Unicode-JP"), u"¥"), Glyphs{5});
  EXPECT_EQ(Decode(Find("MacNamed"), u"Ț"), Glyphs{5});  // by its old name
  EXPECT_EQ(Decode(Find("CircledSun"), u"日㊐"), (Glyphs{0, 3}));
  EXPECT_EQ(Decode(Find("Unicode-JP"), "\xFA\x40", nullptr), Glyphs{6});

  // The vertical comma of Macintosh Japanese.
  const KJEncoding* mac = Predefined(KJEncodingMacintosh);
  EXPECT_EQ(Decode(Find("MacJapanese"), "\x81\x41", mac, 1), Glyphs{6});
  ExpectBothWays(Find("MacJapanese"), Predefined(KJEncodingUTF16BigEndian), U(u"、\uF87E"), {6});
  EXPECT_EQ(Decode(Find("ShiftJIS2"), "\xEB\x41", mac), Glyphs{4});
  EXPECT_EQ(Decode(Find("Unicode-JP"), "\xEB\x41", mac), Glyphs{4});
}

TEST_F(Codes, NoBreakSpacesAndHyphensAreTheUsualOnes) {
  StartWithCodedFonts();
  const KJEncoding* ucs2 = Predefined(KJEncodingUCS2BigEndian);
  for (const char* name :
       {"UnicodeOnly", "MacNamed", "MacRoman0", "UniNamed", "Unicode-JP", "ShiftJIS4", "GBK", "Pi",
        "OldHebrew", "OldArabic", "ThaiOnly", "AllOfCJK", "LongCodes"}) {
    KJFontDict* font = Find(name);
    EXPECT_EQ(Decode(font, u"\u00A0\u2009\u202F"), (Glyphs{1, 1, 1})) << name;
    EXPECT_EQ(Decode(font, U(u"\u00A0\u202F"), ucs2), (Glyphs{1, 1})) << name;
    ExpectUnicodeBothWays(font, u" ", {1});
  }
  EXPECT_EQ(Decode(Find("UnicodeOnly"), "\xA0", OfCodePage(1252)), Glyphs{1});
  EXPECT_EQ(Decode(Find("UniNamed"), "\xA0", OfCodePage(1252)), Glyphs{1});
  EXPECT_EQ(Decode(Find("UnicodeOnly"), "\xCA", Predefined(KJEncodingMacintosh)), Glyphs{1});
}

TEST_F(Codes, ANoBreakHyphenIsTheHyphenOfTheFont) {
  StartWith({"/usr/share/fonts/opentype/urw-base35/NimbusSans-Regular.otf"});
  KJFontDict* font = Find("NimbusSans-Regular");
  EXPECT_EQ(Decode(font, u"\u2011\u2010"), Decode(font, u"--"));
  ExpectUnicodeBothWays(font, u"-", Decode(font, u"-"));
}

TEST_F(Codes, TextWaitsForItsCMap) {
  ASSERT_TRUE(Start());
  for (const Path& file : {Path("cid.otf"), kCodedFonts / "Unicode-JP.ttf"}) Install(file);
  ASSERT_TRUE(AddFolder(Fonts()));
  const KJEncoding* encoding = OfCMap("Later-H");
  KJFontDict* const fonts[] = {Find("TestCID"), Find("Unicode-JP")};
  KJGlyphEntry entry;
  int32_t count = 1;
  for (KJFontDict* font : fonts) {
    EXPECT_EQ(KJGetGlyphIDs(font, BytesOf("A"), 1, encoding, 0, &entry, &count), KJStatusNoDecoder);
    EXPECT_FALSE(KJEncodingIsValid(font, encoding));
  }
  MemoryStream cmap(R"(%!PS
/CIDInit /ProcSet findresource begin 12 dict begin begincmap
/CIDSystemInfo 3 dict dup begin /Registry (Adobe) def /Ordering (Japan1) def end def
/CMapName /Later-H def
1 begincidchar <41> 34 endcidchar
endcmap)");
  ASSERT_EQ(KJNewFont(context, &cmap, 0), KJ_FONT_IS_CMAP);
  for (KJFontDict* font : fonts) EXPECT_TRUE(KJEncodingIsValid(font, encoding));
}

TEST_F(Codes, ACIDKeyedFontGoesByTheCMapWithoutBeingAskedTo) {
  StartWith({kNotoFile});
  KJFontDict* font = Find(kNoto);
  for (const auto& [cmap, text] :
       {std::pair("UniJIS-UTF16-H", U(u"日本")), {"EUC-H", "\xC6\xFC\xCB\xDC"}}) {
    KJEncoding* encoding = KJNewEncoding();
    ASSERT_TRUE(KJSetCIDEncoding(encoding, cmap, /*useCMap=*/false));
    EXPECT_EQ(Decode(font, text, encoding), Decode(font, u"日本")) << cmap;
    KJDeleteEncoding(encoding);
  }
}

// The code page has private-use values for characters that came to Unicode later.
TEST_F(Codes, CharactersOfACMapAreNotPrivate) {
  StartWith({Path(kDejaVuFolder) / "DejaVuSans.ttf"});
  KJFontDict* font = Find("DejaVuSans");
  EXPECT_EQ(Decode(font, "\xC6\xA1\xC8\x54", OfCMap("ETen-B5-H")), Decode(font, u"①Я"));
  EXPECT_EQ(Decode(font, "\xA8\xBF", OfCMap("GBK-EUC-H")), Decode(font, u"ǹ"));
  KJTranslator* toUnicode = KJNewTranslator(font, Predefined(KJEncodingUTF16BigEndian));
  EXPECT_EQ(Translate(toUnicode, "\xC6\xA1", OfCMap("ETen-B5-H")).text, U(u"①"));
  EXPECT_EQ(Translate(toUnicode, U(u"a\u00ADb"), Predefined(KJEncodingUTF16BigEndian),
                      KJTranslateVisibleOnly)
                .text,
            U(u"ab"));
  KJDeleteTranslator(toUnicode);
}

TEST_F(Codes, ADocumentsCMapMapsCodesOfAnotherAnew) {
  StartWithCodedFonts();
  MemoryStream cmap(R"(%!PS
/CIDInit /ProcSet findresource begin 12 dict begin begincmap /90ms-RKSJ-H usecmap
/CIDSystemInfo 3 dict dup begin /Registry (Quennel) def /Ordering (Japan1) def end def
/CMapName /Own-H def
2 begincidchar <42> 843 <8140> 843 endcidchar
endcmap)");
  ASSERT_EQ(KJNewFont(context, &cmap, 0), KJ_FONT_IS_CMAP);
  for (const char* name : {"Unicode-JP", "ShiftJIS2"})
    EXPECT_EQ(Decode(Find(name), "AB\x81\x40", OfCMap("Own-H")), Decode(Find(name), u"Aああ"))
        << name;
  ExpectBothWays(Find("Unicode-JP"), OfCMap("Own-H"), "AB", {2, 3}, u"Aあ");
}

// The code space of the document's CMap adds to that of the CMap that it uses.
TEST_F(Codes, ADocumentsCMapMayAddCodesToAnother) {
  StartWithCodedFonts();
  MemoryStream cmap(R"(%!PS
/CIDInit /ProcSet findresource begin 12 dict begin begincmap /90ms-RKSJ-H usecmap
/CIDSystemInfo 3 dict dup begin /Registry (Quennel) def /Ordering (Japan1) def end def
/CMapName /More-H def
1 begincodespacerange <FD00> <FD10> endcodespacerange
1 begincidchar <FD01> 843 endcidchar
endcmap)");
  ASSERT_EQ(KJNewFont(context, &cmap, 0), KJ_FONT_IS_CMAP);
  EXPECT_EQ(Decode(Find("Unicode-JP"), "A\x82\xA0\xFD\x01", OfCMap("More-H")),
            Decode(Find("Unicode-JP"), u"Aああ"));
}

// 0x8741 is a character of Hong Kong that page 950 lacks.
TEST_F(Codes, TextIsCutByItsCodePageWhateverTheFontHas) {
  StartWith({kNotoFile, "/usr/share/fonts/truetype/wqy/wqy-microhei.ttc"});
  for (const char* name : {"NotoSansCJKtc-Regular", "WenQuanYiMicroHei"}) {
    const Glyphs glyphs = Decode(Find(name), "\x87\x41\xA4\x40", OfCodePage(950));
    ASSERT_EQ(glyphs.size(), 2u) << name;
    EXPECT_EQ(glyphs[1], Decode(Find(name), u"一").at(0)) << name;
  }
}

// The encoding names Western letters for single bytes, though the font's own code page has codes of
// two bytes.
TEST_F(Codes, ABytesNameServesAChineseFontInEveryCall) {
  StartWith({"/usr/share/fonts/truetype/wqy/wqy-microhei.ttc"});
  KJFontDict* const font = Find("WenQuanYiMicroHei");
  const KJEncoding* encoding = Predefined(KJEncodingWindowsBuiltin);
  const std::string text = "\xA9\x41";
  const Glyphs glyphs = Decode(font, u"©A");
  ExpectBothWays(font, encoding, text, glyphs, u"©A");
  KJFontInst* const instance = KJCreateFontInstance(font, nullptr, nullptr, encoding, 0);
  EXPECT_EQ(KJGet1GlyphID(instance, BytesOf(text), 2, nullptr), glyphs[0]);
  KJDeleteFontInstance(instance);
}

TEST_F(Codes, GlyphsOfPresentationFormsAreLetters) {
  StartWith({Path(kDejaVuFolder) / "DejaVuSans.ttf"});
  KJFontDict* font = Find("DejaVuSans");
  const std::pair<std::u16string_view, std::u16string_view> kForms[] = {
      {u"\uFE8E", u"\u0627"}, {u"\uFEFB", u"\u0644\u0627"}, {u"\uFB2A", u"\u05E9\u05C1"}};
  for (int32_t encoding : {KJEncodingUTF16BigEndian, KJEncodingUCS2BigEndian}) {
    KJTranslator* toUnicode = KJNewTranslator(font, Predefined(encoding));
    for (const auto& [form, letters] : kForms)
      EXPECT_EQ(CodeOf(toUnicode, Decode(font, form).at(0)), U(letters));
    for (char16_t greek : u"ΔΩ"s)
      EXPECT_EQ(CodeOf(toUnicode, Decode(font, {&greek, 1}).at(0)), U({&greek, 1}));
    KJDeleteTranslator(toUnicode);
  }
}

// The Macintosh's pages have no bits in a font's tables.
TEST_F(Codes, AFontTakesTheMacintoshPagesOfItsLetters) {
  StartWith({Path(kDejaVuFolder) / "DejaVuSans.ttf", "truetype.ttf"});
  const std::pair<int32_t, char16_t> kPages[] = {{KJCodePageMacCyrillic, u'А'},
                                                 {KJCodePageMacGreek, u'Ä'},
                                                 {KJCodePageMacCentralEuropean, u'Ä'},
                                                 {KJCodePageMacTurkish, u'Ä'}};
  for (const auto& [codePage, first] : kPages) {
    EXPECT_EQ(Decode(Find("DejaVuSans"), "\x80", OfCodePage(codePage)),
              Decode(Find("DejaVuSans"), {&first, 1}))
        << codePage;
    EXPECT_FALSE(KJEncodingIsValid(Find("TestTrueType"), OfCodePage(codePage)));
  }
}

// A Type 1 font has no tables that list code pages.
TEST_F(Codes, AType1FontTakesTheCodePagesOfItsLetters) {
  StartWith({"/usr/share/fonts/type1/urw-base35/NimbusSans-Regular.t1"});
  KJFontDict* font = Find("NimbusSans-Regular");
  const std::tuple<int32_t, const char*, char16_t> kPages[] = {
      {1250, "\xB9", u'ą'},
      {1251, "\xC6", u'Ж'},
      {1253, "\xEB", u'λ'},
      {1254, "\xF0", u'ğ'},
      {KJCodePageMacCyrillic, "\x86", u'Ж'}};
  for (const auto& [codePage, code, letter] : kPages)
    EXPECT_EQ(Decode(font, code, OfCodePage(codePage)), Decode(font, {&letter, 1})) << codePage;
  EXPECT_FALSE(KJEncodingIsValid(font, OfCodePage(1255)));
}

// The CMaps from UCS-2 lack some characters of the collection, such as "©" and "₩".
TEST_F(Codes, ACIDKeyedFontWithoutSubtablesShowsAllCharactersOfItsCollection) {
  std::ifstream file(TEST_FONTS_FOLDER "/cid_type1.ps", std::ios::binary);
  std::string font(std::istreambuf_iterator<char>(file), {});
  font.replace(font.find("Japan1"), 6, "Korea1");
  machine.Write(Fonts() / "korean.ps", font);
  StartWith({});
  KJFontDict* korean = Find("TestCIDType1");
  const int32_t allOfKorea1 = 18155;
  ASSERT_TRUE(KJDefKeyVal(korean, "numglyphs", &allOfKorea1));
  EXPECT_EQ(Decode(korean, u"©₩"), (Glyphs{98, 96}));
  KJTranslator* toUnicode = KJNewTranslator(korean, Predefined(KJEncodingUTF16BigEndian));
  EXPECT_EQ(CodeOf(toUnicode, 98), U(u"©"));
  KJDeleteTranslator(toUnicode);
}

TEST_F(Codes, OtherWidthsAndVariantFormsOfACollectionShowTheirCharacters) {
  ASSERT_TRUE(Start(kCMapsOnly) && AddFolder(kDejaVuFolder));
  KJFontDict* font = Find("DejaVuSans");
  const std::u16string quotes = {108, 122, 100};
  EXPECT_EQ(Decode(font, U(quotes), OfCMap("Adobe-Japan1-6")), Decode(font, u"“”~"));
  KJUniTranslator* translator = KJNewCMapUnicodeTranslator(nullptr, "Adobe-Japan1-6");
  const std::u16string kanji = {7652, 7634, 7659, 7639};  // the last has a selector in the list
  EXPECT_EQ(Translate(translator, U(kanji), KJTranslateEquivalents).text, U(u"葛飴祇欝"));
  KJDeleteUniTranslator(translator);
}

TEST_F(Codes, UTF16GoesByClustersAndUCS2ByUnits) {
  StartWith({"truetype.ttf"}, KJFlagNoInstalledFonts);
  KJFontDict* font = Find("TestTrueType");
  EXPECT_EQ(Decode(font, u"A\U0001F600V\u0301"), (Glyphs{2, 0, 3, 0}));
  EXPECT_EQ(Decode(font, U(u"A\U0001F600") + "x", Predefined(KJEncodingUCS2BigEndian)),
            (Glyphs{2, 0, 0, 0}));

  int32_t offsets[3], count = 3;
  const std::string text = U(u"V\u0301A");
  const KJEncoding* utf16 = Predefined(KJEncodingUTF16BigEndian);
  EXPECT_EQ(
      KJGetCharacterBoundaries(nullptr, utf16, BytesOf(text), 6, offsets, &count, KJBoundariesFull),
      KJStatusOk);
  EXPECT_EQ(offsets[1], 4);
  EXPECT_EQ(KJGetCharacterBoundaries(font, nullptr, BytesOf(text), 6, offsets, &count, 0),
            KJStatusAbsent);
  EXPECT_EQ(KJGetCharacterBoundaries(nullptr, nullptr, BytesOf(text), 6, offsets, &count,
                                     KJBoundariesFull),
            KJStatusNoDecoder);
}

TEST_F(Codes, FontsOfOneKindShowTheirText) {
  StartWithCodedFonts();
  ExpectBothWays(Find("LongCodes"), Predefined(KJEncodingWindows), "A\xE4", {2, 3}, u"Aä");
  EXPECT_EQ(Decode(Find("LongCodes"), u"A\U0001F600ä"), (Glyphs{2, 4, 3}));
  ExpectBothWays(Find("ThaiOnly"), Predefined(KJEncodingPlatform), "A\xA1", {2, 3}, u"Aก");
  ExpectBothWays(Find("ThaiOnly"), OfCodePage(874), "A\xA1", {2, 3}, u"Aก");

  // Glyphs whose names are no characters, from code 0 on.
  std::vector<const char*> names(256);
  names[0] = "glyph7";
  names[1] = "A";
  KJEncoding* byNames = OfCodePage(-1);
  KJSetType1Encoding(byNames, names.data(), false, true);
  EXPECT_EQ(Decode(Find("MacNamed"), "\0\1"s, byNames), (Glyphs{7, 2}));

  // Without 'vert', vertical text takes the characters of vertical forms.
  const KJEncoding* utf16 = Predefined(KJEncodingUTF16BigEndian);
  EXPECT_EQ(Decode(Find("VerticalForms"), U(u"A、"), utf16, 0), (Glyphs{2, 3}));
  EXPECT_EQ(Decode(Find("VerticalForms"), U(u"A、"), utf16, 1), (Glyphs{2, 4}));
  EXPECT_EQ(Decode(Find("VerticalForms"), "A\x81\x41", nullptr, 1), (Glyphs{2, 4}));
}

TEST_F(Codes, CharactersThatTheTargetLacksAreLeftOut) {
  StartWithCodedFonts();
  KJTranslator* toUCS2 = KJNewTranslator(Find("UniNamed"), Predefined(KJEncodingUCS2BigEndian));
  for (const auto& [cmap, text] :
       {std::pair{"HKscs-B5-H", "\x8F\xA1"s}, std::pair{"GBK2K-H", "\x95\x32\x82\x36"s}}) {
    const Translation result = Translate(toUCS2, text, OfCMap(cmap));
    EXPECT_EQ(result.status, KJStatusUntranslated) << cmap;
    EXPECT_EQ(result.text, "") << cmap;
  }
}

TEST_F(Codes, TheCodesOfASingleByteSubtableAreBytes) {
  StartWithCodedFonts();
  for (const char* name : {"MacRoman0", "MacRoman6"}) {
    for (int32_t option : {0, 1}) {
      KJEncoding* own = OfCodePage(-1);
      KJSetTrueTypeEncoding(own, 1, 0, option, -1);
      EXPECT_EQ(Decode(Find(name),
                       "A\x8A"
                       "A",
                       own),
                (Glyphs{2, 3, 2}))
          << name;
    }
    // Windows has another letter at that code.
    EXPECT_EQ(Decode(Find(name), "A\xE4\x8A", Predefined(KJEncodingWindows)), (Glyphs{2, 3, 0}));
  }
  // In the font's subtable this code belongs to another letter.
  EXPECT_EQ(Decode(Find("MacJapanese"), "A>", OfCMap("GBK-EUC-H")), (Glyphs{2, 0}));
}

// 我们说 in a Japanese font: its own Shift-JIS would cut and read that otherwise.
TEST_F(Codes, ACMapSaysWhatItsTextMeansInAnyFont) {
  StartWithCodedFonts();
  const struct {
    const char* cmap;
    std::string text;
    std::u16string characters;
    std::vector<int32_t> boundaries;
  } kCases[] = {
      {"GBK-EUC-H", "A\xCE\xD2\xC3\xC7\xCB\xB5", u"A我们说", {0, 1, 3, 5, 7}},
      {"GBK2K-H", "A\x81\x30\x84\x38\xCE\xD2", u"A©我", {0, 1, 5, 7}},
      {"KSC-Johab-H", "A\xD0\x65", u"A한", {0, 1, 3}},
      {"HKscs-B5-H", "A\x9D\xF2", u"A\U000282E2", {0, 1, 3}},
      {"UniGB-UCS2-H", U(u"A我"), u"A我", {0, 2, 4}},
      {"UniGB-UTF16-H", U(u"A\U00020BB7我"), u"A\U00020BB7我", {0, 2, 6, 8}},
  };
  for (const auto& [cmap, text, characters, boundaries] : kCases) {
    for (const char* name : {"Unicode-JP", "ShiftJIS4", "UnicodeOnly"}) {
      SCOPED_TRACE(cmap + " "s + name);
      KJFontDict* font = Find(name);
      Glyphs glyphs(boundaries.size() - 1);
      glyphs[0] = 2;
      EXPECT_EQ(Decode(font, text, OfCMap(cmap)), glyphs);
      const bool hasPair = characters.size() > glyphs.size();
      for (int32_t number : {KJEncodingUTF16BigEndian, KJEncodingUCS2BigEndian}) {
        if (hasPair && number == KJEncodingUCS2BigEndian) continue;
        KJTranslator* toUnicode = KJNewTranslator(font, Predefined(number));
        EXPECT_EQ(Translate(toUnicode, text, OfCMap(cmap)).text, U(characters)) << number;
        KJDeleteTranslator(toUnicode);
      }

      std::vector<int32_t> offsets(text.size() + 1);
      int32_t count = offsets.size();
      EXPECT_EQ(KJGetCharacterBoundaries(font, OfCMap(cmap), BytesOf(text), text.size(),
                                         offsets.data(), &count, KJBoundariesSimple),
                KJStatusOk);
      offsets.resize(count);
      EXPECT_EQ(offsets, boundaries);
    }
  }
}

TEST_F(Codes, HalfACodeAtATextsEndSaysNothingOfTheWholeOne) {
  StartWithCodedFonts();
  const KJEncoding* encoding = OfCMap("UniGB-UCS2-H");
  EXPECT_EQ(Decode(Find("UnicodeOnly"), "A", encoding), Glyphs{0});
  EXPECT_EQ(Decode(Find("UnicodeOnly"), U(u"A"), encoding), Glyphs{2});
}

TEST_F(Codes, Type1FontsGoByGlyphNames) {
  StartWith({"/usr/share/fonts/type1/urw-base35/NimbusSans-Regular.t1",
             "/usr/share/fonts/type1/urw-base35/StandardSymbolsPS.t1"},
            KJFlagNoInstalledFonts);
  KJFontDict* font = Find("NimbusSans-Regular");
  std::vector<const char*> names(KJGetValDataLength(font, "charstringnames") / sizeof(char*));
  ASSERT_TRUE(KJGetVal(font, "charstringnames", names.data(), names.size() * sizeof(char*)));
  const Glyphs glyphs = Decode(font, u"A’ä€ﬁ");
  std::string found;
  for (uint32_t glyph : glyphs) found += names[glyph] + " "s;
  ASSERT_EQ(found, "A quoteright adieresis Euro fi ");

  const Glyphs four(glyphs.begin(), glyphs.end() - 1);
  ExpectUnicodeBothWays(font, u"A’ä€ﬁ", glyphs);
  ExpectBothWays(font, Predefined(KJEncodingWindows), "A\x92\xE4\x80", four, u"A’ä€");
  ExpectBothWays(font, Predefined(KJEncodingFont), "A'\xAE", {glyphs[0], glyphs[1], glyphs[4]},
                 u"A’ﬁ");

  KJTranslator* toUnicode = KJNewTranslator(font, Predefined(KJEncodingUTF16BigEndian));
  EXPECT_EQ(CodeOf(toUnicode, glyphs[4], KJTranslateDecompose), U(u"fi"));
  KJTranslator* toMac = KJNewTranslator(font, Predefined(KJEncodingMacintosh));
  EXPECT_EQ(Translate(toMac, "A\x92\xE4", nullptr).text, "A\xD5\x8A");
  // The font's own encoding has another letter at the code that Windows has for ä.
  KJTranslator* toOwn = KJNewTranslator(font, Predefined(KJEncodingFont));
  EXPECT_EQ(Translate(toOwn, U(u"a\nä"), Predefined(KJEncodingUTF16BigEndian)).text, "a\n");

  KJFontDict* symbol = Find("StandardSymbolsPS");
  EXPECT_NE(Decode(symbol, u"α"), Glyphs{0});
  EXPECT_EQ(Decode(symbol, "a", Predefined(KJEncodingWindowsBuiltin)), Decode(symbol, u"α"));
  EXPECT_EQ(Decode(symbol, u"\uE061"), Decode(symbol, u"α"));
}

// The Unicode subtables of these fonts have the codes of their Type 1 versions, and both must give
// the same answers.
TEST_F(Codes, SymbolsInOpenTypeAreNoLetters) {
  const Path urw = "/usr/share/fonts";
  StartWith(
      {urw / "opentype/urw-base35/StandardSymbolsPS.otf", urw / "opentype/urw-base35/D050000L.otf"},
      KJFlagNoInstalledFonts);
  const Path others = machine.Folder() / "type1";
  create_directories(others);
  for (const char* name : {"StandardSymbolsPS.t1", "D050000L.t1"})
    create_symlink(urw / "type1/urw-base35" / name, others / name);
  KJFontContext* type1 = KJCreateFontContext();
  const std::string folder = others;
  const char* const folders[] = {folder.c_str(), nullptr};
  ASSERT_TRUE(KJAddFontsAndConfig(type1, 1, 0, folders, nullptr));

  const auto namesOf = [](KJFontDict* font, const Glyphs& glyphs) {
    std::vector<const char*> names(KJGetValDataLength(font, "charstringnames") / sizeof(char*));
    KJGetVal(font, "charstringnames", names.data(), names.size() * sizeof(char*));
    std::vector<std::string> found;
    for (uint32_t glyph : glyphs) found.push_back(names.at(glyph));
    return found;
  };
  std::string codes;
  for (int code = ' '; code < 256; ++code) codes += static_cast<char>(code);
  for (const auto& [name, character] : {std::pair("StandardSymbolsPS", u"α"), {"D050000L", u"✔"}}) {
    KJFontDict* const font = Find(name);
    KJFontDict* const other = KJFindFont(type1, name, KJTechnologyAny);
    EXPECT_NE(Decode(font, character), Glyphs{0}) << name;
    EXPECT_EQ(Decode(font, u"a"), Glyphs{0}) << name;
    for (int32_t encoding : {KJEncodingFont, KJEncodingPlatform, KJEncodingWindows,
                             KJEncodingMacintosh, KJEncodingWindowsBuiltin}) {
      EXPECT_EQ(namesOf(font, Decode(font, codes, Predefined(encoding))),
                namesOf(other, Decode(other, codes, Predefined(encoding))))
          << name << " " << encoding;
    }
  }
}

TEST_F(Codes, DingbatsGoByTheirBuiltInEncoding) {
  StartWith({"/usr/share/fonts/type1/urw-base35/D050000L.t1"});
  KJFontDict* font = Find("D050000L");
  const Glyphs glyphs = Decode(font, "!4", Predefined(KJEncodingFont));
  ASSERT_EQ(std::ranges::count(glyphs, Decode(font, u"A").at(0)), 0);
  ExpectBothWays(font, Predefined(KJEncodingUTF16BigEndian), U(u"✁✔"), glyphs);
  EXPECT_EQ(Decode(font, u"\uE021\uE034"), glyphs);
}

TEST_F(Codes, OldHebrewAndArabicFontsAreKnownByTheirCharacterSet) {
  StartWithCodedFonts();
  const struct {
    const char* font;
    int32_t script;
    std::string text;
    std::u16string characters;
  } kCases[] = {{"OldHebrew", KJScriptHebrew, "A\xE0", u"A\u05D0"},
                {"OldArabic", KJScriptArabic, "A\xC7", u"A\u0627"}};
  for (const auto& [name, script, text, characters] : kCases) {
    KJFontDict* font = Find(name);
    EXPECT_EQ(ValueOf(font, "writingscript"), script);
    EXPECT_EQ(ValueOf(font, "angleclass"), 0);
    ExpectBothWays(font, Predefined(KJEncodingWindows), text, {2, 3}, characters);
    ExpectUnicodeBothWays(font, characters, {2, 3});
  }
}

TEST_F(Codes, AJapaneseBitmapFaceHasShiftJISCodesForGlyphs) {
  UseOwnInstalledFonts();
  machine.Write(Fonts() / "kana.bdf", R"(STARTFONT 2.1
FONT -x-Jpn System-Medium-R-Normal--4-40-72-72-C-40-ISO10646-1
SIZE 4 72 72
FONTBOUNDINGBOX 4 4 0 0
STARTPROPERTIES 4
FAMILY_NAME "Jpn System"
PIXEL_SIZE 4
CHARSET_REGISTRY "ISO10646"
CHARSET_ENCODING "1"
ENDPROPERTIES
CHARS 1
STARTCHAR a
ENCODING 12354
SWIDTH 1000 0
DWIDTH 4 0
BBX 1 1 0 0
BITMAP
80
ENDCHAR
ENDFONT
)");
  ASSERT_TRUE(Start(KJFlagSharedFolder));
  KJFontDict* font = KJGetIndexedFont(context, KJGetIndexedFontGroup(context, "familyname", 0), 0);
  ASSERT_EQ(ValueOf(font, "writingscript"), KJScriptJapanese);
  ExpectBothWays(font, Predefined(KJEncodingWindows), "A\x82\xA0", {'A', 0x82A0}, u"Aあ");
  ExpectUnicodeBothWays(font, u"Aあ", {'A', 0x82A0});
  ExpectBothWays(font, OfCMap("Identity-H"), U(std::u16string{843}), {0x82A0});
}

TEST_F(Codes, AHostsEncodingNamesGlyphsAndMayChange) {
  StartWith({"truetype.ttf", "opentype.otf"}, KJFlagNoInstalledFonts);
  std::vector<const char*> names(256, ".notdef");
  names[1] = "V";
  names[2] = "g123";
  KJEncoding* encoding = KJNewEncoding();
  KJSetType1Encoding(encoding, names.data(), false, true);
  EXPECT_EQ(Decode(Find("TestTrueType"), "\1\2A", encoding), (Glyphs{3, 123, 0}));
  EXPECT_EQ(Decode(Find("TestOpenType"), "\1\2A", encoding), (Glyphs{3, 0, 0}));

  KJTranslator* translator = KJNewTranslator(Find("TestOpenType"), encoding);
  names[1] = "A";
  KJSetType1Encoding(encoding, names.data(), false, true);
  EXPECT_EQ(Decode(Find("TestOpenType"), "\1", encoding), Glyphs{2});
  KJDeleteEncoding(encoding);
  PurgeAll();
  EXPECT_EQ(CodeOf(translator, 3), "\1");

  KJDeleteFont(context, Find("TestOpenType"));
  EXPECT_EQ(Translate(translator, "A", nullptr).status, KJStatusNoTranslator);
  KJDeleteTranslator(translator);
}

TEST_F(Codes, CIDFontsGoByTheCMapsOfTheirCollection) {
  StartWith({"cid.otf", "bare_cid.cff"});
  EXPECT_TRUE(KJCMapIsAvailable(context, "90ms-RKSJ-V"));
  EXPECT_FALSE(KJCMapIsAvailable(context, "Nowhere-H"));
  for (KJFontDict* font : {Find("TestCID"), Find("TestBareCID")}) {
    ExpectUnicodeBothWays(font, u"AV", {34, 55});
    ExpectBothWays(font, Predefined(KJEncodingWindows), "AV", {34, 55}, u"AV");
    ExpectBothWays(font, OfCMap("Identity-H"), U(std::u16string{34, 55}), {34, 55}, u"AV");
    EXPECT_EQ(Decode(font, "\x82\xA0", nullptr), Glyphs{0});  // a CID beyond the font's
  }
  EXPECT_FALSE(KJEncodingIsValid(Find("TestBareCID"), OfCMap("GBK-EUC-H")));
}

TEST_F(Codes, VerticalTextTakesTheVerticalTwinOfItsCMap) {
  StartWith({"cid_type1.ps"});
  KJFontDict* font = Find("TestCIDType1");
  const int32_t allOfJapan1 = 8720;
  ASSERT_TRUE(KJDefKeyVal(font, "numglyphs", &allOfJapan1));
  const std::string comma = "\xA1\xA2";
  EXPECT_EQ(Decode(font, comma, OfCMap("EUC-H"), 0), Glyphs{634});
  EXPECT_EQ(Decode(font, comma, OfCMap("EUC-H"), 1), Glyphs{7887});
  EXPECT_EQ(Decode(font, "\t", OfCMap("EUC-H")), Glyphs{231});  // of the CMap's notdef range
}

TEST_F(Codes, VerticalFormsHaveTheCodesOfTheirSigns) {
  StartWith({kNotoFile});
  KJFontDict* font = Find(kNoto);
  const KJEncoding* utf16 = Predefined(KJEncodingUTF16BigEndian);
  for (const KJEncoding* encoding :
       std::initializer_list<const KJEncoding*>{OfCodePage(932), Predefined(KJEncodingWindows)}) {
    KJTranslator* translator = KJNewTranslator(font, encoding);
    std::string found;
    for (uint32_t glyph : Decode(font, U(u"、。…（"), utf16, 1))
      found += CodeOf(translator, glyph, KJTranslateEquivalents);
    EXPECT_EQ(found, "\x81\x41\x81\x42\x81\x63\x81\x69");
    KJDeleteTranslator(translator);
  }
}

TEST_F(Codes, ControlsPassOnRequest) {
  StartWith({"/usr/share/fonts/type1/urw-base35/NimbusSans-Regular.t1",
             "/usr/share/fonts/opentype/urw-base35/NimbusRoman-Regular.otf",
             Path(kDejaVuFolder) / "DejaVuSans.ttf"},
            KJFlagNoInstalledFonts);
  for (const char* name : {"NimbusSans-Regular", "NimbusRoman-Regular", "DejaVuSans"}) {
    KJTranslator* toMac = KJNewTranslator(Find(name), Predefined(KJEncodingMacintosh));
    for (int32_t from : {KJEncodingFont, KJEncodingWindows})
      EXPECT_EQ(Translate(toMac, "A\tB\r", Predefined(from), KJTranslateControls).text, "A\tB\r")
          << name << " " << from;
  }
}

TEST_F(Codes, ReportShortBuffersAndMissingCodes) {
  StartWithCodedFonts();
  KJFontDict* font = Find("Unicode-JP");
  KJGlyphEntry entries[2] = {};
  int32_t count = 1;
  EXPECT_EQ(KJGetGlyphIDs(font, BytesOf("AA"), 2, nullptr, 0, entries, &count), KJStatusTooSmall);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(entries[0].glyph + entries[1].glyph, 2u);
  EXPECT_EQ(KJGetGlyphIDs(font, BytesOf("A"), 1, OfCodePage(1251), 0, entries, &count),
            KJStatusNoDecoder);
  EXPECT_EQ(KJGetGlyphIDs(nullptr, BytesOf("A"), 1, nullptr, 0, entries, &count), KJStatusBadFont);

  KJTranslator* translator = KJNewTranslator(font, nullptr);
  uint8_t byte;
  int32_t size = 1;
  EXPECT_EQ(KJTranslateGlyphID(translator, 3, &byte, &size, 0), KJStatusTooSmall);
  EXPECT_EQ(size, 2);
  EXPECT_EQ(KJTranslateGlyphID(translator, 8, &byte, &size, 0), KJStatusUntranslated);
  EXPECT_EQ(KJTranslateGlyphID(nullptr, 3, &byte, &size, 0), KJStatusNoTranslator);

  const KJEncoding* utf16 = Predefined(KJEncodingUTF16BigEndian);
  const Translation cramped = Translate(translator, U(u"AあA"), utf16, 0, 2);
  EXPECT_EQ(std::tie(cramped.status, cramped.text, cramped.consumed, cramped.needed),
            std::tuple(KJStatusTooSmall, "A", 2, 4));
  const Translation stopped = Translate(translator, U(u"A가A"), utf16, KJTranslateStopAtFirstMiss);
  EXPECT_EQ(std::tie(stopped.status, stopped.text, stopped.consumed),
            std::tuple(KJStatusUntranslated, "A", 2));
  EXPECT_EQ(Translate(translator, U(u"\n"), utf16, KJTranslateEquivalents).status,
            KJStatusEquivalent);
  EXPECT_EQ(Translate(translator, U(u"\n"), utf16, KJTranslateControls).status, KJStatusOk);
  EXPECT_EQ(Translate(translator, U(u"亜"), utf16, KJTranslateByCodePage).text, "\x88\x9F");
  EXPECT_EQ(Translate(translator, "A", OfCMap("EUC-H"), KJTranslateByCodePage).status,
            KJStatusNoTranslator);
}

TEST_F(Codes, TranslatorsWithoutAFont) {
  ASSERT_TRUE(Start(kCMapsOnly));
  KJUniTranslator* shared = KJNewCMapUnicodeTranslator(nullptr, "90ms-RKSJ-H");
  KJDeleteUniTranslator(shared);
  PurgeAll();
  EXPECT_EQ(KJNewCMapUnicodeTranslator(nullptr, "90ms-RKSJ-H"), shared);
  EXPECT_EQ(Translate(shared, "A\x82\xA0").text, U(u"Aあ"));
  EXPECT_EQ(Translate(shared, "ABC", 0, 3).needed, 6);
  EXPECT_EQ(Translate(shared, "ABC", KJTranslateStopWhenFull, 2).status, KJStatusTooSmall);
  EXPECT_EQ(Translate(shared, "ABC", KJTranslateStopWhenFull, 2).needed, 2);
  EXPECT_EQ(KJNewCMapUnicodeTranslator(nullptr, "Identity-H"), nullptr);

  KJTranslator* toEUC = KJNewCIDTranslator("EUC-H");
  EXPECT_EQ(Translate(toEUC, "\x82\xA0", OfCMap("90ms-RKSJ-H")).text, "\xA4\xA2");
  EXPECT_EQ(Translate(toEUC, "\x85\x40", OfCMap("90ms-RKSJ-H")).status, KJStatusRefused);
  EXPECT_EQ(
      Translate(toEUC, U(u"あA"), Predefined(KJEncodingUCS2BigEndian), KJTranslateEquivalents).text,
      "\xA4\xA2"
      "A");
  EXPECT_EQ(KJNewCIDTranslator("Nowhere-H"), nullptr);

  // Codes of four bytes, in both directions.
  const std::string radical = "\x81\x38\xFD\x38";
  EXPECT_EQ(
      Translate(KJNewCIDTranslator("GBK2K-H"), U(u"⺀"), Predefined(KJEncodingUCS2BigEndian)).text,
      radical);
  EXPECT_EQ(Translate(KJNewCIDTranslator("UniGB-UCS2-H"), radical, OfCMap("GBK2K-H")).text,
            U(u"⺀"));
}

// Codes that iconv maps to the private-use area count as codes without a character.
TEST_F(Codes, CMapTranslatorsAgreeWithIconv) {
  ASSERT_TRUE(Start(kCMapsOnly));
  const std::pair<const char*, const char*> kCases[] = {{"90ms-RKSJ-H", "CP932"},
                                                        {"GBK-EUC-H", "CP936"},
                                                        {"KSCms-UHC-H", "CP949"},
                                                        {"ETen-B5-H", "CP950"}};
  for (const auto& [cmap, codePage] : kCases) {
    KJUniTranslator* translator = KJNewCMapUnicodeTranslator(nullptr, cmap);
    int compared = 0;
    std::u16string different;
    for (const auto& [code, character] : CodesOf(codePage)) {
      const Translation result = Translate(translator, code, KJTranslateEquivalents);
      if (result.status == KJStatusUntranslated || (character >= 0xE000 && character < 0xF900))
        continue;
      ++compared;
      if (result.text != U({&character, 1})) different += character;
    }
    EXPECT_GT(compared, 7000) << cmap;
    EXPECT_EQ(different, u"") << cmap;
    KJDeleteUniTranslator(translator);
  }
}

TEST_F(Codes, SingleByteCodePagesAgreeWithIconv) {
  StartWith({kDejaVuFolder + "/DejaVuSans.ttf"s}, KJFlagNoInstalledFonts);
  KJFontDict* font = Find("DejaVuSans");
  for (int32_t codePage : {1250, 1251, 1252, 1253, 1254, 1255, 1256, 1257, 1258}) {
    std::string text;
    std::u16string characters;
    for (const auto& [code, character] : CodesOf(("CP" + std::to_string(codePage)).c_str())) {
      if (code.size() > 1 || Decode(font, {&character, 1}) == Glyphs{0}) continue;
      text += code;
      characters += character;
    }
    SCOPED_TRACE(codePage);
    EXPECT_GT(text.size(), 180u);
    for (size_t i = 0; i < text.size(); i += 32) {
      const std::u16string part = characters.substr(i, 32);
      ExpectBothWays(font, OfCodePage(codePage), text.substr(i, 32), Decode(font, part), part);
    }
  }
}

// In every encoding that a font can serve, a text shows the glyphs of its UTF-16, and its
// characters survive the conversion to Unicode and back.
TEST_F(Codes, CharactersBeyondTheBasicPlaneAreSurrogatePairs) {
  StartWith({Path(kDejaVuFolder) / "DejaVuSans.ttf", kNotoFile});
  for (const auto& [name, text, glyphs] :
       {std::tuple{"DejaVuSans", u"\U0001F600\U0001D538"s, Glyphs{5857, 5495}},
        std::tuple{kNoto, u"\U00020BB7"s, Glyphs{59625}}}) {
    ExpectBothWays(Find(name), Predefined(KJEncodingUTF16BigEndian), U(text), glyphs);
    ExpectBothWays(Find(name), Predefined(KJEncodingUTF16LittleEndian), Swapped(U(text)), glyphs);
  }
  // Neither half has a glyph, nor have a pair that the font lacks and one half in a text.
  EXPECT_EQ(Decode(Find("DejaVuSans"), u"\U00020BB7"s), Glyphs{0});
  EXPECT_EQ(Decode(Find("DejaVuSans"), std::u16string{0xD83D, u'A', 0xDE00}), (Glyphs{0, 36, 0}));
}

TEST_F(Codes, EveryEncodingShowsWhatUTF16Shows) {
  StartWithCodedFonts();
  const Path installed = machine.Folder() / "installed";
  for (const Path& file : {Path(kDejaVuFolder) / "DejaVuSans.ttf", Path(kNotoFile),
                           Path("/usr/share/fonts/opentype/urw-base35/NimbusSans-Regular.otf"),
                           Path("/usr/share/fonts/type1/urw-base35/NimbusRoman-Regular.t1"),
                           Path("/usr/share/fonts/truetype/wqy/wqy-microhei.ttc")}) {
    ASSERT_TRUE(exists(file)) << file << " is missing; packages.txt lists its package";
    create_directories(installed);
    create_symlink(file, installed / file.filename());
  }
  ASSERT_TRUE(AddFolder(installed));
  const KJEncoding* utf16 = Predefined(KJEncodingUTF16BigEndian);
  const std::pair<KJEncoding*, const char*> kCases[] = {
      {OfCodePage(932), "CP932"},          {OfCodePage(936), "CP936"},
      {OfCodePage(949), "CP949"},          {OfCodePage(950), "CP950"},
      {OfCodePage(1250), "CP1250"},        {OfCodePage(1251), "CP1251"},
      {OfCodePage(1252), "CP1252"},        {OfCodePage(1253), "CP1253"},
      {OfCodePage(1256), "CP1256"},        {OfCMap("UniGB-UCS2-H"), "UCS-2BE"},
      {OfCMap("UniKS-UTF16-H"), "UCS-2BE"}};
  size_t compared = 0;
  for (const auto& [encoding, name] : kCases) {
    const std::map<std::string, char16_t> codes = CodesOf(name);
    for (KJFontDict* font : AllFonts()) {
      if (!KJEncodingIsValid(font, encoding)) continue;
      std::string text;
      std::u16string characters;
      Glyphs glyphs;
      for (const auto& [code, character] : codes) {
        // Marks join the character before them.
        const Glyphs found = Decode(font, std::u16string{u'A', character});
        const bool isPrivate = character >= 0xE000 && character < 0xF900;
        if (found.size() != 2 || found[1] == 0 || isPrivate) continue;
        text += code;
        characters += character;
        glyphs.push_back(found[1]);
      }
      SCOPED_TRACE(NameOf(font) + " " + name);
      compared += glyphs.size();
      const Glyphs decoded = Decode(font, text, encoding);
      ASSERT_EQ(decoded.size(), glyphs.size());
      std::u16string different;
      for (size_t i = 0; i < glyphs.size(); ++i) {
        if (decoded[i] != glyphs[i]) different += characters[i];
      }
      EXPECT_EQ(different, u"");
      KJTranslator* there = KJNewTranslator(font, encoding);
      KJTranslator* back = KJNewTranslator(font, utf16);
      const int32_t room = 4 * text.size() + 1;
      const std::string coded = Translate(there, U(characters), utf16, 0, room).text;
      const std::string returned = Translate(back, coded, encoding, 0, room).text;
      EXPECT_TRUE(returned == U(characters));
      KJDeleteTranslator(there);
      KJDeleteTranslator(back);
    }
  }
  EXPECT_GT(compared, 500'000u);
}

// The CMaps know only those codes of these sets whose characters their collection has.
TEST_F(Codes, CharacterSetsWithLongCodesReachAllThatAFontHas) {
  StartWith({kNotoFile, "/usr/share/fonts/truetype/wqy/wqy-microhei.ttc"});
  for (const char* name : {kNoto, "WenQuanYiMicroHei"}) {
    KJFontDict* font = Find(name);
    ExpectBothWays(font, OfCMap("GBK2K-H"), "A\x81\x30\x84\x38\xD6\xD0\x83\x36\x84\x33",
                   Decode(font, u"A©中한"), u"A©中한");
    ExpectBothWays(font, OfCMap("KSC-Johab-H"), "\xD9\xE6\xD0\x65", Decode(font, u"€한"), u"€한");
  }
  KJFontDict* font = Find(kNoto);
  const Glyphs glyphs = Decode(font, u"\U000282E2");
  ASSERT_NE(glyphs, Glyphs{0});
  ExpectBothWays(font, OfCMap("HKscs-B5-H"), "\x9D\xF2", glyphs);
}

// A glyph may also be that of a radical or of a compatibility character.
TEST_F(Codes, AComposedFontGivesTheUsualCharacters) {
  StartWith({kDejaVuFolder + "/DejaVuSans.ttf"s, kNotoFile});
  const KJMatrix2x3* const matrices[] = {nullptr, nullptr};
  for (const char* latin : {"DejaVuSans-UniJIS-UCS2-H", "DejaVuSans-UniJIS-UTF16-H",
                            "DejaVuSans-KSCms-UHC-H", "DejaVuSans-Identity-H"}) {
    SCOPED_TRACE(latin);
    const char* components[] = {latin, kNoto, nullptr};
    KJFontDict* font = KJComposeFont(context, "Composed", components, matrices, nullptr, 2);
    ASSERT_NE(font, nullptr);
    ExpectUnicodeBothWays(font, u"A一來", Decode(font, u"A一來"));
    ExpectBothWays(font, OfCMap("GBK-EUC-H"), "A\xD2\xBB", Decode(font, u"A一"), u"A一");
    KJDeleteFont(context, font);
  }
}

// The script of such a font is that of its codes, not of its first component.
TEST_F(Codes, AComposedFontMayBeginWithLatin) {
  StartWith({kDejaVuFolder + "/DejaVuSans.ttf"s, "/usr/share/fonts/truetype/wqy/wqy-microhei.ttc"});
  const KJMatrix2x3* const matrices[] = {nullptr, nullptr};
  for (const char* latin : {"DejaVuSans-GBK-EUC-H", "DejaVuSans-UniGB-UCS2-H", "DejaVuSans-GBK2K-H",
                            "DejaVuSans-Identity-H"}) {
    SCOPED_TRACE(latin);
    const char* components[] = {latin, "WenQuanYiMicroHei", nullptr};
    KJFontDict* font = KJComposeFont(context, "Composed", components, matrices, nullptr, 2);
    ASSERT_NE(font, nullptr);
    const Glyphs glyphs = Decode(font, u"A中文一");
    EXPECT_EQ(std::ranges::count(glyphs, 0u), 0);
    ExpectUnicodeBothWays(font, u"A中文一", glyphs);
    KJDeleteFont(context, font);
  }
}

TEST_F(Codes, AComposedFontsOwnCodesAreThoseOfItsFirstComponent) {
  StartWithCodedFonts();
  const char* components[] = {"Unicode-JP", "UnicodeOnly"};
  KJFontDict* font = KJComposeFont(context, "Composed", components, nullptr, nullptr, 2);
  ASSERT_NE(font, nullptr);
  KJTranslator* toOwn = KJNewTranslator(font, Predefined(KJEncodingFontBuiltin));
  EXPECT_EQ(Translate(toOwn, "A\x82\xA0", nullptr).text, "A\x82\xA0");
  KJDeleteTranslator(toOwn);

  std::vector<const char*> names(256);
  KJBool keepsBuiltIn, matchesTrueTypeNames;
  KJGetType1Encoding(Predefined(KJEncodingWindows), names.data(), &keepsBuiltIn,
                     &matchesTrueTypeNames);
  KJEncoding* byNames = OfCodePage(-1);
  KJSetType1Encoding(byNames, names.data(), false, false);
  KJTranslator* toNames = KJNewTranslator(font, byNames);
  EXPECT_EQ(Translate(toNames, "A", Predefined(KJEncodingWindows)).text, "A");
  KJDeleteTranslator(toNames);
}

TEST_F(Codes, AFontOfItsOwnCollectionTakesShiftJISByItsUnicodeSubtable) {
  if (!std::filesystem::exists(kNotoFile)) GTEST_SKIP() << "needs fonts-noto-cjk";
  StartWith({kNotoFile});
  ExpectAllCharacters(kNoto);
  KJFontDict* font = Find(kNoto);
  const Glyphs glyphs = Decode(font, u"A日本語あ");
  ExpectUnicodeBothWays(font, u"A日本語あ", glyphs);
  const std::string shiftJIS = "A\x93\xFA\x96\x7B\x8C\xEA\x82\xA0";
  for (const KJEncoding* encoding : std::initializer_list<const KJEncoding*>{
           nullptr, Predefined(KJEncodingMacintosh), OfCodePage(932), OfCMap("90ms-RKSJ-H")}) {
    ExpectBothWays(font, encoding, shiftJIS, glyphs, u"A日本語あ");
  }
  ExpectBothWays(font, Predefined(KJEncodingPDFDoc), "A\xE9\x93", Decode(font, u"Aéﬁ"), u"Aéﬁ");
  ExpectBothWays(font, OfCodePage(936), "\xC8\xD5\xB1\xBE", {glyphs[1], glyphs[2]}, u"日本");
  ExpectBothWays(font, OfCMap("EUC-H"), "A\xC6\xFC\xCB\xDC\xB8\xEC\xA4\xA2", glyphs, u"A日本語あ");
  ExpectBothWays(font, OfCMap("Identity-H"), U(std::u16string(glyphs.begin(), glyphs.end())),
                 glyphs);
  for (const auto& [code, character] : CodesOf("CP932")) {
    ASSERT_EQ(Decode(font, code, nullptr), Decode(font, {&character, 1})) << std::hex << +character;
  }
}

TEST_F(Codes, RefusedMemoryEndsInAStatus) {
  StartWithCodedFonts();
  KJFontDict* font = Find("ShiftJIS2");
  const KJEncoding* ucs2 = Predefined(KJEncodingUCS2BigEndian);
  for (long grants = 0;; grants += 1 + grants / 8) {
    PurgeAll();
    memory.grantsLeft = grants;
    KJTranslator* translator = KJNewTranslator(font, Predefined(KJEncodingUTF16BigEndian));
    const Translation result = Translate(translator, U(u"あ"), ucs2);
    const bool hadEnough = std::exchange(memory.grantsLeft, -1) > 0;
    KJDeleteTranslator(translator);
    ASSERT_TRUE(result.status == KJStatusOk ? result.text == U(u"あ") : !hadEnough) << grants;
    if (hadEnough) break;
  }
}

TEST_F(Codes, ATranslatorForgetsThatMemoryWasRefused) {
  StartWithCodedFonts();
  for (const char* name : {"UnicodeOnly", "GBK"}) {
    KJTranslator* translator = KJNewTranslator(Find(name), OfCMap("EUC-H"));
    for (long grants = 0; grants < 40; ++grants) {
      PurgeAll();
      memory.grantsLeft = grants;
      CodeOf(translator, 1);
      memory.grantsLeft = -1;
      ASSERT_EQ(CodeOf(translator, 1), " ") << name << ", " << grants;
    }
    KJDeleteTranslator(translator);
  }
}

// Descriptors ran out, or a network share was away for a moment.
TEST_F(Codes, TextIsRightAgainOnceItsFontCanBeOpened) {
  const Path away = machine.Folder() / "away";
  for (const char* file : {"type1.pfb", "opentype.otf", "cid_type1.ps", "cid.otf", "truetype.ttf",
                           "/usr/share/fonts/type1/urw-base35/D050000L.t1"}) {
    const Path path = Install(file);
    std::map<int32_t, Glyphs> expected;
    for (const bool isAway : {false, true}) {
      ASSERT_TRUE(Start(kCMapsOnly) && AddFolder(Fonts()));
      KJFontDict* const font = AllFonts().at(0);
      PurgeAll();
      if (isAway) rename(path, away);
      for (int32_t number = 0; isAway && number < KJEncodingEnd; ++number) {
        KJGlyphEntry glyphs[2];
        int32_t count = 2;
        EXPECT_NE(KJGetGlyphIDs(font, BytesOf("AA"), 2, Predefined(number), 0, glyphs, &count),
                  KJStatusOk)
            << file << ' ' << number;
      }
      if (isAway) rename(away, path);
      for (int32_t number = 0; number < KJEncodingEnd; ++number) {
        const Glyphs glyphs = Decode(font, "A\0\0A"s, Predefined(number));
        EXPECT_EQ(glyphs, expected.try_emplace(number, glyphs).first->second)
            << file << ' ' << number;
      }
      Stop();
    }
    remove(path);
  }
}

}  // namespace
