// The font engine's end as the graphics manager meets it, and the state of the host's thread.
#include <cfenv>
#include <map>

#include "glyph_runs.h"
#include "kerjet_server.h"
#include "raster_page.h"
#include "test_font_engine.h"

namespace {

// Checks what remains true when the font engine is stopped, started again, or run under an unusual
// rounding mode. Each test starts the engine on the files it has installed, draws or measures
// text, and stops it again. One keeps the objects it was given and uses them after the end; the
// others collect the raw bytes of the results and compare them between starts. Objects of the
// graphics manager outlive the engine, so they are released last.
class FontLifetime : public FontEngine {
 protected:
  static Path DejaVuSans() { return Path(kDejaVuFolder) / "DejaVuSans.ttf"; }
};

// A display list keeps what the engine made for its text, and is played and released after the
// engine has ended; so is whatever else the graphics manager may hold.
TEST_F(FontLifetime, TextMayOutliveTheEngine) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "here the engine's end frees no block that is still in use, to show leaks";
#endif
  Install("truetype.ttf");
  ASSERT_TRUE(Start() && AddFolder(Fonts()) && OLMInitialize(binder));
  // Fetched while the engine runs and called after it has ended, so the functions have to stay
  // callable.
  const OLMFontServer& server = *KJGetOLMFontServer();
  _t_OLMDisplayListPortInterface lists;
  _t_ZEVContainerInterface containers;
  _t_ZEVErrorInterface errors;
  _t_ZEVStreamFactoryInterface streams;
  ASSERT_TRUE(FetchOLMDisplayListPortInterface(binder, &lists) &&
              FetchZEVContainerInterface(binder, &containers) &&
              FetchZEVErrorInterface(binder, &errors) &&
              FetchZEVStreamFactoryInterface(binder, &streams));
  // Optional, so that the page can be given up before the graphics manager ends and not only when
  // the test returns.
  std::optional<RasterPage> page(std::in_place, binder, 12, 12);

  const std::vector<KJGlyphEntry> glyphs = GlyphsOfText(Find("TestTrueType"), "A");
  const OLMTextRun plain = RunOfGlyphs(Find("TestTrueType"), 10, glyphs, 0, 9);
  // The same text once more, given by character code instead of glyph, so that the list also
  // depends on an encoding.
  OLMTextRun encoded = plain;
  encoded.data = "A";
  encoded.dataLength = 1;
  encoded.flags = OLMRunRelative;
  KJEncoding* encoding = KJNewEncoding();
  // Codes of Windows code page 1252, looked up in the font's cmap for platform 3, encoding 1,
  // which is the Unicode one.
  KJSetTrueTypeEncoding(encoding, 3, 1, 0, -1);
  KJSetTrueTypeEncodingCodePage(encoding, 1252);
  encoded.encoding = encoding;

  ZEVContainer* stream = nullptr;
  ASSERT_FALSE(streams.NewPositionableMemoryStream(&stream));
  ZEVContainer* list = lists.NewPort(stream, 0, 0);
  containers.AddRef(list);
  (*page)->MoveTo(list, 0, 0);
  ASSERT_FALSE((*page)->Show(list, &encoded, OLMShowFill, nullptr));
  // Playing reports nothing itself, so the error is read from the port afterwards.
  const auto play = [&] {
    lists.PlayDisplayList(list, page->Port(), nullptr);
    return !(*page)->GetError(page->Port());
  };
  EXPECT_TRUE(play());
  // Shows that the text has been painted; a list that played without error but drew nothing would
  // pass otherwise.
  EXPECT_EQ(page->Row(5)[3 * 3], 0);

  const OLMMatrix identity = {1, 0, 0, 1, 0, 0};
  const OLMDeviceRect clip = {0, 0, 12, 12};
  OLMFixedPoint origin = {};
  void *lock = nullptr, *outlines = nullptr, *split = nullptr;
  OLMPlacedGlyphMap maps[4];
  int32_t count = std::size(maps);
  OLMMatrix rest;
  // Asked twice, with the engine running and after its end.
  const auto getMaps = [&] {
    return server.GetGlyphMaps(&lock, &plain, &identity, &clip, &count, maps, &origin, 0, 0, 0, 0,
                               &rest);
  };
  EXPECT_EQ(getMaps(), OLMGlyphMaps1Bit);
  server.NewOutlineIterEx(&plain, &origin, nullptr, 0, &outlines);
  server.SplitTextRun(&plain, &origin, &split);
  OLMTextRun* made = nullptr;
  server.NewTextRun(Find("TestTrueType"), &plain.matrix, false, 0, 2, &made);
  // Each must exist before the engine stops, or releasing it afterwards would show nothing.
  EXPECT_TRUE(lock && outlines && split && made);

  // From here on the objects are used without their engine. Playing the list has to report an
  // error, the outline already begun can still be appended, and what was handed out is given back
  // through the same table.
  Stop();
  EXPECT_FALSE(play()) << "text without its font";
  EXPECT_TRUE(server.AppendOutline(page->Port(), outlines, true));
  server.ReleaseGlyphMaps(lock, &plain);
  server.DeleteOutlineIter(&plain, outlines);
  server.FreeSplitRuns(split);
  server.FreeTextRun(made);
  // New work is refused, though the run still names a font of the engine that has ended.
  EXPECT_EQ(getMaps(), OLMGlyphMapsFailed);
  EXPECT_FALSE(server.NewTextRun(plain.font, &plain.matrix, false, 0, 2, &made));
  // The list and the page belong to the graphics manager and have to go before it is terminated.
  containers.Release(list);
  page.reset();
  OLMTerminate();
}

// Decoders, translators and the maps of code pages go with their engine.
TEST_F(FontLifetime, TheNextEngineDrawsTextInEveryEncodingAsTheFirst) {
  for (const char* file : {"truetype.ttf", "type1.pfb", "cid.otf"}) Install(file);
  std::string drawn[2];
  // Two full lives of the engine, each with new encodings and fonts. Anything left over from the
  // first that pointed into it would show in the second.
  for (std::string& pixels : drawn) {
    ASSERT_TRUE(Start(kCMapsOnly) && AddFolder(Fonts()));
    KJEncoding* shiftJIS = KJNewEncoding();
    KJSetTrueTypeEncodingCodePage(shiftJIS, 932);
    KJEncoding* ofCMap = KJNewEncoding();
    KJSetCIDEncoding(ofCMap, "90ms-RKSJ-H", true);
    const std::pair<const char*, const KJEncoding*> texts[] = {
        {"TestType1-BoldIt", KJGetPreDefinedEncoding(KJEncodingWindows)},
        {"TestTrueType", KJGetPreDefinedEncoding(KJEncodingMacintosh)},
        {"TestCID", shiftJIS},
        {"TestCID", ofCMap}};
    for (const auto& [name, encoding] : texts) {
      KJFontDict* font = Find(name);
      KJNewTranslator(font, encoding);  // left to the engine
      // The letter has the same single byte in all four encodings, so one text serves for each.
      const uint8_t text = 'A';
      KJGlyphEntry glyph{};
      int32_t count = 1;
      ASSERT_EQ(KJGetGlyphIDs(font, &text, 1, encoding, 0, &glyph, &count), KJStatusOk) << name;
      const KJMatrix tenPixels = {ToFixed(10), 0, 0, ToFixed(10)};
      void* lock = nullptr;
      ASSERT_EQ(KJGetGlyphMaps(font, &glyph, 1, &tenPixels, nullptr, KJMapsGrey, nullptr, nullptr,
                               nullptr, &lock),
                KJStatusOk);
      const auto* map = static_cast<const KJGlyphMap*>(glyph.spare);
      // Glyph 0 or an empty map would be equal in both rounds and prove nothing.
      EXPECT_TRUE(glyph.glyph && map->rows) << name;
      // The pixels lie directly behind the map's header. They are copied before the lock is
      // released, as the map is only held until then.
      pixels.append(reinterpret_cast<const char*>(map + 1), map->rowBytes * map->rows);
      KJReleaseGlyphMapLocks(lock);
    }
    KJDeleteEncoding(shiftJIS);
    KJDeleteEncoding(ofCMap);
    Stop();
  }
  EXPECT_EQ(drawn[0], drawn[1]);
}

TEST_F(FontLifetime, TheHostsRoundingModeReachesNoAnswer) {
  Install(DejaVuSans());
  Install("sans_masters.pfb");
  Install("opentype.otf");
  std::map<std::string, std::string> expected;
  // The first mode is the usual one, and its answers are the measure for the other three.
  for (const int mode : {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO}) {
    std::map<std::string, std::string> answers;
    // Takes the bytes as they are, with no tolerance, so a difference in the last bit counts.
    const auto note = [&](const char* what, const auto& value) {
      answers[what].append(reinterpret_cast<const char*>(&value), sizeof value);
    };
    // Set before the start, so that what the engine works out while starting and loading fonts is
    // covered as well.
    std::fesetround(mode);
    ASSERT_TRUE(Start() && AddFolder(Fonts()));

    const KJMatrix oblique = {901234, 123457, -98765, 876543};  // some 13 pixels
    for (const char* name : {"DejaVuSans", "QuennelSansMM", "TestOpenType"}) {
      KJFontDict* font = Find(name);
      std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, "AVA");
      KJFixedPoint end = {12345, 54321};
      KJGetGlyphLocations(font, glyphs.data(), 3, &oblique, nullptr, &end, false);
      note("places", end);
      KJGetHintedGlyphLocations(font, glyphs.data(), 3, &oblique, nullptr, &end, false, KJMapsGrey);
      note("hinted places", end);
      void* lock = nullptr;
      KJGetGlyphMaps(font, glyphs.data(), 3, &oblique, nullptr, KJMapsGrey, nullptr, nullptr,
                     nullptr, &lock);
      for (const KJGlyphEntry& glyph : glyphs) {
        const auto* map = static_cast<const KJGlyphMap*>(glyph.spare);
        note("maps", *map);
        answers["maps"].append(reinterpret_cast<const char*>(map + 1), map->rowBytes * map->rows);
      }
      KJReleaseGlyphMapLocks(lock);
      KJOutlineIter* outline = KJCreateOutlineIter(font, &oblique, nullptr, glyphs.data(), 3, 0);
      // Zeroed at the start because all six numbers are noted for each segment, including those
      // that a segment may leave unset.
      KJFixed p[6] = {};
      while (KJNextOutlineSegment(outline, p, p + 1, p + 2, p + 3, p + 4, p + 5)) note("lines", p);
      KJDeleteOutlineIter(outline);
    }

    std::array<int16_t, 256> widths{};
    // The only width given, so it is what the made-up font is fitted to; its box and advance are
    // noted below.
    widths['A'] = 617;
    KJFauxInfo info = {KJFauxUseMasters, 101,     700, 500, -7, 256,
                       widths.data(),    nullptr, {},  0,   0,  nullptr};
    KJSearchParam param = {KJTechnologyAny, KJScriptRoman, KJTechnologyType1, nullptr, &info,
                           nullptr,         nullptr};
    // One step and the end, so that the font has to be made from the masters.
    const int32_t steps[] = {kjFauxRoman, kjPolicyEnd};
    const KJFontPolicy policy = steps;
    KJFontDict* faux = KJFindOrFauxFont(context, "Fitted", &policy, &param, nullptr);
    // This interface answers in floating point, where another rounding would show directly.
    kerjet::KJServer* floats = KJNewServer(context, nullptr, nullptr);
    KJFontInst* instance = KJCreateFontInstance(faux, &oblique, nullptr, nullptr, 0);
    const uint8_t code = 'A';
    float box[4] = {}, advance = 0;
    floats->Get1GlyphMetrics(instance, KJGet1GlyphID(instance, &code, 1, nullptr), &advance,
                             nullptr, box, nullptr, nullptr);
    note("fitted", box);
    note("fitted", advance);
    KJDeleteFontInstance(instance);
    floats->Release();

    // Derived from the engine's stream, so that the callback can get from the stream it is handed
    // to the string behind it.
    struct Output : KJStream {
      std::string text;
    } output;
    output.proc = [](KJStream* self, int32_t, void* bytes, size_t* count) {
      static_cast<Output*>(self)->text.append(static_cast<const char*>(bytes), *count);
    };
    const KJPSDownloadOptions options = {true, KJPSFormatAny, {}, 2, 0};
    const KJPSDeviceSettings device = {false, 0, 0, 2};
    for (KJFontDict* font : {Find("DejaVuSans"), Find("TestOpenType"), faux})
      KJStreamPSFont(font, &options, &device, &output);
    answers["PostScript"] = output.text;

    Stop();
    // Looked at after the stop, so that it covers everything the engine did in this round.
    EXPECT_EQ(std::fegetround(), mode) << "the host keeps it";
    // Set back before the next round chooses its own mode, and so that tests run later don't
    // inherit the last one.
    std::fesetround(FE_TONEAREST);
    // Filled in the first round, which therefore agrees with itself; there only the size is really
    // tested.
    if (expected.empty()) expected = answers;
    // The least size keeps answers that are empty or nearly so from passing because they are equal
    // in all modes.
    for (const auto& [what, answer] : answers)
      EXPECT_TRUE(answer.size() > 8 && answer == expected[what]) << what << " in mode " << mode;
  }
}

}  // namespace
