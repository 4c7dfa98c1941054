// Substitutes: the steps of the search, the shapes of faux fonts, and handles that outlive files.
#include <sys/inotify.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <fstream>
#include <sstream>
#include <vector>

#include "glyph_runs.h"
#include "test_font_engine.h"
#include "test_memory_stream.h"

namespace {

using namespace std::string_literals;

// Every search made through the helpers reads the same param and writes the same result, and param
// stays as one search left it for the next. A test that changes the script, the widths or a
// pointer in param must set it back itself where a later search should not see it.
class Substitutes : public FontEngine {
 protected:
  // Since y runs down from the baseline, the top of a letter is negative: a lowercase x that is
  // 400 high has the top -400. The bottom of the box is not kept.
  struct Shape {  // in thousandths of an em, y down
    double advance, left, top, right;
  };

  // The files are in place before the library starts, and their folder is given to it afterwards.
  // An ASSERT that fails here leaves only this helper, so the test that called it goes on with the
  // failure recorded.
  void StartWith(std::initializer_list<Path> files) {
    for (const Path& file : files) Install(file);
    ASSERT_TRUE(Start());
    ASSERT_TRUE(AddFolder(Fonts()));
  }
  // AimbusSans-Regular to ZimbusSans-Regular, in files named by the first letter.
  void WriteManyFonts() const {
    const std::string name = "NimbusSans-Regular";
    std::ifstream file("/usr/share/fonts/type1/urw-base35/" + name + ".t1", std::ios::binary);
    const std::string font = (std::ostringstream() << file.rdbuf()).str();
    // The 26 fonts are equal but for the first letter of their names, so nothing but the name can
    // decide between them.
    for (char first = 'A'; first <= 'Z'; ++first) {
      std::string copy = font;
      // One letter takes the place of another, so the font keeps its length and all offsets in it
      // stay right. The step by one after each hit is needed for the copy named with N: nothing
      // changes there, and a search from the same place would find the same name forever.
      for (size_t at = 0; (at = copy.find(name, at)) != copy.npos; ++at) copy[at] = first;
      machine.Write(Fonts() / (first + ".t1"s), copy);
    }
  }
  // Tests call this after they add, remove or rename files, and before they look again at the
  // handles they hold. Where a test leaves it out, the context still goes by what it knew of the
  // folder.
  void Rescan() { NoticeChanges(context, 1000, KJFlagNoInstalledFonts); }

  // The steps come by value, because the end mark is added to them here and some tests use one
  // list for several searches. The policy is a pointer to this copy, so it is good for the length
  // of the call only.
  KJFontDict* Search(const char* name, std::vector<int32_t> steps) {
    steps.push_back(kjPolicyEnd);
    const KJFontPolicy policy = steps.data();
    return KJFindOrFauxFont(context, name, &policy, &param, &result);
  }

  // The pointer to info stays in param, so later searches of the same test carry the flags and
  // widths too, even those that don't come through here. With a single step there is nothing to
  // fall back on, and the answer is null when no font suits the flags.
  KJFontDict* Faux(const char* name, uint32_t flags) {
    info.flags = flags;
    param.fauxInfo = &info;
    return Search(name, {kjFauxRoman});
  }

  // A new instance is made for each measurement, so that the font is measured as it is now, after
  // its base has changed or gone. The values come as fractions of an em: an advance of 0.602 is
  // given back as 602.
  static Shape ShapeOf(KJFontDict* font, uint8_t code) {
    KJFontInst* instance = KJCreateFontInstance(font, nullptr, nullptr, nullptr, 0);
    KJFixed advance, box[4];
    KJGet1GlyphMetrics(instance, KJGet1GlyphID(instance, &code, 1, nullptr), &advance, nullptr, box,
                       nullptr, nullptr);
    KJDeleteFontInstance(instance);
    return {1000 * FromFixed(advance), 1000 * FromFixed(box[0]), 1000 * FromFixed(box[1]),
            1000 * FromFixed(box[2])};
  }

  static Path DejaVu(const std::string& style) {
    return Path(kDejaVuFolder) / ("DejaVu" + style + ".ttf");
  }
  const Path nimbusSans = "/usr/share/fonts/opentype/urw-base35/NimbusSans-Regular.otf";
  const Path symbols = "/usr/share/fonts/opentype/urw-base35/D050000L.otf";

  // A zero says that the host doesn't know the width of that code, and the letter then keeps the
  // width it has in the base font. The array starts with no width known.
  std::array<int16_t, 256> widths{};
  // It points to the array above, so a test changes widths in place and the next search sees them.
  // Even an assignment of a whole empty array keeps the address. A search heeds none of this until
  // param.fauxInfo points here.
  KJFauxInfo info = {0, 80, 700, 900, 0, 256, widths.data(), nullptr, {}, 0, 0, nullptr};
  // A search also writes to this: the script starts as KJScriptAny and holds the one that was
  // settled on afterwards. Tests that search repeatedly for any script have to set it again each
  // time.
  KJSearchParam param = {KJTechnologyAny, KJScriptAny, KJTechnologyType1, nullptr, nullptr,
                         nullptr,         nullptr};
  KJFindOrFauxFontResult result{};
};

TEST_F(Substitutes, StepsReportWhatTheyFound) {
  StartWith({DejaVu("Sans"), DejaVu("Serif"), "masters.pfb", symbols});
  const struct {
    const char* name;
    int32_t step;
    const char* found;
    // The step reported need not be the step asked for. A font that is found under its own name is
    // reported as found by name: kjFindPanose gives 1 for DejaVuSans, the same number that
    // kjFindPSName gives for TestMM.
    int32_t reportedStep, relation;
  } cases[] = {
      {"DejaVuSans", kjFindAliasedName, "DejaVuSans", 0, kjFontGenuine},
      {"DejaVuSans_x", kjFindCIDBaseName, "DejaVuSans", 0, kjFontGenuine},
      {"TestMM", kjFindAnyTechnology, "TestMM", 4, kjFontSubstitute},
      {"DejaVuSans", kjFindPanose, "DejaVuSans", 1, kjFontGenuine},
      {"Missing", kjFindScriptDefault, "DejaVuSerif", 9, kjFontSubstitute},
      {"", kjFindScriptDefault, "DejaVuSerif", 9, kjFontGenuine},
      {"Missing", kjCopyScriptDefault, "Missing", 14, kjFontSubstitute},
      {"Missing", kjFindAliasedName, "Missing", 0, kjFontSubstitute},
      {"TestMM_500_400_", kjFindPSName, "TestMM", 1, kjFontGenuine},
  };
  // The 7 and the 99 before the real step must be passed over, giving neither a font nor an end to
  // the search. So each row still gets the result of its own step.
  for (const auto& [name, step, found, reportedStep, relation] : cases) {
    SCOPED_TRACE(step);
    EXPECT_EQ(NameOf(Search(name, {7, 99, step})), found);
    EXPECT_EQ(result.step, reportedStep);
    EXPECT_EQ(result.relation, relation);
  }
  // The result is still that of the last row, which therefore has to stay last. Its name ends in
  // 500 and 400, one number for each of two axes, and the second of them must arrive as the second
  // entry of the vector.
  EXPECT_EQ(result.designVectorCount, 2);
  EXPECT_EQ(result.designVector[1], 400);
  EXPECT_EQ(param.script, KJScriptRoman);

  // The step that would accept any font is the 33rd, behind 32 others. The null answer shows that
  // a policy is not followed that far.
  std::vector<int32_t> tooLong(32, 8);
  tooLong.push_back(kjFindAnyFont);
  EXPECT_FALSE(Search("Other", tooLong));
  EXPECT_FALSE(KJFindOrFauxFont(nullptr, "DejaVuSans", nullptr, nullptr, nullptr));

  KJFontDict* const chosen = Find("TestMM");
  const int32_t script = KJScriptRoman;
  const KJSystemDefaultFonts defaults = {&chosen, &script, 0};
  KJSetSystemDefaultFonts(&defaults);
  EXPECT_EQ(KJFindOrFauxFont(context, "Other", nullptr, nullptr, nullptr), chosen);
  // Deleting the font must also take it out of the defaults, or the next question for a default
  // would give a handle that is no longer valid.
  KJDeleteFont(context, chosen);
  EXPECT_FALSE(KJGetSystemDefaultFont(KJScriptAny));
}

TEST_F(Substitutes, AStandInFollowsTheHostsChoiceOfADefault) {
  StartWith({DejaVu("Sans"), DejaVu("Serif")});
  const int32_t script = KJScriptRoman;
  KJFontDict* standIn = nullptr;
  for (const char* name : {"DejaVuSans", "DejaVuSerif"}) {
    KJFontDict* const chosen = Find(name);
    const KJSystemDefaultFonts defaults = {&chosen, &script, 0};
    KJSetSystemDefaultFonts(&defaults);
    KJFontDict* const found = Search("Other", {kjFindAliasedName, kjCopyScriptDefault});
    EXPECT_EQ(KJGetShadowFont(found), chosen) << name;
    // On the first turn there is nothing to compare with, so the font is compared with itself. On
    // the second turn the alias step must find the same handle again, now with the new default
    // behind it, and not make another.
    EXPECT_EQ(found, standIn ? standIn : found);
    standIn = found;
  }
}

TEST_F(Substitutes, AStandInFollowsWhenTheHostsChoiceEnds) {
  StartWith({DejaVu("Sans"), DejaVu("Serif")});
  KJFontDict* const chosen = Find("DejaVuSans");
  const int32_t script = KJScriptRoman;
  const KJSystemDefaultFonts defaults = {&chosen, &script, 0};
  KJSetSystemDefaultFonts(&defaults);
  const std::vector<int32_t> steps = {kjFindAliasedName, kjCopyScriptDefault};
  EXPECT_EQ(KJGetShadowFont(Search("Before", steps)), chosen);
  machine.Write(Fonts() / "notes.txt", "a change, but of no font");
  NoticeChanges(context);
  EXPECT_EQ(KJGetShadowFont(Search("After", steps)), Find("DejaVuSerif"));
  EXPECT_EQ(KJGetShadowFont(Search("Before", steps)), Find("DejaVuSerif"));
}

TEST_F(Substitutes, StepsBehindThatForAliasesSearchByTheAlias) {
  StartWith({DejaVu("Sans")});
  // The order of the two steps decides the name of the copy. In front of the alias step it is made
  // under the name asked for. Behind it the name has already become ArialMT, although no font of
  // that name was found.
  EXPECT_EQ(NameOf(Search("Arial", {kjCopyAnyFont, kjFindAliasedName})), "Arial");
  EXPECT_EQ(NameOf(Search("Arial", {kjFindAliasedName, kjCopyAnyFont})), "ArialMT");
}

// The handle's instance is the last owner of the handler that was fitted to the first base.
TEST_F(Substitutes, AFauxFontThatChangedItsBaseDiesBeforeItsHandle) {
  StartWith({nimbusSans, DejaVu("Sans")});
  param.fauxInfo = &info;
  KJFontDict* faux = Search("Missing", {kjFauxRoman});
  KJFontInst* handle = KJCreateFontInstance(faux, nullptr, nullptr, nullptr, 0);
  ASSERT_TRUE(handle);
  // Deleting the base moves the faux font to the other font at once, while the handle's instance
  // was made for the first one. The faux font is deleted next, so that the instance is left alone
  // with what it holds.
  KJDeleteFont(context, KJGetShadowFont(faux));
  EXPECT_EQ(KJGetShadowFont(faux), Find("DejaVuSans"));
  KJDeleteFont(context, faux);
  // It starts as 1 so that the zero expected below must have been written by the call. An
  // untouched variable would otherwise look like the right answer.
  KJFixed advance = 1;
  KJGet1GlyphMetrics(handle, 1, &advance, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(advance, 0);
  KJDeleteFontInstance(handle);
}

TEST_F(Substitutes, TheLastResortHasLetters) {
  StartWith({"truetype.ttf"});
  // The second name leads out of the folder that was added first, so the symbol font reaches the
  // context later, by a folder of its own. It must not win by being the newest, for it has no
  // letters.
  const Path younger = Install(symbols, "../more/symbols.otf");
  ASSERT_TRUE(AddFolder(younger.parent_path()));
  KJFontDict* font = KJFindOrFauxFont(context, "Missing", nullptr, nullptr, &result);
  EXPECT_EQ(result.step, kjFindAnyFont);
  EXPECT_EQ(ValueOf(font, "technology"), KJTechnologyTrueType);
}

TEST_F(Substitutes, AHostsFolderGivesTextItsPlainFaceWhateverFontCameLast) {
  const Path folder = nimbusSans.parent_path();
  const std::vector<Path> files = {folder / "Z003-MediumItalic.otf",
                                   folder / "C059-BdIta.otf",
                                   folder / "C059-Roman.otf",
                                   folder / "P052-Roman.otf",
                                   "cid.otf",
                                   symbols};
  for (size_t last = 0; last < files.size(); ++last) {
    ASSERT_TRUE(Start());
    for (size_t i = 1; i <= files.size(); ++i) {
      // The files are turned round so that files[last] is added at the end. With six files and
      // last = 2 the order is 3, 4, 5, 0, 1, 2. Each file has a folder of its own, so the order of
      // the calls is the order in which the fonts come.
      const Path& file = files[(last + i) % files.size()];
      ASSERT_TRUE(AddFolder(Install(file, file.stem() / file.filename()).parent_path()));
    }
    for (const int32_t script : {KJScriptAny, KJScriptRoman, KJScriptEastEuropeanRoman}) {
      param.script = script;
      EXPECT_EQ(NameOf(Search("Missing", {kjFindAnyFont})), "C059-Roman") << files[last];
    }
    Stop();
  }
}

// This is so in a container whose host program brings its own fonts.
TEST_F(Substitutes, WhereNothingIsInstalledTheHostsSharedFontsGiveTextItsLetters) {
  UseOwnInstalledFonts();
  const Path shared = machine.Folder() / "shared";
  create_directory(shared);
  const std::string folder = shared.string();
  const char* const folders[] = {folder.c_str(), nullptr};
  KJInitConfig config{};
  config.version = 1;
  config.fontFolders = folders;
  const Path text = symbols.parent_path() / "C059-Roman.otf";
  const KJMemProcs procs = memory.Procs();
  for (const Path& last : {symbols, text}) {
    // The prefix sets the order of the two files by name. When the symbol font is last, the folder
    // holds aC059-Roman.otf and zD050000L.otf, and on the other turn aD050000L.otf and
    // zC059-Roman.otf.
    for (const Path& file : {symbols, text})
      copy_file(file, shared / ((file == last ? "z" : "a") + file.filename().string()));
    ASSERT_TRUE(KJInitAndConfig(binder, &procs, KJFlagSharedFolder, KJScriptRoman, &config));
    for (const int32_t script : {KJScriptRoman, KJScriptGreek}) {
      param.script = script;
      KJFontDict* const font =
          KJFindOrFauxFont(KJCreateFontContext(), "Missing", nullptr, &param, nullptr);
      EXPECT_EQ(NameOf(font), "C059-Roman") << last << ' ' << script;
    }
    KJTerminate();
    // The next turn uses other prefixes, so files left here would give the folder both orders at
    // once and the turn would prove nothing.
    for (const auto& file : std::filesystem::directory_iterator(shared)) remove(file.path());
  }
}

TEST_F(Substitutes, ADocumentsEastAsianFontIsTheLastResortForOtherText) {
  UseOwnInstalledFonts();
  Install(DejaVu("Sans"));
  ASSERT_TRUE(Start(0));
  const Path document = machine.Folder() / "document";
  create_directory(document);
  copy_file("/usr/share/fonts/truetype/wqy/wqy-microhei.ttc", document / "font.ttc");
  // DejaVu Sans counts as installed, for its folder is never added by the test. The Chinese font
  // comes only by this call, as a document's fonts do, and may therefore serve only the script
  // that the installed font can't show.
  ASSERT_TRUE(AddFolder(document));
  for (const auto& [script, name] : {std::pair{KJScriptRoman, "DejaVuSans"},
                                     {KJScriptGreek, "DejaVuSans"},
                                     {KJScriptSimplifiedChinese, "WenQuanYiMicroHei"}}) {
    param.script = script;
    EXPECT_EQ(NameOf(Search("Missing", {kjFindAnyFont})), name);
  }
}

// Descriptors ran out, or a network share was away for a moment.
TEST_F(Substitutes, FontsThatCanBeOpenedAgainHaveTheirLettersAgain) {
  const Path folder = symbols.parent_path(), away = machine.Folder() / "away";
  for (const char* last : {"C059-Roman.otf", "D050000L.otf"}) {
    for (const char* file : {"C059-Roman.otf", "D050000L.otf", "NimbusMonoPS-Regular.otf"})
      Install(folder / file, (file == std::string(last) ? "z" : "a") + std::string(file));
    ASSERT_TRUE(Start() && AddFolder(Fonts()));
    PurgeAll();
    const auto find = [&](int32_t script, int32_t step) {
      param.script = script;
      KJFontDict* const font = Search("Missing", {kjFindAliasedName, step});
      KJFontDict* const shadow = KJGetShadowFont(font);
      return NameOf(shadow ? shadow : font);
    };
    // The folder moves without a rescan, so the context still lists the fonts and only the opening
    // of their files fails.
    rename(Fonts(), away);
    for (const int32_t script : {KJScriptRoman, KJScriptGreek}) {
      // The answers don't matter here. These searches only let the context meet files that it
      // can't open, and what it concludes then must not last once the folder is back.
      find(script, kjFindAnyFont);
      find(script, kjCopyAnyFont);
    }
    rename(away, Fonts());
    for (const int32_t script : {KJScriptRoman, KJScriptGreek}) {
      EXPECT_EQ(find(script, kjFindAnyFont), "C059-Roman") << last << script;
      EXPECT_EQ(find(script, kjCopyAnyFont), "C059-Roman") << last << script;
    }
    Stop();
    // The next turn installs the same fonts with the prefixes exchanged, so the files of this one
    // have to go first.
    remove_all(Fonts());
  }
}

TEST_F(Substitutes, DesignsAreKnownAgainOnceDescriptorsAreFree) {
  StartWith({"/usr/share/fonts/type1/urw-base35/URWBookman-Demi.t1", DejaVu("SansCondensed")});
  PurgeAll();
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  // With a soft limit of zero no new descriptor can be had, while those already open keep working.
  // The hard limit stays as it was, since a process without privileges could not raise it again.
  const rlimit none = {0, usual.rlim_max};
  KJFontDict* font = nullptr;
  // The same search is made twice, first when no file can be opened and then under the usual
  // limit. Only the second answer is checked, and it must not be the one remembered from the
  // first. This order also leaves the process with its usual limit.
  for (const rlimit& limit : {none, usual}) {
    setrlimit(RLIMIT_NOFILE, &limit);
    font = KJFindOrFauxFont(context, "Times New Roman,Italic", nullptr, nullptr, nullptr);
  }
  EXPECT_EQ(NameOf(KJGetShadowFont(font)), "URWBookman-Demi");
}

TEST_F(Substitutes, AFontThatCanBeOpenedAgainIsPreferredAgain) {
  StartWith({"/usr/share/fonts/opentype/urw-base35/C059-Roman.otf", DejaVu("Sans")});
  PurgeAll();
  const Path file = Fonts() / "DejaVuSans.ttf", away = machine.Folder() / "away";
  param.script = KJScriptVietnamese;
  rename(file, away);
  // For Vietnamese this font is second choice and serves only while the file of the other can't be
  // opened. There is no rescan between the two searches, so the context has to try the file again
  // by itself.
  EXPECT_EQ(NameOf(Search("Missing", {kjFindAnyFont})), "C059-Roman");
  rename(away, file);
  EXPECT_EQ(NameOf(Search("Missing", {kjFindAnyFont})), "DejaVuSans");
}

TEST_F(Substitutes, OfManyFontsOnlyTheBestIsRead) {
  WriteManyFonts();
  ASSERT_TRUE(Start() && AddFolder(Fonts()));
  // Counted after the folder was added, so that only the search is measured. If all 26 fonts were
  // read, that would be some 442 blocks at 17 each, well above the limit. At 130 blocks each, two
  // fonts make 260 and still pass, and three make 390 and fail.
  const long before = memory.liveBlocks;
  EXPECT_EQ(NameOf(Search("Missing", {kjFindAnyFont})), "AimbusSans-Regular");
  // Each font that was read has some 17 blocks, or 130 under the address sanitizer, where no block is divided.
  EXPECT_LT(memory.liveBlocks - before, 300);
}

// Else, in a folder of thousands, one font that is gone for good would make each search slow.
TEST_F(Substitutes, AFontThatCannotBeOpenedIsNotTriedForEachOther) {
  WriteManyFonts();
  Install(DejaVu("Sans-Oblique"), "0.ttf");
  ASSERT_TRUE(Start() && AddFolder(Fonts()));
  const Path gone = Fonts() / "B.t1";
  // The font is known to the context by now. A named pipe then takes its place: its path exists
  // and every try to open it can be watched, but it never yields a font.
  remove(gone);
  ASSERT_EQ(mkfifo(gone.c_str(), 0666), 0);  // refused as no regular file
  const int watch = inotify_init();
  // The watch is set after the folder was added, so it sees only what the searches do.
  inotify_add_watch(watch, gone.c_str(), IN_OPEN | IN_CLOSE);
  param.script = KJScriptVietnamese;
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(NameOf(KJGetShadowFont(Search("Missing", {kjFindAliasedName, kjCopyAnyFont}))),
              "DejaVuSans-Oblique");
    std::array<inotify_event, 1000> events;
    // A try gives two events, one for opening and one for closing. As the watch is on a file, the
    // events carry no name and have all the same size, so the bytes read divided by two events
    // give the number of tries. The read waits for a first event, so the test counts on at least
    // one try in each turn.
    EXPECT_LE(read(watch, events.data(), sizeof events) / ssize_t(2 * sizeof events[0]), 2);
  }
  close(watch);
}

TEST_F(Substitutes, OfEqualFacesTheFirstByNameStandsInWhicheverCameFirst) {
  std::ifstream file(DejaVu("Sans"), std::ios::binary);
  const std::string font = (std::ostringstream() << file.rdbuf()).str();
  // The first letter goes to folder 0, which is added first. So the font named with A comes first
  // on one turn and last on the other, and must be chosen both times.
  for (const char* names : {"AZ", "ZA"}) {
    for (const int i : {0, 1}) {
      std::string copy = font;
      // A font holds its name in single bytes and also in UTF-16, where a zero byte stands before
      // each letter. The second pattern leaves out the first zero, so that a hit points at the D
      // itself in both cases. The s is needed, for a plain C string would end at the first zero.
      for (const std::string& name : {"DejaVu"s, "D\0e\0j\0a\0V\0u"s})
        for (size_t at = 0; (at = copy.find(name, at)) != copy.npos; ++at) copy[at] = names[i];
      machine.Write(Fonts() / std::to_string(i) / "font.ttf", copy);
    }
    ASSERT_TRUE(Start() && AddFolder(Fonts() / "0") && AddFolder(Fonts() / "1"));
    param.script = KJScriptArabic;
    EXPECT_EQ(NameOf(KJGetShadowFont(Search("Arial", {kjFindPanose}))), "AejaVuSans") << names;
    Stop();
    remove_all(Fonts());
  }
}

TEST_F(Substitutes, LettersCountForMoreThanTheScript) {
  StartWith({symbols, "cid.otf"});
  // No script is asked for, and neither font is a Latin text font. The one with letters wins
  // although they are Japanese, and the result tells the caller which script it got.
  ASSERT_TRUE(KJFindOrFauxFont(context, "Missing", nullptr, nullptr, &result));
  EXPECT_EQ(result.script, KJScriptJapanese);
}

// East Asian text contains Latin letters and digits, as in names and dates.
TEST_F(Substitutes, AStandInForEastAsianTextHasDigitsToo) {
  StartWith({"../coded_fonts/JapaneseAlone.ttf", "../coded_fonts/JapaneseAndLatin.ttf"});
  param.script = KJScriptJapanese;
  EXPECT_EQ(NameOf(KJFindOrFauxFont(context, "Missing", nullptr, &param, nullptr)),
            "JapaneseAndLatin");
}

TEST_F(Substitutes, TheNameTellsTheScript) {
  Install("cid.otf");
  Install(DejaVu("Serif"));
  ASSERT_TRUE(Start(kCMapsOnly) && AddFolder(Fonts()));
  EXPECT_TRUE(KJFindOrFauxFont(context, "Missing-90ms-RKSJ-V", nullptr, nullptr, &result));
  EXPECT_EQ(result.script, KJScriptJapanese);
  EXPECT_STREQ(result.cmapName, "90ms-RKSJ-V");
  EXPECT_EQ(result.cmapValue, 1);
  EXPECT_EQ(NameOf(KJFindOrFauxFont(context, "Missing", nullptr, nullptr, nullptr)), "DejaVuSerif");
  for (const char* name : {"MS-Mincho", "MS-Gothic,Bold", "HeiseiMin-W3", "ABCDEF+KozGoPr6N-Medium",
                           "ＭＳ 明朝", "メイリオ"})
    EXPECT_EQ(NameOf(KJFindOrFauxFont(context, name, nullptr, nullptr, nullptr)), "TestCID")
        << name;

  const struct {
    const char* name;
    int32_t script;
    const char* cmap;
  } cases[] = {{"DejaVuSerif", KJScriptRoman, "untouched"},
               {"Other-KSC-EUC-H", KJScriptKorean, "KSC-EUC-H"},
               {"Other-Bold", KJScriptAny, nullptr}};
  for (const auto& c : cases) {
    // Both variables start with values that no answer has, to show what is written. The script is
    // set in every case. The name of the CMap is left alone for DejaVuSerif, which is installed,
    // but set to null for a name that is unknown and tells no encoding.
    int32_t script = 99;
    const char* cmap = "untouched";
    EXPECT_EQ(
        KJGetFontScriptAndEncodingFromPSFontName(context, c.name, KJTechnologyAny, &script, &cmap),
        c.script);
    EXPECT_EQ(script, c.script);
    EXPECT_STREQ(cmap, c.cmap);
  }
}

TEST_F(Substitutes, WithoutAKnownDefaultTheMachinesSerifFontServes) {
  UseOwnInstalledFonts();
  Install("truetype.ttf");
  ASSERT_TRUE(Start(0));
  EXPECT_EQ(NameOf(Search("Missing", {kjFindScriptDefault})), "TestTrueType");
}

TEST_F(Substitutes, AFontsOwnPolicyAndParametersChooseItsStandIn) {
  StartWith({"truetype.ttf", DejaVu("Sans"), DejaVu("Serif")});
  KJFontDict* font = Find("TestTrueType");
  EXPECT_FALSE(KJGetFontPolicy(font) || KJGetSearchParam(font));
  int32_t steps[] = {kjFindPanose, kjPolicyEnd};
  const KJFontPolicy policy = steps;
  const auto panose = ValueOf<std::array<uint8_t, 10>>(Find("DejaVuSans"), "PANOSE").value();
  const KJPanoseRequest request = {panose.data(), 0};
  param.panoseRequest = &request;
  KJSetFontPolicy(font, &policy);
  KJSetSearchParam(font, &param);
  // The caller's list and request change after they were handed over. If the font had kept the
  // pointers, it would now go by the script's default, which is DejaVuSerif, and not by the design
  // numbers of DejaVuSans.
  steps[0] = kjFindScriptDefault;  // the font has copies
  param.panoseRequest = nullptr;
  // Here the font is given its own stored copy. It has to be copied before the old one is
  // released, or the font would read freed memory.
  KJSetFontPolicy(font, KJGetFontPolicy(font));
  KJSetSearchParam(font, KJGetSearchParam(font));

  remove(Fonts() / "truetype.ttf");
  Rescan();
  EXPECT_EQ(ShapeOf(font, 'A').advance, ShapeOf(Find("DejaVuSans"), 'A').advance);
  KJSetFontPolicy(font, nullptr);
  KJSetSearchParam(font, nullptr);
  EXPECT_FALSE(KJGetFontPolicy(font) || KJGetSearchParam(font));
}

TEST_F(Substitutes, PanoseFindsTheNearestWithinTheThreshold) {
  StartWith({DejaVu("Sans"), DejaVu("Serif")});
  using Panose = std::array<uint8_t, 10>;
  Panose wanted = *ValueOf<Panose>(Find("DejaVuSans"), "PANOSE");
  // The distance is the difference times the weight, 2 * 5 = 10, and is not squared. So a
  // threshold of 9 finds nothing and one of 10 just suffices, as the threshold itself is still
  // allowed.
  wanted[4] += 2;  // contrast, whose weight is 5
  KJPanoseRequest request = {wanted.data(), 9};
  param.panoseRequest = &request;
  EXPECT_FALSE(Search("Near", {kjFindPanose}));
  request.threshold = 10;
  EXPECT_EQ(KJGetShadowFont(Search("Near", {kjFindPanose})), Find("DejaVuSans"));
  EXPECT_EQ(result.baseFont, Find("DejaVuSans"));

  request.threshold = 1;
  // The calls add up: of two that set the flag and one that clears it, one remains in force. So
  // the next search finds its font at a distance of 10 although the threshold is 1.
  for (KJBool ignore : {1, 1, 0}) {
    const KJPanoseMatchingPolicy policy = {ignore, nullptr};
    ASSERT_TRUE(KJSetPanoseMatchingPolicy(&policy));
  }
  EXPECT_TRUE(Search("Lifted", {kjFindPanose}));
  // The first number tells the kind of design, and fonts of different kinds are not compared at
  // all. No threshold helps there, lifted or not, and only the default numbers of the policy give
  // such a request a font.
  wanted[0] = 3;
  EXPECT_FALSE(Search("OtherFamily", {kjFindPanose}));
  const Panose serif = *ValueOf<Panose>(Find("DejaVuSerif"), "PANOSE");
  const KJPanoseMatchingPolicy fallback = {0, serif.data()};
  KJSetPanoseMatchingPolicy(&fallback);
  EXPECT_EQ(KJGetShadowFont(Search("OtherFamily", {kjFindPanose})), Find("DejaVuSerif"));
  KJPanoseMatchingPolicy stored{};
  ASSERT_TRUE(KJGetPanoseMatchingPolicy(&stored) && KJVerifyPanose(stored.defaultPanose));
  EXPECT_TRUE(std::equal(serif.begin(), serif.end(), stored.defaultPanose));
  EXPECT_FALSE(KJVerifyPanose(Panose{1}.data()) || KJVerifyPanose(nullptr));
}

// The fonts of URW have no PANOSE numbers of their own; those of DejaVu are merely similar.
TEST_F(Substitutes, WellKnownFontsAreReplacedByTheirMetricTwins) {
  const Path folder = nimbusSans.parent_path();
  StartWith({folder / "NimbusRoman-Regular.otf", folder / "NimbusRoman-Bold.otf", nimbusSans,
             folder / "NimbusSans-Bold.otf", folder / "NimbusMonoPS-Regular.otf",
             folder / "StandardSymbolsPS.otf", folder / "URWGothic-Demi.otf", DejaVu("Sans"),
             DejaVu("Sans-Bold"), DejaVu("Serif")});
  for (const auto& [missing, twin] : {std::pair{"Helvetica-Bold", "NimbusSans-Bold"},
                                      {"ArialMT", "NimbusSans-Regular"},
                                      {"ABCDEF+ArialMT", "NimbusSans-Regular"},
                                      {"Times-Bold", "NimbusRoman-Bold"},
                                      {"CourierNewPSMT", "NimbusMonoPS-Regular"},
                                      {"Verdana-Bold", "DejaVuSans-Bold"},
                                      {"SegoeUI-Semibold", "DejaVuSans-Bold"},
                                      {"MyriadPro-Bold", "NimbusSans-Bold"},
                                      {"CenturyGothic-Bold", "URWGothic-Demi"},
                                      {"Symbol", "StandardSymbolsPS"}}) {
    // With no policy and no parameters the name alone has to lead to the twin, through the
    // library's own order of steps.
    KJFontDict* font = KJFindOrFauxFont(context, missing, nullptr, nullptr, nullptr);
    EXPECT_EQ(NameOf(KJGetShadowFont(font)), twin) << missing;
  }
}

// Tried with every step that finds stand-ins.
TEST_F(Substitutes, StandInsHaveTheStyleAskedFor) {
  const Path folder = nimbusSans.parent_path();
  for (const char* family : {"NimbusSans-", "NimbusRoman-"}) {
    for (const char* style : {"Regular", "Bold", "Italic", "BoldItalic"})
      Install(folder / (family + std::string(style) + ".otf"));
  }
  StartWith({folder / "NimbusSansNarrow-Bold.otf", DejaVu("Serif"), DejaVu("Sans-Bold")});
  const auto shownIn = [&](KJFontDict* font) {
    KJFontDict* shadow = KJGetShadowFont(font);
    return NameOf(shadow ? shadow : font);
  };
  // The style is read from many spellings, among them Fett, BdO, SemiboldIt and BoldIta, and
  // heavier or half-bold names count as bold. A style behind a comma outweighs one in the name, so
  // MyriadPro-Light,Bold is bold.
  for (const auto& [missing, found] : {std::pair{"Arial-Black", "NimbusSans-Bold"},
                                       {"HelveticaNeue-BoldItalic", "NimbusSans-BoldItalic"},
                                       {"ArialNarrow-Bold", "NimbusSansNarrow-Bold"},
                                       {"Times New Roman,Bold", "NimbusRoman-Bold"},
                                       {"Missing", "NimbusRoman-Regular"},
                                       {"Missing-SemiboldIt", "NimbusRoman-BoldItalic"},
                                       {"MyriadPro-Light,Bold", "NimbusSans-Bold"},
                                       {"Arial Fett", "NimbusSans-Bold"},
                                       {"DINPro-BoldIta", "NimbusSans-BoldItalic"},
                                       {"HelveticaNeueLTStd-BdO", "NimbusSans-BoldItalic"},
                                       {"NimbusSans-Regular,Bold", "NimbusSans-Bold"},
                                       {"Missing,Italic", "NimbusRoman-Italic"}}) {
    EXPECT_EQ(shownIn(KJFindOrFauxFont(context, missing, nullptr, nullptr, nullptr)), found)
        << missing;
  }
  // The name Fitted tells nothing, so here the flags alone choose both the family and the style.
  EXPECT_EQ(shownIn(Faux("Fitted", KJFauxBold)), "NimbusSans-Bold");
  EXPECT_EQ(shownIn(Faux("Fitted", KJFauxSerif | KJFauxItalic)), "NimbusRoman-Italic");

  KJFontDict* gone = Find("NimbusSans-BoldItalic");
  remove(Fonts() / "NimbusSans-BoldItalic.otf");
  Rescan();
  // The bold italic of the other family is still installed. Yet the handle stays within its own
  // family and keeps its weight, and gives up only the slant.
  EXPECT_EQ(shownIn(gone), "NimbusSans-Bold");
}

TEST_F(Substitutes, OneFamilyServesAllStylesOfAMissingOne) {
  const Path folder = nimbusSans.parent_path();
  for (const auto& file : std::filesystem::directory_iterator(folder))
    if (file.path().extension() == ".otf") Install(file);
  StartWith({DejaVu("Sans"), DejaVu("Sans-Bold"), DejaVu("Serif"), DejaVu("SerifCondensed"),
             DejaVu("SansMono")});
  constexpr std::string_view kStyles[] = {"", "-Bold", "-Italic", "-BoldItalic"};
  for (const auto& [missing, family] : {std::pair{"Calibri", "Nimbus Sans"},
                                        {"Aptos", "Nimbus Sans"},
                                        {"Cambria", "Nimbus Roman"},
                                        {"ArialNarrow", "Nimbus Sans Narrow"},
                                        {"BookmanOldStyle", "URW Bookman"},
                                        {"Futura", "URW Gothic"},
                                        {"Garamond", "P052"},
                                        {"GaramondCondensed", "P052"},
                                        {"SampleSerifCondensed", "Nimbus Roman"},
                                        {"Impact", "Nimbus Sans Narrow"},
                                        {"Consolas", "Nimbus Mono PS"}}) {
    for (std::string_view style : kStyles) {
      // The string literal makes this a comparison of text. Two plain C strings would be compared
      // by their addresses.
      if (missing == "Consolas"s && style != "-BoldItalic") continue;  // DejaVu has that alone
      const std::string name = missing + std::string(style);
      KJFontDict* font = KJFindOrFauxFont(context, name.c_str(), nullptr, nullptr, nullptr);
      // The family name is compared and not the font's own, since the test asks only that all four
      // styles come from one family, whichever faces it has.
      EXPECT_EQ(NameOf(KJGetShadowFont(font), "familyname"), family) << name;
    }
  }
}

// Few East Asian fonts have a slanted face, and their text does without. But the Greek and Cyrillic
// letters of such a font are no reason to leave other text upright.
TEST_F(Substitutes, OnlyEastAsianTextDoesWithoutItalics) {
  UseOwnInstalledFonts();
  Install("/usr/share/fonts/truetype/wqy/wqy-microhei.ttc");
  Install(DejaVu("Sans-Oblique"));
  ASSERT_TRUE(Start(0));
  for (const auto& [script, found] : {std::pair{KJScriptCyrillic, "DejaVuSans-Oblique"},
                                      {KJScriptSimplifiedChinese, "WenQuanYiMicroHei"}}) {
    param.script = script;
    EXPECT_EQ(NameOf(Search("Missing", {kjFindScriptDefault})), "WenQuanYiMicroHei");
    EXPECT_EQ(NameOf(Search("Missing,Italic", {kjFindScriptDefault})), found);
  }
}

TEST_F(Substitutes, AnyFontForLatinTextIsAnEastAsianOneOnlyWhereThereIsNoOther) {
  UseOwnInstalledFonts();
  Install("/usr/share/fonts/truetype/wqy/wqy-microhei.ttc");
  for (const char* found : {"WenQuanYiMicroHei", "DejaVuSans-Oblique"}) {
    ASSERT_TRUE(Start(0));
    EXPECT_EQ(NameOf(Search("Missing", {kjFindAnyFont})), found);
    Stop();
    // The second font is added at the end of the turn, so the first turn sees the East Asian font
    // alone and the second sees both. The names in the list above follow that order.
    Install(DejaVu("Sans-Oblique"));
  }
}

TEST_F(Substitutes, ABoldFaceServesBoldItalicTextWhereNoneIsSlanted) {
  UseOwnInstalledFonts();
  Install("/usr/share/fonts/truetype/wqy/wqy-microhei.ttc");
  Install(DejaVu("Sans-Bold"));
  ASSERT_TRUE(Start(0));
  param.script = KJScriptCyrillic;
  EXPECT_EQ(NameOf(Search("Missing,BoldItalic", {kjFindScriptDefault})), "DejaVuSans-Bold");
}

// Tried with names for which different steps find the stand-in.
TEST_F(Substitutes, AStandInHasTheWidthsThatTheHostKnows) {
  StartWith({nimbusSans, nimbusSans.parent_path() / "NimbusRoman-Italic.otf", DejaVu("Serif")});
  widths['H'] = 555;
  param.fauxInfo = &info;
  for (const char* name : {"Calibri", "Times-Italic", "Unknown", "Unknown-Italic"}) {
    KJFontDict* font = KJFindOrFauxFont(context, name, nullptr, &param, &result);
    EXPECT_NEAR(ShapeOf(font, 'H').advance, 555, 0.1) << name;
    // Each of these names reaches its font by another step, but with widths given the result must
    // be a fitted copy every time and not the plain font.
    EXPECT_EQ(result.relation, kjFontFaux) << name;
  }
  // The host doesn't know the angle, so the italic font keeps its own.
  KJFontDict* italic = Search("Times-Italic", {kjFindPanose});
  const Shape own = ShapeOf(Find("NimbusRoman-Italic"), 'I'), fitted = ShapeOf(italic, 'I');
  EXPECT_NEAR(fitted.right - fitted.left, own.right - own.left, 1);
  EXPECT_EQ(NameOf(Search("Sample", {kjCopyScriptDefault})), "Sample");
}

// Documents embed few of a font's letters.
TEST_F(Substitutes, AnEmbeddedFontStandsInOnlyWhereNothingIsInstalled) {
  MemoryStream subset(machine.Read(nimbusSans));
  ASSERT_TRUE(Start());
  KJFontDict* embedded = KJNewFont(context, &subset, 0);
  ASSERT_TRUE(embedded);
  const char* const names[] = {"Helvetica", "Missing", "ABCDEF+NimbusSans-Regular", "Missing,Bold"};
  const auto shownIn = [&](KJFontDict* font) {
    KJFontDict* shadow = KJGetShadowFont(font);
    return shadow ? shadow : font;
  };
  for (const char* name : names)
    EXPECT_EQ(shownIn(KJFindOrFauxFont(context, name, nullptr, nullptr, nullptr)), embedded)
        << name;

  Install(DejaVu("Serif"));
  ASSERT_TRUE(AddFolder(Fonts()));
  KJFontDict* whole = Find("DejaVuSerif");
  // The names that were shown in the embedded font a moment ago now move to the installed one,
  // even that of a subset of the very font that is embedded. Only the exact name, without a tag,
  // still finds the embedded font.
  for (const char* name : names)
    EXPECT_EQ(shownIn(KJFindOrFauxFont(context, name, nullptr, nullptr, nullptr)), whole) << name;
  EXPECT_FALSE(Faux("Fitted", 0)) << "there is no other font without serifs";
  EXPECT_EQ(KJFindOrFauxFont(context, "NimbusSans-Regular", nullptr, nullptr, nullptr), embedded);
}

TEST_F(Substitutes, WidthsCountAlsoAfterASearchWithoutThem) {
  StartWith({nimbusSans});
  KJFontDict* plain = KJFindOrFauxFont(context, "Calibri", nullptr, nullptr, nullptr);
  const auto own = ShapeOf(plain, 'H').advance;
  widths['H'] = 555;
  param.fauxInfo = &info;
  KJFontDict* font = KJFindOrFauxFont(context, "Calibri", nullptr, &param, nullptr);
  EXPECT_NEAR(ShapeOf(font, 'H').advance, 555, 0.1);
  // The search with widths made a second font of the same name and left the first as it was. A
  // third search with the same widths must find that second font again and not add one each time.
  EXPECT_EQ(ShapeOf(plain, 'H').advance, own) << "text in it may have been drawn";
  EXPECT_EQ(KJFindOrFauxFont(context, "Calibri", nullptr, &param, nullptr), font);
}

TEST_F(Substitutes, OtherAlphabetsKeepTheKindOfDesign) {
  StartWith({DejaVu("Sans"), DejaVu("Serif"), DejaVu("SansMono"), "typewriter.ttf"});
  const auto shownIn = [&](const char* missing, int32_t script) {
    param.script = script;
    KJFontDict* font = KJFindOrFauxFont(context, missing, nullptr, &param, nullptr);
    KJFontDict* shadow = KJGetShadowFont(font);
    return NameOf(shadow ? shadow : font);
  };
  // The typewriter font alone has all letters of Urdu and Pashto, and gaps would be worse.
  for (const char* missing : {"ArialMT", "Tahoma", "Calibri", "CourierNewPSMT", "Unheard Of"})
    EXPECT_EQ(shownIn(missing, KJScriptExtendedArabic), "TestTypewriter") << missing;
  for (const char* missing : {"ArialMT", "Tahoma", "Calibri"})
    EXPECT_EQ(shownIn(missing, KJScriptArabic), "DejaVuSans") << missing;

  // Nothing but the host's flags tells the kind.
  param.fauxInfo = &info;
  for (int32_t script : {KJScriptEastEuropeanRoman, KJScriptGreek, KJScriptCyrillic}) {
    info.flags = 0;
    EXPECT_EQ(shownIn("Lost", script), "DejaVuSans") << script;
    info.flags = KJFauxSerif;
    EXPECT_EQ(shownIn("Lost Too", script), "DejaVuSerif") << script;
  }
}

TEST_F(Substitutes, ADesignNumberThatTellsNothingIsPassedOver) {
  StartWith({DejaVu("Serif"), DejaVu("SansMono")});
  // Only the first number is given and the other nine are zero, which means any in PANOSE. Such a
  // request would fit nearly every text font, so the search must go on to the default for the
  // script.
  const std::array<uint8_t, 10> nothing = {2};
  const KJPanoseRequest request = {nothing.data(), 0};
  param.panoseRequest = &request;
  KJFontDict* font = KJFindOrFauxFont(context, "Web", nullptr, &param, nullptr);
  EXPECT_EQ(NameOf(font), "DejaVuSerif");
  // The request is local to the test while param is a member of the fixture, so the pointer is
  // taken back before the request ends.
  param.panoseRequest = nullptr;
}

TEST_F(Substitutes, WhatANameTellsGoesBeforeDesignNumbers) {
  StartWith({nimbusSans, DejaVu("Sans")});
  const auto panose = ValueOf<std::array<uint8_t, 10>>(Find("DejaVuSans"), "PANOSE").value();
  const KJPanoseRequest request = {panose.data(), 0};
  param.panoseRequest = &request;
  // The request is exactly that of DejaVuSans with a threshold of 0, so by numbers alone that font
  // would win each time. These names tell enough to overrule it, and the two names in the next
  // loop don't.
  for (const char* name : {"ArialMT", "Calibri", "SampleSans"})
    EXPECT_EQ(NameOf(KJGetShadowFont(Search(name, {kjFindPanose}))), "NimbusSans-Regular") << name;
  for (const char* name : {"Tahoma", "Sample"})
    EXPECT_EQ(NameOf(KJGetShadowFont(Search(name, {kjFindPanose}))), "DejaVuSans") << name;
  param.panoseRequest = nullptr;
}

TEST_F(Substitutes, TheWordsOfANameTellDesignAndScript) {
  const Path folder = nimbusSans.parent_path();
  StartWith({folder / "NimbusRoman-Regular.otf", nimbusSans, folder / "Z003-MediumItalic.otf",
             folder / "NimbusSansNarrow-Bold.otf", DejaVu("Sans"), DejaVu("SansMono")});
  // Only whole words of a name count. Monotony begins with Mono and Georgiana with Georgia, but
  // neither is taken for such a design, and both get the ordinary serif font.
  for (const auto& [missing, found] : {std::pair{"SampleSans-Regular", "NimbusSans-Regular"},
                                       {"Sample Gothic", "NimbusSans-Regular"},
                                       {"Avenir-Book", "NimbusSans-Regular"},
                                       {"SampleSansMono", "DejaVuSansMono"},
                                       {"SampleScriptMT", "Z003-MediumItalic"},
                                       {"RobotoMono-Regular", "DejaVuSansMono"},
                                       {"Impact", "NimbusSansNarrow-Bold"},
                                       {"Georgiana", "NimbusRoman-Regular"},
                                       {"Monotony", "NimbusRoman-Regular"},
                                       {"DejaVuSans-Book", "DejaVuSans"},
                                       {"DejaVu Sans Mono", "DejaVuSansMono"},
                                       {"SampleHebrew-Regular", "DejaVuSans"},
                                       {"AngsanaNew", "NimbusRoman-Regular"}}) {
    KJFontDict* font = KJFindOrFauxFont(context, missing, nullptr, nullptr, nullptr);
    KJFontDict* shadow = KJGetShadowFont(font);
    EXPECT_EQ(NameOf(shadow ? shadow : font), found) << missing;
  }
}

TEST_F(Substitutes, APlainStandInBecomesBoldWhenABoldFaceComes) {
  const Path folder = nimbusSans.parent_path();
  StartWith({nimbusSans});
  KJFontDict* bold = KJFindOrFauxFont(context, "Helvetica-Bold", nullptr, nullptr, nullptr);
  KJFontDict* plain = KJFindOrFauxFont(context, "Helvetica", nullptr, nullptr, nullptr);
  // The handle shows a regular face for now but still knows that bold was asked for. That is why
  // it changes when the bold face comes, while the handle for plain Helvetica stays where it is.
  ASSERT_EQ(NameOf(KJGetShadowFont(bold)), "NimbusSans-Regular");
  Install(folder / "NimbusSans-Bold.otf");
  Rescan();
  EXPECT_EQ(ShapeOf(bold, 'a').advance, ShapeOf(Find("NimbusSans-Bold"), 'a').advance);
  EXPECT_EQ(NameOf(KJGetShadowFont(plain)), "NimbusSans-Regular");
}

TEST_F(Substitutes, ASubsetIsShownInTheWholeFont) {
  StartWith({DejaVu("Sans"), DejaVu("Sans-Bold")});
  Install("cid.otf", "../more/cid.otf");
  ASSERT_TRUE(AddFolder(Fonts() / "../more"));
  for (const auto& [name, found] : {std::pair{"ABCDEF+DejaVuSans-Bold", "DejaVuSans-Bold"},
                                    {"BAAAAA+ABCDEF+DejaVuSans-Bold", "DejaVuSans-Bold"},
                                    {"ABCDEF+TestCID", "TestCID"},
                                    {"Common+DejaVuSans-Bold", "Common+DejaVuSans-Bold"}}) {
    EXPECT_EQ(NameOf(KJFindOrFauxFont(context, name, nullptr, nullptr, &result)), found);
    // Only the last name has an o in second place. Common has six letters before the plus sign,
    // but not all of them capitals, so it is no subset tag, and the name is kept whole instead of
    // being cut to that of an installed font.
    EXPECT_EQ(result.step == kjFindAliasedName, name[1] != 'o') << name;
  }

  // The stand-in of a subset is found again under the subset's name, and changes to the whole font
  // when that comes.
  KJFontDict* subset = Search("ABCDEF+DejaVuSansMono", {kjFindAliasedName, kjCopyAnyFont});
  EXPECT_EQ(NameOf(subset), "ABCDEF+DejaVuSansMono");
  EXPECT_EQ(Search("ABCDEF+DejaVuSansMono", {kjFindAliasedName}), subset);
  Install(DejaVu("SansMono"));
  Rescan();
  EXPECT_EQ(ShapeOf(subset, 'i').advance, ShapeOf(Find("DejaVuSansMono"), 'i').advance);
  EXPECT_EQ(KJGetShadowFont(subset), Find("DejaVuSansMono"));
}

TEST_F(Substitutes, FauxGlyphsAreNarrowedCentredAndSlanted) {
  StartWith({DejaVu("Sans")});
  KJFontDict* base = Find("DejaVuSans");
  const Shape h = ShapeOf(base, 'H'), i = ShapeOf(base, 'I');
  widths['H'] = 400;
  widths['I'] = 600;
  KJFontDict* font = Faux("Fitted", KJFauxSerif);
  EXPECT_FALSE(font) << "there is no serif font";
  font = Faux("Fitted", KJFauxBold);
  ASSERT_EQ(KJGetShadowFont(font), base);
  EXPECT_EQ(result.relation, kjFontFaux);
  EXPECT_NEAR(ShapeOf(font, 'H').advance, 400, 0.1);
  // A letter that is too wide is narrowed as a whole, so its right edge moves by the same factor
  // as its advance.
  EXPECT_NEAR(ShapeOf(font, 'H').right, h.right * 400 / h.advance, 1);
  // A letter that is too narrow is not stretched. The room that is left over is shared between
  // both sides, so the left edge moves by half of it.
  EXPECT_NEAR(ShapeOf(font, 'I').left, i.left + (600 - i.advance) / 2, 1);
  EXPECT_NEAR(ShapeOf(font, 'K').advance, ShapeOf(base, 'K').advance, 0.1);

  widths['H'] = widths['K'] = 500;
  // Added widths fill gaps only. H was already known and stays at 400, while K, which had the base
  // font's width until now, takes 500. A font that isn't a faux one refuses widths altogether.
  ASSERT_TRUE(KJRomanFauxFontAddWidths(font, widths.data(), widths.size(), nullptr));
  EXPECT_NEAR(ShapeOf(font, 'H').advance, 400, 0.1);
  EXPECT_NEAR(ShapeOf(font, 'K').advance, 500, 0.1);
  EXPECT_FALSE(KJRomanFauxFontAddWidths(base, widths.data(), widths.size(), nullptr));

  widths = {};
  info.italicAngle = -45;
  font = Faux("Slanted", 0);
  EXPECT_EQ(ValueOf(font, "italicangle"), -45);
  // At 45 degrees a point moves sideways by as much as it lies above the baseline. The top is
  // negative, so taking it away moves the right edge outwards by the full height.
  EXPECT_NEAR(ShapeOf(font, 'I').right, i.right - i.top, 1);
}

TEST_F(Substitutes, LowercaseShrinksOrBecomesCapitals) {
  StartWith({DejaVu("Sans"), nimbusSans});
  info.xHeight = 400;
  widths['H'] = 900;
  for (const char* name : {"NimbusSans-Regular", "DejaVuSans"}) {
    SCOPED_TRACE(name);
    KJFontDict* font = Faux("Plain", 0);
    ASSERT_EQ(NameOf(KJGetShadowFont(font)), name);
    EXPECT_NEAR(ShapeOf(font, 'x').top, -400, 1);
    EXPECT_NEAR(ShapeOf(Faux("Small", KJFauxSmallCapitals), 'h').top, -400, 1);
    // In a font of capitals the h is drawn as an H and also takes the width known for H. In small
    // capitals it is an H as well, but only as high as the lowercase letters.
    const Shape capital = ShapeOf(Faux("Capitals", KJFauxAllCapitals), 'h');
    EXPECT_NEAR(capital.advance, 900, 0.1);
    EXPECT_EQ(capital.right, ShapeOf(font, 'H').right);
    // Both fonts suit the request, and the search takes them in the order of the list. Deleting
    // the first brings the second into use, so the same checks run on either kind of font.
    KJDeleteFont(context, Find(name));
  }
}

// The letters are given by their codes in Windows-1252.
TEST_F(Substitutes, LettersWithAccentsAreFittedAsThoseWithout) {
  constexpr uint8_t kSmallCCedilla = 0xE7, kSmallEAcute = 0xE9, kEAcute = 0xC9, kSharpS = 0xDF,
                    kMicroSign = 0xB5;
  StartWith({DejaVu("Sans"), nimbusSans});
  info.xHeight = 400;
  widths['b'] = 650;
  for (const char* name : {"NimbusSans-Regular", "DejaVuSans"}) {
    SCOPED_TRACE(name);
    KJFontDict *font = Faux("Plain", 0), *base = KJGetShadowFont(font);
    ASSERT_EQ(NameOf(base), name);
    // How much the lowercase shrinks is measured on the x, and the accented letters have to follow
    // that same factor. In DejaVu Sans, whose x is 547 high, it is 400 / 547, about 0.73.
    const double scale = ShapeOf(font, 'x').top / ShapeOf(base, 'x').top;
    EXPECT_LT(scale, 0.8);
    for (const uint8_t code : {kSmallCCedilla, kSmallEAcute, kSharpS})
      EXPECT_NEAR(ShapeOf(font, code).top, scale * ShapeOf(base, code).top, 1) << +code;
    EXPECT_EQ(ShapeOf(font, kEAcute).top, ShapeOf(base, kEAcute).top);
    KJFontDict* capitals = Faux("Capitals", KJFauxAllCapitals);
    EXPECT_EQ(ShapeOf(capitals, kSmallEAcute).right, ShapeOf(capitals, kEAcute).right);
    EXPECT_NEAR(ShapeOf(capitals, 'b').advance, 650, 0.1) << "no width is known for B";
    for (KJFontDict* each : {capitals, Faux("SmallCapitals", KJFauxSmallCapitals)})
      EXPECT_EQ(ShapeOf(each, kMicroSign).top, ShapeOf(base, kMicroSign).top);
    KJDeleteFont(context, base);
  }
}

// An implausible x-height is ignored, and the base font's is used.
TEST_F(Substitutes, AnXHeightThatNoFontHasCountsAsUnknown) {
  StartWith({nimbusSans});
  const double own = ShapeOf(Find("NimbusSans-Regular"), 'x').top;
  for (const auto& [told, drawn] : {std::pair{0, own}, {250, own}, {-546, own}, {400, -400.0}}) {
    info.xHeight = told;
    EXPECT_NEAR(ShapeOf(Faux("Fitted", 0), 'x').top, drawn, 1) << told;
  }
}

TEST_F(Substitutes, AccentsWithoutAnAdvanceAreNotSqueezed) {
  StartWith({DejaVu("Sans")});
  KJEncoding* vietnamese = KJNewEncoding();
  KJSetTrueTypeEncodingCodePage(vietnamese, 1258);
  info.encoding = vietnamese;
  // Every code gets the width of a typewriter letter, including the codes that the Vietnamese code
  // page has for combining accents. Those have no advance, so fitting them to 600 would spoil
  // them.
  widths.fill(600);
  KJFontDict* font = Faux("Typewriter", 0);
  const auto accent = GlyphsOfText(font, "\u0301").at(0);
  const auto widthOf = [&](KJFontDict* of) {
    KJFontInst* instance = KJCreateFontInstance(of, nullptr, nullptr, nullptr, 0);
    KJFixed box[4] = {};
    // The glyph number was found in the faux font and is used for the base font too, which works
    // only as long as both number their glyphs alike.
    KJGet1GlyphMetrics(instance, accent.glyph, nullptr, nullptr, box, nullptr, nullptr);
    KJDeleteFontInstance(instance);
    return box[2] - box[0];
  };
  // Without this check, two empty boxes would count as equal and the next line would prove
  // nothing.
  EXPECT_GT(widthOf(font), 0);
  EXPECT_EQ(widthOf(font), widthOf(Find("DejaVuSans")));
  KJDeleteEncoding(vietnamese);
}

TEST_F(Substitutes, MastersAreBlendedForStemAndWidth) {
  StartWith({"sans_masters.pfb"});
  widths['A'] = 800;     // half way along the width axis
  info.stemWidth = 125;  // and there half way along the weight axis
  KJFontDict* font = Faux("Blended", KJFauxUseMasters);
  const Shape a = ShapeOf(font, 'A');
  EXPECT_NEAR(a.advance, 800, 0.1);
  EXPECT_NEAR(a.left, 100, 1);
  EXPECT_NEAR(a.right, 650, 1);
  // The blend is fixed once made, so to the outside it is an ordinary font without axes.
  EXPECT_EQ(ValueOf(font, "numdesignaxes"), 0);
}

TEST_F(Substitutes, AWholeFauxFontFollowsItsMastersToThePrinter) {
  StartWith({"sans_masters.pfb"});
  widths['A'] = 800;
  info.stemWidth = 125;
  struct Job : KJStream {
    std::string text;
  } job;
  // The stream comes first in Job, so the callback can turn the pointer it receives back into the
  // whole job. The lambda captures nothing, as it has to become a plain function pointer. It
  // leaves the count as it is, having taken all the bytes.
  job.proc = [](KJStream* self, int32_t, void* bytes, size_t* count) {
    static_cast<Job*>(self)->text.append(static_cast<const char*>(bytes), *count);
  };
  const KJPSDownloadOptions options = {true, KJPSFormatAny, {}, 2, 0};
  const KJPSDeviceSettings device = {false, 0, 0, 2};
  ASSERT_TRUE(KJStreamPSFont(Faux("Blended", 0), &options, &device, &job));
  // The faux font refers to its masters, so the printer needs them first. If they were not sent at
  // all, the left side would be the largest possible value and the comparison would fail.
  EXPECT_LT(job.text.find("/FontName /QuennelSansMM"), job.text.find("%%BeginFont: Blended"));
  EXPECT_NE(job.text.find("/W 0.5 def\nW 0.5 800/A X\n"), std::string::npos);
}

TEST_F(Substitutes, StylesAreSynthesised) {
  StartWith({DejaVu("Sans"), "cid.otf"});
  KJFontDict* base = Find("DejaVuSans");
  const Shape plain = ShapeOf(base, 'I');
  const KJStyleRequest italic = {.bold = false, .italic = true};
  param.baseName = "DejaVuSans";
  param.style = &italic;
  EXPECT_GT(ShapeOf(Search("Heavy", {kjSyntheticBold}), 'I').advance, plain.advance + 10);
  KJFontDict* leaning = Search("Leaning", {kjSyntheticStyle});
  EXPECT_EQ(ValueOf(leaning, "italicangle"), -10);
  EXPECT_EQ(result.step, kjSyntheticStyle);
  // The foot of the I stays, and its top moves by a sixth of the height.
  EXPECT_NEAR(ShapeOf(leaning, 'I').right, plain.right - plain.top * 0.176, 1);

  // A family of the system's that has a regular face only.
  const KJLogFont face = {0, 0, 0, 0, 400, 0, 0, 0, 0, 0, 0, 0, 0, "Family"};
  // This makes the font the regular face of a family called Family, so the search below finds the
  // family but no italic face in it. The italic is then made up, and the step reported is the one
  // for faux fonts.
  ASSERT_TRUE(KJDefKeyVal(base, "winlogfont", &face));
  KJFontDict* linked = Search("Family", {kjFindStyleLinked});
  EXPECT_EQ(NameOf(linked), "Family,Italic");
  EXPECT_EQ(result.step, kjFauxRoman);
  // The values that the faux font was made with can be read back from it. They come from measuring
  // the regular face, since the host gave none here.
  const auto analysis = ValueOf<std::array<int32_t, 5>>(linked, "fauxinfo").value();
  EXPECT_EQ(analysis[0], 0) << "flags";
  EXPECT_EQ(analysis[3], 547) << "x-height";
  EXPECT_EQ(analysis[4], -12) << "angle";

  param.script = KJScriptJapanese;
  KJFontDict* japanese = Search("", {kjFindAnyFont});
  param.baseName = ValueOf<const char*>(japanese, "fontname").value();
  EXPECT_EQ(KJGetShadowFont(Search("LeaningCID", {kjSyntheticStyle})), japanese);
}

TEST_F(Substitutes, AJapaneseFauxFontIsOnlySlantedOnAnyBase) {
  Install("cid.otf");
  Install("cid_type1.ps");
  ASSERT_TRUE(Start(kCMapsOnly) && AddFolder(Fonts()));
  const KJStyleRequest italic = {.bold = false, .italic = true};
  param.script = KJScriptJapanese;
  param.style = &italic;
  param.baseName = "TestCID";
  KJFontDict* font = Search("Leaning", {kjSyntheticStyle});
  for (const char* base : {"TestCID", "TestCIDType1"}) {
    ASSERT_EQ(NameOf(KJGetShadowFont(font)), base);
    KJGlyphEntry glyph = GlyphsOfText(font, "V").at(0);
    KJFixedPoint end = {}, start = {};
    KJGetGlyphLocations(font, &glyph, 1, nullptr, nullptr, &end, false);
    // The advance of the V is still its own, for a Japanese font is only slanted and not fitted.
    EXPECT_NEAR(FromFixed(end.x), 0.65, 0.001);
    KJOutlineIter* outline = KJCreateOutlineIter(font, nullptr, nullptr, &glyph, 1, 0);
    // The first segment only announces the glyph, and the second brings the pen to its start. Both
    // write to the same variable, so the point of the move remains after the loop.
    for (int32_t segment : {KJSegmentGlyphStart, KJSegmentMove}) {
      EXPECT_EQ(
          KJNextOutlineSegment(outline, &start.x, &start.y, nullptr, nullptr, nullptr, nullptr),
          segment);
    }
    KJDeleteOutlineIter(outline);
    EXPECT_NEAR(FromFixed(start.x), 0.7 * 0.1763, 0.001);  // (0, 0.7), leaning by ten degrees
    // With its base deleted, the same handle goes over to the other Japanese font, which the next
    // turn checks in the same way.
    KJDeleteFont(context, Find(base));
  }
}

TEST_F(Substitutes, AHandleOutlivesItsFileAndGetsItBack) {
  StartWith({DejaVu("Serif"), DejaVu("SansMono")});
  KJFontDict* font = Find("DejaVuSansMono");
  const double own = ShapeOf(font, 'i').advance;

  remove(Fonts() / "DejaVuSansMono.ttf");
  Rescan();
  EXPECT_EQ(KJGetFindOrFauxFontStatus(font), kjFontGone);
  EXPECT_EQ(ShapeOf(font, 'i').advance, ShapeOf(Find("DejaVuSerif"), 'i').advance);
  EXPECT_EQ(KJGetFindOrFauxFontStatus(font), kjFontSubstitute);
  EXPECT_EQ(NameOf(font), "DejaVuSansMono");
  EXPECT_EQ(NameOf(font, "familyname"), "DejaVu Sans Mono");

  remove(Fonts() / "DejaVuSerif.ttf");
  Rescan();
  EXPECT_EQ(ShapeOf(font, 'i').advance, 0) << "no font is left";

  Install(DejaVu("SansMono"));
  Rescan();
  EXPECT_EQ(KJGetFindOrFauxFontStatus(font), kjFontGenuine);
  EXPECT_FALSE(KJGetShadowFont(font));
  EXPECT_EQ(ShapeOf(font, 'i').advance, own);
}

TEST_F(Substitutes, AFauxFontKeepsItsWidthsOnAnotherBaseUntilTheRealOneComes) {
  StartWith({nimbusSans, DejaVu("Sans"), DejaVu("Serif")});
  widths['H'] = 400;
  KJFontDict* font = Faux("DejaVuSansMono", 0);
  // The host's array is cleared to show that the faux font has a copy of the widths. It needs them
  // each time it is fitted to another base.
  widths['H'] = 0;

  remove(Fonts() / nimbusSans.filename());
  Rescan();
  EXPECT_EQ(KJGetShadowFont(font), Find("DejaVuSans"));
  // The first change of base came from a file that vanished, and this one comes from deleting the
  // font itself. The width of 400 has to survive both.
  KJDeleteFont(context, Find("DejaVuSans"));
  EXPECT_EQ(KJGetShadowFont(font), Find("DejaVuSerif"));
  EXPECT_NEAR(ShapeOf(font, 'H').advance, 400, 0.1);

  ASSERT_TRUE(AddFolder(Install(DejaVu("SansMono"), "../more/mono.ttf").parent_path()));
  EXPECT_EQ(KJGetFindOrFauxFontStatus(font), kjFontGenuine);
  // Once the real font is there, the widths known for the faux one no longer apply, and the handle
  // has the font's own 602 and not 400.
  EXPECT_NEAR(ShapeOf(font, 'H').advance, 602, 0.1);

  Faux("Last", 0);
  KJDeleteFontContext(context);
}

TEST_F(Substitutes, KnownWidthsHoldAlsoOnAFontForEastAsianText) {
  StartWith({nimbusSans, "cid.otf"});
  widths['A'] = 400;
  param.fauxInfo = &info;
  const auto search = [&](const char* name) {
    // An earlier search may have left a definite script here, and the next one would then look for
    // that only.
    param.script = KJScriptAny;
    return KJFindOrFauxFont(context, name, nullptr, &param, nullptr);
  };
  KJFontDict* held = search("Missing");
  const int16_t added = 300;
  // The array reaches just as far as V, whose code is 86, so it has 87 entries. All of them are
  // 300, but A keeps the 400 it already had.
  ASSERT_TRUE(KJRomanFauxFontAddWidths(held, std::vector<int16_t>('V' + 1, added).data(), 'V' + 1,
                                       nullptr));
  remove(Fonts() / nimbusSans.filename());
  Rescan();
  for (KJFontDict* font : {held, search("Other")}) {
    EXPECT_EQ(KJGetShadowFont(font), Find("TestCID"));
    EXPECT_NEAR(ShapeOf(font, 'A').advance, 400, 0.1) << NameOf(font);
  }
  EXPECT_NEAR(ShapeOf(held, 'V').advance, added, 0.1);
  EXPECT_EQ(search("Missing"), held);
}

TEST_F(Substitutes, EachTakesWhatItsNameFindsWhenTheirCommonFontGoes) {
  StartWith({nimbusSans});
  std::vector<std::pair<KJFontDict*, const char*>> held = {
      {Find("NimbusSans-Regular"), "DejaVuSans"}};
  // All these names share one font at first, as it is the only one. Each handle must remember what
  // was asked for, so that they part again when better matches come and the common font goes.
  for (const auto& [name, later] : {std::pair{"Courier New", "DejaVuSansMono"},
                                    {"Times New Roman", "DejaVuSerif"},
                                    {"Arial", "DejaVuSans"},
                                    {"Arial,Bold", "DejaVuSans-Bold"}})
    held.emplace_back(Search(name, {kjCopyAnyFont}), later);
  for (const char* style : {"Sans", "Sans-Bold", "SansMono", "Serif"}) Install(DejaVu(style));
  remove(Fonts() / nimbusSans.filename());
  Rescan();
  for (const auto& [font, later] : held)
    EXPECT_EQ(NameOf(KJGetShadowFont(font)), later) << NameOf(font);
}

TEST_F(Substitutes, TextWhoseFontCameAndWentKeepsItsLetters) {
  StartWith({nimbusSans.parent_path() / "NimbusMonoPS-Regular.otf", DejaVu("Sans")});
  param.script = KJScriptArabic;
  KJFontDict* font = KJFindOrFauxFont(context, "TestTypewriter", nullptr, &param, nullptr);
  // The second turn shows that nothing is lost by the first. After the font has come and gone, the
  // handle must still know that its text is Arabic, and not fall to the other font, which is
  // closer in design.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(KJGetShadowFont(font), Find("DejaVuSans"));
    const Path file = Install("typewriter.ttf");
    Rescan();
    EXPECT_FALSE(KJGetShadowFont(font));
    remove(file);
    Rescan();
  }
  EXPECT_EQ(KJGetShadowFont(font), Find("DejaVuSans"));
}

// Tried with the installed font's name and with that of a missing font, for text in one script and
// in two.
TEST_F(Substitutes, TextKeepsItsLettersWhenTheInstalledFontThatShowedItGoes) {
  constexpr int32_t kLatin = KJScriptRoman, kArabic = KJScriptArabic;
  // The name next is the font that must take over. It depends on every script the handle was asked
  // for and not only on the last: after Arabic and then Latin it is still the font with Arabic
  // letters, while Latin alone goes to the plain sans serif.
  const struct {
    const char* name;
    std::vector<int32_t> scripts;
    const char* next;
  } cases[] = {{"DejaVuSans", {KJScriptAny}, "NimbusSans-Regular"},
               {"DejaVuSans", {kLatin}, "NimbusSans-Regular"},
               {"DejaVuSans", {kArabic}, "DejaVuSansMono"},
               {"DejaVuSans", {kArabic, kLatin}, "DejaVuSansMono"},
               {"Unheard Of", {kArabic}, "DejaVuSansMono"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    StartWith({nimbusSans, DejaVu("Sans"), DejaVu("SansMono")});
    KJFontDict* font = nullptr;
    for (const int32_t script : c.scripts) {
      param.script = script;
      font = Search(c.name, {kjFindAliasedName, kjFindScriptDefault});
      EXPECT_EQ(NameOf(font), "DejaVuSans");
    }
    remove(Fonts() / "DejaVuSans.ttf");
    Rescan();
    EXPECT_EQ(NameOf(KJGetShadowFont(font)), c.next);
    Stop();
  }
}

TEST_F(Substitutes, TextInAnEastAsianFontThatGoesKeepsItsLettersWhateverElseTheFontHasShown) {
  StartWith({"/usr/share/fonts/truetype/wqy/wqy-microhei.ttc",
             "/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc", DejaVu("Sans")});
  KJFontDict* font = nullptr;
  for (const int32_t script : {KJScriptCyrillic, KJScriptEastEuropeanRoman, KJScriptVietnamese}) {
    param.script = script;
    font = Search("WenQuanYiMicroHei", {kjFindAliasedName});
    EXPECT_EQ(NameOf(font), "WenQuanYiMicroHei") << script;
  }
  remove(Fonts() / "wqy-microhei.ttc");
  Rescan();
  // DejaVu Sans would have served all three scripts asked for above. The handle still goes to the
  // other East Asian font, since the lost font may also have shown East Asian text, of which no
  // search has told.
  EXPECT_EQ(NameOf(KJGetShadowFont(font)), "NotoSansCJKsc-Regular");

  // No other font has them for a while.
  const Path noto = Fonts() / "NotoSansCJK-Regular.ttc", away = machine.Folder() / "away";
  rename(noto, away);
  Rescan();
  EXPECT_EQ(NameOf(KJGetShadowFont(font)), "DejaVuSans");
  rename(away, noto);
  Install(nimbusSans);
  remove(Fonts() / "DejaVuSans.ttf");
  Rescan();
  // While it was shown in DejaVu Sans, the handle must not have forgotten what its own font could
  // show. If it had, the newly installed Latin font would do just as well.
  EXPECT_EQ(NameOf(KJGetShadowFont(font)), "NotoSansCJKsc-Regular");
}

TEST_F(Substitutes, UprightTextIsUprightAgainWhenSuchAFaceComes) {
  const Path folder = nimbusSans.parent_path();
  StartWith({folder / "NimbusSans-Italic.otf"});
  KJFontDict* font = Search("Times New Roman", {kjCopyAnyFont});
  Install(folder / "NimbusRoman-Italic.otf");
  Install(folder / "NimbusRoman-Regular.otf");
  Rescan();
  EXPECT_EQ(NameOf(KJGetShadowFont(font)), "NimbusRoman-Regular");
}

TEST_F(Substitutes, AStandInIsKernedAsItsFontAlsoWhenThatIsRenewed) {
  const Path folder = "/usr/share/fonts/type1/urw-base35";
  const auto kern = [](KJFontDict* font) {
    KJFontInst* instance = KJCreateFontInstance(font, nullptr, nullptr, nullptr, 0);
    const uint8_t text[] = "AV";
    const uint32_t glyphs[] = {KJGet1GlyphID(instance, text, 1, nullptr),
                               KJGet1GlyphID(instance, text + 1, 1, nullptr)};
    KJFixed adjustment = 0;
    // Two glyphs have one gap between them, so a single adjustment is returned. It is negative
    // when A and V are drawn closer together.
    KJGet1Kern(instance, glyphs, 2, &adjustment, nullptr);
    KJDeleteFontInstance(instance);
    return adjustment;
  };
  StartWith({folder / "C059-Roman.t1", folder / "C059-Roman.afm"});
  KJFontDict* font = KJFindOrFauxFont(context, "Century Schoolbook", nullptr, nullptr, nullptr);
  ASSERT_EQ(KJGetShadowFont(font), Find("C059-Roman"));
  const KJFixed own = kern(font);
  EXPECT_LT(own, 0);
  remove(Fonts() / "C059-Roman.afm");
  Rescan();
  EXPECT_EQ(kern(font), 0);
  for (const char* file : {"C059-Roman.t1", "C059-Roman.afm"}) Install(folder / file);
  Rescan();
  EXPECT_EQ(kern(font), own);

  // This name has no font yet, so it begins as a copy of the upright one. When its own files come,
  // the handle turns into the font itself and has to take up the kerning of that font.
  font = Search("C059-Italic", {kjCopyAnyFont});
  for (const char* file : {"C059-Italic.t1", "C059-Italic.afm"}) Install(folder / file);
  Rescan();
  ASSERT_FALSE(KJGetShadowFont(font));
  EXPECT_LT(kern(font), 0) << "a stand-in that became the font itself";
}

TEST_F(Substitutes, AnalysisTellsSerifs) {
  StartWith({DejaVu("Serif")});
  const KJLogFont face = {0, 0, 0, 0, 400, 0, 0, 0, 0, 0, 0, 0, 0, "Family"};
  ASSERT_TRUE(KJDefKeyVal(Find("DejaVuSerif"), "winlogfont", &face));
  const KJStyleRequest bold = {.bold = true, .italic = false};
  param.style = &bold;
  KJFontDict* font = Search("Family", {kjFindStyleLinked});
  // The extra parentheses keep the macro from splitting its argument at the comma between the
  // angle brackets.
  EXPECT_EQ((ValueOf<std::array<int32_t, 5>>(font, "fauxinfo").value()[0]), KJFauxSerif);
}

TEST_F(Substitutes, WantOfMemoryHarmsNothing) {
  Install("sans_masters.pfb");
  Install("truetype.ttf");
  widths['A'] = 800;
  // Each turn allows one allocation more than the last, so every allocation in the stretch below
  // fails once. The loop ends on the first turn that has some left over, which means that nothing
  // was refused. If the work needs ten, the turn with ten ends at zero and the one with eleven is
  // the last.
  for (long grants = 0, left = 0; left == 0; ++grants) {
    ASSERT_TRUE(Start() && AddFolder(Fonts()));
    KJFontDict* base = Find("QuennelSansMM");
    memory.grantsLeft = grants;
    KJFontDict* font = Faux("Fitted", 0);
    // The base is deleted while memory is still short, so the move to the other font is put to the
    // test as well as the making of the faux font.
    KJDeleteFont(context, base);
    // The limit is read and lifted in one step, -1 being no limit, so that the checks and the
    // shutdown below have all the memory they need.
    left = std::exchange(memory.grantsLeft, -1);
    if (font) {
      // Want of memory may give no font at all, but a font that is returned must keep its name and
      // have letters with a width.
      EXPECT_GT(ShapeOf(font, 'A').advance, 0) << grants;
      EXPECT_EQ(NameOf(font), "Fitted") << grants;
    }
    Stop();
  }
}

}  // namespace
