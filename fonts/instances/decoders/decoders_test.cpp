// Tests of the decoders that no font file reaches by itself: those of system fonts and rearranged
// fonts, and the 'vert' procedure. The rest is tested through the exports, in
// hosts/kerjet_codes_test.cpp.
#include <string>
#include <vector>

#include "cmap_choice.h"
#include "rearranged_codes.h"
#include "string_decoder.h"
#include "test_cmaps.h"
#include "test_fonts.h"
#include "translator.h"
#include "unicode_library.h"

namespace kerjet {
namespace {

using namespace std::string_literals;
using Glyphs = std::vector<uint32_t>;

// A rearranged font whose glyph ids are its Shift-JIS codes; two-byte codes belong to component 1.
class CodesAsGlyphs final : public RearrangedCodes {
 public:
  explicit CodesAsGlyphs(KJFontDict& first) : first_(first) {}
  KJFontDict* FirstFont() const override { return &first_; }
  const KJEncoding* FirstEncoding() const override { return nullptr; }
  Decoded MapCode(CodeBytes text, bool, KJFontDict&) override {
    // 0x82A0 becomes glyph 0x182A0 and takes two bytes, so a test can tell from the glyph which
    // code reached the program.
    return IsShiftJISLead(text[0]) ? Decoded{0x10000u + Code::Head(text).Value(), 2}
                                   : Decoded{text[0]};
  }

 private:
  KJFontDict& first_;
};

// Each test begins with the decoders started and three CMaps added, and leaves none of its fonts,
// decoders or CMaps to the next one.
class Decoders : public TestFonts {
 protected:
  Decoders() {
    StartDecoders();
    for (const char* name : {"90ms-RKSJ-H", "EUC-H", "UniJIS-UCS2-H"}) AddStandardCMap(name);
  }
  ~Decoders() override {
    // The procedure is set for no particular font, so one that a test leaves behind would also
    // serve the tests after it.
    SetVerticalFormProc(nullptr);
    DeleteAllFonts();
    DeleteDecodersAndTranslators();
    DeleteAllCMaps();
    TerminateUnicodeLibrary();
  }

  // Builds a font from a bare record and sets its script by hand, because the decoders choose code
  // pages and vertical codes by the script.
  KJFontDict& JapaneseFontWithoutFile(Technology technology) {
    FontRecord record;
    record.technology = technology;
    auto* font = new KJFontDict(&context_, &record);
    font->script = KJScriptJapanese;
    return *font;
  }

  static Glyphs Decode(KJFontDict& font, const std::string& text, const KJEncoding* encoding,
                       bool vertical = false) {
    // A code takes at least one byte, so one entry per byte is always enough; count tells how many
    // were filled.
    std::vector<KJGlyphEntry> entries(text.size());
    size_t count = 0;
    GetGlyphIDs(font, platform::ByteView(text).Bytes(), encoding, vertical, entries, count);
    Glyphs glyphs;
    for (size_t i = 0; i < count; ++i) glyphs.push_back(entries[i].glyph);
    return glyphs;
  }

  static std::string CodeOf(KJFontDict& font, uint32_t glyph, int32_t encoding,
                            uint32_t flags = 0) {
    const CodeRun run =
        NewTranslator(font, GetPredefinedEncoding(encoding))->TranslateGlyph(glyph, flags);
    // The bytes are copied while the run is still alive. An empty string means that the glyph has
    // no code in this encoding.
    return {run.Bytes().begin(), run.Bytes().end()};
  }

  const KJEncoding* const ucs2_ = GetPredefinedEncoding(KJEncodingUCS2BigEndian);
  const KJEncoding* const utf16_ = GetPredefinedEncoding(KJEncodingUTF16BigEndian);

 private:
  KJFontContext context_{KJContextLocalFolders};
};

TEST_F(Decoders, ASystemFontsGlyphsAreItsCodes) {
  KJFontDict& font = JapaneseFontWithoutFile(Technology::System);
  EXPECT_EQ(Decode(font, "A\x82\xA0", nullptr), (Glyphs{'A', 0x82A0}));
  // The suffix s keeps the zero bytes, at which a plain literal would end. U+3042 is 0x82A0 in
  // Shift-JIS, and the yen sign comes out as the backslash's code, 0x5C.
  EXPECT_EQ(Decode(font, "\0A\x30\x42\0\xA5"s, ucs2_), (Glyphs{'A', 0x82A0, '\\'}));
  EXPECT_EQ(Decode(font, "\0A\x30\x42\xE0\0"s, utf16_), (Glyphs{'A', 0x82A0, 0xF040}));
  font.fontRecord.refusesUserCodes = true;
  // The lead byte 0xF0 marks a user code. The flag is read from the font's record at each look-up,
  // so it also works on a decoder made before the change.
  EXPECT_EQ(Decode(font, "\xF0\x40", nullptr), Glyphs{0});

  EXPECT_EQ(CodeOf(font, 0x82A0, KJEncodingWindows), "\x82\xA0");
  EXPECT_EQ(CodeOf(font, 0x82A0, KJEncodingUCS2LittleEndian), "\x42\x30");
  EXPECT_EQ(CodeOf(font, 0x82A0, KJEncodingUTF16BigEndian), "\x30\x42");
  // 0x41 can't lead a two-byte Shift-JIS code, so 0x4141 is no code at all.
  EXPECT_EQ(CodeOf(font, 0x4141, KJEncodingWindows), "");
}

TEST_F(Decoders, ARearrangedFontTakesOtherEncodingsThroughItsCMap) {
  KJFontDict& font = JapaneseFontWithoutFile(Technology::Rearranged);
  font.DefineVal(key::kj_rearrangedprogram, MakeRef<CodesAsGlyphs>(Load("cid.otf")), false);
  KJEncoding euc;
  euc.cmapName = InternString("EUC-H");
  euc.usesCMap = true;

  // The four texts below spell the same two characters: the second is 0x82A0 in Shift-JIS, 0xA4A2
  // in EUC and 0x3042 in Unicode. Each must reach the program as 0x82A0, to which it adds 0x10000.
  const Glyphs expected = {'A', 0x182A0};
  EXPECT_EQ(Decode(font, "A\x82\xA0", nullptr), expected);
  EXPECT_EQ(Decode(font, "A\xA4\xA2", &euc), expected);
  EXPECT_EQ(Decode(font, "\0A\x30\x42"s, ucs2_), expected);
  EXPECT_EQ(Decode(font, "\0A\x30\x42"s, utf16_), expected);
  EXPECT_EQ(CodeOf(font, 0x182A0, KJEncodingWindows), "\x82\xA0");
  EXPECT_EQ(CodeOf(font, 0x182A0, KJEncodingUTF16BigEndian), "\x30\x42");
}

TEST_F(Decoders, VerticalFormsComeFromTheLayoutRoom) {
  SetVerticalFormProc([](KJFontDict&, uint16_t glyph) -> std::optional<uint16_t> {
    // Returning the same glyph means that it has no vertical form; only glyph 4 has one.
    return glyph == 4 ? 9 : glyph;
  });
  KJFontDict& font = Load("../coded_fonts/Unicode-JP.ttf");
  // U+F87E asks for the vertical form of the character before it, even in horizontal text, so
  // three units give two glyphs.
  EXPECT_EQ(Decode(font, "\x30\x01\x30\x01\xF8\x7E", utf16_), (Glyphs{4, 9}));
  EXPECT_EQ(Decode(font, "\x30\x01\x30\x42", utf16_, true), (Glyphs{9, 3}));
  EXPECT_EQ(Decode(font, "\x81\x41", nullptr, true), Glyphs{9});
  // Glyph 9 is reached only through its vertical form. Without the flag it has no code; with it,
  // the code of the horizontal sign stands in.
  EXPECT_EQ(CodeOf(font, 9, KJEncodingWindows), "");
  EXPECT_EQ(CodeOf(font, 9, KJEncodingWindows, KJTranslateEquivalents), "\x81\x41");
  EXPECT_EQ(CodeOf(font, 9, KJEncodingUTF16BigEndian, KJTranslateEquivalents), "\x30\x01");
}

// The character of a sign's vertical form is for fonts without 'vert'.
TEST_F(Decoders, AFontWithVertKeepsTheSignsThatItLeavesThere) {
  // A procedure that answers with the glyph itself stands for a font that has 'vert' but no form
  // for this sign, so the sign keeps glyph 3.
  SetVerticalFormProc([](KJFontDict&, uint16_t glyph) { return std::optional(glyph); });
  EXPECT_EQ(Decode(Load("../coded_fonts/VerticalForms.ttf"), "\x30\x01", utf16_, true), Glyphs{3});
  // The second half must not meet a decoder that was made under the first procedure.
  DeleteDecodersAndTranslators();
  // No answer stands for a font without 'vert', where U+3001 is replaced by U+FE11, glyph 4.
  SetVerticalFormProc([](KJFontDict&, uint16_t) { return std::optional<uint16_t>(); });
  EXPECT_EQ(Decode(Load("../coded_fonts/VerticalForms.ttf"), "\x30\x01", utf16_, true), Glyphs{4});
}

TEST_F(Decoders, AHebrewSymbolFontIsLaidOutByItsCodePage) {
  KJFontDict& font = Load("../coded_fonts/OldHebrew.ttf");
  font.script = KJScriptHebrew;
  // Alef is 0xE0 in the Hebrew code page and U+05D0 in Unicode, and both must lead to glyph 3.
  EXPECT_EQ(Decode(font, "A\xE0", nullptr), (Glyphs{2, 3}));
  EXPECT_EQ(Decode(font, "\0A\x05\xD0"s, ucs2_), (Glyphs{2, 3}));
  EXPECT_EQ(Decode(font, "\0A\xFB\x21"s, utf16_), (Glyphs{2, 3}));  // the wide form of alef
  EXPECT_EQ(CodeOf(font, 3, KJEncodingWindows), "\xE0");
  EXPECT_EQ(CodeOf(font, 3, KJEncodingUTF16BigEndian), "\x05\xD0");
}

TEST_F(Decoders, AreSharedByKey) {
  KJFontDict& font = Load("truetype.ttf");
  const Locked<StringDecoder> first = GetStringDecoder(font, utf16_);
  // The writing direction is part of the key, so the vertical decoder is another object, while an
  // equal key gives the first one again.
  EXPECT_NE(GetStringDecoder(font, utf16_, true).get(), first.get());
  EXPECT_EQ(GetStringDecoder(font, utf16_).get(), first.get());
}

}  // namespace
}  // namespace kerjet
