// The font engine's start and end, its settings, and fonts and encodings as a host sees them.
#include <array>

#include "test_font_engine.h"

namespace {

// The engine's starts are counted, and the settings of a nested start are dropped. A second start
// here brings a host memory of its own, yet nothing is ever allocated from it, and one KJTerminate
// takes back just that start.
TEST_F(FontEngine, StartsNestAndOnlyTheFirstOneCounts) {
  EXPECT_EQ(KJVersion(), 264724);
  KJTerminate();  // without a start
  ASSERT_TRUE(Start());
  const char* atom = KJMakeStringAtom("kept");

  kerjet::TestHostMemory unused;
  const KJMemProcs procs = unused.Procs();
  KJInitConfig config{};
  config.version = 2;
  // Two starts are refused while the engine runs: one with a config of version 2 and one without a
  // config. Neither may change the count, or the single KJTerminate below would leave the engine
  // in another state than the last checks expect.
  EXPECT_FALSE(KJInitAndConfig(binder, &procs, 0, 0, &config));
  EXPECT_FALSE(KJInitAndConfig(binder, &procs, 0, 0, nullptr));
  ASSERT_TRUE(KJInitialize(binder, &procs, 0, 0));
  EXPECT_EQ(KJGetNumFontGroups(nullptr, "familyname"), 0);
  KJTerminate();
  // This compares addresses, not letters. The same pointer shows that the engine lived on with its
  // atoms after the nested start ended.
  EXPECT_EQ(KJMakeStringAtom("kept"), atom);
  EXPECT_EQ(unused.liveBlocks, 0);

  Stop();
  // A start without memory procedures fails, and must leave nothing behind that would stop the
  // proper start after it.
  EXPECT_FALSE(KJInitialize(binder, nullptr, 0, 0));
  EXPECT_TRUE(Start());
}

// Repeats the same work with one more granted allocation per round, so that each allocation on the
// way gets its turn to be the refused one. The loop ends with the first round that completes; the
// limit of 5000 keeps a round that can't succeed from running forever.
TEST_F(FontEngine, SurvivesEveryRefusedAllocation) {
  for (const char* file : {"type1.pfb", "type1.pfm", "collection.ttc"}) Install(file);
  bool succeeded = false;
  for (long grants = 0; !succeeded; ++grants) {
    ASSERT_LT(grants, 5000);
    memory.grantsLeft = grants;
    if (Start() && AddFolder(Fonts())) {
      KJFontDict* copy = KJShallowCopyFont(context, Find("TestMember-One"));
      // The file is removed before TestTrueType is looked up, so the round succeeds only if the
      // engine took the font up while it lay in the folder. Removing it also gives the next round
      // the same folder to start from.
      const Path added = Install("truetype.ttf");
      KJGetFontSetSeed(context, 0, 0);
      remove(added);
      succeeded = ValueOf(copy, "numglyphs") && Find("TestTrueType");
      PurgeAll();
    }
    Stop();
    // Holds for the rounds that broke off half way too: whatever was allocated before the refusal
    // must be given back by the end.
    ASSERT_EQ(memory.liveBlocks, 0) << grants;
  }
}

TEST_F(FontEngine, RasterValuesHaveNamesAndRanges) {
  ASSERT_TRUE(Start());
  const auto set = [](const char* name, int32_t value) { return KJRasterDevSetVal(name, &value); };
  int32_t value = -1;
  // For gamma 15 is accepted and 16 is not. Names are matched with their case, and a value out of
  // range gets the same status as an unknown name.
  EXPECT_EQ(set("gamma", 16), KJStatusAbsent);
  EXPECT_EQ(set("Gamma", 1), KJStatusAbsent);
  // This name can be set but not read back.
  EXPECT_EQ(set("gammaWorkaround", 0), KJStatusOk);
  EXPECT_EQ(KJRasterDevGetVal("gammaWorkaround", &value), KJStatusAbsent);
  EXPECT_EQ(set("gamma", 15), KJStatusOk);
  Stop();
  ASSERT_TRUE(Start());
  // The 15 outlives the stop and the new start. That is why the test ends by setting another
  // value: tests that run later in the same process would otherwise meet it.
  EXPECT_EQ(KJRasterDevGetVal("gamma", &value), KJStatusOk);
  EXPECT_EQ(value, 15);
  set("gamma", 2);
}

// Otherwise a host with a font menu that keeps to a limit would purge before each frame. A font whose file was removed
// must keep its letters.
TEST_F(FontEngine, APurgeThatKeepsHandlersClosesMostFontFilesThatAreStillThere) {
  const std::string names[] = {
      "DejaVuSans-Bold",  "DejaVuSans-Oblique", "DejaVuSans-BoldOblique", "DejaVuSansMono-Bold",
      "DejaVuSerif-Bold", "DejaVuSerif-Italic", "DejaVuSansMono-Oblique", "DejaVuSansMono",
      "DejaVuSerif",      "DejaVuSans"};
  for (const std::string& name : names) Install(Path(kDejaVuFolder) / (name + ".ttf"));
  ASSERT_TRUE(Start() && AddFolder(Fonts()));
  std::vector<KJFontDict*> fonts;
  for (const std::string& name : names) fonts.push_back(Find(name));
  // Taken after the fonts are found but before their values are read, so the differences below
  // count only what reading adds.
  const size_t before = memory.liveBytes;
  const auto bytesAfterPurge = [&] {
    KJBeginModalPurge();
    while (KJPurgeNextBlock(true)) {
    }
    KJEndModalPurge();
    return memory.liveBytes - before;
  };
  const auto readAll = [&] {
    for (KJFontDict* font : fonts) {
      EXPECT_TRUE((ValueOf<std::array<KJFixed, 4>>(font, "fontbbox")));
    }
  };
  readAll();
  const size_t used = memory.liveBytes - before;
  EXPECT_LT(bytesAfterPurge(), used / 2);
  // Reads the fonts once more before their files are removed, so the next purge meets fonts in use
  // whose files are gone. The last readAll shows that they still give their values.
  readAll();
  for (const std::string& name : names) remove(Fonts() / (name + ".ttf"));
  bytesAfterPurge();
  readAll();
}

TEST_F(FontEngine, ComputedValuesGoWithAPurgeAndDefinedOnesStay) {
  Install("type1.pfb");
  ASSERT_TRUE(Start() && AddFolder(Fonts()));
  KJFontDict* font = Find("TestType1-BoldIt");
  using Box = std::array<KJFixed, 4>;

  EXPECT_FALSE(KJIsKeyDefed(font, "fontbbox"));
  // Asking for the length is enough to compute the value, which then counts as defined until the
  // purge below.
  EXPECT_EQ(KJGetValDataLength(font, "fontbbox"), sizeof(Box));
  EXPECT_TRUE(KJIsKeyDefed(font, "fontbbox"));
  Box box = {1, 2, 3, 4};
  // One byte too few is refused, and box keeps its 1, 2, 3, 4, which the following lines rely on.
  EXPECT_FALSE(KJGetVal(font, "fontbbox", &box, sizeof box - 1));
  EXPECT_TRUE(KJDefKeyVal(font, "embox", &box));
  EXPECT_TRUE(KJDefKeyVal(font, "the host's", &box));
  PurgeAll();
  EXPECT_FALSE(KJIsKeyDefed(font, "fontbbox"));
  EXPECT_EQ(ValueOf<Box>(font, "embox"), (Box{1, 2, 3, 4}));
  // For a key that the engine doesn't know, the pointer itself is the value, so the host must keep
  // what it points to. For embox the four numbers come back.
  EXPECT_EQ(ValueOf<void*>(font, "the host's"), &box);

  KJFontDict* copy = KJShallowCopyFont(context, font);
  EXPECT_TRUE(KJDefKeyVal(copy, "fontname", "Renamed"));
  EXPECT_EQ(Find("Renamed"), copy);
  EXPECT_EQ(Find("TestType1-BoldIt"), font);
  // Without the value that came with the copy, embox is computed from the font again and differs
  // from box.
  EXPECT_TRUE(KJUndefKey(copy, "embox"));
  EXPECT_NE(ValueOf<Box>(copy, "embox"), box);
  EXPECT_TRUE(KJDefKeyVal(font, "fontbbox", &box));
  // The first font receives the value of the last one.
  EXPECT_TRUE(KJShareVal(copy, "fontbbox", font));
  EXPECT_EQ(ValueOf<Box>(copy, "fontbbox"), box);

  KJFontDict* faux = KJNewFauxFont(context, copy, nullptr);
  EXPECT_TRUE(KJDefKeyVal(faux, "fontname", "Faux"));
  EXPECT_EQ(ValueOf<KJFontDict*>(faux, "fauxbasefont"), copy);

  // A font is deleted only through its own context; with another one the call has no effect. After
  // the real deletion the faux font loses the key that pointed to the copy.
  KJDeleteFont(KJCreateFontContext(), copy);
  EXPECT_EQ(Find("Renamed"), copy);
  KJDeleteFont(context, copy);
  EXPECT_EQ(Find("Renamed"), nullptr);
  EXPECT_FALSE(KJIsKeyDefed(faux, "fauxbasefont"));
  EXPECT_EQ(KJGetValDataLength(nullptr, "fontname"), 0u);
}

TEST_F(FontEngine, SharedEncodingsHaveTheirNamesAndCannotChange) {
  ASSERT_TRUE(Start());
  EXPECT_EQ(KJGetPreDefinedEncoding(2), KJGetPreDefinedEncoding(3));
  EXPECT_EQ(KJGetPreDefinedEncoding(14), nullptr);
  const std::tuple<int32_t, int, const char*> cases[] = {
      {KJEncodingMacintosh, 39, "quotesingle"}, {KJEncodingMacintosh, 255, "caron"},
      {KJEncodingWindows, 128, "Euro"},         {KJEncodingWindows, 129, ".notdef"},
      {KJEncodingWindows, 255, "ydieresis"},    {KJEncodingPDFDoc, 24, "breve"},
      {KJEncodingPDFDoc, 160, "Euro"},          {KJEncodingPDFDoc, 233, "eacute"}};
  for (auto [number, code, name] : cases) {
    KJEncoding* encoding = KJGetPreDefinedEncoding(number);
    // Both the change and the deletion must leave the shared encoding as it is: its names are read
    // right after, and later cases use the same encoding again.
    EXPECT_FALSE(KJSetType1Encoding(encoding, nullptr, false, false));
    KJDeleteEncoding(encoding);
    const char* names[256] = {};
    EXPECT_TRUE(KJGetType1Encoding(encoding, names, nullptr, nullptr));
    EXPECT_STREQ(names[code], name);
  }
}

TEST_F(FontEngine, AnEncodingKeepsItsSettings) {
  ASSERT_TRUE(Start());
  KJEncoding* encoding = KJNewEncoding();
  int32_t platform = 0, id = 0, codePage = 0;
  const char* cmap = nullptr;
  EXPECT_FALSE(KJGetTrueTypeEncoding(encoding, &platform, &id, nullptr, nullptr));
  EXPECT_FALSE(KJGetCIDEncoding(encoding, &cmap, nullptr));

  char name[] = "alpha";
  // Entry 0 is null and reads back as .notdef. Entry 1 points to an array that is changed after
  // the call, so alpha comes back only if the encoding made its own copy.
  const char* names[256] = {nullptr, name};
  EXPECT_TRUE(KJSetType1Encoding(encoding, names, true, false));
  EXPECT_TRUE(KJSetTrueTypeEncoding(encoding, 3, 2, 0, -1));
  EXPECT_TRUE(KJSetTrueTypeEncodingCodePage(encoding, 932));
  EXPECT_TRUE(KJSetCIDEncoding(encoding, "90ms-RKSJ-H", true));
  name[0] = 'x';

  // Both start as the opposite of what was set, so a getter that left them alone would be noticed.
  KJBool keep = false, match = true;
  EXPECT_TRUE(KJGetType1Encoding(encoding, names, &keep, &match) && keep && !match);
  EXPECT_STREQ(names[0], ".notdef");
  EXPECT_STREQ(names[1], "alpha");
  EXPECT_TRUE(KJGetTrueTypeEncoding(encoding, &platform, &id, nullptr, nullptr));
  EXPECT_TRUE(KJGetTrueTypeEncodingCodePage(encoding, &codePage));
  EXPECT_EQ(std::tuple(platform, id, codePage), std::tuple(3, 2, 932));
  EXPECT_TRUE(KJGetCIDEncoding(encoding, &cmap, nullptr));
  EXPECT_STREQ(cmap, "90ms-RKSJ-H");
  KJDeleteEncoding(encoding);
}

}  // namespace
