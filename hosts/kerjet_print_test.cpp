// The PostScript that the font server writes to a printer, and when. kjhost_print_test.sh has
// Ghostscript judge the pages.
#include <fstream>
#include <iterator>
#include <numeric>

#include "glyph_runs.h"
#include "print_job.h"
#include "test_font_engine.h"

namespace {

// The first member is false for output as text. Tests that look for raw bytes or compiled fonts
// pass true.
constexpr KJPSDeviceSettings kTextOnly = {false, KJTTDownloadDefault, KJPSDownloadDefault, 2};
// Tests that need other options copy this and change the format or the flags.
constexpr KJPSDownloadOptions kPlain = {false, KJPSFormatOwn, {}, 2, 0};

// The tests read what a job has written as plain text and look for the commands in it. A job
// remembers what the printer has, so the order of the calls to Show matters within a test.
class Printing : public FontEngine {
 protected:
  void SetUp() override {
    Install("/usr/share/fonts/opentype/urw-base35/NimbusMonoPS-Regular.otf");
    // If one of these assertions fails, GoogleTest doesn't run the test's body, so the tests can
    // rely on the font.
    ASSERT_TRUE(Start() && AddFolder(Fonts()));
    font = Find("NimbusMonoPS-Regular");
    ASSERT_TRUE(font);
  }

  // The text that showing the glyphs at 10 points adds to the job.
  std::string Show(PrintJob& job, const std::vector<KJGlyphEntry>& glyphs, uint32_t flags = 0) {
    // Only the text of this call is wanted, without the prolog or earlier calls. The bytes stay in
    // the job, so a test can still look at them, or at what a purge adds behind them.
    job.output.bytes.clear();
    // The run uses the member font, so a test that assigns another one to it prints with that from
    // then on.
    OLMTextRun run = RunOfGlyphs(font, 10, glyphs, 72, 72);
    run.flags |= flags;
    job.Show(run);
    return job.output.bytes;
  }
  std::string Show(PrintJob& job, std::string_view text) {
    return Show(job, GlyphsOfText(font, text));
  }

  // The part may contain zero bytes if its length is given, as a string_view needn't end at the
  // first one.
  static bool Has(const std::string& text, std::string_view part) {
    return text.find(part) != text.npos;
  }

  KJFontDict* font = nullptr;
};

TEST_F(Printing, SendsEachGlyphOnceUntilThePrinterLosesIt) {
  PrintJob job(binder, kTextOnly);
  // The encoding of the first font starts with 32 times .notdef, so the space comes to its usual
  // code 32.
  EXPECT_TRUE(Has(Show(job, "ab"), "[\r\n32{/.notdef}repeat /space /exclam "));
  // Both glyphs are at the printer already, so the whole output is the choice of the font, the
  // position and the string.
  EXPECT_EQ(Show(job, "ba"),
            "/NimbusMonoPS-Regular*1 findfont [10 0 0 -10 0 0 ]mfnt sfnt\r\n"
            "72 72 mov\r\n(ba) sh\r\n");
  // The encoding has the usual letters from the start, and others go to a new one.
  const std::string more = Show(job, "(a");
  // A parenthesis is escaped within a PostScript string. No "nfnt" appears, so the glyph is added
  // without a new encoding.
  EXPECT_TRUE(Has(more, "*1 findfont") && Has(more, "(\\(a) sh") && !Has(more, "nfnt")) << more;
  // The first letter needs the second encoding and the next one the first again, so one run is
  // split into two strings with a change of font between them.
  EXPECT_TRUE(Has(Show(job, "őa"), " sh\r\n/NimbusMonoPS-Regular*1 findfont"));

  job.PurgeResources(KJPurgeUndefine);
  EXPECT_TRUE(job.output.bytes.ends_with("/NimbusMonoPS-Regular*2 ufnt\r\n"));
  Show(job, "a");
  // The statuses come in pairs around what is sent: 7 and 8 for the first glyphs, 9 and 10 for
  // each later addition. "ab" gives 7, 8, "ba" nothing, "(a" and "őa" 9, 10 each, and after the
  // purge "a" starts again with 7, 8.
  EXPECT_EQ(job.fontStatuses, (std::vector<int32_t>{7, 8, 9, 10, 9, 10, 7, 8}));
}

// From these names the readers of a printed document learn its text.
TEST_F(Printing, GlyphsWhoseNamesTellNothingAreNamedByTheirCharacters) {
  // Install gives the path of the file, whose parent is the folder to add.
  ASSERT_TRUE(AddFolder(Install("typewriter.ttf", "../more/typewriter.ttf").parent_path()));
  font = Find("TestTypewriter");
  PrintJob job(binder, kTextOnly);
  const std::string text = Show(job, "VA");
  // The font's own glyph names contain "private", as "Aprivate" does, and must not reach the
  // printer.
  EXPECT_TRUE(Has(text, "/V ") && !Has(text, "private")) << text;
}

TEST_F(Printing, AsksForTheMemoryOfLaterGlyphsToo) {
  PrintJob job(binder, kTextOnly);
  Show(job, "ab");
  const size_t before = job.memoryAskedFor;
  Show(job, "abcd");
  // "c" and "d" are new, so more memory must be asked for than for "ab" alone.
  EXPECT_GE(job.memoryAskedFor, before + 1000);
  const size_t after = job.memoryAskedFor;
  // These four glyphs are all at the printer by now, and their order doesn't matter, so the amount
  // stays the same.
  Show(job, "dcba");
  EXPECT_EQ(job.memoryAskedFor, after);
}

// If they took these codes, the words and the spaces of all later calls would need different
// encodings.
TEST_F(Printing, UnusualGlyphsLeaveCommonCharactersTheirCodes) {
  PrintJob job(binder, kTextOnly);
  // The unusual letters come first, when all codes are still free to be taken.
  Show(job, "őűŋ");
  const std::string text = Show(job, "A b, \"c\" 1-2");
  // One string for the whole text shows that no letter, quote, digit or space had to move to
  // another encoding.
  EXPECT_TRUE(Has(text, "*1 findfont") && Has(text, "(A b, \"c\" 1-2) sh")) << text;
}

TEST_F(Printing, AFileOnTheMachineReplacesTheCoreProcedures) {
  // The file must exist before the job does, since the constructor already writes the prolog.
  machine.Write("C/Program Files/Common Files/Quennel/VeriVar/Quennel_Kerjet_Core.ps", "% own\n");
  const PrintJob job(binder, kTextOnly);
  EXPECT_TRUE(Has(job.output.bytes, "%%BeginProlog\r\n% own\n%%BeginResource"));
  EXPECT_FALSE(Has(job.output.bytes, "procset Quennel_Kerjet_Core"));
}

// The printer's copy of such a font may name its glyphs otherwise than the job does.
TEST_F(Printing, APrintersFontWithoutGlyphNamesIsSentAllTheSame) {
  // The printer claims to have both fonts. The first is sent nevertheless, and the second, which
  // has names, is used as it is at the printer.
  for (const auto& [name, status] :
       {std::pair("UnicodeOnly", KJFontFirstGlyphsBegin), {"MacNamed", KJFontResident}}) {
    Install(std::string("../coded_fonts/") + name + ".ttf");
    ASSERT_TRUE(AddFolder(Fonts()));
    ASSERT_TRUE(font = Find(name));
    PrintJob job(binder, kTextOnly);
    // The job asks for the printer's fonts when it first shows text, so the list is filled before
    // that.
    job.residentFonts = {name};
    Show(job, "A");
    // Without a status, front would have undefined behaviour, so the test ends here in that case.
    ASSERT_FALSE(job.fontStatuses.empty());
    EXPECT_EQ(job.fontStatuses.front(), status) << name;
    // From the names the readers of a document learn its text.
    EXPECT_TRUE(Has(job.output.bytes, "/A ")) << name;
  }
}

TEST_F(Printing, APrintersFontWithoutGlyphNamesIsAskedByCharactersWhereNoneMayBeSent) {
  Install("../coded_fonts/UnicodeOnly.ttf");
  ASSERT_TRUE(AddFolder(Fonts()));
  ASSERT_TRUE(font = Find("UnicodeOnly"));
  // Sending is forbidden, so the printer's copy is the only way to show the text, and the job has
  // to go on with it rather than abort.
  PrintJob job(binder, {false, KJTTDownloadNever, KJPSDownloadDefault, 2});
  job.residentFonts = {"UnicodeOnly"};
  const std::string text = Show(job, "A");
  EXPECT_FALSE(job.aborted);
  EXPECT_EQ(job.fontStatuses.front(), KJFontResident);
  EXPECT_TRUE(Has(text, "/A ") && Has(text, "(A) sh")) << text;
}

TEST_F(Printing, SplitsLongStringsAndFullEncodings) {
  PrintJob job(binder, kTextOnly);
  // One string holds at most 127 of these characters, so 200 become 127 and 73.
  const std::string text = Show(job, std::string(200, 'x'));
  EXPECT_TRUE(Has(text, "(" + std::string(127, 'x') + ") sh"));
  EXPECT_TRUE(Has(text, "(" + std::string(73, 'x') + ") sh"));

  // An encoding has 256 codes, so 300 glyphs don't fit in one. The first encoding is set up with
  // the usual letters, and these glyphs go on into a third.
  std::vector<KJGlyphEntry> many;
  for (uint32_t glyph = 300; glyph < 600; ++glyph) many.push_back({0, 0, glyph, nullptr});
  EXPECT_TRUE(Has(Show(job, many), "/NimbusMonoPS-Regular*3 findfont"));
}

TEST_F(Printing, SpacingBecomesExtraAdvances) {
  // The first number is added after each character, the second after a space. The expected
  // commands add the extra advance to all characters (ash), to the character with code 32 (wsh) or
  // in both ways (awsh).
  const struct {
    double afterEach, afterSpace;
    const char* command;
  } kCases[] = {{0, 0, "\n(ab c d) sh"},
                {1, 0, " 0 (ab c d) ash"},
                {0, 2, " 0 32 (ab c d) wsh"},
                {1, 2, " 0 (ab c d) awsh"}};
  PrintJob job(binder, kTextOnly);
  for (const auto& [afterEach, afterSpace, command] : kCases) {
    const std::string text = "ab c d";
    std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, text);
    const KJMatrix size = {ToFixed(10), 0, 0, ToFixed(10)};
    KJFixedPoint pen{};
    // This fills in the places that the glyphs have without extra space, to which the loop adds
    // its own.
    KJGetGlyphLocations(font, glyphs.data(), int32_t(glyphs.size()), &size, nullptr, &pen, false);
    double extra = 0;
    // A glyph is moved by what the ones before it have added, so its own extra counts from the
    // next one on. For 1 and 2 the glyphs of "ab c d" move by 0, 1, 2, 5, 6 and 9.
    for (size_t i = 0; i < text.size(); ++i) {
      glyphs[i].x += ToFixed(extra);
      extra += afterEach + (text[i] == ' ' ? afterSpace : 0);
    }
    // The positions count from the start of the run and aren't advances, and the flag says so. The
    // server must find the regular spacing in them again.
    const std::string commands = Show(job, glyphs, OLMRunAbsolute);
    EXPECT_TRUE(Has(commands, command)) << commands.substr(commands.rfind("sfnt"));
  }
}

TEST_F(Printing, AddsGlyphsToThePrintersPath) {
  PrintJob job(binder, kTextOnly);
  const std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, "ab");
  const OLMTextRun run = RunOfGlyphs(font, 10, glyphs, 0, 0);
  const OLMMatrix twice = {2, 0, 0, 2, 0, 0};
  OLMFixedPoint origin = {ToFixed(5), ToFixed(7)};
  uint8_t downloaded = false;
  // The matrix doubles the 10 points, hence the 20 in the expected font matrix. The origin goes in
  // as 5, 7 and is moved by the call.
  run.server->PathOnPrintDevice(run.server, &run, nullptr, &twice, &origin, job.Controller(),
                                &downloaded);
  EXPECT_TRUE(downloaded);
  EXPECT_TRUE(
      job.output.bytes.ends_with("[20 0 0 -20 0 0 ]mfnt sfnt\r\n5 7 mov\r\n(ab) false chp\r\n"));
  // Each glyph of this font is 0.6 of the size wide, thus 12 at 20 points, and 5 + 2 * 12 is 29.
  EXPECT_NEAR(FromFixed(origin.x), 29, 0.01);
}

TEST_F(Printing, ARepackedBlockShowsTheSameText) {
  PrintJob job(binder, kTextOnly);
  // The first call sends the glyphs, so the second gives the bare text commands with which the
  // blocks are compared.
  Show(job, "ab");
  const std::string once = Show(job, "ab");
  const std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, "ab");
  OLMTextRun run = RunOfGlyphs(font, 10, glyphs, 0, 0);
  KJEncoding* encoding = KJNewEncoding();
  run.encoding = encoding;
  const OLMMatrix identity = {1, 0, 0, 1, 0, 0};
  // The run itself starts at 0, 0, so this origin puts it where Show puts its runs.
  OLMFixedPoint origin = {ToFixed(72), ToFixed(72)};
  OLMDownloadRunsProc* download = nullptr;
  OLMTextRun* blocks[2] = {};
  run.server->PrepareDownload(run.server, &run, &identity, &origin, &download, &blocks[0]);
  // The encoding is deleted before the block is used, so the block must not depend on it.
  KJDeleteEncoding(encoding);
  // The second block is made from the first, without the run or its glyphs.
  run.server->PrepareDownloadEx(run.server, blocks[0], &blocks[1]);
  for (OLMTextRun*& block : blocks) {
    job.output.bytes.clear();
    // The procedure takes an array of blocks, and the address of one pointer serves as an array of
    // one.
    EXPECT_TRUE(download(&block, 1, job.Controller()));
    EXPECT_EQ(job.output.bytes, once);
  }
}

TEST_F(Printing, AFailedDownloadAbortsTheJobAndCanBeRepeated) {
  PrintJob job(binder, kTextOnly);
  // The output fails after 100 bytes, in the middle of the font.
  job.output.room = 100;
  EXPECT_THROW(Show(job, "ab"), std::runtime_error);
  EXPECT_TRUE(job.aborted);
  job.output.room = SIZE_MAX;
  // The encrypted part of the font is in the output again, so the glyphs of the failed attempt
  // weren't counted as sent.
  EXPECT_TRUE(Has(Show(job, "ab"), "eexec"));
}

TEST_F(Printing, AWholeFontKeepsItsEncodingUntilThatIsPurged) {
  PrintJob job(binder, {false, KJTTDownloadDefault, KJPSDownloadWhole, 2});
  const std::string first = Show(job, "ab");
  // The encoding includes "z", though the text doesn't, because the whole font was sent with its
  // own encoding.
  EXPECT_TRUE(Has(first, "dup 122 /z put") && !Has(first, "nfnt"));
  EXPECT_TRUE(Show(job, "z").starts_with("/NimbusMonoPS-Regular+ findfont"));
  job.PurgeResources(KJPurgeEncodings);
  // A purge of the encodings leaves the font at the printer. The next text brings a new encoding
  // with the usual letters in it.
  EXPECT_TRUE(Has(Show(job, "a"), "/a /b /c "));
  job.PurgeResources(KJPurgeEncodings);
  // The unusual letter gets the code of the tilde, which this text doesn't use, so one encoding is
  // enough for the string.
  EXPECT_TRUE(Has(Show(job, "aQő"), "(aQ~) sh"));
  // One pair for the whole test shows that neither purge made the font go a second time.
  EXPECT_EQ(job.fontStatuses, (std::vector<int32_t>{KJFontWholeBegins, KJFontWholeEnds}));
}

TEST_F(Printing, AProtectedFontGoesAsOutlinesOrBitmaps) {
  const std::pair<int32_t, int32_t> kKinds[] = {
      {KJProtectOutlines, KJPSKindType1},
      {KJProtectProgram, KJPSKindCID},
      {KJProtectProgram | KJProtectOutlines, KJPSKindType3}};
  for (const auto& [protection, expected] : kKinds) {
    // Each round overwrites the value in the font's dictionary, and the stream made after it must
    // follow the new one.
    ASSERT_TRUE(KJDefKeyVal(font, "protection", &protection));
    StringStream output;
    int32_t kind = -1;
    // Making the stream already decides the kind, so it's deleted without sending a glyph. The -1
    // before would show that the kind hadn't been set.
    KJDeletePSFontStream(KJNewPSFontStream(font, &kPlain, &kTextOnly, &output, &kind));
    EXPECT_EQ(kind, expected);
  }
}

TEST_F(Printing, ATrueTypeFileWithoutOS2TableGetsOneWithItsCodeRange) {
  std::ifstream source(TEST_FONTS_FOLDER "/truetype.ttf", std::ios::binary);
  std::string file(std::istreambuf_iterator<char>(source), {});
  // With another tag the table is still in the file, but nobody finds it, and the other tables
  // keep their places.
  file.replace(file.find("OS/2"), 4, "OS/1");
  machine.Write(Fonts() / "more" / "plain.ttf", file);
  ASSERT_TRUE(AddFolder(Fonts() / "more"));
  StringStream output;
  const KJPSDeviceSettings asFile = {true, KJTTDownloadFile, KJPSDownloadDefault, 2};
  ASSERT_TRUE(KJStreamPSFont(Find("TestTrueType"), &kPlain, &asFile, &output));
  // The length is given because the literal has zero bytes. The six bytes are three 16-bit
  // numbers: 0x0040 for the regular style, 0x0020 for the first and 0x0056 for the last character.
  EXPECT_TRUE(Has(output.bytes, {"\0\x40\0 \0V", 6}));  // regular, from the space to V
}

TEST_F(Printing, AStreamRefusesCallsFromItsOwnOutput) {
  // The output carries a pointer to the font stream that writes to it, so its procedure can call
  // back into that stream.
  struct Meddler : KJStream {
    KJPSFontStream* stream = nullptr;
  } output;
  // This runs while a download is under way. Both calls would change the list of sent glyphs that
  // the download is working with, so they must be refused.
  output.proc = [](KJStream* self, int32_t, void*, size_t*) {
    KJPSFontStream* stream = static_cast<Meddler*>(self)->stream;
    EXPECT_FALSE(KJPSFontStreamDownloadIncr(stream, 0, nullptr, nullptr, nullptr, nullptr));
    EXPECT_FALSE(KJClearIncrGlyphList(stream));
  };
  output.stream = KJNewPSFontStream(font, &kPlain, &kTextOnly, &output, nullptr);
  const uint32_t glyph = 40;
  // The refused calls mustn't disturb the download from which they came.
  EXPECT_TRUE(KJPSFontStreamDownloadIncr(output.stream, 1, &glyph, nullptr, nullptr, nullptr));
  KJDeletePSFontStream(output.stream);
}

TEST_F(Printing, ACompiledGlyphWithoutACodeGoesAlone) {
  constexpr KJPSDeviceSettings kCompiled = {true, KJTTDownloadDefault, KJPSDownloadCompiled, 3};
  Install("/usr/share/fonts/type1/urw-base35/NimbusRoman-Regular.t1");
  ASSERT_TRUE(AddFolder(Fonts()));
  StringStream output;
  KJPSFontStream* stream =
      KJNewPSFontStream(Find("NimbusRoman-Regular"), &kPlain, &kCompiled, &output, nullptr);
  ASSERT_TRUE(stream);
  const uint32_t glyph = 40;
  // The null pointers mean that neither names nor codes are given for the glyph.
  EXPECT_TRUE(KJPSFontStreamDownloadIncr(stream, 1, &glyph, nullptr, nullptr, nullptr));
  // The limit tells the one glyph from a whole font.
  EXPECT_LT(output.bytes.size(), 3000u);
  KJDeletePSFontStream(stream);
}

// The file's CIDs are the engine's glyph ids, though the compiler puts the glyphs in another order.
TEST_F(Printing, ACIDKeyedFileOfAWholeFontIsThatOfAllItsGlyphs) {
  constexpr KJPSDeviceSettings kCompiled = {true, KJTTDownloadDefault, KJPSDownloadCompiled, 3};
  Install("/usr/share/fonts/type1/urw-base35/D050000L.t1");
  ASSERT_TRUE(AddFolder(Fonts()));
  ASSERT_TRUE(font = Find("D050000L"));
  KJPSDownloadOptions options = kPlain;
  options.flags = KJPSOptionCIDByNames;
  StringStream whole, listed;
  ASSERT_TRUE(KJStreamPSFont(font, &options, &kCompiled, &whole));
  int32_t count = 0;
  ASSERT_TRUE(KJGetVal(font, "numglyphs", &count, sizeof count));
  std::vector<uint32_t> glyphs(count);
  // The list names the glyphs 0 to count - 1 in order, so both ways ask for the same glyphs.
  std::iota(glyphs.begin(), glyphs.end(), 0);
  KJPSFontStream* stream = KJNewPSFontStream(font, &options, &kCompiled, &listed, nullptr);
  EXPECT_TRUE(KJPSFontStreamDownloadIncr(stream, count, glyphs.data(), nullptr, nullptr, nullptr));
  KJDeletePSFontStream(stream);
  // Equal bytes also mean that the CIDs have the same meaning in both files.
  EXPECT_EQ(whole.bytes, listed.bytes);
}

TEST_F(Printing, AHostMayUseACodeOrAGlyphAgain) {
  Install("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
  ASSERT_TRUE(AddFolder(Fonts()));
  for (const char* name : {"NimbusMonoPS-Regular", "DejaVuSans"}) {
    SCOPED_TRACE(name);
    constexpr KJPSDeviceSettings kBinary = {true, KJTTDownloadDefault, KJPSDownloadDefault, 2};
    StringStream output;
    KJPSFontStream* stream = KJNewPSFontStream(Find(name), &kPlain, &kBinary, &output, nullptr);
    ASSERT_TRUE(stream);
    // The code is the same 65 in each call, so a call has to point it at its own glyph, whatever
    // an earlier one did.
    const auto send = [&](uint32_t glyph, const char* key) {
      output.bytes.clear();
      const uint16_t code = 'A';
      ASSERT_TRUE(KJPSFontStreamDownloadIncr(stream, 1, &glyph, &key, &code, nullptr));
    };
    // Glyph 41 takes the code from glyph 40, which then claims it back. Its outline was sent in
    // the first round, but the entry in the encoding must be written again.
    for (const auto& [glyph, key] : {std::pair(40, "one"), {41, "two"}, {40, "one"}}) {
      send(glyph, key);
      EXPECT_TRUE(Has(output.bytes, "dup 65 /" + std::string(key) + " put")) << output.bytes;
    }
    // A TrueType font's glyph keeps its first name.
    send(40, "three");
    EXPECT_TRUE(Has(output.bytes, "dup 65 /one put") || Has(output.bytes, "/three "));
    KJDeletePSFontStream(stream);
  }
}

TEST_F(Printing, AWholeFontHasCodesAndNoNumberOfAnother) {
  Install("/usr/share/fonts/type1/urw-base35/NimbusRoman-Regular.t1");
  Install("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf");
  ASSERT_TRUE(AddFolder(Fonts()));
  for (const char* name : {"NimbusRoman-Regular", "DejaVuSansMono"}) {
    StringStream output;
    ASSERT_TRUE(KJStreamPSFont(Find(name), &kPlain, &kTextOnly, &output));
    EXPECT_TRUE(Has(output.bytes, "dup 65 /A put")) << name;
    // By these numbers a printer recognises a font and may reuse the glyphs it has cached for it,
    // so a converted font mustn't bear those of the original.
    EXPECT_FALSE(Has(output.bytes, "XUID") || Has(output.bytes, "UniqueID")) << name;
  }
  KJPSDownloadOptions vertical = kPlain;
  vertical.format = KJPSFormatCID;
  vertical.flags = KJPSOptionVertical;
  StringStream output;
  ASSERT_TRUE(KJStreamPSFont(Find("DejaVuSansMono"), &vertical, &kTextOnly, &output));
  // The procedure drops the CID and the four vertical metrics, which leaves six numbers. After 0
  // and -1000 are pushed, 7 index fetches the horizontal width. The glyph thus advances 1000
  // downwards, from an origin at half its width and 880 high: a width of 600 gives 300.
  EXPECT_TRUE(Has(output.bytes, "/CDevProc {pop pop pop pop pop 0 -1000 7 index 2 div 880}"));
}

// The glyphs of a CIDFont have no names from which the readers of a document could learn its text.
TEST_F(Printing, ACIDFontTellsWhatItsGlyphsMean) {
  Install("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf");
  ASSERT_TRUE(AddFolder(Fonts()));
  ASSERT_TRUE(font = Find("DejaVuSansMono"));
  PrintJob job(binder, {false, KJTTDownloadCID, KJPSDownloadDefault, 2});
  for (const auto& [text, character] : {std::pair("A", u'A'), {"я", u'я'}}) {
    char pair[12];
    // An entry joins the glyph's number and its UTF-16 character, four hexadecimal digits each.
    // With the brackets and the final zero that makes 11 bytes.
    std::snprintf(pair, sizeof pair, "<%04x%04x>", GlyphsOfText(font, text)[0].glyph, character);
    EXPECT_TRUE(Has(Show(job, text), pair)) << pair;
  }
}

// Ligatures and small capitals have no character code. Their text is that from which a layout feature makes them.
TEST_F(Printing, AGlyphThatAFeatureMakesTellsTheLettersBeforeIt) {
  std::string file = machine.Read(TEST_FONTS_FOLDER "/../layout_font/Layout.ttf");
  file.replace(file.find("post"), 4, "posu");  // the glyphs' names
  machine.Write(Fonts() / "more" / "nameless.ttf", file);
  ASSERT_TRUE(AddFolder(Fonts() / "more"));
  ASSERT_TRUE(font = Find("Layout"));
  // Glyph 8 is the ligature of "f" and "i", glyph 11 the small capital of "f".
  const std::vector<KJGlyphEntry> ligatureAndCapital = {{0, 0, 8, nullptr}, {0, 0, 11, nullptr}};
  PrintJob named(binder, kTextOnly);
  const std::string names = Show(named, ligatureAndCapital);
  // The name is made of the letters, joined by an underscore, and the glyph's number after ".g",
  // which keeps it apart from the names of the plain letters.
  EXPECT_TRUE(Has(names, "/f_i.g8 ") && Has(names, "/f.g11 ")) << names;
  PrintJob numbered(binder, {false, KJTTDownloadCID, KJPSDownloadDefault, 2});
  const std::string texts = Show(numbered, ligatureAndCapital);
  // The ligature has two characters, 0066 and 0069, and so an entry of its own form. The small
  // capital fits the usual one: 000b is glyph 11, 0066 its letter.
  EXPECT_TRUE(Has(texts, "8 <00660069> |") && Has(texts, "<000b0066>")) << texts;
  // Programs that make documents of jobs don't take names such as "f_i" of a Type 42 font apart: it has texts, too.
  PrintJob type42(binder, {false, KJTTDownloadType42, KJPSDownloadDefault, 2});
  const std::string both = Show(type42, ligatureAndCapital);
  EXPECT_TRUE(Has(both, "/f_i.g8 <00660069> def") && Has(both, "/f.g11 <0066> def")) << both;
}

// Other forms of letters tell the letter, though they have a private-use character. Icons and ornaments keep theirs.
TEST_F(Printing, ASmallCapitalWithAPrivateUseCharacterTellsItsLetter) {
  std::vector<KJGlyphEntry> glyphs;  // two capitals, an icon, an ornament and a "dotlessj"
  for (uint32_t id = 14; id < 19; ++id) glyphs.push_back({0, 0, id, nullptr});
  // Each call has a job of its own, so nothing sent before is left out. "none" is the name of no
  // font here, which means that the printer lacks the font.
  const auto print = [&](int32_t trueTypeDownload, const char* resident) {
    PrintJob job(binder, {false, trueTypeDownload, KJPSDownloadDefault, 2});
    job.residentFonts.insert(resident);
    return Show(job, glyphs);
  };
  for (const char* name : {"PrivateTrueType", "PrivateCFF"}) {
    SCOPED_TRACE(name);
    Install("../layout_font/" + std::string(name) + ".ttf", Path(name) / "font.ttf");
    ASSERT_TRUE(AddFolder(Fonts() / name));
    ASSERT_TRUE(font = Find(name));
    const std::string sent = print(KJTTDownloadType1, "none");
    for (const char* glyph : {"/a.g14 ", "/b.g15 ", "/uniE088 ", "/uniE089 "})
      EXPECT_TRUE(Has(sent, glyph)) << glyph << "isn't in " << sent;
    // The printer's copy knows its glyphs by the names in the font, so the job must use those and
    // not the ones it would give them when sending.
    const std::string resident = print(KJTTDownloadType1, name);
    for (const char* glyph : {"/Asmall ", "/uniE087 "})
      EXPECT_TRUE(Has(resident, glyph)) << "The printer's own font has " << glyph << resident;
  }
  ASSERT_TRUE(font = Find("PrivateTrueType"));
  const std::string texts = print(KJTTDownloadCID, "none");
  // The text is five pairs of glyph and character: 14 is "a", 15 is "b", 16 and 17 keep E088 and
  // E089, and 18 is 0237, the dotless j.
  EXPECT_TRUE(Has(texts, "<000e0061000f00620010e0880011e08900120237>")) << texts;
}

TEST_F(Printing, AGlyphKeepsOnlyANameThatTellsItsCharacter) {
  std::vector<KJGlyphEntry> glyphs;
  for (uint32_t glyph = 18; glyph <= 26; ++glyph) glyphs.push_back({0, 0, glyph, nullptr});
  for (const char* name : {"PrivateTrueType", "PrivateCFF"}) {
    SCOPED_TRACE(name);
    Install("../layout_font/" + std::string(name) + ".ttf", Path(name) / "font.ttf");
    ASSERT_TRUE(AddFolder(Fonts() / name));
    ASSERT_TRUE(font = Find(name));
    PrintJob job(binder, kTextOnly);
    const std::string sent = Show(job, glyphs);
    // The nine names stand for the nine glyphs from 18 to 26. A name that readers would take for
    // another character is replaced: "Delta" means the increment sign, U+2206, in the Adobe Glyph
    // List, so the Greek letter goes as uni0394.
    for (const char* glyph : {"/uni0237 ", "/uni0394 ", "/hyphen ", "/uni2126 ", "/twosuperior ",
                              "/uni0628.init ", "/a.sc ", "/uni00A0 ", "/fi "})
      EXPECT_TRUE(Has(sent, glyph)) << glyph << "isn't in " << sent;
    PrintJob withFont(binder, kTextOnly);
    withFont.residentFonts = {name};
    const std::string asked = Show(withFont, glyphs);
    // These are the font's own names for some of the same glyphs, such as dotlessj for the one
    // sent as uni0237. A printer that has the font knows it by them.
    for (const char* glyph : {"/dotlessj ", "/Delta ", "/uni00AD ", "/uni2126 "})
      EXPECT_TRUE(Has(asked, glyph)) << "The printer's own font has " << glyph << asked;
  }
}

TEST_F(Printing, AStreamSendsGlyphsAgainOnlyAfterClearing) {
  StringStream output;
  KJPSFontStream* stream = KJNewPSFontStream(font, &kPlain, &kTextOnly, &output, nullptr);
  ASSERT_TRUE(stream);
  // A failure gives -1, which differs from a successful call that writes nothing.
  const auto bytesFor = [&](uint32_t glyph) {
    output.bytes.clear();
    return KJPSFontStreamDownloadIncr(stream, 1, &glyph, nullptr, nullptr, nullptr)
               ? std::ssize(output.bytes)
               : -1;
  };
  EXPECT_GT(bytesFor(40), 1000);
  // The glyph is at the printer already, so this size is that of a repeated request, with which
  // the one after clearing is compared.
  const auto again = bytesFor(40);
  // The font has no glyph of this number. The stream must refuse it and remain usable for the
  // calls below.
  EXPECT_EQ(bytesFor(70000), -1);
  EXPECT_TRUE(KJClearIncrGlyphList(stream));
  EXPECT_GT(bytesFor(40), again);
  KJDeletePSFontStream(stream);

  // The same output serves again, and starts_with needs it empty.
  output.bytes.clear();
  KJPSDownloadOptions withSet = kPlain;
  withSet.flags = KJPSOptionOtherSubrs;
  // With this flag the set of procedures goes before the font.
  EXPECT_TRUE(KJStreamPSFont(font, &withSet, &kTextOnly, &output));
  EXPECT_TRUE(output.bytes.starts_with("%%BeginResource: file Kerjet_CFF"));
  EXPECT_FALSE(KJStreamPSProcSet("unknown", 2, nullptr, &output));
}

}  // namespace
