// Ghostscript must draw from a print job what the graphics manager draws from the same runs. Fonts
// that the printer is to have are defined ahead of the job.
#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <optional>
#include <random>
#include <sstream>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "glyph_runs.h"
#include "print_job.h"
#include "raster_page.h"
#include "test_font_engine.h"

namespace {

// Print() has Ghostscript render at 72 dpi into a literal 612 by 792, so one pixel is one point.
// Pixel lookups use kWidth as the row length for both pictures, so the page size of PrintJob and
// the size in that command must stay equal.
constexpr int kWidth = PrintJob::kPageWidth, kHeight = PrintJob::kPageHeight;
constexpr KJPSDeviceSettings kLevel2 = {false, KJTTDownloadDefault, KJPSDownloadDefault, 2};
// Pixels per em, since a point is a pixel: a letter 700/1000 em high covers 70 rows, which fits
// the line distance of 110.
constexpr double kSize = 100;
constexpr char kChineseTrueType[] = "/usr/share/fonts/truetype/wqy/wqy-microhei.ttc";
// For jobs that ask for a missing font: Ghostscript would search the machine for it, and say so.
constexpr char kNoFontSearch[] = "-dNONATIVEFONTMAP";
constexpr char kSans[] = "/usr/share/fonts/opentype/urw-base35/NimbusSans-Regular.otf";

// The CMap whose codes are the CIDs of the test fonts' collection.
constexpr char kCollectionCMap[] = R"(
  /CIDInit /ProcSet findresource begin 12 dict begin begincmap /CMapName /Test-Japan1-2 def
  /CIDSystemInfo << /Registry (Test) /Ordering (Japan1) /Supplement 2 >> def /CMapType 1 def
  1 begincodespacerange <0000> <ffff> endcodespacerange 1 begincidrange <0000> <00ff> 0 endcidrange
  endcmap CMapName currentdict /CMap defineresource pop end end
)";

// Reads in binary mode, so font bytes arrive unchanged. A file that can't be opened yields an
// empty string, not an error.
std::string TextOfFile(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return (std::ostringstream() << file.rdbuf()).str();
}

// The dark pixels of `a` that have no inked pixel of `b` near them.
int CountAstray(const Picture& a, const Picture& b) {
  // One pixel of play in each direction, because two rasterizers may round the same edge to
  // neighbouring pixels.
  constexpr int kNear = 1;
  // Reads the first channel of a pixel. The pictures may differ in their number of channels, so
  // the offset is scaled by each picture's own.
  const auto at = [](const Picture& p, int x, int y) {
    return p.At((y * kWidth + x) * p.channels);
  };
  int count = 0;
  // The outermost pixels are left out, so that the neighbours looked up below stay inside the
  // picture.
  for (int y = kNear; y < kHeight - kNear; ++y) {
    for (int x = kNear; x < kWidth - kNear; ++x) {
      // The two thresholds leave grey edges out of the count: a value of 100 in `a` isn't dark
      // enough to be tested, and one of 180 in `b` is ink enough to excuse a black pixel beside
      // it.
      bool astray = at(a, x, y) < 64;
      for (int dy = -kNear; astray && dy <= kNear; ++dy) {
        for (int dx = -kNear; dx <= kNear; ++dx) astray &= at(b, x + dx, y + dy) > 192;
      }
      count += astray;
    }
  }
  return count;
}

// Fixture that sends the same runs to a print job and to a raster page, then compares the two
// pictures. A test calls StartWith() once, BeginPage() for each job, Show() for each text, and
// then Print(), which closes the job and lets Ghostscript draw it. ExpectAsOnScreen() compares
// that picture with the raster page. Resident fonts are set on `job`, so they must follow
// BeginPage(), which replaces it, whereas `interpreterOptions` stay in force for all later pages
// of the test.
class PrintedPage : public FontEngine {
 protected:
  // Fonts are installed before their folder is added to the engine. Tests that write altered fonts
  // do so before this call and may pass an empty list. A failed ASSERT leaves only this function,
  // not the test.
  void StartWith(std::initializer_list<Path> files) {
    for (const Path& file : files) Install(file);
    ASSERT_TRUE(OLMInitialize(binder));
    ASSERT_TRUE(Start(kCMapsOnly) && AddFolder(Fonts()));
  }
  // The raster page goes before the graphics manager that it draws with. Resetting an optional
  // that a test has already emptied does nothing.
  void TearDown() override {
    job.reset();
    screen.reset();
    OLMTerminate();
  }

  void BeginPage(const KJPSDeviceSettings& settings = kLevel2) {
    job.emplace(binder, settings);
    screen.emplace(binder, kWidth, kHeight);
    line_ = 0;
  }

  // Both outputs get the same run object, so a difference between the pictures can't come from the
  // input. The pen of the port returns to 0, 0 each time, so that nothing carries over from the
  // run before.
  void Show(const OLMTextRun& run) {
    job->Show(run);
    (*screen)->MoveTo(screen->Port(), 0, 0);
    screen->Show(run);
  }

  // Shows the text on the next line, or for vertical text in the next column.
  void Show(KJFontDict* font, std::string_view text, const char* cmap = nullptr,
            uint32_t flags = 0) {
    ASSERT_TRUE(font);
    const std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, text);
    // Lines and columns share this counter. The first line has its baseline at y = 110 and the
    // second at 220. A vertical text that comes third starts at x = 110 * 3 - 40 = 290.
    ++line_;
    OLMTextRun run = flags & OLMRunVertical
                         ? RunOfGlyphs(font, kSize, glyphs, 110 * line_ - 40, 420)
                         : RunOfGlyphs(font, kSize, glyphs, 20, 110 * line_);
    run.flags |= flags;
    // The run only points to the encoding, so it is deleted after both outputs have used it.
    // Without a CMap name the run still gets an encoding, but a new one with nothing set.
    KJEncoding* encoding = KJNewEncoding();
    if (cmap) KJSetCIDEncoding(encoding, cmap, true);
    run.encoding = encoding;
    Show(run);
    KJDeleteEncoding(encoding);
  }

  // Shows text in an instance of a multiple-master font with two axes.
  void ShowInstance(KJFontDict* font, std::string_view text, double first, double second) {
    // The run borrows this array, which is good only until the function returns. The values are
    // design coordinates: 500 and 600 lead to the instance that the job calls /TestMM*1_500_600_.
    KJFixed design[] = {ToFixed(first), ToFixed(second)};
    const std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, text);
    OLMTextRun run = RunOfGlyphs(font, kSize, glyphs, 20, 110 * ++line_);
    run.designVector = design;
    run.designCount = std::size(design);
    Show(run);
  }

  // `printer` runs before the job, and `questions` at the end of its page. Ghostscript must not say
  // anything else than their answers, so it loads no font of its own.
  Picture Print(const std::string& printer = "", const std::string& questions = "",
                const std::string& answers = "") {
    const Path folder = machine.Folder();
    // The questions go in before Finish() closes the page, so they see the fonts and the graphics
    // state that the job has left there, such as a current path that is still to be filled.
    job->output.bytes += questions + '\n';
    // Holds the job alone, without the text in `printer`, so ExpectWritten() can't find something
    // that only the printer's own font contains.
    written = job->Finish();
    // The added line fails the run if anything is left on the operand stack, or if the dictionary
    // stack is not back to its three permanent entries: `unbalanced` is undefined, so executing it
    // raises an error. The text in `printer` and the questions must leave the stacks clean too.
    machine.Write(folder / "job.ps",
                  printer + written + "count 0 ne countdictstack 3 ne or {unbalanced} if\n");
    // The test's options follow -dDisableFAPI, so they can override it. -q silences the start,
    // then a false QUIET in userdict lets Ghostscript report the fonts it loads, which ends up in
    // `said`. The cd makes the relative names work, and also -I. where a test passes it. The
    // pnggray device gives one channel.
    const std::string command = "cd '" + folder.string() + "' && gs -dDisableFAPI " +
                                interpreterOptions +
                                " -q -dBATCH -dNOPAUSE -sDEVICE=pnggray -r72 "
                                "-g612x792 -o page.png -c 'userdict /QUIET false put' -f job.ps "
                                ">said 2>&1";
    EXPECT_EQ(std::system(command.c_str()), 0);
    // The whole output is compared, line ends included, so an unexpected message fails the test
    // even if the picture is right.
    EXPECT_EQ(TextOfFile(folder / "said"), answers);
    return ReadPng(folder / "page.png");
  }

  // The minimum of black pixels keeps two blank pages from passing as equal. Counting in both
  // directions finds surplus ink as well as lost ink, and the limit of 20 forgives a few stray
  // edge pixels.
  void ExpectAsOnScreen(const Picture& printed) {
    const Picture drawn = screen->ToPicture();
    EXPECT_GT(std::ranges::count(printed.pixels, 0), 1000);
    EXPECT_LT(CountAstray(printed, drawn), 20);
    EXPECT_LT(CountAstray(drawn, printed), 20);
  }

  // Looks for each part on its own, so neither their order nor their number is checked. `written`
  // must have been filled by Print() or by the test itself.
  void ExpectWritten(std::initializer_list<std::string_view> parts) const {
    for (std::string_view part : parts) EXPECT_NE(written.find(part), written.npos) << part;
  }

  KJFontDict* Search(const char* name, int32_t step, const KJFauxInfo* info = nullptr,
                     const KJStyleRequest* style = nullptr) {
    // The policy has a single step before its end mark, so the font comes by that way or not at
    // all, and no later step can hide a failure.
    const int32_t steps[] = {step, kjPolicyEnd};
    const KJFontPolicy policy = steps;
    KJSearchParam param = {KJTechnologyAny, KJScriptRoman,       KJTechnologyAny, nullptr, info,
                           style,           "NimbusSans-Regular"};
    return KJFindOrFauxFont(context, name, &policy, &param, nullptr);
  }

  // A and V come from a CID-keyed font, the rest from a smaller and raised one.
  KJFontDict* ComposedFont() {
    const char* const names[] = {"TestCID-83pv-RKSJ-H", "NimbusSans-Regular"};
    // Scales by 0.8 across and 0.6 up, then shifts by 0.1 and 0.25 em. At size 100 the component
    // is thus set 80 wide and 60 high, moved by 10 and 25.
    const KJMatrix2x3 raised = {ToFixed(0.8), 0, 0, ToFixed(0.6), ToFixed(0.1), ToFixed(0.25)};
    const KJMatrix2x3* const matrices[] = {nullptr, &raised};
    return KJComposeFont(context, "Composed", names, matrices, nullptr, 2);
  }

  // A CIDFont with the vertical metrics that printers' CJK fonts have.
  static std::string PrintersCIDFont() {
    std::string font = TextOfFile(TEST_FONTS_FOLDER "/cid_type1.ps");
    // CDevProc receives ten metrics and the CID. It drops the CID and the four vertical values,
    // then pushes a vertical advance of 0 -1000 and a position vector of half the width and 880.
    // After the two advance numbers, `7 index` reaches the horizontal width: a glyph 600 wide gets
    // 300 880.
    font.insert(font.find("/FontBBox"),
                "/CDevProc {5 {pop} repeat 0 -1000 7 index 2 div 880} def\n");
    return font + kCollectionCMap;
  }

  std::optional<PrintJob> job;
  std::optional<RasterPage> screen;
  // Extra command line options for Ghostscript, placed so that they win over -dDisableFAPI.
  std::string interpreterOptions;
  std::string written;

 private:
  int line_ = 0;
};

// Reads a big-endian number, as TrueType files store them: the bytes 05 DC give 5 * 256 + 220 =
// 1500. The cast keeps bytes above 7F from turning negative, and at() throws beyond the end of the
// data.
size_t NumberAt(const std::string& font, size_t at, int bytes) {
  size_t value = 0;
  while (bytes--) value = value << 8 | uint8_t(font.at(at++));
  return value;
}

// A record of the table directory is a tag, a checksum, an offset and a length of four bytes each,
// so the offset is 8 bytes after the tag. The font must have the table, and the tag must not occur
// earlier in the file.
size_t TableOf(const std::string& font, const char* tag) {
  return NumberAt(font, font.find(tag) + 8, 4);
}

// Gives a glyph of a small TrueType font more contours than its data hold.
void DamageGlyph(std::string& font, uint32_t glyph) {
  // The field at byte 50 of 'head' tells the format of 'loca': 0 for two-byte entries that hold
  // half the offset, 1 for four-byte entries that hold all of it. In the short format the entry of
  // glyph 3 is at byte 6, and a stored 64 means offset 128.
  const bool isLong = NumberAt(font, TableOf(font, "head") + 50, 2);
  const size_t entry = TableOf(font, "loca") + glyph * (isLong ? 4 : 2);
  const size_t offset = isLong ? NumberAt(font, entry, 4) : 2 * NumberAt(font, entry, 2);
  // The first two bytes of a glyph are its number of contours, here set to 32767. The replacement
  // is as long as the original, so no table moves.
  font.replace(TableOf(font, "glyf") + offset, 2, "\x7F\xFF");
}

// Tried with each format in which fonts are sent.
TEST_F(PrintedPage, ADamagedOrUnknownGlyphFailsAlone) {
  std::string bytes = TextOfFile(TEST_FONTS_FOLDER "/truetype.ttf");
  constexpr uint32_t kV = 3, kUnknown = 65000;
  DamageGlyph(bytes, kV);
  machine.Write(Fonts() / "damaged.ttf", bytes);
  StartWith({});
  KJFontDict* font = Find("TestTrueType");
  for (int32_t setting : {KJTTDownloadDefault, KJTTDownloadType42, KJTTDownloadCID,
                          KJTTDownloadBitmaps, KJTTDownloadType42Whole}) {
    SCOPED_TRACE(setting);
    BeginPage({true, setting, KJPSDownloadDefault, 2});
    Show(font, "AVA");
    // This second line goes to the screen alone, with an index beyond the font's glyphs between
    // two As.
    std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, "AAA");
    glyphs[1].glyph = kUnknown;
    (*screen)->MoveTo(screen->Port(), 0, 0);
    screen->Show(RunOfGlyphs(font, kSize, glyphs, 20, 220));
    const Picture drawn = screen->ToPicture();
    const auto isInk = [&](const Picture& page, int x, int y) {
      return page.At((y * kWidth + x) * page.channels) == 0;
    };
    // The points lie 35 above the baselines at 110 and 220, inside the As on both sides of the bad
    // glyph. Ink there shows that the neighbours were drawn.
    EXPECT_TRUE(isInk(drawn, 50, 75) && isInk(drawn, 175, 75)) << "damaged";
    EXPECT_TRUE(isInk(drawn, 50, 185) && isInk(drawn, 110, 185)) << "unknown";
    const Picture printed = Print();
    EXPECT_TRUE(isInk(printed, 50, 75) && isInk(printed, 175, 75));
    EXPECT_FALSE(job->aborted);
  }
}

// The CFF data know nothing of the changes, and have no FontMatrix.
TEST_F(PrintedPage, AnOpenTypeFontIsAsLargeAndWideAsItsTablesSay) {
  for (const char* name : {"opentype.otf", "cid.otf"}) {
    std::string font = TextOfFile(std::string(TEST_FONTS_FOLDER "/") + name);
    // These are byte offsets, not values: unitsPerEm is at byte 18 of 'head', and 'hmtx' has four
    // bytes for each glyph, which puts the advance of glyph 2 at byte 8. With the new values A
    // advances 100 * 1000 / 1500 = 66.7 pixels, so three As put the V 200 pixels along.
    constexpr size_t kUnitsPerEm = 18, kAdvanceOfA = 2 * 4;
    font.replace(TableOf(font, "head") + kUnitsPerEm, 2, "\x05\xDC");  // 1500
    font.replace(TableOf(font, "hmtx") + kAdvanceOfA, 2, "\x03\xE8");  // 1000
    machine.Write(Fonts() / name, font);
  }
  StartWith({});
  BeginPage();
  for (const char* name : {"TestOpenType", "TestCID"}) {
    Show(Find(name), "AAAV");
    Show(Find(name), "VAVA");
  }
  ExpectAsOnScreen(Print());
}

// The hints of this font's A move one corner far away.
TEST_F(PrintedPage, BitmapsHaveTheShapesOfOutlines) {
  StartWith({"../coded_fonts/Unsteady.ttf"});
  BeginPage({false, KJTTDownloadBitmaps, KJPSDownloadDefault, 2});
  Show(Find("Unsteady"), "AA");
  ExpectAsOnScreen(Print());
}

// In 90ms-RKSJ the letters' codes lead to other CIDs than those of this font.
TEST_F(PrintedPage, ResidentCIDFontsAreShownByTheCodesOfTheirCMaps) {
  StartWith({"cid_type1.ps"});
  BeginPage();
  job->residentFonts = {"TestCIDType1-83pv-RKSJ-H", "TestCIDType1-UniJIS-UCS2-V",
                        "TestCIDType1-90ms-RKSJ-H", "TestCIDType1-Test-Japan1-2"};
  KJFontDict* font = Find("TestCIDType1");
  Show(font, "AV A", "83pv-RKSJ-H");
  Show(font, "VA", "90ms-RKSJ-H");
  Show(font, "AV", "UniJIS-UCS2-V", OLMRunVertical);
  ExpectAsOnScreen(Print(PrintersCIDFont()));
  // In 83pv-RKSJ the text serves as its own code string. The second text falls back on the
  // collection's CMap, whose codes are CIDs: the bytes 00 37 and 00 22 are CIDs 55 and 34 for V
  // and A. The last string is the UCS-2 code 0056 of V.
  ExpectWritten(
      {"/TestCIDType1-83pv-RKSJ-H 11 scff [100 0 0 -100 0 0 ]mfnt sfnt\r\n20 110 mov\r\n"
       "(AV A) sh\r\n",
       "/TestCIDType1-Test-Japan1-2 13 scff", "(\\0007\\000\") sh", "(\\000V) sh"});
  EXPECT_EQ(job->fontStatuses, std::vector<int32_t>(3, KJFontResident));
}

TEST_F(PrintedPage, WhatAResidentFontHasNoCodeForIsDownloaded) {
  StartWith({"cid.otf"});
  BeginPage();
  job->residentFonts = {"TestCID-90ms-RKSJ-H"};
  Show(Find("TestCID"), "AV", "90ms-RKSJ-H");
  // The printer is given no font at all, so this page comes out right only if the job brings the
  // glyphs itself, although the host reports a resident font.
  ExpectAsOnScreen(Print());
  EXPECT_EQ(job->fontQueries,
            (std::vector<std::string>{"TestCID-90ms-RKSJ-H", "TestCID-Test-Japan1-2",
                                      "TestCID-Test-Japan1-2-Identity-H"}));
}

TEST_F(PrintedPage, AConditionalDownloadGivesWayToThePrintersFont) {
  StartWith({"cid_type1.ps"});
  KJFontDict* font = Find("TestCIDType1");
  // In another collection, the same codes lead to other characters.
  std::string otherCollection = PrintersCIDFont();
  // Both names are eight characters long, and only the first occurrence changes, so the CMap at
  // the end keeps its collection.
  otherCollection.replace(otherCollection.find("(Japan1)"), 8, "(Korea1)");
  for (const std::string& printersFont : {std::string(), otherCollection, PrintersCIDFont()}) {
    const bool printerHasIt = printersFont == PrintersCIDFont();
    BeginPage({true, KJTTDownloadDefault, KJPSDownloadDefault, 2});
    Show(font, "A", "83pv-RKSJ-H");
    Show(font, "VA V", "83pv-RKSJ-H");
    // The glyphs sent so far can't be counted on after this. The V below was already shown, yet a
    // printer without the font must get it again.
    job->PurgeResources(KJPurgeUndefine);
    Show(font, "V", "83pv-RKSJ-H");
    Show(font, "AV", "UniJIS-UCS2-V", OLMRunVertical);
    // The job's own font is known in FontDirectory only if its conditional part was executed, so
    // the answer is false just for the printer whose font has the right collection.
    ExpectAsOnScreen(Print(printersFont,
                           "FontDirectory /TestCIDType1-83pv-RKSJ-H-Identity-H known =",
                           printerHasIt ? "false\n" : "true\n"));
  }
  using namespace std::string_view_literals;
  // Checks the job of the last pass. Each text carries two strings, the code for the printer's
  // font and the CID for the downloaded one: A, or the bytes 00 22. The suffix sv keeps the zero
  // byte, at which a plain literal would end.
  ExpectWritten({"/TestCIDType1-83pv-RKSJ-H /TestCIDType1-83pv-RKSJ-H-Identity-H {\r\n",
                 "\r\n}/TestCIDType1-83pv-RKSJ-H+ ?set\r\n", "\r\n} ?add\r\n", " ?mv\r\n",
                 "(A)(\0\")?sh sh\r\n"sv});
}

TEST_F(PrintedPage, CJKFontsAreAskedForUnderTheNamesOfTheirCMaps) {
  StartWith({"cid.otf", kChineseTrueType});
  KJFontDict* cid = Find("TestCID");
  KJFontDict* trueType = Find("WenQuanYiMicroHei");
  // With this name the font has a CMap of its own, so the case below that passes no CMap asks for
  // EUC-H.
  ASSERT_TRUE(KJDefKeyVal(trueType, "FONDPSName", "WenQuanYiMicroHei-EUC-H"));
  // `asked` is the only font reported as resident, and it must also be the first one queried. The
  // strings are codes of the CMap in question: 中 is C3 E6 in EUC-H and 92 86 in 90ms-RKSJ-H,
  // written in octal. For TestCID it goes out as code 0, in one byte or two as the CMap wants.
  const struct {
    KJFontDict* font;
    const char *text, *cmap;
    uint32_t flags;
    const char *asked, *selection, *string;
  } kCases[] = {
      {cid, "A", nullptr, 0, "TestCID-90msp-RKSJ-H", "/TestCID (90msp-RKSJ-H) scff", "(A) sh"},
      {cid, "A", nullptr, OLMRunVertical, "TestCID-90msp-RKSJ-V", "(90msp-RKSJ-V) scff", "(A) sh"},
      {cid, "中", "EUC-H", 0, "TestCID-EUC-H", " 5 scff", "(\\000) sh\r"},
      {cid, "中", "UniJIS-UCS2-H", 0, "TestCID-UniJIS-UCS2-H", " 13 scff", "(\\000\\000) sh"},
      {trueType, "中", nullptr, 0, "WenQuanYiMicroHei-EUC-H", " 5 scff", "(\\303\\346) sh"},
      {trueType, "中", "90ms-RKSJ-H", 0, "WenQuanYiMicroHei-90ms-RKSJ-H", " 11 scff",
       "(\\222\\206) sh"},
  };
  for (const auto& [font, text, cmap, flags, asked, selection, string] : kCases) {
    BeginPage();
    job->residentFonts = {asked};
    Show(font, text, cmap, flags);
    // The job is finished but not drawn, since only its text matters and no printer here has these
    // fonts. `written` is set by hand because Print() isn't called.
    written = job->Finish();
    EXPECT_EQ(job->fontQueries.front(), asked);
    ExpectWritten({selection, string});
  }
}

TEST_F(PrintedPage, WantOfMemoryFailsATextAndLosesNothing) {
  StartWith({"cid_type1.ps"});
  KJFontDict* font = Find("TestCIDType1");
  const std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, "AV");
  // Each round lets a few more allocations succeed, until the text is shown with some to spare.
  // The step is 1 up to 16 grants and grows from there, 16 to 18 for example, which keeps the
  // number of rounds small.
  for (long grants = 0, left = 0; left == 0; grants += 1 + grants / 16) {
    BeginPage();
    memory.grantsLeft = grants;
    try {
      job->Show(RunOfGlyphs(font, kSize, glyphs, 20, 110));
      EXPECT_TRUE(job->output.bytes.ends_with("?sh sh\r\n")) << grants;
    } catch (const std::runtime_error&) {
      // An exception is right only when the grants are used up, otherwise something else has
      // failed.
      EXPECT_EQ(memory.grantsLeft, 0);
    }
    // Ends the limit at once, so that the next BeginPage() can replace the job without it, and
    // keeps what was left for the loop condition.
    left = std::exchange(memory.grantsLeft, -1);
  }
}

// The third line has letters that no CJK code page has.
TEST_F(PrintedPage, CJKTrueTypeFontsPrintInEveryForm) {
  StartWith({kChineseTrueType});
  KJFontDict* font = Find("WenQuanYiMicroHei");
  const struct {
    int32_t setting, level;
    const char* printer;
  } kCases[] = {{KJTTDownloadDefault, 3, ""},
                {KJTTDownloadDefault, 1, "/languagelevel 1 def\n"},
                {KJTTDownloadBitmaps, 2, ""}};
  for (const auto& [setting, level, printer] : kCases) {
    SCOPED_TRACE(testing::Message() << "setting " << setting << ", level " << level);
    BeginPage({true, setting, KJPSDownloadDefault, level});
    Show(font, "中文a");
    Show(font, "文字b中");
    Show(font, "ŋ中ő");
    Show(font, "大中小", nullptr, OLMRunVertical);
    ExpectAsOnScreen(Print(printer));
    // Later lines bring characters that the first one lacks, so the font has to be defined with
    // ?set and then extended with ?add.
    ExpectWritten({"?set", "?add", "/WenQuanYiMicroHei-Identity-H+"});
  }
}

// Each request for memory makes the printer lose all fonts and procedure sets that aren't in use.
TEST_F(PrintedPage, APrinterShortOfMemoryGetsWholePages) {
  StartWith({kChineseTrueType, "cid_type1.ps", kSans});
  for (int32_t setting : {KJTTDownloadDefault, KJTTDownloadBitmaps, KJTTDownloadType42}) {
    SCOPED_TRACE(setting);
    BeginPage({false, setting, KJPSDownloadDefault, 2});
    job->isShortOfMemory = true;
    // The three fonts take turns, so each one is likely to have been lost when its next text
    // comes.
    for (const char* text : {"中文a", "文字b中", "ŋ中ő"}) {
      Show(Find("WenQuanYiMicroHei"), text);
      Show(Find("TestCIDType1"), "AV", "83pv-RKSJ-H");
      // True for the first two texts. The third starts with ŋ, which is C5 8B in UTF-8, and goes
      // without this line.
      if (text[0] != '\xC5') Show(Find("NimbusSans-Regular"), "Sans");
    }
    ExpectAsOnScreen(Print());
  }
}

// The font that the first line sends has the font's name, but none of the second line's glyphs.
TEST_F(PrintedPage, TheJobsOwnFontIsNotTakenForThePrinters) {
  StartWith({kChineseTrueType});
  KJFontDict* font = Find("WenQuanYiMicroHei");
  for (int32_t setting : {KJTTDownloadDefault, KJTTDownloadBitmaps}) {
    SCOPED_TRACE(setting);
    BeginPage({true, setting, KJPSDownloadDefault, 2});
    Show(font, "中文");
    Show(font, "大字小", "90ms-RKSJ-H");
    Show(font, "漢字", "KSCms-UHC-H");
    ExpectAsOnScreen(Print());
    // The space after the name makes this match the exact name only. The job's own font has a plus
    // sign there.
    EXPECT_EQ(written.find("/WenQuanYiMicroHei-Identity-H "), written.npos);
  }
}

// The printer's font of the same name has all glyphs, the one that the first line sends has two.
TEST_F(PrintedPage, ThePrintersFontIsNotHiddenByTheJobsOwn) {
  StartWith({kChineseTrueType});
  // Maps the CID font to the installed TrueType file under the Korea1 collection, the one that
  // KSCms-UHC-H belongs to.
  machine.Write(machine.Folder() / "cidfmap",
                "/WenQuanYiMicroHei << /FileType /TrueType /SubfontID 0 /Path (" +
                    std::string(kChineseTrueType) + ") /CSI [(Korea1) 2] >> ;\n");
  // Comes after -dDisableFAPI in the command and so switches FAPI on again. -I. makes Ghostscript
  // find the cidfmap in the folder that Print() changes to, and the permission lets it open the
  // font file.
  interpreterOptions = "-dDisableFAPI=false -I. --permit-file-read=/usr/share/fonts/";
  KJFontDict* font = Find("WenQuanYiMicroHei");
  for (int32_t setting : {KJTTDownloadDefault, KJTTDownloadBitmaps}) {
    SCOPED_TRACE(setting);
    BeginPage({true, setting, KJPSDownloadDefault, 2});
    job->residentFonts = {"WenQuanYiMicroHei-KSCms-UHC-H"};
    Show(font, "中文");
    Show(font, "漢字", "KSCms-UHC-H");
    // The message proves that Ghostscript loaded its own font. Were the second text shown in the
    // job's font, the output would be empty and the comparison would fail.
    ExpectAsOnScreen(Print("", "",
                           "Loading a TT font from " + std::string(kChineseTrueType) +
                               " to emulate a CID font WenQuanYiMicroHei ... Done.\n"));
    ExpectWritten({"/WenQuanYiMicroHei-KSCms-UHC-H"});
  }
}

TEST_F(PrintedPage, AWholeFontGoesInAConditionalDownloadToo) {
  StartWith({"cid_type1.ps"});
  BeginPage({false, KJTTDownloadDefault, KJPSDownloadWhole, 2});
  Show(Find("TestCIDType1"), "A", "83pv-RKSJ-H");
  Show(Find("TestCIDType1"), "V", "83pv-RKSJ-H");
  ExpectAsOnScreen(Print());
  // One beginning and one end for two texts: the V was already in the printer when its turn came.
  EXPECT_EQ(job->fontStatuses, (std::vector<int32_t>{KJFontWholeBegins, KJFontWholeEnds}));
}

TEST_F(PrintedPage, GlyphsWithoutCodesGoSinglyEvenWhenFontsGoWhole) {
  StartWith({kChineseTrueType});
  BeginPage({false, KJTTDownloadCIDWhole, KJPSDownloadDefault, 2});
  Show(Find("WenQuanYiMicroHei"), "ŋ");
  // The setting asks for whole fonts, but the statuses must be those of a download by glyphs.
  EXPECT_EQ(job->fontStatuses,
            (std::vector<int32_t>{KJFontFirstGlyphsBegin, KJFontFirstGlyphsEnd}));
}

// The host is wrong about the printer, which has only another font of the same collection.
TEST_F(PrintedPage, ThePrinterMarksItsSubstituteForAMissingCJKFont) {
  StartWith({"cid.otf"});
  interpreterOptions = kNoFontSearch;
  const auto print = [&](const std::string& strategy) {
    BeginPage();
    job->residentFonts = {"TestCID-83pv-RKSJ-H", "TestCID-UniJIS-UCS2-V"};
    // The strategy is set inside the job, ahead of the first text, so it holds when the missing
    // font is looked up.
    job->output.bytes += strategy + " SetSubstituteStrategy\n";
    Show(Find("TestCID"), "AV", "83pv-RKSJ-H");
    if (strategy != "/$Oblique") Show(Find("TestCID"), "VA", "UniJIS-UCS2-V", OLMRunVertical);
    // FontType 0 means that another absent CJK name gets a composite font too. As 0 must be the
    // whole output, the substitution itself has to be silent.
    return Print(PrintersCIDFont(), "/Other-Font-83pv-RKSJ-H findfont /FontType get =", "0\n");
  };
  const Picture plain = print("/$None");
  ExpectAsOnScreen(plain);
  const Picture tinted = print("/$GetaTint");
  ExpectAsOnScreen(tinted);
  // A is the box from x = 30 to 70, and from y = 110 up to 40.
  const auto at = [](const Picture& page, int x, int y) { return page.At(y * kWidth + x); };
  // The point lies 5 pixels left of the box of A: white on the plain page, a grey of about 80
  // percent white on the tinted one.
  EXPECT_EQ(at(plain, 25, 50), 255);
  EXPECT_NEAR(at(tinted, 25, 50), 204, 10);
  const Picture oblique = print("/$Oblique");
  // At y = 45, which is 65 above the baseline, a box slanted to the right has left x = 35 and
  // covers x = 78, beyond its upright edge at 70.
  EXPECT_EQ(at(oblique, 35, 45), 255);
  EXPECT_EQ(at(oblique, 78, 45), 0);
}

TEST_F(PrintedPage, StackGuardsUndoAFailedProcedure) {
  StartWith({"opentype.otf"});
  BeginPage();
  // The first line fails in a nested procedure and again outside it, after an operand was popped
  // and a dictionary opened. RunStopped must answer true with 7 and 8 back in place, and Print()'s
  // check finds a dictionary left open. The second gives false and 7 + 1. Clearing newerror at the
  // end drops the typecheck that was provoked.
  Print("",
        "7 8 2 {pop 1 dict begin 1 {1 2 unknown} RunStopped unknown} RunStopped = = =\n"
        "7 1 {1 add} RunStopped = = /A /NoSuchCategory KJResourceStatus =\n"
        "mark {/A 1.5 scff} stopped = cleartomark $error dup /errorname get = /newerror false put",
        "true\n8\n7\nfalse\n8\nfalse\ntrue\ntypecheck\n");
}

TEST_F(PrintedPage, AResidentType1FontNeedsAVectorOnlyForUnencodedGlyphs) {
  const Path file = "/usr/share/fonts/type1/urw-base35/C059-Italic.t1";
  StartWith({file});
  BeginPage();
  job->residentFonts = {"C059-Italic"};
  Show(Find("C059-Italic"), "Fig");
  // Must stand between the two texts: "Fig" needs only the font's own encoding, and the accented
  // letters that follow need a vector.
  EXPECT_EQ(job->output.bytes.find(" nfnt"), std::string::npos);
  Show(Find("C059-Italic"), "été");
  ExpectAsOnScreen(Print(TextOfFile(file)));
  ExpectWritten({"/C059-Italic findfont", "/C059-Italic*2 findfont"});
  EXPECT_EQ(job->fontStatuses, std::vector<int32_t>{KJFontResident});
}

// The font's charstring for .notdef is 1000 wide, and its 'hmtx' table says 278.
TEST_F(PrintedPage, AMissingCharacterMovesNoOtherGlyph) {
  StartWith({"/usr/share/fonts/opentype/urw-base35/D050000L.otf"});
  BeginPage();
  // The α in the middle has no glyph here. If its width were taken from the charstring, the last
  // mark would be 72 pixels too far right.
  Show(Find("D050000L"), "✂α✔");
  ExpectAsOnScreen(Print());
}

TEST_F(PrintedPage, FontsOfOneNameStayApart) {
  StartWith({kSans, "/usr/share/fonts/type1/urw-base35/NimbusSans-Regular.t1"});
  // A second context gives a second font object of the same name. The job has to tell them apart,
  // which it does by the ~2 in the names checked below.
  KJFontContext* other = KJCreateFontContext();
  const std::string folder = Fonts();
  const char* const folders[] = {folder.c_str(), nullptr};
  ASSERT_TRUE(KJAddFontsAndConfig(other, 1, 0, folders, nullptr));
  KJFontDict* first = Find("NimbusSans-Regular");
  KJFontDict* second = KJFindFont(other, "NimbusSans-Regular", KJTechnologyAny);
  for (const bool resident : {false, true}) {
    BeginPage();
    if (resident) job->residentFonts = {"NimbusSans-Regular"};
    // The fonts alternate and each comes back with new letters, so glyphs added to the wrong one
    // would show.
    Show(first, "Oné");
    Show(second, "Twö");
    Show(first, "énOugh");
    Show(second, "wöT");
    ExpectAsOnScreen(Print(resident ? TextOfFile(Fonts() / "NimbusSans-Regular.t1") : ""));
    ExpectWritten({"/NimbusSans-Regular*1 findfont", "/NimbusSans-Regular~2*1 findfont"});
  }
}

// A printer does so when a text names a font that it replaces by this one.
TEST_F(PrintedPage, APrinterMayLoadItsOwnFontOfTheSameName) {
  StartWith({kSans});
  BeginPage();
  Show(Find("NimbusSans-Regular"), "One");
  // Defines a font of the same name in the middle of the job. "Two" needs glyphs that "One" did
  // not bring, and they must still reach the job's own font.
  job->output.bytes += TextOfFile("/usr/share/fonts/type1/urw-base35/NimbusSans-Regular.t1");
  Show(Find("NimbusSans-Regular"), "Two");
  ExpectAsOnScreen(Print());
}

TEST_F(PrintedPage, ABitmapFacePrintsItsPixels) {
  UseOwnInstalledFonts();
  // The L is three rows of dots, 80, 80 and E0, thus one, one and three dots wide. With 4 dots to
  // the em, each dot is a square of 25 pixels at size 100, and the letter advances by 100.
  machine.Write(Fonts() / "dots.bdf",
                "STARTFONT 2.1\nFONT -x-Dots-Medium-R-Normal--4-80-72-72-C-80-ISO10646-1\n"
                "SIZE 4 72 72\nFONTBOUNDINGBOX 4 4 0 0\nSTARTPROPERTIES 4\nFAMILY_NAME \"Dots\"\n"
                "PIXEL_SIZE 4\nCHARSET_REGISTRY \"ISO10646\"\nCHARSET_ENCODING \"1\"\n"
                "ENDPROPERTIES\nCHARS 1\nSTARTCHAR L\nENCODING 76\nSWIDTH 1000 0\nDWIDTH 4 0\n"
                "BBX 3 3 0 0\nBITMAP\n80\n80\nE0\nENDCHAR\nENDFONT\n");
  ASSERT_TRUE(OLMInitialize(binder) && Start(0));
  BeginPage();
  Show(Find("Dots"), "LL");
  Show(Find("Dots"), "L L");
  const Picture printed = Print();
  ExpectAsOnScreen(printed);

  // The same from a host that has no graphics manager.
  screen.reset();
  OLMTerminate();
  job.emplace(binder, kLevel2);
  int line = 0;
  for (const char* text : {"LL", "L L"}) {
    const std::vector<KJGlyphEntry> glyphs = GlyphsOfText(Find("Dots"), text);
    // Calls the job directly, because the fixture's Show() would also draw on the screen, which is
    // gone. The positions repeat those of the first page.
    job->Show(RunOfGlyphs(Find("Dots"), kSize, glyphs, 20, 110 * ++line));
  }
  // The same interpreter draws both pages, so they must agree in every pixel, without the play
  // that ExpectAsOnScreen() allows.
  EXPECT_EQ(Print().pixels, printed.pixels);
}

// Texts of every technology take turns, slanted and spaced at random, while the printer and the
// engine run out of memory. The last job's records outlive their fonts.
TEST_F(PrintedPage, MixedJobsSurvivePurges) {
  StartWith({kSans, "type1.pfb", "cid.otf", "cid_type1.ps", "truetype.ttf", "sans_masters.pfb",
             kChineseTrueType});
  interpreterOptions = kNoFontSearch;
  std::vector<int16_t> widths(256, 550);
  const KJFauxInfo info = {KJFauxUseMasters, 120,     700, 500, 0, 256,
                           widths.data(),    nullptr, {},  0,   0, nullptr};
  std::vector<KJFontDict*> fonts = {ComposedFont(), Search("Blended", kjFauxRoman, &info)};
  for (const char* name : {"NimbusSans-Regular", "TestType1-BoldIt", "TestCID", "TestCIDType1",
                           "TestTrueType", "QuennelSansMM", "WenQuanYiMicroHei"}) {
    fonts.push_back(Find(name));
  }
  const char* const kLetters[] = {"A", "V", "A", " ", "(", "g", "é", "ł", "中"};
  const KJPSDeviceSettings kPrinters[] = {
      {true, KJTTDownloadType42, KJPSDownloadDefault, 3},
      {false, KJTTDownloadBitmaps, KJPSDownloadWhole, 2},
      {false, KJTTDownloadCIDLarge, KJPSDownloadLargeByGlyph, 1}};
  // A fixed seed and a plain remainder give the same jobs with every standard library, which its
  // distributions would not. Each call of `below` uses up a number, so an added or moved call
  // changes all that follows.
  std::mt19937 random(1);
  const auto below = [&](size_t limit) { return static_cast<int32_t>(random() % limit); };

  for (const KJPSDeviceSettings& printer : kPrinters) {
    SCOPED_TRACE(testing::Message() << "level " << printer.languageLevel);
    BeginPage(printer);
    // The save object stays on the operand stack under the whole job. The "restore" passed to
    // Print() takes it away, otherwise the check for an empty stack would fail.
    job->output.bytes += "save\n";
    for (int cell = 0; cell < 30; ++cell) {
      KJFontDict* font = fonts[below(fonts.size())];
      std::string text;
      for (int i = 0; i < 4; ++i) text += kLetters[below(std::size(kLetters))];
      std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, text);
      // Thirty cells in three columns and ten rows: cell 29 starts at x = 30 + 2 * 190 = 410 and y
      // = 70 + 9 * 70 = 700.
      OLMTextRun run = RunOfGlyphs(font, 40, glyphs, 30 + cell % 3 * 190, 70 + cell / 3 * 70);
      run.matrix.b = ToFixed(below(3) * 4 - 4);
      run.matrix.c = ToFixed(below(3) * 8 - 8);
      // Half of the runs stay as they are. Of the others, three in four get positions of their
      // own, set below in the glyphs that the run points to, and one in four is vertical.
      if (below(2)) run.flags |= below(4) ? OLMRunAbsolute : OLMRunVertical;
      for (size_t i = 0; run.flags & OLMRunAbsolute && i < glyphs.size(); ++i) {
        glyphs[i].x = run.originX + ToFixed(35.0 * i + below(2) * 6);
        glyphs[i].y = run.originY;
      }
      Show(run);
      if (below(6) == 0) PurgeAll();
      if (const int32_t kind = below(15); kind <= KJPurgeEncodings) {
        // The restore really removes from the printer what was defined since the save, and then
        // the job is told of the loss. A new save follows at once, for the next restore.
        if (kind == KJPurgeLost) job->output.bytes += "restore save\n";
        job->PurgeResources(kind);
      }
    }
    ExpectAsOnScreen(Print("", "restore"));
  }
  KJDeleteFontContext(context);
  // The context and its fonts are gone by now, so this purge has to manage with the job's own
  // records.
  job->PurgeResources(KJPurgeUndefine);
}

TEST_F(PrintedPage, StandInsPrintAsTheyLook) {
  StartWith({kSans});
  BeginPage();
  std::vector<int16_t> widths(256, 450);
  const KJFauxInfo info = {KJFauxSmallCapitals, 80,      700, 500, -10, 256,
                           widths.data(),       nullptr, {},  0,   0,   nullptr};
  const KJStyleRequest boldItalic = {true, true};
  Show(Search("Copy", kjCopyAnyFont), "Copy");
  Show(Search("Fitted", kjFauxRoman, &info), "Fitted Word");
  Show(Search("Bold", kjSyntheticBold), "Bold lines");
  Show(Search("Both", kjSyntheticStyle, nullptr, &boldItalic), "Both");
  Show(Find("NimbusSans-Regular"), "Up", nullptr, OLMRunVertical);
  ExpectAsOnScreen(Print());
}

TEST_F(PrintedPage, ThePrintersOwnFontReplacesAStandIn) {
  StartWith({kSans});
  BeginPage();
  job->residentFonts = {"TestHex"};
  Show(Search("TestHex", kjCopyAnyFont), "A");
  const Picture page = Print(TextOfFile(TEST_FONTS_FOLDER "/hex.pfa"));
  // The page isn't compared with the screen, which shows the A of the copied font. The printer's
  // own A is a box of 40 by 70, that is 2800 pixels.
  EXPECT_NEAR(std::ranges::count(page.pixels, 0), 40 * 70, 150);  // its A is a box
}

TEST_F(PrintedPage, TheCoresFindfontLeadsToInstancesOfMultipleMasters) {
  StartWith({"masters.pfb"});
  BeginPage();
  ShowInstance(Find("TestMM"), "AAV", 500, 600);
  ExpectAsOnScreen(Print());
  ExpectWritten({"/TestMM*1_500_600_ findfont"});
}

TEST_F(PrintedPage, AnInstanceGoesWithTheFontThatItWasMadeOf) {
  StartWith({"masters.pfb"});
  BeginPage();
  ShowInstance(Find("TestMM"), "A", 500, 600);
  // The instance is asked for again with the same design after the purge, so its master font has
  // to be sent anew along with it.
  job->PurgeResources(KJPurgeUndefine);
  ShowInstance(Find("TestMM"), "VA", 500, 600);
  ExpectAsOnScreen(Print());
}

TEST_F(PrintedPage, ADesignBeyondTheAxesIsTheNearestEnd) {
  StartWith({"sans_masters.pfb"});
  BeginPage();
  ShowInstance(Find("QuennelSansMM"), "AV", 1400, 100);
  ExpectAsOnScreen(Print());
}

TEST_F(PrintedPage, AFauxFontOnTheSubstituteMastersIsBlendedByThePrinter) {
  StartWith({"sans_masters.pfb"});
  interpreterOptions = kNoFontSearch;
  BeginPage();
  std::vector<int16_t> widths(256);
  // Only A has a width at first, so the V in the second text comes before its width is known.
  widths['A'] = 800;
  const KJFauxInfo info = {KJFauxUseMasters, 120,     700, 500, 0, 256,
                           widths.data(),    nullptr, {},  0,   0, nullptr};
  KJFontDict* font = Search("Blended", kjFauxRoman, &info);
  Show(font, "AA");
  Show(font, "VA");
  widths['V'] = 400;
  // Changes a font that the job has already sent. The last text shows V with its new width of 400,
  // which must reach the printer as well.
  ASSERT_TRUE(KJRomanFauxFontAddWidths(font, widths.data(), 256, nullptr));
  Show(font, "VAV");
  ExpectAsOnScreen(Print());
  ExpectWritten({"/QuennelSansMM*1", "%%BeginFile: MMFauxFont.prc", "%%BeginFont: Blended",
                 "/Blended*1 findfont"});
}

TEST_F(PrintedPage, ARearrangedFontPrintsThroughItsComponents) {
  StartWith({"cid.otf", kSans});
  BeginPage();
  KJFontDict* font = ComposedFont();
  Show(font, "AxVyz");
  Show(font, "gAV");
  Show(font, "AxV", nullptr, OLMRunVertical);
  ExpectAsOnScreen(Print());
  // The 80 is the size of 100 times the 0.8 in the matrix of this component.
  ExpectWritten({"/NimbusSans-Regular*1 findfont [80"});
}

TEST_F(PrintedPage, OnlyShortRunsOfARearrangedFontBecomePathsInThePrinter) {
  StartWith({"cid.otf", kSans});
  BeginPage();
  KJFontDict* font = ComposedFont();
  RasterPage outlines(binder, kWidth, kHeight);
  const auto addPath = [&](std::string_view text, double y) {
    const std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, text);
    const OLMTextRun run = RunOfGlyphs(font, kSize, glyphs, 20, y);
    const OLMMatrix identity = {1, 0, 0, 1, 0, 0};
    OLMFixedPoint origin = {run.originX, run.originY};
    uint8_t downloaded = false;
    run.server->PathOnPrintDevice(run.server, &run, outlines.Port(), &identity, &origin,
                                  job->Controller(), &downloaded);
    EXPECT_GT(origin.x, ToFixed(200));
    // A new page holds this text alone, so each comparison covers one call of the lambda.
    screen.emplace(binder, kWidth, kHeight);
    (*screen)->MoveTo(screen->Port(), 0, 0);
    screen->Show(run);
    return downloaded;
  };
  const size_t before = job->output.bytes.size();
  EXPECT_FALSE(addPath("AxVyzA", 110));
  // Six glyphs are too many for a path in the printer. Nothing may be written to the job then, and
  // the outlines go to the port instead.
  EXPECT_EQ(job->output.bytes.size(), before);
  outlines->Fill(outlines.Port());
  ExpectAsOnScreen(outlines.ToPicture());
  EXPECT_TRUE(addPath("AxVyz", 220));
  // The five glyphs have become the current path in the printer, which paints nothing by itself.
  // The "fill" at the end of the page makes it visible.
  ExpectAsOnScreen(Print("", "fill"));
}

TEST_F(PrintedPage, GlyphsThatThePrinterHasAsBitmapsBecomePathsHere) {
  StartWith({"/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"});
  BeginPage({false, KJTTDownloadBitmaps, KJPSDownloadDefault, 2});
  KJFontDict* font = Find("DejaVuSans");
  const std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, "Path");
  const OLMTextRun run = RunOfGlyphs(font, kSize, glyphs, 20, 110);
  const OLMMatrix identity = {1, 0, 0, 1, 0, 0};
  OLMFixedPoint origin = {run.originX, run.originY};
  RasterPage outlines(binder, kWidth, kHeight);
  // Starts as true, so that the false expected below can come only from the call.
  uint8_t downloaded = true;
  run.server->PathOnPrintDevice(run.server, &run, outlines.Port(), &identity, &origin,
                                job->Controller(), &downloaded);
  EXPECT_FALSE(downloaded);
  (*screen)->MoveTo(screen->Port(), 0, 0);
  screen->Show(run);
  outlines->Fill(outlines.Port());
  ExpectAsOnScreen(outlines.ToPicture());
}

}  // namespace
