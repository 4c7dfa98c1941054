// The font database as a host sees it: folders, cache files, installed fonts, and their changes.
#include <array>
#include <chrono>
#include <fstream>
#include <thread>

#include "glyph_runs.h"
#include "test_font_engine.h"

namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;

// Each test works on the folder Fonts() and on one engine, which it can stop and start again. What
// carries over between two starts is on disk: the fonts themselves and the cache file. Tests
// therefore change either of them while the engine is stopped and compare menus afterwards.
class FontDatabase : public FontEngine {
 protected:
  Path CacheFile() const { return Fonts() / "QuennelFnt06.lst"; }

  // "Family: Member Member; " for each group.
  std::string Menu() const {
    // The walk ends at the first index that has no group, so an empty database gives an empty
    // string. The family name is read from the group's first font. Groups and members stay in the
    // engine's order, on which the expected strings rely.
    std::string menu;
    for (int i = 0; KJFontGroup* group = KJGetIndexedFontGroup(context, "familyname", i); ++i) {
      menu += NameOf(KJGetIndexedFont(context, group, 0), "familyname") + ":";
      for (int k = 0; k < KJGetNumFontsInGroup(context, group); ++k) {
        menu += " " + NameOf(KJGetIndexedFont(context, group, k));
      }
      menu += "; ";
    }
    return menu;
  }

  // Stopping comes first, so that the running engine has written its cache file before the next
  // one reads it. It may be called before any start. "failed" keeps a start that went wrong apart
  // from the empty menu of a folder without fonts.
  std::string MenuAfterRestart() {
    Stop();
    return Start() && AddFolder(Fonts()) ? Menu() : "failed";
  }

  // Changes just the first occurrence. If the text is missing, the assertion leaves this function
  // before anything is written, though the calling test runs on. Writing also makes the cache file
  // younger than a font that went through Age.
  void EditCache(const std::string& from, const std::string& to) const {
    std::string text = machine.Read(CacheFile());
    ASSERT_NE(text.find(from), text.npos);
    machine.Write(CacheFile(), text.replace(text.find(from), from.size(), to));
  }

  // Makes the file older, so that a cache file written by the test itself is younger, however
  // coarse the clock.
  static void Age(const Path& file) { last_write_time(file, last_write_time(file) - 1h); }

  // An entry of the table directory is a tag, a checksum, an offset and a length of four bytes
  // each, so the offset starts 8 bytes after the tag. It is big-endian: 00 00 01 2C gives 300. The
  // cast keeps bytes from 0x80 up from being extended as negative numbers.
  static size_t TableOffset(const std::string& font, const char* table) {
    const size_t offset = font.find(table) + 8;
    size_t value = 0;
    for (size_t i = 0; i < 4; ++i) value = value << 8 | uint8_t(font[offset + i]);
    return value;
  }

  // Asking for the seed also makes the engine look for changes, so some tests call this for its
  // effect and drop the result. The number grows when the set of fonts has changed and otherwise
  // stays as it was.
  int32_t Seed() const { return NoticeChanges(context); }
};

TEST_F(FontDatabase, EveryFormatIsFoundAlikeWithAndWithoutTheCache) {
  for (const auto& file : std::filesystem::directory_iterator(TEST_FONTS_FOLDER)) Install(file);
  // A collection header that claims 0x7FFFFFFF fonts and then ends. The length is passed because
  // the literal contains zero bytes, at the first of which the string would otherwise stop.
  machine.Write(Fonts() / "junk.ttf", std::string("ttcf\0\1\0\0\x7F\xFF\xFF\xFF", 12));
  machine.Write(Fonts() / "empty", "");
  // A line feed in a file name has to survive the cache, which is a text file made of lines.
  Install("type1.pfb", "line\nend.pfb");
  const std::string fresh = MenuAfterRestart();
  for (const char* name :
       {"TestBare", "TestBareCID", "TestCID", "TestCIDType1", "TestHex", "TestMM", "TestMember-One",
        "TestMember-Two", "TestOpenType", "TestTrueType"}) {
    EXPECT_TRUE(ValueOf(Find(name), "numglyphs")) << name;
  }
  // The cache is written by the time Stop returns, so its modification time can be taken here. The
  // same time at the end of the test proves that a run which found nothing new did not write the
  // file again.
  Stop();
  const auto written = last_write_time(CacheFile());

  EXPECT_EQ(MenuAfterRestart(), fresh);
  EXPECT_EQ(ValueOf(Find("TestMM"), "numdesignaxes"), 2);
  EXPECT_EQ(ValueOf(Find("TestCID"), "writingscript"), KJScriptJapanese);
  EXPECT_EQ(ValueOf(Find("TestMember-Two"), "technology"), KJTechnologyType1);
  const auto paths = ValueOf<std::array<const char*, 3>>(Find("TestType1-BoldIt"), "fullpath");
  EXPECT_EQ(paths.value()[1], Fonts() / "type1.pfm");
  Stop();
  EXPECT_EQ(last_write_time(CacheFile()), written);
}

TEST_F(FontDatabase, ARecordCountsOnlyForTheFileAsItWas) {
  const Path file = Install("truetype.ttf");
  // The font must be clearly older than the cache file, or the records would be passed over for
  // that reason alone and the cases below would prove nothing.
  Age(file);
  const std::string real = MenuAfterRestart();
  // The false name "Cached" is a marker. If it shows up in the menu, the record was believed; if
  // the real name does, the font file was read again. Each case adds one more change, which alone
  // must be enough to have the record dropped.
  const auto menuAfter = [&](auto&& change) {
    Stop();
    EditCache("FontName:TestTrueType", "FontName:Cached");
    change();
    return MenuAfterRestart();
  };
  // Puts a digit in front of the length, so that 900 would become 1900.
  EXPECT_EQ(menuAfter([&] { EditCache("FileLength:", "FileLength:1"); }), real);
  EXPECT_EQ(menuAfter([&] { EditCache("1.06", "1.05"); }), real);
  EXPECT_EQ(menuAfter([&] { EditCache("DirectoryHandler", "OtherHandler"); }), real);
  // A cache file just as old as the font is not believed either, since the font may have been
  // written after it within the same tick of the clock.
  EXPECT_EQ(menuAfter([&] { last_write_time(CacheFile(), last_write_time(file)); }), real);
  const auto earlier = last_write_time(file) - std::chrono::hours(1);  // as packages have it
  EXPECT_EQ(menuAfter([&] { last_write_time(file, earlier); }), real);
  // The counterpart to the cases above: with no further change the marker does come through, so it
  // was their changes that made the engine read the font again.
  EXPECT_EQ(menuAfter([] {}), "Test TrueType: Cached; ");
  // The engine is still running here, so the edit lasts only because Stop leaves an unchanged list
  // alone. One word becomes a script and two native names without a value; a font with such a
  // record is not listed.
  EditCache("Roman", "Khmer\nFamilyNameNative:\nFullNameNative:");
  EXPECT_EQ(MenuAfterRestart(), "");
}

TEST_F(FontDatabase, ACacheCutOffInACollectionHidesNoFont) {
  Age(Install("collection.ttc"));
  const std::string real = MenuAfterRestart();
  Stop();
  const std::string text = machine.Read(CacheFile());
  // Keeps the first record whole: "%EndFont" has 8 characters, and two more are left of what
  // follows. The collection's other fonts are then missing from the list, and the engine must not
  // take the one record for all of them.
  machine.Write(CacheFile(), text.substr(0, text.find("%EndFont") + 10));
  EXPECT_EQ(MenuAfterRestart(), real);
}

TEST_F(FontDatabase, ADeletedFolderStaysAway) {
  Install("truetype.ttf");
  ASSERT_TRUE(Start() && AddFolder(Fonts()));
  // The folder goes while the engine still knows it. Both PurgeAll and Stop are occasions to write
  // the cache file, and neither may create the folder again to do so.
  remove_all(Fonts());
  PurgeAll();
  Stop();
  EXPECT_FALSE(exists(Fonts()));
}

TEST_F(FontDatabase, EachContextKeepsItsOwnCMap) {
  // A small CMap with two-byte codes: its range maps 0x0041 to CID 1 and 0x0042 to CID 2. The same
  // text is written to two folders, so that two contexts know a CMap of the same name from
  // different files.
  constexpr char kCMap[] =
      "%!PS-Quennel-3.0 Resource-CMap\n/CIDInit /ProcSet findresource begin 12 dict begin "
      "begincmap\n"
      "/CIDSystemInfo 3 dict dup begin /Registry (Quennel) def /Ordering (Japan1) def end def\n"
      "/CMapName /Shared-H def\n1 begincodespacerange <0000> <ffff> endcodespacerange\n"
      "1 begincidrange <0041> <0042> 1 endcidrange\nendcmap";
  const Path first = Fonts() / "first/Shared-H", second = Fonts() / "second/Shared-H";
  machine.Write(first, kCMap);
  machine.Write(second, kCMap);
  ASSERT_TRUE(Start() && AddFolder(first.parent_path()));
  // The first context is kept aside and the fixture's helpers go on with the new one. The first
  // then loses its file and is deleted itself; after each step the name must still be found in the
  // second.
  KJFontContext* const loser = std::exchange(context, KJCreateFontContext());
  ASSERT_TRUE(AddFolder(second.parent_path()));
  remove(first);
  NoticeChanges(loser);
  EXPECT_TRUE(KJCMapIsAvailable(context, "Shared-H"));
  KJDeleteFontContext(loser);
  EXPECT_TRUE(KJCMapIsAvailable(context, "Shared-H"));
}

TEST_F(FontDatabase, PackageFoldersAndMissingOnesGetNoCache) {
  // Nothing has been installed, so Fonts() does not exist yet. Adding it succeeds all the same,
  // and the end of the test checks that this did not create it.
  ASSERT_TRUE(Start() && AddFolder(kDejaVuFolder) && AddFolder(Fonts()));
  EXPECT_FALSE(KJAddFontsAndConfig(context, 0, 0, nullptr, nullptr));
  KJFontGroup* group = KJGetNamedFontGroup(context, "familyname", "DejaVu Sans Mono", -1);
  EXPECT_EQ(NameOf(KJGetIndexedFont(context, group, 0)), "DejaVuSansMono");
  EXPECT_EQ(KJGetIndexedFont(nullptr, group, 0), nullptr);
  Stop();
  EXPECT_FALSE(exists(Path(kDejaVuFolder) / "QuennelFnt06.lst"));
  EXPECT_FALSE(exists(Fonts()));
}

TEST_F(FontDatabase, ContextsKeepTheirFontsApartAndListEachOnce) {
  Install("truetype.ttf");
  Install("truetype.ttf", "again.ttf");
  Install("opentype.otf", "below/opentype.otf");
  // With a depth of 1 the font in the folder "below" stays out. Adding the folder twice, and
  // having the same font in two files, still gives one entry.
  ASSERT_TRUE(Start() && AddFolder(Fonts(), 1) && AddFolder(Fonts(), 1));
  EXPECT_EQ(Menu(), "Test TrueType: TestTrueType; ");
  EXPECT_EQ(KJFindFont(nullptr, "TestTrueType", KJTechnologyAny), nullptr);

  // The new context starts empty although the first has fonts. The first is deleted after the
  // second has loaded the same files, to show that the second does not depend on it.
  KJFontContext* first = std::exchange(context, KJCreateFontContext());
  EXPECT_EQ(Menu(), "");
  const Path current = std::filesystem::current_path();
  // The working folder belongs to the whole process, so it is put back right after the call. The
  // depth of 2 now reaches "below", which is why the OpenType font appears.
  current_path(Fonts());
  KJAddFontsInCurDirectory(context, 2, 0);
  current_path(current);
  KJDeleteFontContext(first);
  EXPECT_EQ(Menu(), "Test OpenType: TestOpenType; Test TrueType: TestTrueType; ");

  context = KJCreateInternetFontContext();
  AddFolder(Fonts());
  EXPECT_EQ(KJGetContextType(context), KJContextInternet);
  EXPECT_EQ(Menu(), "");
}

TEST_F(FontDatabase, NamesMayCarryACMapOrADesignVector) {
  Install("cid.otf");
  Install("masters.pfb");
  ASSERT_TRUE(Start(kCMapsOnly) && AddFolder(Fonts()));
  // On the way in, room is the space in the design array; on the way out, it is how many numbers
  // were filled in. It has to come back as 0 for a font without a design vector and for a name not
  // found, or the loop would print numbers that were never set.
  const auto found = [&](const char* name, int32_t room = 4) {
    const char* cmap = nullptr;
    int32_t vertical = 0;
    KJFixed design[4];
    std::string text = NameOf(KJFindFontPS(context, name, -1, &cmap, &vertical, design, &room, 0));
    if (cmap) text += std::string(" ") + cmap + (vertical ? " down" : "");
    for (int i = 0; i < room; ++i) text += " " + std::to_string(design[i] >> 16);
    return text;
  };
  EXPECT_EQ(found("TestCID"), "TestCID");
  EXPECT_EQ(found("TestCID-90ms-RKSJ-V"), "TestCID 90ms-RKSJ-V down");
  EXPECT_EQ(found("TestCID-WIN-RKSJ-H"), "TestCID");
  EXPECT_EQ(found("TestCID-NoCMap"), "(none)");
  EXPECT_EQ(found("TestMM_400_600_"), "TestMM 400 600");
  // A vector of two numbers does not fit into room for one, and the name is refused rather than
  // cut short. One number for two axes, as in the last case, is refused too.
  EXPECT_EQ(found("TestMM_400_600_", 1), "(none)");
  EXPECT_EQ(found("TestMM_400_"), "(none)");
}

TEST_F(FontDatabase, AHandleOutlivesItsFileAndComesBackWithIt) {
  Install("opentype.otf");
  const Path file = Install("truetype.ttf", "below/a.ttf");
  ASSERT_TRUE(Start() && AddFolder(Fonts()));
  KJFontDict *font = Find("TestTrueType"), *staying = Find("TestOpenType");
  // A value of the test's own, attached to the handle. It must still be there at the end, which
  // shows that changes to other files do not build this font's dictionary anew.
  ASSERT_TRUE(KJDefKeyVal(staying, "mine", this));
  const int32_t first = Seed();
  PurgeAll();  // writes the cache file
  ASSERT_TRUE(exists(CacheFile()));
  // Writing the cache file changes the folder's modification time. The engine must not take its
  // own writing for a change of the fonts.
  EXPECT_EQ(Seed(), first);

  remove(file);
  const int32_t second = Seed();
  EXPECT_GT(second, first);
  EXPECT_EQ(Seed(), second);
  EXPECT_EQ(Menu(), "Test OpenType: TestOpenType; ");

  // The font comes back in another folder and under another file name. It is known again by its
  // font name, so the old handle is valid once more and now tells the new path.
  const Path moved = Install("truetype.ttf", "new/b.ttf");
  EXPECT_GT(Seed(), second);
  EXPECT_EQ(Find("TestTrueType"), font);
  EXPECT_EQ((ValueOf<std::array<const char*, 2>>(font, "fullpath").value()[0]), moved);
  EXPECT_EQ(ValueOf<void*>(staying, "mine"), this);
}

TEST_F(FontDatabase, AFileOverwrittenInPlaceIsNoticedSoon) {
  Install("truetype.ttf", "a");
  Age(Fonts());
  ASSERT_TRUE(Start() && AddFolder(Fonts()));
  // Writing over an existing file leaves the folder's modification time alone, so the file itself
  // has to be looked at. The seed is 0 until a first change is noticed, and the loop below waits
  // for that.
  Install("opentype.otf", "a");
  while (Seed() == 0) std::this_thread::sleep_for(10ms);  // it is looked for twice a second
  EXPECT_EQ(Menu(), "Test OpenType: TestOpenType; ");
}

TEST_F(FontDatabase, AnInstalledJapaneseFontReadsShiftJIS) {
  UseOwnInstalledFonts();
  Install("../coded_fonts/Unicode-JP.ttf");
  ASSERT_TRUE(Start(0));
  KJFontDict* font = Find("Unicode-JP");
  ASSERT_TRUE(ValueOf<KJLogFont>(font, "winlogfont"));
  // One character of two bytes in Shift-JIS. The count goes in as room for two glyphs and must
  // come back as 1, or the bytes were read one by one.
  const uint8_t hiraganaA[] = {0x82, 0xA0};
  KJGlyphEntry glyphs[2] = {};
  int32_t count = 2;
  EXPECT_EQ(KJGetGlyphIDs(font, hiraganaA, 2, nullptr, 0, glyphs, &count), KJStatusOk);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(glyphs[0].glyph, 3u);
}

TEST_F(FontDatabase, InstalledFontsComeFromFontconfig) {
  UseOwnInstalledFonts();
  Age(Install("truetype.ttf"));
  Install("type1.pfb");
  // A bitmap font with a single glyph, one row of eight set pixels, and no outlines. It is listed
  // beside the outline fonts, and the search without a context finds it as a system font.
  machine.Write(
      Fonts() / "dots.bdf",
      "STARTFONT 2.1\nFONT -x-Dots-Medium-R-Normal--8-80-75-75-C-80-ISO10646-1\n"
      "SIZE 8 75 75\nFONTBOUNDINGBOX 8 1 0 0\nSTARTPROPERTIES 4\nFAMILY_NAME \"Dots\"\n"
      "PIXEL_SIZE 8\nCHARSET_REGISTRY \"ISO10646\"\nCHARSET_ENCODING \"1\"\nENDPROPERTIES\n"
      "CHARS 1\nSTARTCHAR A\nENCODING 65\nSWIDTH 1000 0\nDWIDTH 8 0\nBBX 8 1 0 0\nBITMAP\n"
      "FF\nENDCHAR\nENDFONT\n");
  ASSERT_TRUE(Start(0));
  EXPECT_EQ(Menu(), "Dots: Dots; Test TrueType: TestTrueType; Test Type 1: TestType1-BoldIt; ");
  EXPECT_TRUE(KJFindFont(nullptr, "Dots", KJTechnologySystem));
  EXPECT_STREQ(ValueOf<KJLogFont>(Find("TestTrueType"), "winlogfont").value().faceName,
               "Test TrueType");

  const int32_t seed = Seed();
  Install("opentype.otf");
  // This look leaves the installed fonts out, so the new file goes unnoticed and the seed stays.
  // The plain look further down then finds it.
  EXPECT_EQ(NoticeChanges(context, 0, KJFlagNoInstalledFonts), seed);
  EXPECT_GT(KJGetFontSetSeed(nullptr, 0, 0), 0);
  EXPECT_GT(Seed(), seed);
  EXPECT_TRUE(Find("TestOpenType"));
  Stop();
  // The list of installed fonts goes to the user's cache folder and not beside the fonts, which
  // may lie in folders that a program cannot write to.
  EXPECT_FALSE(exists(CacheFile()));
  EXPECT_NE(machine.Read(machine.Folder() / "cache/Quennel/VeriVar/QuennelFnt06.lst")
                .find("Handler:WinTTHandler"),
            std::string::npos);

  ASSERT_TRUE(Start(KJFlagIgnoreFontChanges));
  Install("cid.otf");
  EXPECT_EQ(Seed(), 0);
}

// Small files are copied when they are read, and large ones mapped.
TEST_F(FontDatabase, AnInstalledFontThatIsOverwrittenInPlaceIsReadAnew) {
  UseOwnInstalledFonts();
  const Path file = Install(Path(kDejaVuFolder) / "DejaVuSansMono.ttf", "mono.ttf");
  const std::string font = machine.Read(file);
  // One pass for each way of reading: the font as it is, and the font with 4 MiB of zeros behind
  // it.
  for (size_t padding : {0, 4 << 20}) {
    machine.Write(file, font + std::string(padding, '\0'));
    ASSERT_TRUE(Start(0));
    KJFontDict* handle = Find("DejaVuSansMono");
    const auto advance = [&] {
      KJGlyphEntry glyph = GlyphsOfText(handle, "A").at(0);
      KJFixedPoint end = {};
      KJGetGlyphLocations(handle, &glyph, 1, nullptr, nullptr, &end, false);
      return std::lround(2048 * FromFixed(end.x));
    };
    EXPECT_EQ(advance(), 1233);
    std::string changed = font;
    // An entry of "hmtx" is two bytes of advance and two of side bearing, so every fourth byte
    // starts an advance. The first 100 glyphs, A among them, get 0x0200, which is 512 units. The
    // literal is a std::string because it contains a zero byte.
    for (size_t at = TableOffset(font, "hmtx"), i = 0; i < 100; ++i)
      changed.replace(at + 4 * i, 2, "\2\0"s);
    // Four more bytes than before make the length differ too, so the change shows even if both
    // writes fall into one tick of the clock.
    machine.Write(file, changed + std::string(padding + 4, '\0'));
    Seed();
    EXPECT_EQ(Find("DejaVuSansMono"), handle);
    EXPECT_EQ(advance(), 512) << padding;
    Stop();
  }
}

// Fontconfig doesn't read the folder again, since its modification time stays the same. Programs
// that start later are affected, too.
TEST_F(FontDatabase, AFontThatWasHalfCopiedAtTheScanIsFoundWhenItIsWhole) {
  UseOwnInstalledFonts();
  const std::string font = machine.Read(Path(TEST_FONTS_FOLDER) / "truetype.ttf");
  const Path file = Fonts() / "half.ttf";
  const auto append = [&](const std::string& bytes) {
    std::ofstream(file, std::ios::binary | std::ios::app) << bytes;
  };
  // The first round completes the file while the engine runs, the second while it is stopped. The
  // file is removed first, so that each round starts from a half copy; removing a missing file is
  // no error.
  for (const bool restarts : {false, true}) {
    remove(file);
    Install("opentype.otf");
    append(font.substr(0, 200));
    ASSERT_TRUE(Start(0));
    // Proves that the scan has taken place, so that the font missing on the next line was passed
    // over and not simply still to come.
    EXPECT_TRUE(Find("TestOpenType"));
    EXPECT_FALSE(Find("TestTrueType"));
    if (restarts) Stop();
    append(font.substr(200));
    restarts ? void(Start(0)) : void(Seed());
    EXPECT_TRUE(Find("TestTrueType")) << restarts;
    Stop();
  }
}

TEST_F(FontDatabase, AFileThatTakesTheTimeOfAnotherIsReadAnew) {
  const Path file = Install(Path(kDejaVuFolder) / "DejaVuSans.ttf", "font.ttf");
  ASSERT_TRUE(Start() && AddFolder(Fonts()));
  const auto advanceOf = [&](const char* name) {
    KJGlyphEntry glyph = GlyphsOfText(Find(name), "i").at(0);
    KJFixedPoint end = {};
    KJGetGlyphLocations(Find(name), &glyph, 1, nullptr, nullptr, &end, false);
    return std::lround(2048 * FromFixed(end.x));
  };
  EXPECT_EQ(advanceOf("DejaVuSans"), 569);
  const auto time = last_write_time(file);
  Install(Path(kDejaVuFolder) / "DejaVuSansMono.ttf", "font.ttf");
  // With the old time put back, the modification time alone cannot tell the two files apart, and
  // the engine has to go by something else.
  last_write_time(file, time);
  NoticeChanges(context, 1000, KJFlagNoInstalledFonts);
  EXPECT_EQ(advanceOf("DejaVuSansMono"), 1233);
}

TEST_F(FontDatabase, AFontWrittenAnewKeepsItsPolicyButNotItsOldKerning) {
  Install("hex.pfa");
  const Path metrics = Install("hex.afm");
  ASSERT_TRUE(Start() && AddFolder(Fonts()));
  KJFontDict* font = Find("TestHex");
  // Makes a new instance for each question and deletes it. Without a matrix the result is in ems,
  // so -0.08 times 1000 gives the -80 of the metrics file.
  const auto kern = [&] {
    KJFontInst* instance = KJCreateFontInstance(font, nullptr, nullptr, nullptr, 0);
    const uint32_t glyphs[] = {1, 2};
    KJFixed x[2] = {};
    KJGet1Kern(instance, glyphs, 2, x, nullptr);
    KJDeleteFontInstance(instance);
    return std::lround(1000 * FromFixed(x[0]));
  };
  EXPECT_EQ(kern(), -80);
  const auto notice = [&] { NoticeChanges(context, 1000, KJFlagNoInstalledFonts); };
  machine.Write(metrics, "StartFontMetrics 2.0\nFontName TestHex\nKPX A V -123\nEndFontMetrics\n");
  notice();
  EXPECT_EQ(kern(), -123);
  remove(metrics);
  notice();
  EXPECT_EQ(kern(), 0);

  const int32_t steps[] = {kjFindAnyFont, kjPolicyEnd};
  const KJFontPolicy policy = steps;
  KJSetFontPolicy(font, &policy);
  // One line feed at the end makes it a changed file with the same font in it. The handle stays,
  // and the policy set on it must stay as well.
  machine.Write(Fonts() / "hex.pfa", machine.Read(Fonts() / "hex.pfa") + "\n");
  notice();
  ASSERT_EQ(Find("TestHex"), font);
  EXPECT_TRUE(KJGetFontPolicy(font));
}

TEST_F(FontDatabase, TheConfigurationNamesTheSystemsFolderAndCache) {
  Install("truetype.ttf", "below/a.ttf");
  const Path folder = Fonts(), cache = machine.Folder() / "new/list";
  // The list of folders ends with a null pointer. The paths are held in variables because the
  // configuration points into their text.
  const char* const folders[] = {folder.c_str(), nullptr};
  const KJInitConfig config = {1, nullptr, cache.c_str(), folders, nullptr, nullptr};
  const KJMemProcs procs = memory.Procs();
  ASSERT_TRUE(KJInitAndConfig(binder, &procs, kCMapsOnly, 0, &config));
  EXPECT_EQ(Menu(), "Test TrueType: TestTrueType; ");
  // Ends the engine directly, as it was begun without Start. The list is written by then, at the
  // configured place and not in the fonts' folder.
  KJTerminate();
  EXPECT_TRUE(exists(cache));
  EXPECT_FALSE(exists(CacheFile()));
}

}  // namespace
