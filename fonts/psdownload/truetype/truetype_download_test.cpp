// A TrueType font through every kind of download, judged by Ghostscript and fontTools.

#include <gmock/gmock.h>

#include <algorithm>
#include <random>

#include "glyph_scaler.h"
#include "sfnt.h"
#include "sfnt_writer.h"
#include "test_printer.h"
#include "truetype_record.h"

namespace kerjet {
namespace {

using enum DownloadKind;
using enum DownloadStatus;
using platform::ByteView;

constexpr char kLatinFont[] = "/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf";
constexpr DownloadOutputSetup kText = {.languageLevel = 2};
constexpr DownloadOutputSetup kBinary = {.languageLevel = 3, .asciiOnly = false};
constexpr uint32_t kSpace = 3, kA = 36, kG = 74, kAdieresis = 134;  // the last is a composite

// The font F on its way to a printer.
struct Download final : ScaledGlyphSource {
  // The record is pointed at this object's own copy of the bytes and at the object itself as the
  // source of glyphs, so a Download must stay where it was built. The pointer to the parameter
  // only has to last for the call, as TrueTypeDownload keeps a copy of the record.
  Download(DownloadKind kind, const DownloadOutputSetup& setup, TrueTypeRecord record = {},
           std::string bytes = ReadFontFile(kLatinFont), int face = 0)
      : file(std::move(bytes)), scaler(ByteView(file), face), client(true, setup, job) {
    record.file = ByteView(file);
    record.source = this;
    record.fontBBox = {-800, -400, 2200, 1200};
    font = NewDownloadFont(client, {kind, &record, "F"});
  }

  // Only the scale is set. Outlines are asked for at 1000 units an em, bitmaps at 100 pixels an
  // em, which is the size that Drawn shows them at.
  static GlyphJob Job(uint32_t glyph, int em) {
    GlyphJob job;
    job.glyph = glyph;
    job.matrix.a = job.matrix.d = em * kFixedOne;
    return job;
  }
  // A glyph that the scaler can't deliver has the advance 0 and is reported as false.
  bool GetGlyphOutline(uint32_t glyph, GlyphOutline& outline, Fixed& advance) override {
    const auto result = scaler.GetGlyphJobOutline(Job(glyph, 1000), outline);
    advance = result ? result->x : 0;
    return result.has_value();
  }
  bool GetGlyphBitmap(uint32_t glyph, GlyphBitmap& bitmap, Fixed& advance) override {
    const auto result = scaler.RenderGlyphJob(Job(glyph, 100), bitmap);
    advance = result ? result->x : 0;
    return result.has_value();
  }

  DownloadStatus Send(std::vector<uint32_t> ids, std::vector<uint16_t> codes = {},
                      std::vector<const char*> names = {}) {
    // The list takes names before codes, the other way round than the parameters here. A font that
    // couldn't be made answers NoFont, so tests needn't check the pointer.
    return font ? font->DownloadFontGlyphs({ids, names, codes}) : NoFont;
  }

  // The order of the members matters: the scaler reads the file's bytes, the client writes to the
  // job, and the font, which uses them all, is built last and destroyed first.
  std::string file;
  GlyphScaler scaler;
  TestJob job;
  DownloadClient client;
  std::unique_ptr<DownloadFont> font;
};

// The pixels that `text` inks at 100 pixels an em, and the advance as a bar below it.
std::string Drawn(const std::string& job, const std::string& font, const std::string& text) {
  // A job that leaves operands or dictionaries behind runs into the undefined name `unbalanced`,
  // and one without the font into `missing`. Either raises a PostScript error before anything is
  // drawn. Three dictionaries are on the stack of an idle Level 2 interpreter.
  const std::string page = RunOn(
      "gs -q -dBATCH -dNOPAUSE -sDEVICE=pbmraw -r72 -g400x160 -sOutputFile=-",
      job + "\ncount 0 ne countdictstack 3 ne or {unbalanced} if FontDirectory /" + font +
          " known not {missing} if /" + font + " findfont 100 scalefont setfont 10 50 moveto " +
          text + " show 0 0 currentpoint pop 8 rectfill showpage\n");
  // Cuts off the header of the picture: the pixels are the last 400 / 8 * 160 = 8000 bytes.
  // Shorter output is returned whole, and ink() then throws from at() when it reads past the end.
  return page.substr(page.size() - std::min<size_t>(page.size(), 400 / 8 * 160));
}

// The pixels that are far from any of the other picture: edges may differ by one.
int StrayPixels(const std::string& a, const std::string& b) {
  // A row takes 50 bytes, with the leftmost pixel in the highest bit: x = 10 is bit 5 of byte 1.
  const auto ink = [](const std::string& page, int x, int y) {
    return (page.at(y * 50 + x / 8) >> (7 - x % 8) & 1) != 0;
  };
  int stray = 0;
  // The outermost pixels are left out so that the 3 by 3 neighbourhood stays inside the picture.
  for (int y = 1; y < 159; ++y) {
    for (int x = 1; x < 399; ++x) {
      bool nearA = false, nearB = false;
      for (int i = 0; i < 9; ++i) {
        nearA |= ink(a, x + i % 3 - 1, y + i / 3 - 1);
        nearB |= ink(b, x + i % 3 - 1, y + i / 3 - 1);
      }
      // Ink counts as stray if the other picture has none at that pixel or at any of its eight
      // neighbours.
      stray += (ink(a, x, y) && !nearB) || (ink(b, x, y) && !nearA);
    }
  }
  return stray;
}

// One way to the printer. The prologue is run ahead of the job, and `font` is the name to show the
// text with, which for composite fonts isn't the name that was asked for.
struct Route {
  const char* label;
  DownloadKind kind;
  DownloadOutputSetup setup;
  const char* font = "F";  // any other is shown by ids
  bool eexec = false;
  const char* prologue = "";
};

class EveryKind : public testing::TestWithParam<Route> {};

// Sends the glyphs in two downloads, so that the second has to add to a font that exists, and
// compares the print with the same text set in the font file itself.
TEST_P(EveryKind, DrawsWhatTheSourceDraws) {
  const Route& route = GetParam();
  TrueTypeRecord record;
  record.eexec = record.dataEexec = route.eexec;
  Download download(route.kind, route.setup, record);
  // Set before the first Send, because the job's text is only appended to from then on.
  download.job.text = route.prologue;
  ASSERT_EQ(download.Send({kAdieresis, kSpace}, {1, 2}), Success);
  // A component by itself, a glyph under a second code, and names that can't be used.
  ASSERT_EQ(download.Send({kA, kG, kSpace}, {3, 4, 5}, {"Adieresis", "end", nullptr}), Success);

  const bool byIds = route.font != std::string("F") || route.kind == CIDType42Horizontal;
  const std::string expected = Drawn(std::string("(") + kLatinFont + ") (r) file .loadfont\n",
                                     "DejaVuSerif", "/Adieresis glyphshow ( A g)");
  // Both strings spell the same text. The ids are 134, 3, 36, 3, 74 in hexadecimal; the codes are
  // those given above, with the second space under its own code 5 ahead of the g under 4.
  const std::string actual =
      Drawn(download.job.text, route.font, byIds ? "<0086 0003 0024 0003 004a>" : "<0102030504>");
  EXPECT_LT(StrayPixels(actual, expected), 10);
  if (route.setup.asciiOnly) {
    // Bytes from 128 up are negative where char is signed, so this rejects them along with zeros.
    EXPECT_TRUE(std::ranges::all_of(download.job.text, [](char c) { return c > 0; }));
  }
}

// Defined in userdict, which is searched before systemdict, so that code looking up `version`
// finds 2014 instead of the interpreter's own.
constexpr char kOldVersion[] = "/version (2014) def\n";
// The labels become parts of the test names, so they have to be unique and made of letters and
// digits.
INSTANTIATE_TEST_SUITE_P(
    TrueType, EveryKind,
    testing::Values(Route{"Type1", TrueTypeAsType1, kText},
                    Route{"Type1Binary", TrueTypeAsType1, kBinary},
                    Route{"Type1Eexec", TrueTypeAsType1, kText, "F", true},
                    Route{"CID", TrueTypeAsCID, kBinary, "F-Identity-H"},
                    Route{"CIDEexec", TrueTypeAsCID, kText, "F-Identity-H", true},
                    Route{"CIDOld", TrueTypeAsCID, kText, "F-Identity-H", false, kOldVersion},
                    Route{"Type3", Bitmaps, kBinary},
                    Route{"Type3Old", Bitmaps, {.languageLevel = 1}, "F", false, kOldVersion},
                    Route{"Type32", Bitmaps, kText, "+F-Identity-H"},
                    Route{"Type42", Type42, kText}, Route{"Type42Binary", Type42, kBinary},
                    Route{"Type42Old", Type42, kText, "F", false, kOldVersion},
                    Route{"CIDType42", CIDType42Horizontal, kText},
                    Route{"Mixed", MixedBitmapsAndOutlines, kText, "F-Identity-H"}),
    [](const auto& route) { return route.param.label; });

// The A is narrow enough to be turned and gets a CMap range and metrics of its own. The A with
// dieresis stays upright and must get no such metrics.
TEST(TrueTypeDownload, VerticalFontLaysHalfWidthGlyphsOnTheirSide) {
  Download download(CIDType42Vertical, kText);
  ASSERT_EQ(download.Send({kA, kAdieresis}), Success);
  EXPECT_THAT(download.job.text, testing::HasSubstr("<0024><0024>36"));
  EXPECT_THAT(download.job.text, testing::HasSubstr("36 [0 -1 0.15 0.85] /FCID T0AddT42Mtx2"));
  EXPECT_THAT(download.job.text, testing::Not(testing::HasSubstr("134 [0")));
  // The y comes off the stack first. The turned A advances by its own width, 72 at size 100, the
  // upright glyph by a full em.
  EXPECT_EQ(RunOn("gs -q -dNODISPLAY -dBATCH",
                  download.job.text + "/F findfont 100 scalefont setfont 0 0 moveto <0024> show\n"
                                      "currentpoint round cvi = round cvi =\n"
                                      "<0086> stringwidth round cvi = round cvi ="),
            "0\n72\n0\n100\n");  // the FontMatrix turns the downward advance along x
}

// The second font of a collection, with more glyphs than one CIDMap string holds.
TEST(TrueTypeDownload, LargeFontOfACollectionIsSplitInTwo) {
  const std::string file = ReadFontFile("/usr/share/fonts/truetype/wqy/wqy-microhei.ttc");
  TrueTypeRecord record;
  // The header of a collection has the offsets of its fonts from byte 12 on, 4 bytes each, so the
  // second is at 16. It goes with face 1 of the scaler.
  record.directoryOffset = ByteView(file).U32(16);
  const auto job = [&](DownloadKind kind) {
    Download download(kind, kBinary, record, file, 1);
    // 0x7EFF and 0x7F00 are neighbours but come in different downloads, the higher one first, and
    // are then shown side by side.
    EXPECT_EQ(download.Send({0x2000, 0x7F00}), Success);
    EXPECT_EQ(download.Send({0x7EFF, 0xA123}), Success);
    return download.job.text;
  };
  const std::string text = "<2000 7EFF 7F00 A123>";
  const std::string expected = Drawn(job(TrueTypeAsCID), "F-Identity-H", text);
  // The font made from outlines serves as the reference for the one made from the file's own
  // tables.
  EXPECT_LT(StrayPixels(Drawn(job(CIDType42Horizontal), "F", text), expected), 10);
  // Four glyphs advance by a full em each, 4 * 100.
  EXPECT_EQ(RunOn("gs -q -dNODISPLAY -dBATCH", job(CIDType42Vertical) +
                                                   "/F findfont 100 scalefont setfont " + text +
                                                   " stringwidth pop round cvi ="),
            "400\n");
}

TEST(TrueTypeDownload, CIDMapOfTheLargestFontsFitsIntoStrings) {
  // CIDs 0 to 33022 take two bytes each, 66046 in all, which is more than one string can hold. The
  // first string ends after 16384 of them, so the second begins with 16384 = 0x4000, printed as @
  // and a zero byte.
  EXPECT_EQ(RunPostScript(ProcedureSetText(ProcSet::Type42Header),
                          "kj_T42Dict begin 33022 IDStr {dup length = 0 2 getinterval ==} forall"),
            "32768\n(\\000\\000)\n33278\n(@\\000)\n");
}

TEST(TrueTypeDownload, CopiesShareTheGlyphsAndFontsCanBeUndefined) {
  for (DownloadKind kind : {TrueTypeAsType1, Bitmaps, Type42}) {
    Download download(kind, kText);
    ASSERT_EQ(download.Send({kA}, {1}), Success);
    // An empty encoding text means that the copy is filled code by code, like the original.
    const auto copy = download.font->CopyWithEncoding("G", "");
    const uint32_t ids[] = {kG, kA};
    const uint16_t codes[] = {1, 2};
    ASSERT_EQ(copy->DownloadFontGlyphs({ids, {}, codes}), Success);
    ASSERT_EQ(download.Send({kG}, {2}), Success);
    // The two fonts have the codes the other way round: 2 is the A in G, 1 is the A in F. Both
    // strings therefore read "Ag", and the pictures must agree to the pixel.
    EXPECT_TRUE(Drawn(download.job.text, "G", "<0201>") == Drawn(download.job.text, "F", "<0102>"));
  }
  for (DownloadKind kind :
       {TrueTypeAsType1, Bitmaps, Type42, CIDType42Vertical, MixedBitmapsAndOutlines}) {
    Download download(kind, kText);
    // Stands in for the definitions that UndefineFont's output calls, and has to be in the job
    // before them.
    download.job.text = "/UDF {undefinefont} def /UDR {undefineresource} def\n";
    ASSERT_EQ(download.Send({kA, kSpace}), Success);
    ASSERT_EQ(download.font->UndefineFont(), Success);
    // Prints the name of every listed font that is still defined, so the output must be empty.
    EXPECT_EQ(RunPostScript(download.job.text,
                            "[/F /F-Identity-H /+F-Identity-H /F+T3] "
                            "{FontDirectory 1 index known {=}{pop} ifelse} forall"),
              "");
  }
}

TEST(TrueTypeDownload, MixedFontCostsMemoryAgainAfterItsGlyphsAreCleared) {
  Download download(MixedBitmapsAndOutlines, kText);
  const auto estimate = [&](uint32_t glyph) {
    uint32_t vm = 0;
    EXPECT_EQ(download.font->EstimateDownloadVM({.ids = {&glyph, 1}}, vm), Success);
    return vm;
  };
  ASSERT_EQ(download.Send({kA, kSpace}), Success);
  const uint32_t whileSent = estimate(kA);
  ASSERT_EQ(download.font->ClearDownloadedGlyphs(), Success);
  // Once the marks are cleared, the estimate has to charge for the glyph again.
  EXPECT_GT(estimate(kA), whileSent);
}

TEST(TrueTypeDownload, BitmapFontIsCopiedWithoutGlyphsAndHasRoomForAllOnLevel1) {
  Download download(Bitmaps, {.languageLevel = 1});
  ASSERT_EQ(download.Send({kA}, {1}), Success);
  // A Level 1 dictionary can't grow past the size it was made with, so CharProcs needs its room
  // from the start, long before the glyphs arrive.
  EXPECT_EQ(RunPostScript(download.job.text,
                          "kj_T3HdrDict begin /G /F [1 0 0 1 0 0] [0 0 1 1] CopyT3Hdr end "
                          "/G findfont begin CharProcs length = Encoding 1 get = FontBBox == end "
                          "/F findfont /CharProcs get maxlength 3000 gt ="),
            "1\nA\n[0 0 1 1]\ntrue\n");
}

TEST(TrueTypeDownload, CIDFontTakesNumbersAsNamesAndCanDoWithoutOutlines) {
  TrueTypeRecord record;
  record.outlineless = true;
  Download download(TrueTypeAsCID, kText, record);
  // "700" is a number and becomes the CID. "7 quit" only begins like one, so that glyph keeps its
  // id, 74.
  ASSERT_EQ(download.Send({kA, kG}, {}, {"700", "7 quit"}), Success);
  const uint32_t cids[] = {700, kG};
  ExpectSameGlyphs(PrintedCIDs(download.job.text, "F-Identity-H", cids),
                   {{"700", {722}}, {"74", {640}}}, 2);
}

TEST(TrueTypeDownload, EstimatesCountOnlyWhatThePrinterLacks) {
  const uint32_t ids[] = {kA, kG, kA};
  // The repeated A is charged once. After it has been sent, only the g is left to pay for.
  for (const auto& [kind, first, later] :
       {std::tuple(TrueTypeAsType1, 13200u, 600u), std::tuple(Bitmaps, 21000u, 1500u)}) {
    Download download(kind, kText);
    uint32_t vm;
    ASSERT_EQ(download.font->EstimateDownloadVM({ids}, vm), Success);
    EXPECT_EQ(vm, first);
    ASSERT_EQ(download.Send({kA}), Success);
    ASSERT_EQ(download.font->EstimateDownloadVM({ids}, vm), Success);
    EXPECT_EQ(vm, later);
  }
}

TEST(TrueTypeDownload, TakesNamesFromAReorderedPostTable) {
  std::string source = ReadFontFile(kLatinFont);
  const size_t post = Sfnt(ByteView(source)).Table("post"_tag).Text().data() - source.data();
  // Turns version 2.0 of the table into 2.5, which has a signed byte per glyph from offset 34 on:
  // the distance from the glyph's id to its place in the standard Macintosh order. A distance of 2
  // takes glyph 36 from A to C.
  source[post + 2] = 0x50;
  source[post + 34 + kA] = 2;
  Download download(TrueTypeAsType1, kText, {}, source);
  ASSERT_EQ(download.Send({kA}, {1}), Success);
  EXPECT_THAT(download.job.text, testing::HasSubstr("dup 1 /C put"));
}

TEST(TrueTypeDownload, FileHoldsTheGlyphsAndTheirComponents) {
  std::string source = ReadFontFile(kLatinFont);
  // Hides the table under another tag, so that the download has to make one; the weight 400 below
  // comes from it.
  source.replace(source.find("OS/2"), 4, "OS/3");
  Download download(TrueTypeFile, kBinary, {}, source);
  ASSERT_EQ(download.Send({kAdieresis}), Success);
  // The sum over a complete TrueType file, with its adjustment in place, has this fixed value.
  EXPECT_EQ(TableChecksum(BytesOf(download.job.text)), 0xB1B0AFBA);
  // Composites have -1 contours and so are listed too. The A and the dieresis were never asked for
  // but have to come along as components.
  EXPECT_EQ(RunOn("/usr/bin/python3 -c \"import sys; from fontTools.ttLib import TTFont\n"
                  "f = TTFont(sys.argv[1], checkChecksums=2); g = f['glyf']\n"
                  "print(f['OS/2'].usWeightClass, *[n for n in f.getGlyphOrder()"
                  " if g[n].numberOfContours])\"",
                  download.job.text),
            "400 .notdef A Adieresis Dieresis\n");
  // A file can't be added to once it is out.
  EXPECT_EQ(download.Send({kA}), WrongState);
}

TEST(TrueTypeDownload, RetrySendsAllAgainAndRepeatSendsNoGlyph) {
  for (DownloadKind kind : {TrueTypeAsCID, TrueTypeAsType1, Bitmaps, Type42}) {
    Download plain(kind, kText), retried(kind, kText);
    ASSERT_EQ(plain.Send({kA, kG}, {1, 2}), Success);
    // One byte too little, so that the failure comes at the very end, when all glyphs have been
    // written.
    retried.job.room = plain.job.text.size() - 1;
    EXPECT_EQ(retried.Send({kA, kG}, {1, 2}), ShortWrite);
    retried.job = {};
    EXPECT_EQ(retried.Send({kA, kG}, {1, 2}), Success);
    EXPECT_TRUE(retried.job.text == plain.job.text);

    plain.job = {};
    EXPECT_EQ(plain.Send({kA}), Success);
    EXPECT_THAT(plain.job.text, testing::Not(testing::HasSubstr("/A ")));
    // Id 60000 is beyond this font: the Type 42 kind skips it, the others refuse the list.
    EXPECT_EQ(plain.Send({60000}), kind == Type42 ? Success : BadArgument);
  }
}

TEST(TrueTypeDownload, MutatedFontsEndInAStatus) {
  const std::string source = ReadFontFile(kLatinFont);
  // A fixed seed makes the damage the same in each run.
  std::mt19937 random(1);
  int failures = 0;
  for (int round = 0; round < 60; ++round) {
    std::string bytes = source;
    // The first 4 changes hit the first 320 bytes, where the directory is, as random damage would
    // rarely do so; the rest fall anywhere.
    for (int i = 0; i < 400; ++i) bytes[random() % (i < 4 ? 320 : bytes.size())] = char(random());
    const DownloadKind kinds[] = {Type42, CIDType42Vertical, TrueTypeFile};
    Download download(kinds[round % 3], kBinary, {}, bytes);
    failures +=
        !download.font || download.font->DownloadFontGlyphs(GlyphList::WholeFont()) != Success;
  }
  // A damaged font may still go through; the test wants each round to come to an end and at least
  // one to report an error.
  EXPECT_GT(failures, 0);
}

}  // namespace
}  // namespace kerjet
