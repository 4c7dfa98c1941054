// Ghostscript must draw a downloaded faux font as the engine does.
#include "faux_font_download.h"

#include <array>
#include <sstream>

#include "font_compiler.h"
#include "ps_font_record.h"
#include "roman_faux_handler.h"
#include "shadow_font_table.h"
#include "string_decoder.h"
#include "test_fonts.h"
#include "test_printer.h"

namespace kerjet {
namespace {

constexpr uint8_t kEuroCode = 0xA0;

// Starts the parts of the engine that a faux font needs, and takes them down again in an order
// that matters: the context is let go and the table stopped before the fonts are deleted, and the
// decoders go last.
class FauxDownload : public TestFonts {
 protected:
  FauxDownload() {
    StartDecoders();
    InitFontInstanceCaches();
    ShadowFontTable::Start();
  }
  ~FauxDownload() override {
    systemFontContext = nullptr;
    ShadowFontTable::Stop();
    DeleteAllFonts();
    DeleteDecodersAndTranslators();
  }

  KJFontDict& Faux(KJFontDict& base, uint32_t flags, int16_t widthOfA, const char* name = "Faux") {
    systemFontContext = base.context;  // fonts are usable only while the engine runs
    // Only A, a and the code of the Euro get a width. The rest stay 0, so the B asked for below is
    // a glyph to which the font gave none.
    std::array<int16_t, kCodeCount> widths{};
    widths['A'] = widths['a'] = widths[kEuroCode] = widthOfA;
    KJFauxInfo info = {flags,         100,     700,
                       350,           0,       kCodeCount,
                       widths.data(), nullptr, {0, 0, kFixedOne / 2, FloatToFixed(0.7)},
                       800,           -200,    "TrueType"};
    const auto handler = MakeRef<RomanFauxHandler>(base, RomanFauxHandler::Recipe(info, false));
    return ShadowFontTable::Get()->NewStandIn(base.context, name, KJScriptRoman, nullptr,
                                              {&base, handler});
  }

  // Puts the base in the printer whole and under its own name, as WriteFauxFontPS requires. The
  // design map bends the first axis: 200 becomes 0, 500 becomes 0.5 and 600 becomes 1.
  static std::string BaseDownload() {
    const std::string source = ReadFontFile("lettered_masters.pfa");
    const auto compiled = FontCompilerCompileFont(platform::ByteView(source));
    PSFontRecord record;
    record.program = platform::ByteView(compiled.cff);
    record.designPositions = "[[0 0][1 0][0 1][1 1]]";
    record.designMap = "[[[200 0][500 0.5][600 1]][[300 0][700 1]]]";
    TestJob job;
    DownloadClient client(true, {.languageLevel = 2}, job);
    const auto font = NewDownloadFont(client, {DownloadKind::CffAsType1, &record, "Lettered"});
    EXPECT_EQ(font->DownloadFontGlyphs(GlyphList::WholeFont()), DownloadStatus::Success);
    return job.text;
  }
};

TEST_F(FauxDownload, ThePrinterDrawsWhatTheEngineDraws) {
  KJFontDict& base = Load(DOWNLOAD_FONTS_FOLDER "/lettered_masters.pfa");
  TestJob job;
  job.text = BaseDownload();
  std::string questions;
  std::vector<double> expected;
  // Adding to 0u gives the three values one type, which the braced list needs.
  for (uint32_t flags : {0u, 0u + KJFauxSmallCapitals, KJFauxAllCapitals | KJFauxHasOrigin}) {
    for (int16_t width : {250, 800, 1300}) {  // narrowed, blended, centred
      // Each font adds twelve lengths, so the names run from "Odd (0" to "Odd (96" and are
      // distinct. The unmatched parenthesis tries the quoting of names in PostScript strings.
      const std::string name = "Odd (" + std::to_string(expected.size());
      KJFontDict& font = Faux(base, flags, width, name.c_str());
      // The second download with checks finds the first.
      for (int i = 0; i < 2; ++i) ASSERT_TRUE(WriteFauxFontPS(font, job, width != 800));
      for (uint8_t letter : {'A', 'a', 'B'}) {
        KJFontInst instance(font, nullptr, nullptr);
        const uint32_t glyph = instance.GlyphID({&letter, 1});
        const FixedBox box = instance.Bounds(glyph);
        // The engine's y axis points down, so the negated box[1] is the top edge. The order is
        // that of the answers below: advance, left, right, top.
        for (Fixed length : {instance.Metrics(glyph).advance.x, box[0], box[2], -box[1]}) {
          expected.push_back(1000 * FixedToDouble(length));
        }
        // The copy's encoding has a single entry, so code 0 shows the letter. After pathbbox, the
        // roll brings up the left edge, the exch the right one; the top follows, and the bottom is
        // popped.
        questions += FormatText(
            "%s Use currentfont dup length dict copy dup /Encoding [/%c] put /Probe exch "
            "definefont "
            "setfont <00> dup stringwidth pop Say newpath 0 0 moveto false charpath "
            "flattenpath pathbbox 4 -1 roll Say exch Say Say pop\n",
            PSName(name), letter);
      }
    }
  }
  // All fonts are downloaded in one job and all questions asked after it, so a later download that
  // spoiled an earlier font would show.
  std::istringstream printed(RunPostScript(job.text, questions));
  for (size_t i = 0; i < expected.size(); ++i) {
    double length = 0;
    // Stopping at a missing number keeps one PostScript error from being reported as many wrong
    // lengths.
    ASSERT_TRUE(printed >> length) << printed.str();
    EXPECT_NEAR(length, expected[i], 2) << "glyph " << i / 4 << ", length " << i % 4;
  }
  // Only the right edge comes from the box given in Faux; the other three are the header's
  // minimums.
  EXPECT_NE(job.text.find("[ -350 -265 FontMatrix transform 600 1075 "), std::string::npos);
}

// Level 2 copies the faux font's own sign; level 1 can't, and takes a built-in one.
TEST_F(FauxDownload, ThePrintersFontOfThatNameGainsAEuroSign) {
  KJFontDict& font = Faux(Load(DOWNLOAD_FONTS_FOLDER "/lettered_masters.pfa"), 0, 800, "TestHex");
  const std::string printersFont = ReadFontFile(TEST_FONTS_FOLDER "/hex.pfa");
  for (const int level : {1, 2}) {
    TestJob job;
    // Redefining languagelevel makes one interpreter pass for a printer of either level.
    job.text = printersFont + BaseDownload() + "/languagelevel " + std::to_string(level) + " def\n";
    ASSERT_TRUE(WriteFauxFontPS(font, job, true));
    GlyphShapes glyphs = PrintedGlyphs(job.text, "TestHex");
    ASSERT_GT(glyphs["Euro"].size(), 12u);
    // The 800 is the width that Faux gave to the Euro's code.
    EXPECT_NEAR(glyphs["Euro"][0], level == 1 ? 500 : 800, 1);
    // Apart from the Euro, the printer's font must be just as it was, which shows that the faux
    // font of the same name was undone.
    glyphs.erase("Euro");
    ExpectSameGlyphs(glyphs, PrintedGlyphs(printersFont, "TestHex"), 4);
  }
}

TEST_F(FauxDownload, FailsWithoutMastersAndWithoutRoom) {
  TestJob job;
  EXPECT_FALSE(WriteFauxFontPS(Faux(Load("type1.pfb"), 0, 500), job, false));
  EXPECT_EQ(job.text, "");
  // There is room for a beginning but not for the whole text, so the failure comes from the
  // stream.
  job.room = 3000;
  EXPECT_FALSE(WriteFauxFontPS(Faux(Load("masters.pfb"), 0, 500), job, false));
}

}  // namespace
}  // namespace kerjet
