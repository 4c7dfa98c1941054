// Fonts with PostScript outlines through every kind of download, judged by outside readers.

#include <gmock/gmock.h>

#include <random>

#include "cff_font_set.h"
#include "font_compiler.h"
#include "ps_font_record.h"
#include "standard_strings.h"
#include "test_charstrings.h"
#include "test_host_memory.h"
#include "test_printer.h"

namespace kerjet {
namespace {

using enum DownloadKind;
using enum DownloadStatus;
using platform::ByteView;

constexpr DownloadOutputSetup kText = {.languageLevel = 2};
constexpr DownloadOutputSetup kBinary = {.languageLevel = 3, .asciiOnly = false};
// With this setup a download asks for a procedure set, which AFailedCallIsForgotten uses to have a
// call refused.
constexpr DownloadOutputSetup kOldPrinter = {.languageLevel = 1, .interpreterVersion = 47};

std::string Compiled(std::string_view program) {
  return std::string(ByteView(FontCompilerCompileFont(ByteView(program)).cff).Text());
}

// The font F on its way to a printer.
struct Download {
  // Members are destroyed in reverse order, so the font goes first, then the client, then the job
  // and the program bytes that they refer to. The record's view points into this object, so a
  // Download must stay where it was made.
  Download(DownloadKind kind, std::string bytes, const DownloadOutputSetup& setup = kText,
           PSFontRecord record = {}, std::string_view name = "F")
      : program(std::move(bytes)), client(true, setup, job) {
    record.program = ByteView(program);
    // The record is a parameter and ends with this constructor, so the state has to keep its own
    // copy, as ConvertedFontState does.
    font = NewDownloadFont(client, {kind, &record, name});
  }

  // A font that could not be made gives NoFont here instead of a null dereference, so tests with
  // damaged input can compare one status.
  DownloadStatus Send(std::vector<uint32_t> ids, std::vector<const char*> names = {},
                      std::vector<uint16_t> codes = {}) {
    return font ? font->DownloadFontGlyphs({ids, names, codes}) : NoFont;
  }
  DownloadStatus SendAll() {
    return font ? font->DownloadFontGlyphs(GlyphList::WholeFont()) : NoFont;
  }
  // Returns the text of the whole job, with anything sent by earlier calls. It is a reference into
  // this object: for a temporary Download it holds until the end of the full expression.
  const std::string& Whole() {
    EXPECT_EQ(SendAll(), Success);
    return job.text;
  }

  std::string program;
  TestJob job;
  DownloadClient client;
  std::unique_ptr<DownloadFont> font;
};

template <typename Change>
PSFontRecord RecordWith(Change change) {
  PSFontRecord record;
  change(record);
  return record;
}

// Four masters at the corners of a square with two axes; the order here is the order of the
// weights in a WeightVector.
constexpr char kDesignPositions[] = "[[0 0][1 0][0 1][1 1]]";
// Pairs of design value and normalized value for each axis. Between 500 and 600 the first axis
// runs from 0.5 to 1, so 550 gives 0.75; the second runs evenly from 300 to 700.
constexpr char kDesignMap[] = "[[[200 0][500 0.5][600 1]][[300 0][700 1]]]";

PSFontRecord MastersRecord() {
  return RecordWith(
      [](PSFontRecord& r) { r.designPositions = kDesignPositions, r.designMap = kDesignMap; });
}

class URWFont : public testing::TestWithParam<const char*> {};

// A round trip from Type 1 to CFF and back. Ghostscript draws both ends, so a difference comes
// from the two conversions and not from the reader.
TEST_P(URWFont, DrawsTheSameWhenCompiledAndWrittenBack) {
  const std::string source =
      ReadFontFile(std::string("/usr/share/fonts/type1/urw-base35/") + GetParam() + ".t1");
  const GlyphShapes expected = PrintedGlyphs(source, GetParam());
  // Without this floor, a source that printed no glyphs would make the comparison below pass with
  // two empty maps.
  ASSERT_GT(expected.size(), 150u);
  ExpectSameGlyphs(PrintedGlyphs(Download(CffAsType1, Compiled(source)).Whole(), "F"), expected,
                   expected.size());
}

INSTANTIATE_TEST_SUITE_P(
    All, URWFont,
    testing::Values("C059-BdIta", "C059-Bold", "C059-Italic", "C059-Roman", "D050000L",
                    "NimbusMonoPS-Bold", "NimbusMonoPS-BoldItalic", "NimbusMonoPS-Italic",
                    "NimbusMonoPS-Regular", "NimbusRoman-Bold", "NimbusRoman-BoldItalic",
                    "NimbusRoman-Italic", "NimbusRoman-Regular", "NimbusSans-Bold",
                    "NimbusSans-BoldItalic", "NimbusSans-Italic", "NimbusSans-Regular",
                    "NimbusSansNarrow-Bold", "NimbusSansNarrow-BoldOblique",
                    "NimbusSansNarrow-Oblique", "NimbusSansNarrow-Regular", "P052-Bold",
                    "P052-BoldItalic", "P052-Italic", "P052-Roman", "StandardSymbolsPS",
                    "URWBookman-Demi", "URWBookman-DemiItalic", "URWBookman-Light",
                    "URWBookman-LightItalic", "URWGothic-Book", "URWGothic-BookOblique",
                    "URWGothic-Demi", "URWGothic-DemiOblique", "Z003-MediumItalic"));

TEST(Type1Download, FontToolsReadsACompiledFontWithItsOwnEncodingAndCharset) {
  const std::string source = ReadFontFile("/usr/share/fonts/type1/urw-base35/D050000L.t1");
  // The two sides come from different readers, fontTools for the CFF and Ghostscript for the
  // source, so an error common to compiler and converter can't hide.
  ExpectSameGlyphs(CffGlyphs(Compiled(source)), PrintedGlyphs(source, "D050000L"), 203);
}

TEST(Type1Download, FontToolsReadsACompiledFontWithThePredefinedCharset) {
  // Element 0 of a shape is the advance, which is all that a space has.
  EXPECT_EQ(CffGlyphs(Compiled(ReadFontFile("space.pfa"))).at("space")[0], 300);
}

TEST(Type1Download, RareOperatorsSurviveBothConversions) {
  const std::string source = ReadFontFile("features.pfa");
  const GlyphShapes expected = PrintedGlyphs(source, "Features");
  ExpectSameGlyphs(CffGlyphs(Compiled(source)), expected, 8);
  Download download(CffAsType1, Compiled(source));
  ExpectSameGlyphs(PrintedGlyphs(download.Whole(), "F"), expected, 8);
  // The Notice has a byte above 127 and parentheses, which must come through the string escapes of
  // both conversions unchanged.
  EXPECT_EQ(RunPostScript(
                download.job.text,
                "/F findfont dup /FontInfo get /Notice get print /Private get /BlueValues get =="),
            "\251 nobody (at all)[-15 0 700 715]\n");
}

TEST(Type1Download, EveryFormOfOutputDrawsTheCffFont) {
  const std::string cff = ReadFontFile("operators.cff");
  const GlyphShapes expected = CffGlyphs(cff);
  const std::pair<DownloadOutputSetup, PSFontRecord> forms[] = {
      {kText, {}},
      {kBinary, {}},
      {kOldPrinter, {}},
      {kBinary, RecordWith([](PSFontRecord& r) { r.eexec = true, r.perGlyph = false; })},
      {kOldPrinter, RecordWith([](PSFontRecord& r) { r.otherSubrs = true; })},
  };
  // Glyph 2 goes out alone before the whole font, so each form is also tested for adding glyphs to
  // a font that the job has already defined. The count of 8 covers both calls.
  for (const auto& [setup, record] : forms) {
    Download download(CffAsType1, cff, setup, record);
    ASSERT_EQ(download.Send({2}), Success);
    ExpectSameGlyphs(PrintedGlyphs(download.Whole(), "F"), expected, 8);
    if (setup.asciiOnly) {
      // Fails on a zero byte and, where char is signed, on bytes above 127, which are negative
      // there.
      EXPECT_TRUE(std::ranges::all_of(download.job.text, [](char c) { return c > 0; }));
    }
  }
}

TEST(Type1Download, Type1CharstringsInCffKeepTheirSubroutinesAndComponents) {
  Download download(CffAsType1, ReadFontFile("type1_glyphs.cff"));
  // Five glyphs arrive for two ids: .notdef, B, Aacute, and the A and acute of which Aacute is
  // composed.
  ASSERT_EQ(download.Send({2, 7}), Success);  // B, Aacute
  ExpectSameGlyphs(PrintedGlyphs(download.job.text, "F"),
                   PrintedGlyphs(ReadFontFile("features.pfa"), "Features"), 5);
}

TEST(Type1Download, FontType2KeepsTheCharstrings) {
  const std::string cff = Compiled(ReadFontFile("features.pfa"));
  // The converter is used directly with fontType 2. Ids 2 and 3 with .notdef make the three glyphs
  // compared below.
  DownloadProgress progress;
  const String job = CffConverter(ByteView(cff), {.hex = true, .fontType = 2})
                         .CffConvDownloadGlyphs({.ids = {{2, 3}}}, progress);
  ExpectSameGlyphs(PrintedGlyphs(job, "Features"), CffGlyphs(cff), 3);
}

TEST(Type1Download, AddsOnlyNewGlyphsWithTheirComponentsAndCodes) {
  Download download(CffAsType1, Compiled(ReadFontFile("features.pfa")));
  // Id 2 stands twice in the list.
  const std::vector<uint32_t> ids = {1, 2, 2, 3};
  uint32_t vm;
  ASSERT_EQ(download.font->EstimateDownloadVM({ids}, vm), Success);
  EXPECT_EQ(vm, 11500u);
  // Before the first download there is no font to copy, so the result is null; the same call
  // succeeds further down.
  EXPECT_FALSE(download.font->CopyWithEncoding("G", ""));

  // The names count, not the ids.
  ASSERT_EQ(download.Send({1, 1}, {"Aacute", "B"}, {1, 300}), Success);
  const size_t size = download.job.text.size();
  // The acute went out with Aacute as its component, so asking for it by name must not add a byte.
  ASSERT_EQ(download.Send({1}, {"acute"}), Success);
  EXPECT_EQ(download.job.text.size(), size);
  // B is in the font already but its earlier code 300 lies outside the Encoding. This call gives
  // it code 2, and adds C with code 3.
  ASSERT_EQ(download.Send({2, 3}, {}, {2, 3}), Success);
  // The copy has its own Encoding but shares the CharStrings: D is sent through G, and yet it
  // counts among the 7 glyphs found in F, with .notdef, A, acute, Aacute, B and C. The UDF defined
  // by the test prints the glyph at code 9 at the moment when G is undefined.
  const auto copy = download.font->CopyWithEncoding("G", "");
  const std::vector<uint16_t> code = {9};
  ASSERT_EQ(copy->DownloadFontGlyphs({.ids = {{4}}, .codes = code}), Success);
  ASSERT_EQ(copy->UndefineFont(), Success);

  EXPECT_EQ(
      RunPostScript("/UDF {findfont /Encoding get 9 get =} def " + download.job.text,
                    "/F findfont dup /CharStrings get length = /Encoding get 0 4 getinterval =="),
      "D\n7\n[/.notdef /Aacute /B /C]\n");
  // The font has 8 glyphs, so 7 is the last index and 8 must fail.
  EXPECT_EQ(download.Send({8}), ConversionFailed);
}

TEST(Type1Download, AccentedGlyphsFindTheirPartsWhateverNamesTheCallerGives) {
  constexpr uint32_t kA = 1, kAacute = 7;
  // Both orders matter. Either A is already there under the name G1 when Aacute needs it, or
  // Aacute brings its parts and G1 follows. In both cases the parts must also exist as A and
  // acute, the names by which the accented charstring finds them.
  for (const bool partFirst : {true, false}) {
    Download download(CffAsType1, ReadFontFile("type1_glyphs.cff"));
    const auto sendA = [&] { ASSERT_EQ(download.Send({kA}, {"G1"}), Success); };
    if (partFirst) sendA();
    ASSERT_EQ(download.Send({kAacute}, {"G7"}), Success);
    if (!partFirst) sendA();
    EXPECT_EQ(
        RunPostScript(download.job.text,
                      "[/G1 /G7 /A /acute] {/F findfont /CharStrings get exch known =} forall"),
        "true\ntrue\ntrue\ntrue\n");
  }
}

// After each failure the same glyph is asked for again. If the state had recorded it as sent, the
// later call would leave it out and the final count would fall short.
TEST(Type1Download, AFailedCallIsForgotten) {
  Download download(CffAsType1, ReadFontFile("operators.cff"), kOldPrinter);
  download.job.sendsProcSets = false;
  EXPECT_EQ(download.Send({1}), ProcSetRefused);
  download.job.sendsProcSets = true;
  // One bad id fails the whole call: glyph 1 must be neither written nor remembered, as the empty
  // job and the next call show.
  EXPECT_EQ(download.Send({1, 99}), ConversionFailed);
  EXPECT_EQ(download.job.text, "");
  ASSERT_EQ(download.Send({1}), Success);
  // No room makes the stream take 0 bytes, so the conversion succeeds and the failure comes from
  // the write.
  download.job.room = 0;
  EXPECT_EQ(download.Send({2}), ShortWrite);
  download.job.room = SIZE_MAX;
  ASSERT_EQ(download.Send({2}), Success);
  // .notdef, 1 and 2.
  EXPECT_EQ(PrintedGlyphs(download.job.text, "F").size(), 3u);

  const size_t size = download.job.text.size();
  // Clearing makes the state forget its glyphs, so glyph 2, sent just before, is written once more
  // and the job grows.
  ASSERT_EQ(download.font->ClearDownloadedGlyphs(), Success);
  ASSERT_EQ(download.Send({2}), Success);
  EXPECT_GT(download.job.text.size(), size);
}

TEST(Type1Download, NamesAndStringsAreNeverCode) {
  // The font's name has parentheses that don't balance. The question below builds it with cvn,
  // since it can't be written as a literal name.
  Download download(CffAsType1, ReadFontFile("operators.cff"), kBinary, {}, "F) (oops");
  // "x quit /y" must stay one name that is not run, while "-|" and "end" give way to g2 and g3.
  // The last answer makes sure that the Private dictionary has no entry called def.
  ASSERT_EQ(download.Send({1, 2, 3}, {"x quit /y", "-|", "end"}, {1, 2, 3}), Success);
  EXPECT_EQ(
      RunPostScript(
          download.job.text,
          R"((F\) \(oops) cvn findfont begin Encoding 1 3 getinterval {dup = CharStrings exch get pop} forall
                                                FontInfo /FullName get = Private /FSType get = Private /def known =)"),
      "x quit /y\ng2\ng3\nOdd ) name (\n8\nfalse\n");
}

// The flex OtherSubrs, called as an interpreter without flex of its own calls them.
TEST(Type1Download, FlexOtherSubrsDrawCurvesOrALine) {
  // The first of the seven moves sets the reference point and the other six give the points of two
  // curves: from 10 20 the moves reach 160 20, 60 20, 110 12 and so on to 310 20. The leading 310
  // 20 in the output is the end point that F0Subr leaves on the stack.
  const auto draw = [](const char* scale) {
    return RunPostScript(ProcedureSetText(ProcSet::Cff),
                         std::string("initmatrix ") + scale + R"( dup scale kj_CffDict begin
      10 20 moveto F1Subr [[150 0][-100 0][50 -8][50 0][50 0][50 8][50 0]] {aload pop rmoveto F2Subr} forall
      20 310 50 F0Subr Say Say {pop pop}{exch round cvi Say round cvi Say}{6 array astore {round cvi Say} forall}{} pathforall)");
  };
  EXPECT_EQ(draw("1"), "310 20 60 20 110 12 160 12 210 12 260 20 310 20 ");
  // The flex height of 50 means half a device pixel. The curve is 8 units deep: at scale 1 that is
  // 8 pixels and it stays a curve, at 1/32 it is a quarter of a pixel and a single line replaces
  // it.
  EXPECT_EQ(draw("0.03125"), "310 20 310 20 ");
}

TEST(MultipleMasterDownload, ShowsTheDefaultInstanceAndMakesOthersByName) {
  const std::string source = ReadFontFile("masters.pfa");
  Download download(CffAsType1, Compiled(source), kText, MastersRecord());
  // The job runs twice in the next check, so defining the font a second time must do no harm.
  // Weights come out as products over the axes: 0.75 and 1 give 0, 0, 0.25 and 0.75.
  ExpectSameGlyphs(PrintedGlyphs(download.Whole(), "F"), PrintedGlyphs(source, "Masters"), 3);

  // 550 is 0.75 of the first axis, and 900 is beyond the second.
  EXPECT_EQ(RunPostScript(download.job.text + download.job.text, R"(
      /F findfont /DesignVector get ==
      /F_550_900_ findfont dup /WeightVector get == dup /FontBBox get ==
      dup /Private get dup /StdVW get == /ForceBold get = /FontName get =)"),
            "[350 500]\n[0.0 0.0 0.25 0.75]\n{0.0 0.0 1075.0 800.0}\n[120.0]\ntrue\nF_550_900_\n");
  // 600 and 700 are the upper ends of both axes, so the last master alone has weight. This name
  // has no underscore at its end, unlike the one above, and must work as well.
  const GlyphShapes bold =
      PrintedGlyphs(download.job.text + "/F_600_700 findfont pop", "F_600_700");
  EXPECT_NEAR(bold.at("A")[0], 1000, 0.1);
  // Element 4 is the x of the second point, after the advance and the three numbers of the opening
  // move.
  EXPECT_NEAR(bold.at("A")[4], 70 + 100 + 700, 0.1);
}

TEST(MultipleMasterDownload, RunsTheDesignProgramsThatAFontBringsAlong) {
  // The record brings its own design map too. By that map 750 is beyond the first axis and would
  // give weights 0 100 0 0, so the 25 75 below shows that the font's programs are the ones that
  // run.
  Download download(CffAsType1, Compiled(ReadFontFile("own_design.pfa")), kText, MastersRecord());
  EXPECT_EQ(RunPostScript(download.Whole(), R"(
      [/F /F_750_0_] {findfont /WeightVector get {100 mul round cvi Say} forall} forall)"),
            "65 35 0 0 25 75 0 0 ");
}

// By its bytes: Ghostscript can't run the arithmetic OtherSubrs.
TEST(MultipleMasterDownload, NamedFontsGetTheirFixedGlyphsAndKeepSubroutines) {
  // Turns readable operators into charstring bytes, so the expected code can be searched for
  // inside a whole font.
  const auto code = [](Charstring type, const std::string& words) {
    return std::string(ByteView(Assemble(type, words)).Text());
  };
  const std::string cff = Compiled(ReadFontFile("named.pfa"));
  EXPECT_THAT(
      cff,
      testing::HasSubstr(code(
          Charstring::Type2,
          "537 160 595 697 1 blend 0 0 4 load 7 8 1 get 3 get add 0.5 ifelse -114 add callsubr")));
  // A lenIV of -1 leaves the charstrings unencrypted in the job; otherwise the assembled bytes
  // could not be found in it.
  DownloadProgress progress;
  const std::string job(CffConverter(ByteView(cff), {.lenIV = -1})
                            .CffConvDownloadGlyphs(GlyphList::WholeFont(), progress));
  EXPECT_THAT(
      job, testing::HasSubstr("/Q 50 -| " +
                              code(Charstring::Type1,
                                   "0 537 160 595 697 6 callsubr hsbw 0 1 19 callothersubr 7 8")));
  EXPECT_THAT(
      job, testing::HasSubstr("dup 7 14 -| " + code(Charstring::Type1, "39 hmoveto 200 hlineto")));
  EXPECT_THAT(job, testing::HasSubstr("{4 2 roll exch le {exch} if pop}\r\n]|-"));
}

struct CIDCase {
  DownloadKind kind;
  const char* file;
  bool compile;

  // GoogleTest finds this through argument-dependent lookup and uses it to describe a case,
  // instead of dumping the bytes of the struct.
  friend void PrintTo(const CIDCase& c, std::ostream* out) {
    *out << c.file << "-" << static_cast<int>(c.kind);
  }
};

class CIDDownload : public testing::TestWithParam<CIDCase> {
 protected:
  // The expected shapes are taken from the source before it is compiled, so faults of the compiler
  // show up as well. A PostScript CIDFont has to be composed with Identity-H before Ghostscript
  // can show its glyphs; CFF goes to fontTools.
  CIDDownload() : program_(ReadFontFile(GetParam().file)) {
    if (program_.starts_with("%!")) {
      cids_ = {0, 1, 2, 300, 301};
      expected_ = PrintedCIDs(
          program_ + "/Source /Identity-H [/Keyed /CIDFont findresource] composefont pop", "Source",
          cids_);
    } else {
      cids_ = {0, 300, 600, 900, 1200, 1500, 1800};
      expected_ = CffGlyphs(program_);
    }
    if (GetParam().compile) program_ = Compiled(program_);
  }

  // Sends the glyphs in two calls.
  void Check(const DownloadOutputSetup& setup, const std::string& prolog, bool inProcedure) {
    Download download(GetParam().kind, program_, setup, RecordWith([&](PSFontRecord& r) {
                        r.idsAreCIDs = true, r.dataEexec = inProcedure;
                      }));
    download.job.text = prolog;
    // The second CID is in both calls, so the second call has to extend the font and not define it
    // anew. 70000 doesn't fit a two-byte code and still must not fail the call.
    for (const std::vector<uint32_t>& ids : {{cids_[1], 5, 70000}, cids_}) {
      // Within braces the interpreter scans the whole download as tokens before it runs any of it,
      // so no data may be read from the job behind an operator.
      download.job.text += inProcedure ? "{" : "";
      ASSERT_EQ(download.Send(ids), Success);
      download.job.text += inProcedure ? "} exec " : "";
    }
    download.job.text += ProcedureSetText(ProcSet::MakeComposite);
    ExpectSameGlyphs(PrintedCIDs(download.job.text, "F-Identity-H", cids_), expected_,
                     cids_.size());
  }

  std::string program_;
  std::vector<uint32_t> cids_;
  GlyphShapes expected_;
};

TEST_P(CIDDownload, AsTextAndBinary) {
  Check(kText, "", false);
  Check(kBinary, "", false);
}

TEST_P(CIDDownload, InsideAProcedure) { Check(kText, "", true); }

TEST_P(CIDDownload, OnPrintersWithoutCIDFonts) {
  // The prolog hides the interpreter's own answer under a definition, so the job takes the branch
  // for old printers although a newer Ghostscript runs it.
  Check(kText, "/version (2014) def ", false);
  Check(kOldPrinter, "/languagelevel 1 def ", true);
}

// The last case is a CID-keyed Type 1 file that goes through the compiler first and is then sent
// as CffAsType1.
INSTANTIATE_TEST_SUITE_P(All, CIDDownload,
                         testing::Values(CIDCase{CffAsCID, "cid.cff", false},
                                         CIDCase{CIDType1, "cid.ps", false},
                                         CIDCase{CffAsType1, "cid.ps", true}));

TEST(CIDFontDownload, AFontWithoutSubroutinesAnnouncesNoData) {
  std::string program = ReadFontFile("cid.ps");
  // Offset 11 is the digit behind "/SubrCount ". Replacing one character keeps the length of the
  // file, and the loop ends because a changed entry no longer matches.
  for (size_t at; (at = program.find("/SubrCount 7")) != std::string::npos;) program[at + 11] = '0';
  Download download(CIDType1, program, kText,
                    RecordWith([](PSFontRecord& r) { r.vertical = true; }));
  ASSERT_EQ(download.Send({300}), Success);
  EXPECT_EQ(RunPostScript(download.job.text, "/F-Identity-V Use currentfont /WMode get ="), "1\n");
}

TEST(CIDFontDownload, KeepsTheTextsOfItsGlyphs) {
  // Two bytes for each character, the high one first.
  const auto characters = [](char16_t c) { return String{char(c >> 8), char(c)}; };
  // 300 stands out of order at the front and has a text of two characters. The loop leaves it out,
  // so the CIDs 1 to 5000 have one entry each.
  Vector<CIDText> texts = {{300, characters(u'A') + characters(u'E')}};
  for (uint16_t cid = 1; cid <= 5000; ++cid) {
    if (cid != 300) texts.push_back({cid, characters(0xAC00 + cid)});
  }
  const std::string show =
      "/F /CIDFont findresource /FontInfo get /GlyphNames2Unicode get dup length = "
      "[1 300 4999 6000] {1 index exch 2 copy known {get {=only ( ) print} forall} {pop pop} "
      "ifelse} "
      "forall";
  for (const bool inProcedure : {false, true}) {
    Download download(CffAsCID, ReadFontFile("cid.cff"), kText,
                      RecordWith([&](PSFontRecord& r) { r.dataEexec = inProcedure; }));
    const std::vector<uint32_t> ids = {1};
    const std::vector<CIDText> later = {{6000, characters(u'B')}};
    // Both calls ask for the same glyph. In the second it is already in the font, and the text for
    // 6000 has to arrive nevertheless.
    for (const std::span<const CIDText> part : {std::span<const CIDText>(texts), {later}}) {
      download.job.text += inProcedure ? "{" : "";
      ASSERT_EQ(download.font->DownloadFontGlyphs({.ids = ids, .texts = part}), Success);
      download.job.text += inProcedure ? "} exec " : "";
    }
    // 5001 is the 5000 texts of the first call and the one of the second. CID 1 has 0xAC01,
    // printed as 172 1, and CID 4999 has 0xAC00 + 4999 = 0xBF87, printed as 191 135.
    EXPECT_EQ(RunPostScript(download.job.text, show), "5001\n172 1 0 65 0 69 191 135 0 66 ");
  }
}

// The CIDFont's matrix and the font dictionary's multiply, also where one is the default of CFF.
// An em that both state counts once.
TEST(CIDFontDownload, KeepsTheProductOfBothMatrices) {
  const std::string plain = ReadFontFile("cid.ps");
  const GlyphShapes expected = CffGlyphs(Compiled(plain));
  const std::string inner = "[0.001 0 0 0.001 0 0]";
  const std::pair<const char*, const char*> matrices[] = {{"[1 0 0 1 0 0]", inner.c_str()},
                                                          {inner.c_str(), "[1 0 0 1 0 0]"},
                                                          {inner.c_str(), inner.c_str()}};
  for (const auto& [ofCIDFont, ofFontDict] : matrices) {
    std::string program = plain;
    // The font dictionary's matrix is replaced before the other is inserted: the inserted one may
    // have the same text, and the search could then stop at it.
    program.replace(program.find(inner), inner.size(), ofFontDict);
    program.insert(program.find("/FontBBox"), FormatText("/FontMatrix %s def ", ofCIDFont));
    // Each pair of matrices is tried on both paths, read from the CIDFont directly and carried
    // through the compiler into CFF.
    for (const auto& [kind, bytes] : {std::pair(CIDType1, program), {CffAsCID, Compiled(program)}})
      ExpectSameGlyphs(PrintedCIDs(Download(kind, bytes).Whole(), "F-Identity-H", {{1}}), expected,
                       1);
  }
}

TEST(CIDFontDownload, TakesHexadecimalData) {
  constexpr std::string_view kForm = "(Binary)", kStart = "StartData ";
  const std::string binary = ReadFontFile("cid.ps");
  const size_t start = binary.find(kStart) + kStart.size();
  // The position found in the full file also holds in the substring, because the form is named
  // before the data starts.
  std::string hex = binary.substr(0, start).replace(binary.find(kForm), kForm.size(), "(Hex)");
  // A line break after each pair of digits, so the reader has to skip white space within the data:
  // byte 0x4F becomes 4f and a new line.
  for (uint8_t byte : binary.substr(start)) hex += FormatText("%x%x\n", byte >> 4, byte & 15);
  // The > ends the hexadecimal data. The jobs must be equal byte for byte, not just draw alike.
  EXPECT_EQ(Download(CIDType1, hex + ">").Whole(), Download(CIDType1, binary).Whole());
}

TEST(CIDFontDownload, TheProcedureSetDefinesAMissingIdentityCMap) {
  Download download(CffAsCID, ReadFontFile("cid.cff"));
  // Own-H is a name that no interpreter brings along, so the composite font can work only if the
  // procedure set makes the CMap.
  const std::string job = download.Whole() +
                          "Quennel_Kerjet_Utility begin kj_MakeComposite begin /G /Own-H [/F] "
                          "kj_MakeIdentity pop end end";
  ExpectSameGlyphs(PrintedCIDs(job, "G", {{300, 1800}}), CffGlyphs(download.program), 2);
}

TEST(CIDFontDownload, OverTheWideCMaps) {
  const GlyphShapes expected = CffGlyphs(ReadFontFile("cid.cff"));
  for (DownloadKind kind : {CffWideCIDHorizontal, CffWideCIDVertical}) {
    Download download(kind, ReadFontFile("cid.cff"));
    // idsAreCIDs is off, so these are glyph indexes: 1 is CID 300 and 6 is CID 1800. The code 65
    // given for the second must not change the CID at which it is shown.
    ASSERT_EQ(download.Send({1}), Success);
    ASSERT_EQ(download.Send({6}, {}, {65}), Success);
    ExpectSameGlyphs(PrintedCIDs(download.job.text, "F", {{300, 1800}}), expected, 2);

    const std::string split =
        download.job.text + "CMAP-WideIdentity-V2 /G /WideIdentity-V2 [/FR /FR] composefont pop";
    // 0x7F00 + 300 is 32812, which is the label that PrintedCIDs gives the glyph. Its advance must
    // be that of CID 300.
    EXPECT_NEAR(PrintedCIDs(split, "G", {{0x7F00 + 300}}).at("32812")[0], expected.at("300")[0],
                0.1);
    ASSERT_EQ(download.font->UndefineFont(), Success);
    EXPECT_TRUE(download.job.text.ends_with("/FR /CIDFont UDR\r\n/F UDF\r\n"));
  }
}

TEST(ConvertedDownload, GivesCffFilesOfTheGlyphsAskedFor) {
  const std::string type1 = ReadFontFile("features.pfa"), cid = ReadFontFile("cid.ps");
  Download compiled(CompiledType1, type1);
  // Both ids are 0, so the names must decide. Aacute brings A and acute, which makes five glyphs
  // with C and .notdef.
  ASSERT_EQ(compiled.Send({0, 0}, {"Aacute", "C"}, {32, 33}), Success);
  ExpectSameGlyphs(CffGlyphs(compiled.job.text), CffGlyphs(Compiled(type1)), 5);

  Download keyed(CompiledCID, cid);
  // CID 2 is asked for twice and counts once, and 7 adds no glyph, which leaves 0, 1 and 2.
  ASSERT_EQ(keyed.Send({2, 1, 2, 7}), Success);
  ExpectSameGlyphs(CffGlyphs(keyed.job.text), CffGlyphs(Compiled(cid)), 3);
  EXPECT_EQ(keyed.font->ClearDownloadedGlyphs(), Success);
}

TEST(ConvertedDownload, RecompilesCffFonts) {
  for (const char* file : {"operators.cff", "cid.cff"}) {
    Download download(CffRecompiled, ReadFontFile(file));
    // The ids are out of order on purpose; .notdef comes on top of the five.
    ASSERT_EQ(download.Send({5, 1, 2, 3, 4}), Success);
    ExpectSameGlyphs(CffGlyphs(download.job.text), CffGlyphs(download.program), 6);
  }
}

TEST(ConvertedDownload, ASubsetHasTheCodesThatWereAskedFor) {
  const std::string source = Compiled(ReadFontFile("features.pfa"));
  Download download(CffSubset, source);
  // The compiler orders glyphs in its own way, so the index is looked up by name.
  const uint32_t b = CffConverter(ByteView(source), {}).GlyphByName("B").value();
  ASSERT_EQ(download.Send({b}, {}, {200}), Success);
  const CffFontSet set{ByteView(download.job.text)};
  size_t offset = 0;
  // The top dictionary says where the Encoding lies. Without the entry the offset stays 0, which
  // in CFF stands for the predefined standard encoding.
  for (CffDictReader dict(set.topDicts[0]); dict.Next();) {
    if (dict.Key() == CffKey::Encoding) offset = dict.Operand(0).Unsigned();
  }
  const uint16_t sid = FindStandardString("B").value();
  // The charset of the subset is written out by hand: glyph 0 is .notdef and glyph 1 is B.
  const std::array<uint16_t, 256> sids =
      ReadCffEncoding(set.data, offset, std::array{uint16_t{0}, sid});
  EXPECT_EQ(sids[200], sid);
  // B keeps its usual code beside the 200 that was asked for.
  EXPECT_EQ(sids['B'], sid);
}

TEST(ConvertedDownload, AnInstanceGoesThroughTheBuilder) {
  const std::string source = ReadFontFile("masters.pfa");
  PSFontRecord record;
  // Design coordinates in Fixed, at the upper end of both axes. The same instance is made below by
  // PostScript from the font with all its masters, so two separate ways of blending are compared.
  record.designVector = {{600 * kFixedOne, 700 * kFixedOne}};
  Download instance(CompiledType1, source, kText, record);
  // The compiler selects A by its code 65 and adds .notdef; the builder then takes glyphs 0 and 1
  // of that result and applies the design vector.
  ASSERT_EQ(instance.Send({1}, {"A"}, {65}), Success);
  Download masters(CffAsType1, Compiled(source), kText, MastersRecord());
  ExpectSameGlyphs(CffGlyphs(instance.job.text),
                   PrintedGlyphs(masters.Whole() + "/F_600_700 findfont pop", "F_600_700"), 2);
}

TEST(ConvertedDownload, TheBuilderMakesACIDFontOfNamedGlyphs) {
  const std::string source = ReadFontFile("features.pfa");
  Download download(CompiledType1, source, kText,
                    RecordWith([](PSFontRecord& r) { r.cidSubsetByNames = true; }));
  ASSERT_EQ(download.Send({3, 2}, {"C", "B"}), Success);
  const GlyphShapes named = CffGlyphs(Compiled(source));
  // .notdef must be CID 0. The CIDs of the other two are left open, and they are recognized by
  // their shapes.
  EXPECT_THAT(CffGlyphs(download.job.text),
              testing::UnorderedElementsAre(testing::Pair("0", named.at(".notdef")),
                                            testing::Pair(testing::_, named.at("B")),
                                            testing::Pair(testing::_, named.at("C"))));
}

TEST(FontSet, ASyntheticFontRefersToItsBaseIfThatIsThere) {
  const std::string base = ReadFontFile("features.pfa"), oblique = ReadFontFile("oblique.pfa");
  FontCompiler compiler;
  // The oblique font is added before its base, yet it must come second in the set, behind the font
  // it refers to.
  for (const std::string* program : {&oblique, &base})
    compiler.FontCompilerAddFont(ByteView(*program));
  const CompiledFontSet both = compiler.FontCompilerWriteFontSet();
  // The glyphs are counted once, although two fonts use them.
  EXPECT_EQ(both.glyphCount, 8u);
  const CffFontSet set{ByteView(both.cff)};
  EXPECT_EQ(set.names.Text(1), "Features-Oblique");
  EXPECT_TRUE(set.topDicts.Text(1).starts_with("\x8b\x0c\x14"));  // 0 SyntheticBase

  // Now the base is absent, so the font must carry the 8 charstrings itself. It also shows that a
  // compiler can be used again after writing a set.
  compiler.FontCompilerAddFont(ByteView(oblique));
  // With notdefEncoding off, the font keeps its own Encoding, in which A and B have changed
  // places.
  Download alone(CffAsType1, std::string(ByteView(compiler.FontCompilerWriteFontSet().cff).Text()),
                 kText, RecordWith([](PSFontRecord& r) { r.notdefEncoding = false; }));
  EXPECT_EQ(
      RunPostScript(
          alone.Whole(),
          "/F findfont begin Encoding 1 2 getinterval == FontMatrix 2 get = CharStrings length ="),
      "[/B /A]\n0.0002\n8\n");
}

// Each font as its converter reads it. The compiler gets Type 1 text without eexec, where a changed
// byte spoils only its own charstring.
std::vector<std::pair<DownloadKind, std::string>> OneOfEachInput() {
  const std::string features = Compiled(ReadFontFile("features.pfa")),
                    masters = Compiled(ReadFontFile("masters.pfa"));
  // Takes a compiled font back to Type 1 with open charstrings. The design texts are needed for
  // the masters font.
  const auto plain = [](const std::string& cff) {
    DownloadProgress progress;
    const CffConvOptions options = {.lenIV = CffConvOptions::kUnencrypted,
                                    .blendDesignPositions = kDesignPositions,
                                    .blendDesignMap = kDesignMap};
    return std::string(CffConverter(ByteView(cff), options)
                           .CffConvDownloadGlyphs(GlyphList::WholeFont(), progress));
  };
  return {{CffAsType1, ReadFontFile("operators.cff")},
          {CffAsType1, masters},
          {CffAsCID, ReadFontFile("cid.cff")},
          {CffRecompiled, features},
          {CffRecompiled, ReadFontFile("cid.cff")},
          {CIDType1, ReadFontFile("cid.ps")},
          {CompiledCID, ReadFontFile("cid.ps")},
          {CompiledType1, plain(features)},
          {CompiledType1, plain(masters)},
          {CompiledType1, ReadFontFile("oblique.pfa")}};
}

// For a longer run: --gtest_repeat=N --gtest_shuffle.
TEST(HostileFonts, EndInAStatus) {
  // A fixed seed makes a failure repeatable in an ordinary run; with shuffling, GoogleTest's own
  // seed varies the rounds.
  std::mt19937 random(GTEST_FLAG_GET(shuffle) ? testing::UnitTest::GetInstance()->random_seed()
                                              : 1);
  for (const auto& [kind, font] : OneOfEachInput()) {
    // The untouched font must work first, or the refusals counted below would say nothing about
    // the changes.
    ASSERT_EQ(Download(kind, font).SendAll(), Success) << static_cast<int>(kind);
    int refused = 0;
    for (int round = 0; round < 150; ++round) {
      // Each tenth round also cuts the font short. At least one byte remains, because the loop
      // below divides by the size.
      std::string mutated = round % 10 == 0 ? font.substr(0, 1 + random() % font.size()) : font;
      for (int n = 1 + random() % 4; n > 0; --n)
        mutated[random() % mutated.size()] = static_cast<char>(random());
      const DownloadStatus status = Download(kind, mutated).SendAll();
      ASSERT_THAT(status, testing::AnyOf(Success, NoFont, ConversionFailed));
      refused += status != Success;
    }
    // If no round were refused, the changes would not be reaching the checks of the readers.
    EXPECT_GT(refused, 0);
  }
}

TEST(HostileFonts, LackOfMemoryEndsInAStatusAndLeaksNothing) {
  for (const auto& [kind, font] : OneOfEachInput()) {
    // Each round allows a few more allocations, until the download succeeds: the steps are single
    // up to 8, then 10, 12, 14 and on by about an eighth, which keeps the number of rounds small
    // for fonts that need many.
    for (long grants = 0;; grants += 1 + grants / 8) {
      TestHostMemory host;
      InitEngineMemory(host.Procs());
      // Set after the engine has started, so its own start-up doesn't use up the grants.
      host.grantsLeft = grants;
      const DownloadStatus status = Download(kind, font).SendAll();
      // The Download was a temporary and is gone by now. The engine must end before the count,
      // since blocks that it holds itself would look like leaks.
      TerminateEngineMemory();
      ASSERT_EQ(host.liveBlocks, 0);
      if (status == Success) break;
      ASSERT_THAT(status, testing::AnyOf(NoFont, OutOfMemory));
    }
  }
}

}  // namespace
}  // namespace kerjet
