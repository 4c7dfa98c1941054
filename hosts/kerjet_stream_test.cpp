// Fonts from and to a host's streams, rearranged fonts and menu names, through the public header.
#include <gmock/gmock.h>

#include <array>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <string>
#include <string_view>
#include <vector>

#include "test_font_engine.h"
#include "test_memory_stream.h"

namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;

// Codes have two bytes. The range starts at CID 1, so 0041 gives 1 and 0042 gives 2.
constexpr const char* kCMap = R"(%!PS
/CIDInit /ProcSet findresource begin 12 dict begin begincmap
/CIDSystemInfo 3 dict dup begin /Registry (Quennel) def /Ordering (Japan1) def end def
/CMapName /Streamed-H def
1 begincodespacerange <0000> <ffff> endcodespacerange
1 begincidrange <0041> <0042> 1 endcidrange
endcmap)";

// A CMap with the code A for that CID, and one without codes of its own that uses it.
std::string CMapOf(int cid) {
  // The 8 characters replaced are the end of the range and its first CID. With cid 2, the code
  // 0041 gives 2 and 0042 gives 3.
  std::string text = kCMap;
  return text.replace(text.find("<0042> 1"), 8, "<0042> " + std::to_string(cid));
}
constexpr const char* kUser = R"(%!PS
/CIDInit /ProcSet findresource begin 12 dict begin begincmap /Streamed-H usecmap
/CIDSystemInfo 3 dict dup begin /Registry (Quennel) def /Ordering (Japan1) def end def
/CMapName /User-H def
endcmap)";

// Starts the engine but adds no folder, so a test that wants fonts from files adds one itself.
class StreamFonts : public FontEngine {
 protected:
  void SetUp() override { ASSERT_TRUE(Start()); }

  // A handle whose files lie in Fonts().
  KJTempFontsHandle* NewHandle() {
    // KJNewTempFontsHandle takes no folder; the working directory at the time of the call decides
    // where its files go. The directory belongs to the whole process, so it is put back at once.
    const Path before = std::filesystem::current_path();
    create_directories(Fonts());
    current_path(Fonts());
    KJTempFontsHandle* handle = KJNewTempFontsHandle();
    current_path(before);
    return handle;
  }
  // Counts whatever lies in Fonts(), so a test that uses it must not install fonts there. The
  // folder has to exist, which NewHandle sees to; without it the iterator throws.
  auto TempFiles() const { return std::distance(std::filesystem::directory_iterator(Fonts()), {}); }
};

TEST_F(StreamFonts, EveryFormatIsReadAgainAfterAPurge) {
  for (const char* file : {"truetype.ttf", "opentype.otf", "bare.cff", "cid.otf", "type1.pfb",
                           "hex.pfa", "cid_type1.ps", "collection.ttc"}) {
    SCOPED_TRACE(file);
    MemoryStream stream = MemoryStream::OfTestFont(file);
    KJFontDict* font = KJNewFont(context, &stream, 0);
    ASSERT_TRUE(font);
    EXPECT_EQ(Find(NameOf(font)), font);
    PurgeAll();
    // After the purge the value has to come from the stream again, so a stream must live as long
    // as its font. Here the font is deleted before the stream goes out of scope at the end of the
    // round.
    EXPECT_GT(ValueOf(font, "numglyphs"), 1);
    KJDeleteFont(context, font);
  }
}

TEST_F(StreamFonts, TheIndexChoosesAMemberAndOtherDataAreRefused) {
  MemoryStream collection = MemoryStream::OfTestFont("collection.ttc");
  KJFontDict* second = KJNewFont(context, &collection, 1);
  ASSERT_TRUE(second);
  EXPECT_NE(NameOf(second), NameOf(KJNewFont(context, &collection, 0)));
  // The collection itself is good; an index below zero or beyond its members is refused.
  for (int32_t index : {-1, 99}) EXPECT_FALSE(KJNewFont(context, &collection, index));
  // Metrics without outlines, an empty stream and plain text give no font.
  for (MemoryStream other :
       {MemoryStream::OfTestFont("type1.pfm"), MemoryStream::OfTestFont("hex.afm"),
        MemoryStream(""), MemoryStream("no font")}) {
    EXPECT_FALSE(KJNewFont(context, &other, 0));
  }
}

// A host can take another font in place of a damaged one.
TEST_F(StreamFonts, ADamagedFontIsRefusedAndANamelessOneIsNot) {
  MemoryStream cut;
  std::ifstream file("/usr/share/fonts/type1/urw-base35/NimbusSans-Regular.t1", std::ios::binary);
  cut.bytes.assign(std::istreambuf_iterator<char>(file), {});
  // Without this check a missing or shorter file would be filled up with zeros by resize instead
  // of being cut.
  ASSERT_GT(cut.bytes.size(), 8000u);
  cut.bytes.resize(8000);
  EXPECT_FALSE(KJNewFont(context, &cut, 0));

  MemoryStream nameless = MemoryStream::OfTestFont("truetype.ttf");
  // The first "name" in the file is the tag in the table directory at its front. The new tag has
  // the same length, so the offsets of the tables still hold, but the font has no name table. Such
  // a font gets a made-up name, a different one at each load, as the last check shows.
  nameless.bytes.replace(nameless.bytes.find("name"), 4, "none");
  KJFontDict* first = KJNewFont(context, &nameless, 0);
  KJFontDict* second = KJNewFont(context, &nameless, 0);
  ASSERT_TRUE(first && second);
  EXPECT_GT(ValueOf(first, "numglyphs"), 1);
  EXPECT_NE(NameOf(first), NameOf(second));
}

TEST_F(StreamFonts, ATemporaryFileGoesWithItsLastReader) {
  KJTempFontsHandle* handle = NewHandle();
  MemoryStream stream = MemoryStream::OfTestFont("truetype.ttf");
  KJFontDict* first = KJNewTempFont(context, &stream, 0, handle);
  // The font that is copied isn't kept in a variable. It has its own temporary file, which the
  // copy reads as well.
  KJFontDict* copy = KJShallowCopyFont(context, KJNewTempFont(context, &stream, 0, handle));
  ASSERT_TRUE(first && copy);
  // From here on the stream can't serve the fonts, so later values must come from the temporary
  // files. The refused font must not leave a file, hence still 2.
  stream.bytes = "no font";
  EXPECT_FALSE(KJNewTempFont(context, &stream, 0, handle));
  EXPECT_EQ(TempFiles(), 2);

  KJDeleteFont(context, first);
  EXPECT_EQ(TempFiles(), 1);
  // Ends the handle's remaining font, but the copy still reads the file. It is removed when the
  // copy is deleted, as the last reader.
  KJDeleteTempFontsHandle(handle);
  PurgeAll();
  EXPECT_GT(ValueOf(copy, "numglyphs"), 1);
  KJDeleteFont(context, copy);
  EXPECT_EQ(TempFiles(), 0);
}

TEST_F(StreamFonts, TemporaryFontsKeepNoFilesOpen) {
  const auto openFiles = [] {
    // Linux lists the open descriptors of the process here. The iterator's own descriptor is in
    // every count, so it drops out of the comparison.
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  };
  KJTempFontsHandle* handle = NewHandle();
  MemoryStream stream = MemoryStream::OfTestFont("truetype.ttf");
  const auto before = openFiles();
  for (int i = 0; i < 3; ++i) {
    KJFontDict* font = KJNewTempFont(context, &stream, 0, handle);
    EXPECT_EQ(openFiles(), before);
    // Reading a value may open the file, but it must be closed again by the next count.
    EXPECT_GT(ValueOf(font, "numglyphs"), 1);
  }
  EXPECT_EQ(openFiles(), before);
  KJDeleteTempFontsHandle(handle);
}

TEST_F(StreamFonts, AStandInDoesNotKeepATemporaryFile) {
  KJTempFontsHandle* handle = NewHandle();
  MemoryStream first = MemoryStream::OfTestFont("truetype.ttf");
  MemoryStream second = MemoryStream::OfTestFont("opentype.otf");
  KJFontDict* base = KJNewTempFont(context, &first, 0, handle);
  // A policy is a list of steps closed by kjPolicyEnd. This one accepts any font as the model.
  const int32_t steps[] = {kjCopyAnyFont, kjPolicyEnd};
  const KJFontPolicy policy = steps;
  KJFontDict* standIn = KJFindOrFauxFont(context, "Missing", &policy, nullptr, nullptr);
  ASSERT_EQ(KJGetShadowFont(standIn), base);
  KJFontDict* other = KJNewFont(context, &second, 0);
  KJDeleteTempFontsHandle(handle);
  EXPECT_EQ(TempFiles(), 0);
  EXPECT_EQ(KJGetShadowFont(standIn), other);
}

TEST_F(StreamFonts, ACMapIsRegisteredAndKeepsItsFile) {
  KJTempFontsHandle* handle = NewHandle();
  MemoryStream stream(kCMap);
  // The result is a marker and not a font, so it must not be used or deleted like one.
  EXPECT_EQ(KJNewTempFont(context, &stream, 0, handle), KJ_FONT_IS_CMAP);
  KJDeleteTempFontsHandle(handle);
  EXPECT_TRUE(KJCMapIsAvailable(context, "Streamed-H"));
  // Unlike a font, the CMap survives its handle. Its file stays until the engine stops.
  EXPECT_EQ(TempFiles(), 1);
  Stop();
  EXPECT_EQ(TempFiles(), 0);
}

TEST_F(StreamFonts, DocumentsKeepTheirOwnCMapsOfTheSameName) {
  MemoryStream file = MemoryStream::OfTestFont("cid.otf"), user(kUser);
  // The engine keeps the address of a stream. Held by pointer, the streams stay where they are
  // when the vector grows.
  std::vector<std::unique_ptr<MemoryStream>> cmaps;
  std::vector<KJFontDict*> fonts;
  for (int cid : {1, 2}) {
    KJFontContext* document = KJCreateFontContext();
    cmaps.push_back(std::make_unique<MemoryStream>(CMapOf(cid)));
    EXPECT_EQ(KJNewFont(document, cmaps.back().get(), 0), KJ_FONT_IS_CMAP);
    EXPECT_EQ(KJNewFont(document, &user, 0), KJ_FONT_IS_CMAP);
    fonts.push_back(KJNewFont(document, &file, 0));
  }
  for (const char* name : {"Streamed-H", "User-H"}) {
    KJEncoding* encoding = KJNewEncoding();
    // The encoding has only the name of the CMap. Which of the two CMaps is meant follows from the
    // document that the font belongs to, so one encoding gives different glyphs for the two fonts.
    KJSetCIDEncoding(encoding, name, true);
    for (uint32_t cid : {1, 2}) {
      KJGlyphEntry entry{};
      int32_t count = 1;
      const uint8_t text[] = {0, 'A'};
      // The text is the code 0041, which is CID 1 in the first document and CID 2 in the second.
      // User-H has no codes of its own, so it must find the Streamed-H of its own document.
      EXPECT_EQ(KJGetGlyphIDs(fonts[cid - 1], text, 2, encoding, 0, &entry, &count), KJStatusOk);
      EXPECT_EQ(entry.glyph, cid) << name;
    }
    KJDeleteEncoding(encoding);
  }
}

TEST_F(StreamFonts, FontsAndCMapsAreWrittenBack) {
  MemoryStream file = MemoryStream::OfTestFont("type1.pfb"), cmap(kCMap), output;
  KJFontDict* font = KJNewFont(context, &file, 0);
  size_t size = 0;
  EXPECT_EQ(KJStreamFont(font, &size, &output, 0, 0), KJStatusOk);
  EXPECT_EQ(size, file.bytes.size());
  KJNewFont(context, &cmap, 0);
  EXPECT_EQ(KJStreamCMap("Streamed-H", nullptr, &output), KJStatusOk);
  // Both were written to the same stream one after the other, each byte for byte as it was read.
  EXPECT_EQ(output.bytes, file.bytes + kCMap);

  output.room = 10;
  EXPECT_EQ(KJStreamFont(font, &size, &output, 0, 0), KJStatusFailed);
  // On failure the size tells how much was written before the stream was full.
  EXPECT_EQ(size, 10u);
  EXPECT_EQ(KJStreamCMap("Other-H", &size, &output), KJStatusAbsent);
  EXPECT_EQ(KJStreamRearrangement(font, &size, &output), KJStatusBadFont);
}

TEST_F(StreamFonts, AMultipleMasterFontIsCompiledAtADesignWithinItsAxes) {
  MemoryStream file = MemoryStream::OfTestFont("masters.pfb"), cff;
  KJFontDict* font = KJNewFont(context, &file, 0);
  // Design coordinates are 16.16 numbers. The second axis ends at 700, so 701 is refused rather
  // than moved to the end of the axis.
  KJPSDownloadOptions options = {false, KJPSFormatOwn, {500 << 16, 701 << 16}, 2, 0};
  const KJPSDeviceSettings device = {true, KJTTDownloadDefault, KJPSDownloadCompiled, 3};
  EXPECT_FALSE(KJStreamPSFont(font, &options, &device, &cff));
  options.designVector[1] = 700 << 16;
  ASSERT_TRUE(KJStreamPSFont(font, &options, &device, &cff));
  KJFontDict* instance = KJNewFont(context, &cff, 0);
  ASSERT_TRUE(instance);
  constexpr uint32_t kGlyphA = 2;
  KJGlyphEntry glyph = {0, 0, kGlyphA, nullptr};
  KJFixedPoint end = {};
  KJGetGlyphLocations(instance, &glyph, 1, nullptr, nullptr, &end, false);
  // The end is where the pen stands after the A, thus its advance. 65536 is one em, so dividing by
  // 65.536 gives thousandths.
  EXPECT_NEAR(end.x / 65.536, 1000, 0.1);
}

TEST_F(StreamFonts, AMemberOfACollectionIsWrittenAlone) {
  MemoryStream collection = MemoryStream::OfTestFont("collection.ttc"), member;
  ASSERT_EQ(KJStreamFont(KJNewFont(context, &collection, 1), nullptr, &member, 0, 0), KJStatusOk);
  KJFontDict* font = KJNewFont(context, &member, 0);
  EXPECT_EQ(NameOf(font), "TestMember-Two");
  EXPECT_EQ(ValueOf(font, "numglyphs"), 4);
  uint32_t checksum = 0;
  // Adds up the file as big-endian 32-bit words: the shifts are 24, 16, 8 and 0, then 24 again.
  // The bytes 00 01 00 00 add 0x00010000.
  for (size_t i = 0; uint8_t byte : member.bytes) checksum += uint32_t{byte} << (24 - i++ % 4 * 8);
  // OpenType sets the adjustment in the head table so that a whole font file adds up to this
  // number. It therefore fails if the member was written with the adjustment it had in the
  // collection.
  EXPECT_EQ(checksum, 0xB1B0AFBA);
}

// ---- Rearranged fonts ----

// The glyphs of the test fonts: by index, and in TestCID.
constexpr uint32_t kA = 2, kV = 3, kCidA = 34, kCidV = 55;
// The component is in the upper 16 bits: In(1, 2) is 0x10002. Glyphs of component 0 are the same
// as in the font alone, which is why the tests write them without In.
constexpr uint32_t In(uint32_t component, uint32_t glyph) { return component << 16 | glyph; }

// Component 0 takes the codes that no other one claims. Component 1 gets a to z, read as A to Z,
// and ! as its V. Component 2 gets e040 as CID 55 and e041 as its code 0022, which is CID 34. The
// matrix for 9 and the codes after 7 usefont belong to no component, as there are just three.
constexpr const char* kRearranged = R"(%!PS Resource-Font
/CIDInit /ProcSet findresource begin
/Mixed [/TestCID-83pv-RKSJ-H /TestOpenType /TestCIDType1-Identity-H] beginrearrangedfont
1 beginusematrix [0.5 0 0.25 0.5 0 0.1] endusematrix
9 beginusematrix [2 0 0 2 0 0] endusematrix
1 usefont
1 beginbfrange <61> <7a> <41> endbfrange
1 beginbfchar <21> /V endbfchar
2 usefont
1 begincidchar <e040> 55 endcidchar
1 beginbfchar <e041> <0022> endbfchar
7 usefont
1 begincidchar <23> 1 endcidchar
endrearrangedfont end)";

class RearrangedFonts : public FontEngine {
 protected:
  using Glyphs = std::vector<uint32_t>;

  void SetUp() override {
    ASSERT_TRUE(Start(kCMapsOnly));
    for (const char* file : {"cid.otf", "opentype.otf", "cid_type1.ps"}) Install(file);
    // The stream is a temporary, so the file is written and closed before the folder is added.
    std::ofstream(Fonts() / "Mixed.ps") << kRearranged;
    ASSERT_TRUE(AddFolder(Fonts()));
    ASSERT_TRUE(mixed = Find("Mixed", KJTechnologyRearranged));
  }

  // Gives an empty list when the text can't be translated, so tests can tell that from a glyph 0.
  static Glyphs GlyphsOf(KJFontDict* font, const std::string& text, int32_t encoding = -1) {
    std::vector<KJGlyphEntry> entries(text.size());
    // The count goes in as the room for glyphs and comes back as their number. A glyph takes at
    // least one byte, so one entry per byte is enough; codes of two bytes make the result shorter.
    auto count = static_cast<int32_t>(text.size());
    if (KJGetGlyphIDs(font, reinterpret_cast<const uint8_t*>(text.data()), count,
                      KJGetPreDefinedEncoding(encoding), 0, entries.data(), &count)) {
      return {};
    }
    Glyphs glyphs;
    for (int32_t i = 0; i < count; ++i) glyphs.push_back(entries[i].glyph);
    return glyphs;
  }

  // The advance and the box, in thousandths of an em.
  static std::array<long, 5> Measure(KJFontDict* font, uint32_t glyph) {
    KJFontInst* instance = KJCreateFontInstance(font, nullptr, nullptr, nullptr, 0);
    // The advance comes first and the four numbers of the box follow it.
    KJFixed values[5];
    KJGet1GlyphMetrics(instance, glyph, values, nullptr, values + 1, nullptr, nullptr);
    KJDeleteFontInstance(instance);
    std::array<long, 5> rounded;
    for (size_t i = 0; i < rounded.size(); ++i) rounded[i] = std::lround(values[i] / 65.536);
    return rounded;
  }

  static std::string CodeOf(KJFontDict* font, uint32_t glyph, int32_t encoding) {
    KJTranslator* translator = KJNewTranslator(font, KJGetPreDefinedEncoding(encoding));
    // The size goes in as the room and comes back as the length of the code. The string is built
    // from both ends, so that zero bytes in UTF-16 codes are kept.
    uint8_t code[8];
    int32_t size = sizeof code;
    const KJStatus status = KJTranslateGlyphID(translator, glyph, code, &size, 0);
    KJDeleteTranslator(translator);
    return status == KJStatusOk ? std::string(code, code + size) : "(none)";
  }

  KJFontDict* Compose(std::vector<const char*> names, int32_t firstEncoding = -1) {
    // Doubles the second component and raises it by 0x4000, a quarter of an em.
    static constexpr KJMatrix2x3 kDoubledAndRaised = {0x20000, 0, 0, 0x20000, 0, 0x4000};
    // There are two matrices and two encodings, but the count passed below is that of the names,
    // so callers give two names.
    const KJMatrix2x3* matrices[] = {nullptr, &kDoubledAndRaised};
    const KJEncoding* encodings[] = {KJGetPreDefinedEncoding(firstEncoding), nullptr};
    return KJComposeFont(context, "Composed", names.data(), matrices, encodings, names.size());
  }

  KJFontDict* mixed = nullptr;
};

TEST_F(RearrangedFonts, AFileSendsCodesToItsComponents) {
  EXPECT_EQ(ValueOf(mixed, "writingscript"), KJScriptJapanese);
  // The second round reads the rearrangement again after a purge.
  for (int round = 0; round < 2; ++round, PurgeAll()) {
    // The 11 bytes are 9 codes, since E0 starts a code of two bytes. # went to a component that
    // doesn't exist, and b becomes B, which TestOpenType lacks; both give glyph 0.
    EXPECT_EQ(
        GlyphsOf(mixed, "Aav!\xE0\x40\xE0\x41V#b"),
        (Glyphs{kCidA, In(1, kA), In(1, kV), In(1, kV), In(2, kCidV), In(2, kCidA), kCidV, 0, 0}));
  }
  // Unicode text is sent through the font's own codes: U+6F3E has the Shift-JIS code E040, which
  // belongs to component 2.
  for (int32_t encoding : {KJEncodingUTF16BigEndian, KJEncodingUCS2BigEndian})
    EXPECT_EQ(GlyphsOf(mixed, "\0A\0a\x6F\x3E"s, encoding),
              (Glyphs{kCidA, In(1, kA), In(2, kCidV)}));
}

TEST_F(RearrangedFonts, GlyphsTranslateBackIntoCodes) {
  // The code is that of the rearranged font, so the A of component 1 is a small a.
  EXPECT_EQ(CodeOf(mixed, In(1, kA), KJEncodingWindows), "a");
  EXPECT_EQ(CodeOf(mixed, In(2, kCidV), KJEncodingWindows), "\xE0\x40");
  EXPECT_EQ(CodeOf(mixed, In(2, kCidV), KJEncodingUTF16BigEndian), "\x6F\x3E");
  EXPECT_EQ(CodeOf(mixed, kCidV, KJEncodingUTF16BigEndian), "\0V"s);
  // No code leads to this glyph.
  EXPECT_EQ(CodeOf(mixed, In(1, 1), KJEncodingWindows), "(none)");
}

TEST_F(RearrangedFonts, AGlyphIdSplitsIntoComponentAndGlyph) {
  EXPECT_EQ(ValueOf(mixed, "NumOKZComponents"), 3);
  uint32_t glyph = In(1, kA);
  int32_t component = -1;
  // Only the component is exchanged: 0x10002 becomes 0x20002. The call after it takes the number
  // apart again and writes the bare glyph over it.
  EXPECT_EQ(KJGetOKZGlyphID(mixed, 2, &glyph), KJStatusOk);
  EXPECT_EQ(glyph, In(2, kA));
  EXPECT_EQ(KJGetComponentGlyphID(mixed, &component, &glyph), KJStatusOk);
  EXPECT_EQ(std::pair(component, glyph), std::pair(2, kA));
  EXPECT_EQ(KJGetComponentGlyphID(Find("TestCID"), &component, &glyph), KJStatusBadFont);
  EXPECT_EQ(KJGetOKZGlyphID(Find("TestCID"), 1, &glyph), KJStatusBadFont);
}

TEST_F(RearrangedFonts, ABaselineShiftTurnsSidewaysWhereTheFontAsks) {
  KJFontDict* composed = Compose({"TestCID", "TestOpenType"});
  // The first glyph has no matrix and stays. The second one is raised by 0x4000 in Compose, and
  // the iterator writes the shift into the glyph's position only when the key is 1.
  for (const int32_t turns : {0, 1}) {
    ASSERT_TRUE(KJDefKeyVal(composed, "OKZSwitchVerticalBaselineShift", &turns));
    KJGlyphEntry glyphs[] = {{0, 0, kCidA, nullptr}, {0, 0, In(1, kA), nullptr}};
    KJOutlineIter* iterator;
    int32_t count = 2;
    ASSERT_EQ(KJNewCreateOutlineIter(composed, &iterator, nullptr, nullptr, glyphs, &count,
                                     KJOutlinesBaselineShift),
              KJStatusOk);
    KJDeleteOutlineIter(iterator);
    EXPECT_THAT((std::array{glyphs[0].x, glyphs[0].y, glyphs[1].x, glyphs[1].y}),
                ElementsAre(0, 0, turns * 0x4000, turns * 0x4000));
  }
}

TEST_F(RearrangedFonts, AMatrixScalesSlantsAndRaisesItsComponent) {
  // Upward is negative in the box, so the second number is the top.
  EXPECT_THAT(Measure(mixed, kCidA), ElementsAre(600, 100, -700, 500, 0));
  // The matrix halves 600 to 300 and the left edge 100 to 50. The top is 700 / 2 + 100 = 450 above
  // the baseline. The slant adds a quarter of the height on the right: 500 / 2 + 700 / 4 = 425.
  EXPECT_THAT(Measure(mixed, In(1, kA)), ElementsAre(300, 50, -450, 425, -100));

  KJFontDict* composed = Compose({"TestCID", "TestOpenType"});
  // Doubled and raised by 250: the top is 2 * 700 + 250 = 1650.
  EXPECT_THAT(Measure(composed, In(1, kA)), ElementsAre(1200, 200, -1650, 1000, -250));
  EXPECT_NEAR((ValueOf<std::array<KJFixed, 4>>(composed, "fontbbox").value())[1] / 65.536, -1650,
              1);
  // Component 0 counts with its CIDs 0 to 55, and TestOpenType adds its 4 glyphs.
  EXPECT_EQ(ValueOf(composed, "numglyphs"), int32_t{kCidV + 1 + 4});
}

TEST_F(RearrangedFonts, AComposedFontTakesEachGlyphFromTheFirstComponentThatHasIt) {
  ASSERT_TRUE(AddFolder(kDejaVuFolder));
  // With at, a failed lookup ends the test instead of reading past an empty list.
  const uint32_t ownB = GlyphsOf(Find("DejaVuSans"), "B").at(0);
  KJFontDict* roman = Compose({"TestOpenType", "DejaVuSans"});
  // Both fonts have an A, and the first one wins. Only DejaVuSans has the B.
  EXPECT_EQ(GlyphsOf(roman, "AB"), (Glyphs{kA, In(1, ownB)}));
  EXPECT_EQ(CodeOf(roman, In(1, ownB), KJEncodingWindows), "B");

  // The encoding of the first component decides how the codes of the composed font are read, here
  // two bytes with the low one first.
  KJFontDict* unicode = Compose({"TestOpenType", "DejaVuSans"}, KJEncodingUTF16LittleEndian);
  EXPECT_EQ(GlyphsOf(unicode, "A\0B\0"s), (Glyphs{kA, In(1, ownB)}));
  EXPECT_EQ(CodeOf(unicode, In(1, ownB), KJEncodingUTF16BigEndian), "\0B"s);

  Install(TEST_FONTS_FOLDER "/../coded_fonts/Unicode-JP.ttf");
  ASSERT_TRUE(AddFolder(Fonts()));
  constexpr uint32_t kHiragana = 3;
  for (int32_t encoding : {KJEncodingWindows, KJEncodingUTF16BigEndian}) {
    KJFontDict* japanese = Compose({"Unicode-JP", "DejaVuSans"}, encoding);
    const Glyphs expected = {kHiragana, In(1, ownB)};
    // 82 A0 is the Shift-JIS code of U+3042. The literal is split because the B would otherwise be
    // read as a digit of the hexadecimal escape.
    EXPECT_EQ(GlyphsOf(japanese,
                       "\x82\xA0"
                       "B",
                       KJEncodingWindows),
              expected)
        << encoding;
    for (int32_t form : {KJEncodingUTF16BigEndian, KJEncodingUCS2BigEndian})
      EXPECT_EQ(GlyphsOf(japanese, "\x30\x42\0B"s, form), expected) << encoding << " " << form;
  }
}

TEST_F(RearrangedFonts, ComponentsMayComeAndGo) {
  KJFontDict* composed = Compose({"TestCID-83pv-RKSJ-H", "TestTrueType"});
  EXPECT_EQ(ValueOf(composed, "writingscript"), KJScriptJapanese);
  MemoryStream stream = MemoryStream::OfTestFont("truetype.ttf");
  for (int round = 0; round < 2; ++round) {
    // TestTrueType isn't there yet. The font can be composed, but it gives no glyphs at all until
    // it is complete, not even the A of its first component.
    EXPECT_EQ(GlyphsOf(composed, "A"), Glyphs{});
    EXPECT_EQ(Measure(composed, In(1, kA))[0], 0);
    KJFontDict* component = KJNewFont(context, &stream, 0);
    EXPECT_EQ(GlyphsOf(composed, "A"), Glyphs{kCidA});
    // The same composed font works again as soon as the component is loaded: 600 doubled is 1200.
    EXPECT_EQ(Measure(composed, In(1, kA))[0], 1200);
    KJDeleteFont(context, component);
  }

  composed = Compose({"TestCID-83pv-RKSJ-H", "TestOpenType"});
  // Now the component is a file. Both rearranged fonts use it, so both must notice that it is
  // gone, and both must work again with the pointers the host already has.
  remove(Fonts() / "opentype.otf");
  NoticeChanges(context, 1);
  EXPECT_EQ(GlyphsOf(composed, "A"), Glyphs{});
  EXPECT_EQ(KJGetFindOrFauxFontStatus(mixed), kjFontGone);
  Install("opentype.otf");
  NoticeChanges(context, 1);
  EXPECT_EQ(GlyphsOf(mixed, "a"), Glyphs{In(1, kA)});
  EXPECT_EQ(Measure(composed, In(1, kA))[0], 1200);
}

TEST_F(RearrangedFonts, GhostscriptComposesTheSameFontFromTheRearrangement) {
  MemoryStream job;
  const KJPSDownloadOptions options = {
      .asciiOnly = true, .format = 0, .designVector = {}, .reserved = 2, .flags = 0};
  const KJPSDeviceSettings device = {false, KJTTDownloadDefault, KJPSDownloadWhole, 3};
  // The job needs both fonts before the rearrangement that refers to them; the streams are written
  // one after the other into the same job.
  ASSERT_TRUE(KJStreamPSFont(Find("TestCID"), &options, &device, &job));
  ASSERT_TRUE(KJStreamPSFont(Find("TestCIDType1"), &options, &device, &job));
  MemoryStream file(R"(%!PS
    /Moved [/TestCID-83pv-RKSJ-H /TestCIDType1] beginrearrangedfont
    1 usefont 1 begincidchar <41> 55 endcidchar endrearrangedfont)");
  // In this rearrangement the code of A leads to CID 55 of the second font, which is V.
  ASSERT_EQ(KJStreamRearrangement(KJNewFont(context, &file, 0), nullptr, &job), KJStatusOk);
  const Path path = machine.Folder() / "job.ps";
  std::ofstream(path) << job.bytes << R"(
    /F /Moved [/TestCID /CIDFont findresource /TestCIDType1 /CIDFont findresource] composefont
    1000 scalefont setfont [(A) (V) ( )] {stringwidth pop round cvi =} forall)";

  FILE* pipe = popen(("gs -q -dNODISPLAY -dBATCH -dNOPAUSE " + path.string()).c_str(), "r");
  std::string printed;
  // Reads to the end before pclose, so that Ghostscript can finish its output.
  for (int c; (c = getc(pipe)) != EOF;) printed += static_cast<char>(c);
  pclose(pipe);
  // The A would be 600 wide; 650 is the width of V, so the moved code took effect. Without
  // Ghostscript nothing is printed and the test fails.
  EXPECT_EQ(printed, "650\n650\n250\n");
}

TEST_F(RearrangedFonts, TheRearrangementTellsMatricesAndMovedCodes) {
  MemoryStream ofFile, ofComposed;
  ASSERT_EQ(KJStreamRearrangement(mixed, nullptr, &ofFile), KJStatusOk);
  EXPECT_THAT(ofFile.bytes, HasSubstr("1 beginusematrix [0.5 0 0.25 0.5 0 0.1 ]"));
  EXPECT_THAT(ofFile.bytes, HasSubstr("<61><7a><41>"));
  // The codes for a component that doesn't exist are not written out.
  EXPECT_THAT(ofFile.bytes, testing::Not(HasSubstr("7 usefont")));

  ASSERT_TRUE(AddFolder(kDejaVuFolder));
  KJStreamRearrangement(Compose({"TestOpenType", "DejaVuSans"}), nullptr, &ofComposed);
  EXPECT_THAT(ofComposed.bytes,
              HasSubstr("0 usefont\n1 beginbfrange\n<41><41><41>\nendbfrange\n1 usefont"));
}

TEST_F(RearrangedFonts, SurviveEveryRefusedAllocation) {
  MemoryStream stream(kRearranged);
  Glyphs glyphs;
  for (long grants = 0; glyphs.empty(); ++grants) {
    ASSERT_LT(grants, 10000);
    // Drops what the last round left in memory, so that each round has to allocate the same again.
    // The limit is off at this point, as it is while the font is deleted.
    PurgeAll();
    memory.grantsLeft = grants;
    KJFontDict* font = KJNewFont(context, &stream, 0);
    glyphs = GlyphsOf(font, "a!");
    memory.grantsLeft = -1;
    KJDeleteFont(context, font);
  }
  // The loop ends with the first list that isn't empty, so a result with a wrong or missing glyph
  // would show here.
  EXPECT_EQ(glyphs, (Glyphs{In(1, kA), In(1, kV)}));
}

// ---- Menu names ----

using MenuNames = StreamFonts;

TEST_F(MenuNames, LeadFromAFontToItsMenuAndBack) {
  ASSERT_TRUE(AddFolder(kDejaVuFolder));
  KJFontDict* bold = Find("DejaVuSans-Bold");
  char menu[64], name[64];
  size_t menuLength = 3;
  EXPECT_EQ(KJGetMenuName(bold, menu, &menuLength, KJPlatformWindows, KJScriptAny, 0),
            KJStatusTooSmall);
  // The length stays as given; the host isn't told how much room it needs.
  EXPECT_EQ(menuLength, 3u);
  menuLength = sizeof menu;
  ASSERT_EQ(KJGetMenuName(bold, menu, &menuLength, KJPlatformWindows, KJScriptAny, 0), KJStatusOk);
  EXPECT_EQ(std::string_view(menu, menuLength), "DejaVu Sans");

  const KJStyleRequest style = {.bold = true, .italic = false};
  size_t length = 3;
  const auto find = [&] {
    return KJGetPSNameFromMenuName(context, menu, &menuLength, &style, name, &length,
                                   KJPlatformWindows, KJScriptRoman, false);
  };
  // Here the needed length is stored, unlike in KJGetMenuName: the second call passes the same
  // variable and succeeds.
  EXPECT_EQ(find(), KJStatusTooSmall);
  ASSERT_EQ(find(), KJStatusOk);
  EXPECT_STREQ(name, "DejaVuSans-Bold");
  menu[0] = 'X';
  EXPECT_EQ(find(), KJStatusBadFont);
}

class NamesFile : public FontEngine {
 protected:
  // Not in SetUp, because the tests give either the folder of the names file or the file itself.
  // The file must be written before the engine starts with its path.
  void StartWith(const Path& configured) {
    std::ofstream(machine.Folder() / "FntNames.db") << R"(version=1.0
      [Absent-Bold]
      f=Absent Pro
      s=Bold
      c=Absent
      [Absent-Regular]
      f=Absent Pro
      s=Regular
      c=Absent
      b=Absent-Bold
      i=Absent-Unlisted
      [TestType1-BoldIt]
      f=Listed Family
      s=Heavy
      c=1,Listed for Macintosh
      weight=900)";
    const char* const path = configured.c_str();
    const KJInitConfig config = {1, nullptr, nullptr, nullptr, &path, nullptr};
    const KJMemProcs procs = memory.Procs();
    // Without installed fonts, the names of the Absent fonts can only come from the file.
    ASSERT_TRUE(KJInitAndConfig(binder, &procs, KJFlagNoInstalledFonts, KJScriptRoman, &config));
    context = KJCreateFontContext();
  }
  void TearDown() override { KJTerminate(); }
};

TEST_F(NamesFile, KnowsFontsThatAreNotInstalled) {
  StartWith(machine.Folder());
  // Bold leads through the b line to Absent-Bold. Italic fails, since the font named in the i line
  // has no section, and so does bold italic. Family and style joined are found as a menu name too.
  // The plain c line doesn't serve the Macintosh or Japanese, and case counts unless it is to be
  // ignored.
  const struct {
    std::string menu;
    KJStyleRequest style;
    int32_t platform, script;
    bool ignoreCase;
    const char* names;
  } cases[] = {
      {"Absent", {}, KJPlatformWindows, KJScriptRoman, false, "Absent-Regular|Absent Pro|Regular"},
      {"aBSENT", {1, 0}, KJPlatformAny, KJScriptAny, true, "Absent-Bold|Absent Pro|Bold"},
      {"Absent Pro Bold", {}, KJPlatformAny, KJScriptAny, false, "Absent-Bold|Absent Pro|Bold"},
      {"aBSENT", {}, KJPlatformWindows, KJScriptRoman, false, ""},
      {"Absent", {}, KJPlatformMacintosh, KJScriptRoman, false, ""},
      {"Absent", {}, KJPlatformWindows, KJScriptJapanese, false, ""},
      {"Absent", {0, 1}, KJPlatformWindows, KJScriptRoman, false, ""},
      {"Absent", {1, 1}, KJPlatformWindows, KJScriptRoman, false, ""},
  };
  for (const auto& [menu, style, platform, script, ignoreCase, names] : cases) {
    char name[32], family[32], styleName[32];
    // The last byte of each buffer is left for the end of the string.
    KJFontNamesRequest request = {{name, 31}, {family, 31}, {styleName, 31}, {}, {}};
    const size_t length = menu.size();
    const KJStatus status = KJGetFontNamesFromMenuName(context, menu.data(), &length, &style,
                                                       &request, platform, script, ignoreCase);
    ASSERT_EQ(status, *names ? KJStatusOk : KJStatusBadFont) << menu;
    // The buffers are read only for names that were found, as they are not set otherwise.
    EXPECT_EQ(*names ? name + "|"s + family + "|" + styleName : "", names);
  }
}

TEST_F(NamesFile, NamesAFontThatHasNoNamesOfItsOwn) {
  StartWith(machine.Folder() / "FntNames.db");
  MemoryStream stream = MemoryStream::OfTestFont("type1.pfb");
  KJFontDict* font = KJNewFont(context, &stream, 0);
  EXPECT_EQ(NameOf(font, "familyname") + "|" + NameOf(font, "stylename"), "Listed Family|Heavy");
  EXPECT_EQ(ValueOf(font, "weightclass"), 900);

  char menu[32];
  size_t length = 31;
  // The c line that begins with 1 holds the menu name for the Macintosh.
  ASSERT_EQ(KJGetMenuName(font, menu, &length, KJPlatformMacintosh, KJScriptRoman, 0), KJStatusOk);
  EXPECT_EQ(std::string_view(menu, length), "Listed for Macintosh");
}

TEST_F(NamesFile, HasTheMenuNameThatAFontLacks) {
  StartWith(machine.Folder() / "FntNames.db");
  MemoryStream stream = MemoryStream::OfTestFont("bare.cff");
  KJFontDict* font = KJNewFont(context, &stream, 0);
  // The names file is searched by the font's present name, so the new name leads to the section
  // Absent-Bold and its menu name.
  ASSERT_TRUE(KJDefKeyVal(font, "fontname", "Absent-Bold"));
  char menu[32];
  size_t length = 31;
  ASSERT_EQ(KJGetMenuName(font, menu, &length, KJPlatformWindows, KJScriptAny, 0), KJStatusOk);
  EXPECT_EQ(std::string_view(menu, length), "Absent");
}

}  // namespace
