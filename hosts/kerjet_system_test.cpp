// The parts of the font engine that use the system: bitmap faces, text on device contexts, and the
// fonts of the type manager. The outline fonts' A is the box (100, 0) to (500, 700) and 600 wide.

#include <dlfcn.h>
#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <vector>

#include "color_engine.h"
#include "glyph_runs.h"
#include "olm.h"
#include "raster_page.h"
#include "surfaces.h"
#include "system_version.h"
#include "test_font_engine.h"
#include "test_type_manager.h"

namespace {

using namespace std::string_literals;

// ==== Text through device contexts ====

constexpr OLMMatrix kIdentity = {1, 0, 0, 1, 0, 0};
// The drawing calls take red in the low byte, while the pixels that InkOn() reads back have it at
// 0xFF0000. The two constants must not be mixed.
constexpr uint32_t kBlack = 0, kRed = 0x0000FF;
constexpr int kSide = 100;

// The bitmap face "Dots" at one size. Its L is three pixels high and wide; its euro sign is a dash
// that begins before its origin.
std::string DotsFont(int size, const std::string& rowsOfL) {
  // The size is also the advance, so at size 4 a second letter starts four pixels after the first.
  // `measures` stops at "BBX " because each glyph adds its own box there. A row is one hexadecimal
  // byte with the leftmost pixel in the highest bit: 80 is "#..", A0 is "#.#" and E0 is "###".
  const std::string n = std::to_string(size);
  const std::string measures = "SWIDTH 1000 0\nDWIDTH " + n + " 0\nBBX ";
  return "STARTFONT 2.1\nFONT -x-Dots-Medium-R-Normal--" + n + "-80-72-72-C-80-ISO10646-1\nSIZE " +
         n + " 72 72\nFONTBOUNDINGBOX " + n + " " + n + " 0 0\nSTARTPROPERTIES 4\n" +
         "FAMILY_NAME \"Dots\"\nPIXEL_SIZE " + n + "\nCHARSET_REGISTRY \"ISO10646\"\n" +
         "CHARSET_ENCODING \"1\"\nENDPROPERTIES\nCHARS 2\nSTARTCHAR L\nENCODING 76\n" + measures +
         "3 3 0 0\nBITMAP\n" + rowsOfL + "ENDCHAR\nSTARTCHAR Euro\nENCODING 8364\n" + measures +
         "2 1 -1 0\nBITMAP\nC0\nENDCHAR\nENDFONT\n";
}

// What was drawn, cut down to its bounds. `left` and `top` are pixels of the page, counted from
// its top left corner, so comparing two of these compares place and shape together.
struct Ink {
  int left, top;
  std::string rows;  // with a '/' between them: '#' black, 'r' red, '.' white, '?' the rest

  // A single row has no '/', and find() then returns npos, so the smaller value is the length of
  // the row.
  int Width() const { return int(std::min(rows.find('/'), rows.size())); }
  // Each row but the last is followed by a '/', so size + 1 is height * (width + 1). For
  // "#../#../###" that is 12 / 4 = 3. The added 1 also keeps blank ink from dividing by zero.
  int Height() const { return int(rows.size() + 1) / (Width() + 1); }
  std::array<int, 4> Box() const { return {left, top, left + Width(), top + Height()}; }
  bool operator==(const Ink&) const = default;
  // GoogleTest finds this by its name and argument type, and prints the rows instead of raw bytes
  // when a comparison fails.
  friend void PrintTo(const Ink& ink, std::ostream* out) {
    *out << ink.left << ", " << ink.top << ": " << ink.rows;
  }
};

// The pixels within the bounds of everything that isn't white.
Ink InkOn(SurfaceContext* context) {
  std::vector<SurfaceColor> colors(kSide * kSide);
  const SurfacePixels pixels = {
      reinterpret_cast<uint8_t*>(colors.data()), 4 * kSide, kSide, kSide, 32, {}};
  EXPECT_TRUE(SurfaceReadPixels(context, {0, 0}, &pixels));
  const auto letter = [&](int x, int y) {
    // The top byte of a 32-bit pixel isn't part of the color and is masked off, so that it can't
    // spoil the comparisons.
    const SurfaceColor color = colors[y * kSide + x] & 0xFFFFFF;
    return color == 0xFFFFFF ? '.' : color == 0 ? '#' : color == 0xFF0000 ? 'r' : '?';
  };
  // The bounds start inside out, so the first inked pixel sets them. On a blank page they stay
  // that way, the loop over the rows never runs, and `rows` is empty, which is what Draw() checks
  // after a refusal.
  int left = kSide, top = kSide, right = 0, bottom = 0;
  for (int i = 0; i < kSide * kSide; ++i) {
    const int x = i % kSide, y = i / kSide;
    if (letter(x, y) == '.') continue;
    left = std::min(left, x), right = std::max(right, x + 1);
    // The scan goes row by row, so y never decreases and `bottom` needs no max().
    top = std::min(top, y), bottom = y + 1;
  }
  Ink ink = {left, top, ""};
  for (int y = top; y < bottom; ++y) {
    if (y > top) ink.rows += '/';
    for (int x = left; x < right; ++x) ink.rows += letter(x, y);
  }
  return ink;
}

// Draws one run in two ways: Draw() asks the font server to use the system's own text output, and
// Show() goes through the graphics manager. Both end in InkOn(), so the results can be compared. A
// test calls Start() itself, after it has installed whatever other fonts it needs.
class SystemText : public FontEngine {
 protected:
  void SetUp() override {
    UseOwnInstalledFonts();
    machine.Write(Fonts() / "dots4.bdf", DotsFont(4, "80\n80\nE0\n"));
    machine.Write(Fonts() / "dots5.bdf", DotsFont(5, "80\nA0\nE0\n"));
    for (const char* file : {"truetype.ttf", "type1.pfb", "masters.pfb"}) Install(file);
    ASSERT_TRUE(RegisterColorEngine(binder) && OLMInitialize(binder));
  }
  // The context goes before the bitmap that it draws on, and the engine stops before the graphics
  // manager that was initialized ahead of it.
  ~SystemText() override {
    SurfaceDeleteContext(page);
    SurfaceDeleteBitmap(bitmap);
    Stop();
    OLMTerminate();
  }

  // Replaces the page, so that ink from an earlier drawing can't be counted again. Draw() does
  // this itself, but Show() adds to whatever is there, so a test calls this before it.
  void NewPage(int depth = 24, const SurfaceDevice* device = nullptr) {
    SurfaceDeleteContext(page);
    SurfaceDeleteBitmap(bitmap);
    bitmap = SurfaceNewBitmap(kSide, kSide, depth, nullptr);
    page = SurfaceNewBitmapContext(bitmap, device);
  }

  // A run that starts at (50, 50).
  OLMTextRun Run(KJFontDict* font, const char* text, double size) {
    // The run refers to this member and doesn't own its glyphs: GivenPlacesAreKeptWithinTheClip
    // moves entries after making the run and expects them to be drawn there. Another call of Run()
    // replaces the entries, so only the latest run may be drawn.
    glyphs = GlyphsOfText(font, text);
    return RunOfGlyphs(font, size, glyphs, 50, 50);
  }

  // Draws the run on a new page. Nothing when the run is refused, which must leave the page blank.
  std::optional<Ink> Draw(const OLMTextRun& run, const OLMMatrix& device = kIdentity,
                          uint32_t color = kBlack, int depth = 24) {
    NewPage(depth);
    // The run's origin is handed over separately, as a point on the device. That is why the
    // matrices in RunsAreTurnedAndStretchedOrRefused turn the text about (50, 50) instead of
    // moving it away.
    OLMFixedPoint origin = {run.originX, run.originY};
    if (run.server->DrawWithGDI(&run, &device, &origin, nullptr, page, color)) return InkOn(page);
    EXPECT_EQ(InkOn(page).rows, "");
    return std::nullopt;
  }

  // Has the graphics manager show the run in bi-level glyph maps: on `page`, or in a window.
  Ink Show(const OLMTextRun& run, SurfaceWindow* window = nullptr) {
    // The holder's own four by four pixels are never looked at. It is there to keep the port and
    // to run the show, while the ink lands on the bitmap or window that the port was made for.
    RasterPage holder(binder, 4, 4);
    _t_OLMNewRasterPortInterface newPort;
    EXPECT_TRUE(FetchOLMNewRasterPortInterface(binder, &newPort));
    ZEVError* error = nullptr;
    ZEVContainer* port = holder.Keep(window ? newPort.NewWindowPort(window, nullptr, &error)
                                            : newPort.NewBitmapPort(page, nullptr, &error));
    holder->MoveTo(port, 0, 0);
    EXPECT_FALSE(holder->Show(port, &run, OLMShowFill, nullptr));
    // When a window is given, `page` must already be a context of that window, or this would read
    // the wrong surface.
    return InkOn(page);
  }

  // The fixture owns both. They are null until the first NewPage(), which passes them to the
  // delete functions as they are.
  SurfaceBitmap* bitmap = nullptr;
  SurfaceContext* page = nullptr;
  std::vector<KJGlyphEntry> glyphs;
};

TEST_F(SystemText, BitmapFacesTakeTheBestStrikeInMapsAndOnContexts) {
  ASSERT_TRUE(Start(0));
  // The baseline is at y = 50, so three rows begin at 47. Size 5 has its own strike, recognizable
  // by the A0 row. Size 8 has none and shows the strike of size 4 with its pixels doubled: six
  // rows, from 44. The euro sign's box starts one pixel left of the origin, hence x = 49.
  const struct {
    const char* text;
    double size;
    Ink ink;
  } cases[] = {
      {"LL", 4, {50, 47, "#...#../#...#../###.###"}},
      {"L", 5, {50, 47, "#../#.#/###"}},
      {"L", 8, {50, 44, "##..../##..../##..../##..../######/######"}},
      {"€", 4, {49, 49, "##"}},  // code 0x80, with ink before its origin
  };
  for (const auto& [text, size, ink] : cases) {
    const OLMTextRun run = Run(Find("Dots"), text, size);
    EXPECT_EQ(Draw(run), ink) << text << size;
    NewPage();
    EXPECT_EQ(Show(run), ink) << text << size;
  }
}

TEST_F(SystemText, ABitmapFaceServesItsOwnNameOnly) {
  std::string courier = DotsFont(4, "80\n80\nE0\n");
  // The name is in the FONT line and in FAMILY_NAME, and both must change. The loop ends because
  // the new name doesn't contain the old one.
  for (size_t at; (at = courier.find("Dots")) != courier.npos;) courier.replace(at, 4, "Courier");
  machine.Write(Fonts() / "courier.bdf", courier);
  Install(Path(kDejaVuFolder) / "DejaVuSans.ttf");
  ASSERT_TRUE(Start(0));
  const auto ask = [&](const char* name, int32_t script) {
    KJSearchParam param = {-1, script, -1, nullptr, nullptr, nullptr, nullptr};
    KJFontDict* const font = KJFindOrFauxFont(context, name, nullptr, &param, nullptr);
    // A font that stands in for another is reached through its shadow, so the shadow's name tells
    // whose glyphs would be used.
    KJFontDict* const shadow = KJGetShadowFont(font);
    return NameOf(shadow ? shadow : font);
  };
  // The bitmap face is taken for its exact name and Roman text. Greek, and names that merely begin
  // with Courier, must go to the outline font.
  EXPECT_EQ(ask("Courier", KJScriptRoman), "Courier");
  EXPECT_EQ(ask("Courier", KJScriptGreek), "DejaVuSans");
  EXPECT_EQ(ask("Courier New", KJScriptRoman), "DejaVuSans");
  EXPECT_EQ(ask("Courier Std", KJScriptRoman), "DejaVuSans");
  EXPECT_EQ(ask("Courier-Bold", KJScriptRoman), "DejaVuSans");
}

TEST_F(SystemText, BitmapFacesReachWindowsAndPrinters) {
  ASSERT_TRUE(Start(0));
  OLMTextRun run = Run(Find("Dots"), "L", 4);
  // A quarter turn counterclockwise about (50, 50): the foot of the L, which ran right, now runs
  // up, and the stem, which ran up, now runs left. The box moves from x = 50..53 to 47..50.
  const Ink upright = {50, 47, "#../#../###"}, turned = {47, 47, "..#/..#/###"};
  const SurfaceDevice printer = {SurfacePrinter, 300, 300, true};
  // The printer has 300 dots per inch and a page of one bit, yet the same ink is expected: a size
  // is given in pixels here, and the resolution must not scale it.
  NewPage(1, &printer);
  EXPECT_EQ(Show(run), upright);

  // The window is as large as a page, so InkOn() can read it. It lies away from the desktop's
  // corner, so ink placed by desktop coordinates would appear shifted by (30, 20).
  const SurfaceRect place = {30, 20, 30 + kSide, 20 + kSide};
  ASSERT_TRUE(SurfaceSetDesktop(200, 200, 32));
  SurfaceWindow* window = SurfaceNewWindow(&place);
  // From here `page` is the window's context, still owned by the fixture, and the next NewPage()
  // replaces it.
  SurfaceDeleteContext(std::exchange(page, SurfaceNewWindowContext(window)));
  EXPECT_EQ(Show(run, window), upright);
  SurfaceDeleteWindow(window);

  run.matrix = {0, -ToFixed(4), ToFixed(4), 0, 0, 0};
  EXPECT_EQ(Draw(run), turned);
  NewPage();
  EXPECT_EQ(Show(run), turned);
}

TEST_F(SystemText, RunsAreTurnedAndStretchedOrRefused) {
  ASSERT_TRUE(Start(0));
  using Box = std::array<int, 4>;
  // An A at size 20 reaches from 2 to 10 across and is 14 high, with an advance of 12. So "AA"
  // covers 52 to 62 + 10 = 72, and 36 to 50. Doubling the width gives 54 to 94. An empty box means
  // refusal: mirrored, slanted, tiny and huge text, a stretched Type 1 font, and the multiple
  // master font.
  const struct {
    const char* font;
    OLMMatrix device;
    std::optional<Box> box;
  } cases[] = {
      {"TestTrueType", kIdentity, Box{52, 36, 72, 50}},
      {"TestTrueType", {0, -1, 1, 0, 0, 0}, Box{36, 28, 50, 48}},
      {"TestTrueType", {0, 1, -1, 0, 0, 0}, Box{50, 52, 64, 72}},
      {"TestTrueType", {-1, 0, 0, -1, 0, 0}, Box{28, 50, 48, 64}},
      {"TestTrueType", {0.8f, 0.6f, -0.6f, 0.8f, 0, 0}, Box{52, 40, 76, 63}},
      {"TestTrueType", {2, 0, 0, 1, 0, 0}, Box{54, 36, 94, 50}},
      {"TestTrueType", {-1, 0, 0, 1, 0, 0}, {}},
      {"TestTrueType", {1, 0, 0, -1, 0, 0}, {}},
      {"TestTrueType", {1, 0, 0.2f, 1, 0, 0}, {}},
      {"TestTrueType", {0.01f, 0, 0, 0.01f, 0, 0}, {}},
      {"TestTrueType", {1000, 0, 0, 1000, 0, 0}, {}},
      {"TestType1-BoldIt", kIdentity, Box{52, 36, 72, 50}},
      {"TestType1-BoldIt", {2, 0, 0, 1, 0, 0}, {}},
      {"TestMM", kIdentity, {}},
  };
  for (const auto& c : cases) {
    const std::optional<Ink> ink = Draw(Run(Find(c.font), "AA", 20), c.device);
    // Whether the run was drawn is asserted first, because the next line reads the expected box
    // whenever there is ink. The number printed on failure is the index of the case.
    ASSERT_EQ(ink.has_value(), c.box.has_value()) << &c - cases;
    for (size_t i = 0; ink && i < 4; ++i) EXPECT_NEAR(ink->Box()[i], (*c.box)[i], 1) << &c - cases;
  }

  OLMTextRun run = Run(Find("TestTrueType"), "A", 20);
  run.flags |= OLMRunVertical;
  EXPECT_FALSE(Draw(run));
  EXPECT_FALSE(Draw(Run(Find("TestTrueType"), "Aж", 20)));  // .notdef has no character
  run = Run(Find("TestType1-BoldIt"), "A", 20);
  // A page of one bit can show black but not red, so the same run is drawn in one color and
  // refused in the other.
  EXPECT_TRUE(Draw(run, kIdentity, kBlack, 1));
  EXPECT_FALSE(Draw(run, kIdentity, kRed, 1));
}

TEST_F(SystemText, GivenPlacesAreKeptWithinTheClip) {
  ASSERT_TRUE(Start(0));
  OLMTextRun run = Run(Find("Dots"), "€€€€", 4);
  // With absolute places the entries' own x and y count, and the run's origin at (50, 50) doesn't.
  run.flags = OLMRunGlyphEntries | OLMRunAbsolute;
  // The places 11, 14.4, 17.8 and 21.2 go to the whole pixels 11, 14, 18 and 21. Each dash begins
  // one pixel earlier, at 10, 13, 17 and 20, which makes the gaps one, two and one pixels wide.
  for (int i = 0; i < 4; ++i) glyphs[i].x = ToFixed(11 + 3.4 * i), glyphs[i].y = ToFixed(11);
  EXPECT_EQ(Draw(run, kIdentity, kRed), (Ink{10, 10, "rr.rr..rr.rr"}));
  glyphs[1].y += ToFixed(1);
  // The matrix applies to absolute places too: its shift of 5 moves the left edge from 10 to 15.
  // Only the second dash went down a row.
  EXPECT_EQ(Draw(run, {1, 0, 0, 1, 5, 0}), (Ink{15, 10, "##.....##.##/...##......."}));

  NewPage();
  // Columns 11 to 13 remain. Of the first dash (10 and 11) that leaves 11, and of the second (13
  // and 14) it leaves 13, one row lower.
  const SurfaceRect clip = {11, 0, 14, kSide};
  SurfaceSelectClip(page, &clip, 1, SurfaceClipCopy);
  OLMFixedPoint origin = {};
  EXPECT_TRUE(run.server->DrawWithGDI(&run, &kIdentity, &origin, nullptr, page, kBlack));
  EXPECT_EQ(InkOn(page), (Ink{11, 10, "#../..#"}));
  EXPECT_FALSE(run.server->DrawWithGDI(&run, &kIdentity, &origin, nullptr, nullptr, kBlack));
  // 30000 still fits the fixed-point type, but the matrix then adds 3e9, which is more than a
  // 32-bit integer holds. The run must be refused, not wrapped around to some other place.
  glyphs[3].x = ToFixed(30000);
  EXPECT_FALSE(Draw(run, {1, 0, 0, 1, 3e9f, 0}));
}

// Within a pixel the system's glyphs must be the engine's; another face of the family is not.
TEST_F(SystemText, OnlyTheVeryFontIsDrawn) {
  const Path urw = "/usr/share/fonts/type1/urw-base35";
  for (const Path& file : {Path(kDejaVuFolder) / "DejaVuSans.ttf", urw / "StandardSymbolsPS.t1",
                           Path(kDejaVuFolder) / "DejaVuSans-Bold.ttf"}) {
    Install(file);
  }
  ASSERT_TRUE(Start(0));
  for (const auto& [name, text] :
       {std::pair("DejaVuSans", "éжW"), {"DejaVuSans-Bold", "éжW"}, {"StandardSymbolsPS", "Σ∞α"}}) {
    const OLMTextRun run = Run(Find(name), text, 16);
    const std::optional<Ink> drawn = Draw(run);
    ASSERT_TRUE(drawn) << name;
    NewPage();
    // The box from the graphics manager is the measure here, so no font's dimensions have to be
    // written into the test.
    const auto shown = Show(run).Box();
    for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(drawn->Box()[i], shown[i], 1) << name;
  }

  // Gives TestTrueType the system face of DejaVuSans. The system would then draw an A of another
  // shape, and the run must be refused even though the face exists.
  const KJLogFont other = ValueOf<KJLogFont>(Find("DejaVuSans"), "winlogfont").value();
  ASSERT_TRUE(KJDefKeyVal(Find("TestTrueType"), "winlogfont", &other));
  EXPECT_FALSE(Draw(Run(Find("TestTrueType"), "A", 16)));
}

TEST_F(SystemText, ThinStrokesStayInAFontThatDoesNotTell) {
  const Path mingti = "/usr/share/fonts/truetype/arphic/uming.ttc";
  if (!std::filesystem::exists(mingti)) GTEST_SKIP() << "needs fonts-arphic-uming";
  Install(mingti);
  ASSERT_TRUE(Start(0));
  const std::optional<Ink> dash = Draw(Run(Find("UMingCN"), "一", 12));
  ASSERT_TRUE(dash);
  // The stroke must be a single row without gaps, fully black: a missing pixel would read '.', a
  // gray one '?', and a second row would add a '/'.
  EXPECT_EQ(dash->rows, "#########");
}

TEST_F(SystemText, FauxGlyphsAreDrawnWhileTheyAreOnlyScaled) {
  Install(Path(kDejaVuFolder) / "DejaVuSans.ttf");
  ASSERT_TRUE(Start(0));
  KJFauxInfo info{};
  info.flags = KJFauxSmallCapitals;
  info.capHeight = 700;
  info.xHeight = 500;
  // `info` is captured by reference, so the changes made to it further down take effect at the
  // next call. The policy holds a single step, so no other step can supply the font.
  const auto faux = [&](const char* name, int32_t step = kjFauxRoman) {
    const int32_t steps[] = {step, kjPolicyEnd};
    const KJFontPolicy policy = steps;
    KJSearchParam param = {KJTechnologyAny, KJScriptRoman, KJTechnologyAny, nullptr,
                           &info,           nullptr,       "DejaVuSans"};
    KJFindOrFauxFontResult result{};
    return KJFindOrFauxFont(context, name, &policy, &param, &result);
  };

  const OLMTextRun run = Run(faux("SmallCaps"), "Hh", 30);
  const std::optional<Ink> drawn = Draw(run);
  ASSERT_TRUE(drawn);
  NewPage();
  EXPECT_NEAR(drawn->Width(), Show(run).Width(), 1);
  // The h must come out as a reduced capital. As an ordinary lowercase letter it would be about as
  // tall as the H, because of its ascender.
  const int small = Draw(Run(Find("SmallCaps"), "h", 30)).value().Height();
  EXPECT_LT(small, drawn->Height() - 2);

  info.italicAngle = -12;
  EXPECT_FALSE(Draw(Run(faux("Slanted"), "H", 30)));
  // The slant is taken back so that the last refusal is due to the emboldening alone.
  info.italicAngle = 0;
  EXPECT_FALSE(Draw(Run(faux("Emboldened", kjSyntheticBold), "H", 30)));
}

TEST_F(SystemText, TheSystemsFontsAreKeptUntilAFlushOrTwentyOthers) {
  // The engine is told to ignore font changes, so it goes on finding "Dots" after the files are
  // gone. Whether a size can still be drawn then depends only on the system fonts that are kept.
  ASSERT_TRUE(Start(KJFlagIgnoreFontChanges));
  const auto draws = [&](int size) { return Draw(Run(Find("Dots"), "L", size)).has_value(); };
  // These are 21 sizes: after size 4 come exactly twenty others, 5 to 24, which push it out. Size
  // 5 is the oldest that remains.
  for (int size = 4; size <= 24; ++size) ASSERT_TRUE(draws(size));
  for (const char* file : {"dots4.bdf", "dots5.bdf"}) remove(Fonts() / file);
  EXPECT_TRUE(draws(5));
  EXPECT_FALSE(draws(4));
  EXPECT_TRUE(draws(24));
  // Size 24 was drawn a moment ago, so only the flush can make the next attempt need the deleted
  // files.
  KJGetOLMFontServer()->FlushGDIFonts();
  EXPECT_FALSE(draws(24));
}

TEST_F(SystemText, RefusedMemoryRefusesTheRun) {
  ASSERT_TRUE(Start(0));
  const OLMTextRun run = Run(Find("TestTrueType"), "AA", 20);
  // Each pass grants one more allocation than the last, so the failure moves through the steps of
  // drawing one by one until nothing is refused. Draw() checks at each failure that the page
  // stayed blank. The limit of 2000 ends the loop if the run is never drawn.
  for (int granted = 0;; ++granted) {
    ASSERT_LT(granted, 2000);
    memory.grantsLeft = granted;
    if (Draw(run)) break;
  }
  memory.grantsLeft = -1;
  // The two letters reach from 52 to 72, so the run that finally succeeded was drawn whole.
  EXPECT_EQ(InkOn(page).Width(), 20);
}

// ==== The type manager ====

class TypeManager : public FontEngine {
 protected:
  static constexpr char kInstallerKey[] =
      "HKEY_LOCAL_MACHINE\\Software\\Microsoft\\Windows NT\\CurrentVersion\\Type 1 Installer\\"
      "Type 1 Fonts";

  // The fonts go to a folder of their own instead of through Install(), so that the engine learns
  // of them from the type manager's lists or its driver.
  TypeManager() {
    UseOwnInstalledFonts();
    for (const char* file : {"type1.pfb", "type1.pfm", "masters.pfb", "cid.otf", "opentype.otf"}) {
      machine.Write("C/PSFONTS/"s + file, machine.Read(Path(TEST_FONTS_FOLDER) / file));
    }
  }

  // A library that is loaded is found by its name.
  static TestTypeManager& LoadDriver(const char* path = DRIVER_ON_NT) {
    // The driver's state is an object inside the library and outlives a test. Assigning a fresh
    // value clears the answers of the previous test, and the reference returned is to that same
    // object, which the test then fills in.
    return *static_cast<TestTypeManager*>(dlsym(dlopen(path, RTLD_NOW), "testTypeManager")) = {};
  }

  // A driver stays started until the process ends, so other starts need a process of their own.
  template <typename Body>
  void InNewProcess(Body body) {
    // In this style the child runs the test program anew, instead of going on from a copy of a
    // process in which a driver may already be started.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [&] {
      body();
      Stop();
      remove_all(machine.Folder());
      // _Exit() runs no destructors, hence the explicit Stop() and the removal of the folder
      // above. A failed expectation in the body makes the exit code 1, which the parent reports.
      // An ASSERT leaves only the body, so the cleanup still happens.
      std::_Exit(HasFailure());
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
  }

  void SetText(const char* key, const char* name, const char* text) {
    platform::Registry registry;
    registry.SetText(key, name, text);
    ASSERT_FALSE(registry.Flush());
  }

  // `texts` has a '|' after each.
  void ListInRegistry(const char* name, std::string texts) {
    // The registry stores a list of texts with a zero byte after each and one more at the end. The
    // last one is added below, so "T|a.pfb|" becomes T, 0, a.pfb, 0, 0.
    std::ranges::replace(texts, '|', '\0');
    platform::Registry registry;
    registry.Set(kInstallerKey, {name, platform::RegistryValue::Type::TextList, texts + '\0'});
    ASSERT_FALSE(registry.Flush());
  }

  // Keeps two failures apart: "no font" when the engine doesn't know the name, and "no face" when
  // it has the font but no system face for it.
  std::string FaceOf(const char* name) const {
    if (!Find(name)) return "no font";
    const auto face = ValueOf<KJLogFont>(Find(name), "winlogfont");
    if (!face) return "no face";
    return face->faceName + " "s + std::to_string(face->weight) + (face->italic ? " italic" : "");
  }

  // The tests find the font file at index 0 and its metrics at index 1.
  static auto FilesOf(KJFontDict* font) {
    return ValueOf<std::array<const char*, 3>>(font, "fullpath").value();
  }
  static Path MetricsOf(KJFontDict* font) { return FilesOf(font)[1]; }

  std::array<int32_t, 3> InstancesOfMM() const {
    return ValueOf<std::array<int32_t, 3>>(Find("TestMM"), "installedmminstances").value();
  }

  // The policy has one step, so a font found here wasn't supplied by another step. `result` is a
  // member because tests read the step and the CMap name from it afterwards.
  KJFontDict* AskDriver(const char* name) {
    const int32_t steps[] = {kjFindCIDBaseName, kjPolicyEnd};
    const KJFontPolicy policy = steps;
    return KJFindOrFauxFont(context, name, &policy, nullptr, &result);
  }

  KJFindOrFauxFontResult result{};
};

TEST_F(TypeManager, TheProfileListsFontsAndInstances) {
  // The suffix s makes a std::string of the whole literal. As a plain C string it would end at the
  // first zero byte.
  machine.Write("C/PSFONTS/stub.PSS", "\x80\1_\0\0\0%!\n/TestMM_300_500_[1 0]/TestMM "s);
  // Each entry has its own outcome: the files of Lost don't exist, and NoComma lacks the comma
  // before the path, so TestCID stays unknown. The masters are listed twice, the second time in
  // capitals, and the face comes from [MMFonts], not from Again. The stub adds no font but an
  // instance at 300 and 500.
  machine.Write("C/WINDOWS/RUX.INI",
                "[Fonts]\nLost=a.pfm,C:\\none.pfb\nNoComma=C:\\psfonts\\cid.otf\n"
                "Face,BOLDITALIC=C:\\psfonts\\type1.pfm,C:\\psfonts\\type1.pfb\n"
                "Again=,C:\\PSFONTS\\MASTERS.PFB\nMM_300 500=,C:\\psfonts\\stub.pss\n"
                "[MMFonts]\nMM,Italic=,C:\\psfonts\\masters.pfb\n");
  // The second start can use what the first one saved, and must come to the same faces, metrics
  // and instances.
  for (const char* pass : {"scanned", "cached"}) {
    ASSERT_TRUE(Start(0));
    EXPECT_EQ(FaceOf("TestType1-BoldIt"), "Face 700 italic") << pass;
    EXPECT_EQ(MetricsOf(Find("TestType1-BoldIt")), machine.Root() / "C/PSFONTS/type1.pfm");
    EXPECT_EQ(FaceOf("TestMM"), "MM 400 italic");
    EXPECT_EQ(FaceOf("TestCID"), "no font");
    EXPECT_THAT(InstancesOfMM(), testing::ElementsAre(2, ToFixed(300), ToFixed(500)));
    Stop();
  }
  ASSERT_TRUE(Start(KJFlagNoInstalledFonts));
  EXPECT_EQ(FaceOf("TestMM"), "no font");
}

TEST_F(TypeManager, TheRegistryListsFontsAndTheDriverNamesTheirFaces) {
  TestTypeManager& driver = LoadDriver();
  driver.name = "Test-Bold";
  driver.menuName = "Menu";
  driver.style = 2;
  // The entries below that give bare file names, such as masters.pfb, are looked up in this
  // folder.
  SetText(
      "HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders",
      "Fonts", "C:\\PSFONTS");
  // The metrics are taken from the text after the font file, not from the one before it: C:\x.pfm
  // doesn't exist. The driver is asked for "Test-Bold", with a hyphen for the space, and its menu
  // name and style give "Menu 700".
  ListInRegistry("Test Bold", "T|C:\\x.pfm|C:\\psfonts\\type1.pfb|C:\\psfonts\\type1.pfm|");
  // This name stands for an instance of TestMM, so its file isn't taken as a font and TestCID
  // stays unknown.
  ListInRegistry("TestMM_300_500_", "T|C:\\x.pfm|C:\\psfonts\\cid.otf|");
  ListInRegistry("My_Masters", "M|masters.mmm|masters.pfb|");
  ListInRegistry("Open_Type (OpenType)", "T|x.pfm|opentype.otf|");
  // An entry with too few texts must be passed over without disturbing the others.
  ListInRegistry("Short", "T");
  ASSERT_TRUE(Start(0));
  EXPECT_EQ(FaceOf("TestType1-BoldIt"), "Menu 700");
  EXPECT_EQ(MetricsOf(Find("TestType1-BoldIt")), machine.Root() / "C/PSFONTS/type1.pfm");
  EXPECT_EQ(FaceOf("TestMM"), "no face");
  EXPECT_EQ(FaceOf("TestOpenType"), "no face");
  EXPECT_EQ(FaceOf("TestCID"), "no font");
  EXPECT_THAT(InstancesOfMM(), testing::ElementsAre(2, ToFixed(300), ToFixed(500)));
}

TEST_F(TypeManager, FontsThatItGainsOrLosesAreNoticed) {
  const auto list = [&](const std::string& font) {
    machine.Write("C/WINDOWS/RUX.INI", "[Fonts]\nFace=,C:\\psfonts\\" + font + "\n");
  };
  list("masters.pfb");
  ASSERT_TRUE(Start(0));
  EXPECT_TRUE(Find("TestMM"));
  list("type1.pfb");
  NoticeChanges(context);
  EXPECT_TRUE(Find("TestType1-BoldIt"));
  // A lookup may still return something for the lost name, so the test asks whether that is the
  // genuine font.
  EXPECT_NE(KJGetFindOrFauxFontStatus(Find("TestMM")), kjFontGenuine);
}

TEST_F(TypeManager, OlderSystemsMaySwitchItOff) {
  // Each call starts and stops the engine, because the settings are read at the start. The
  // registry isn't reset in between: values set by an earlier step still hold in the later ones,
  // so the order of the steps matters.
  const auto lists = [&](const std::string& settings) {
    machine.Write("C/WINDOWS/RUX.INI", "[Fonts]\nMM=,C:\\psfonts\\masters.pfb\n" + settings);
    const bool found = Start(0) && Find("TestMM");
    Stop();
    return found;
  };
  SetText(platform::kWindowsVersionKey, "VersionNumber", "4.10");
  // On this version the profile decides: without the setting the type manager is on, and with OFF
  // or an empty value it is off.
  EXPECT_TRUE(lists(""));
  EXPECT_FALSE(lists("[Settings]\nRUX=OFF\n"));
  EXPECT_FALSE(lists("[Settings]\nRUX=\n"));
  // Once the NT key exists, the list of font drivers decides instead. The fonts are gone until the
  // driver is entered there, and then RUX=Off has no effect.
  SetText(platform::kNtVersionKey, "CurrentVersion", "4.0");
  EXPECT_FALSE(lists(""));
  SetText((platform::kNtVersionKey + "\\Font Drivers"s).c_str(), "Quennel Rux", "rux.dll");
  EXPECT_TRUE(lists("[Settings]\nRUX=Off\n"));
}

TEST_F(TypeManager, ASearchAsksTheDriverForAFontThatIsNotListed) {
  TestTypeManager& driver = LoadDriver();
  ASSERT_TRUE(Start(KJFlagSharedFolder));
  // The driver's answer is checked against the file: type1.pfb holds TestType1-BoldIt, so it can't
  // serve as Impostor. In the next attempt the name is right, but the companion file is another
  // font and not metrics.
  driver.name = "Impostor";
  driver.paths[0] = "C:\\psfonts\\type1.pfb";
  EXPECT_FALSE(AskDriver("Impostor"));
  driver.name = "TestType1-BoldIt";
  driver.paths[2] = "C:\\psfonts\\masters.pfb";
  EXPECT_FALSE(AskDriver("TestType1-BoldIt"));

  // The seed is taken after the refusals, so the increase checked below belongs to the font that
  // was accepted.
  const int32_t seed = KJGetFontSetSeed(context, 0, 0);
  driver.paths[2] = "C:\\psfonts\\type1.pfm";
  KJFontDict* font = AskDriver("TestType1-BoldIt");
  ASSERT_TRUE(font);
  EXPECT_EQ(result.step, kjFindCIDBaseName);
  EXPECT_EQ(MetricsOf(font), machine.Root() / "C/PSFONTS/type1.pfm");
  EXPECT_EQ(GlyphsOfText(font, "A").size(), 1u);
  EXPECT_GT(KJGetFontSetSeed(context, 0, 0), seed);

  // The driver knows the whole name, while the file holds only TestCID. The rest after the hyphen
  // must come back as the name of the CMap.
  driver.name = "TestCID-90ms-RKSJ-H";
  driver.paths[0] = "C:\\psfonts\\cid.otf";
  EXPECT_EQ(NameOf(AskDriver("TestCID-90ms-RKSJ-H")), "TestCID");
  EXPECT_STREQ(result.cmapName, "90ms-RKSJ-H");

  Install("truetype.ttf");
  NoticeChanges(context);
  EXPECT_TRUE(Find("TestTrueType"));
  // Scanning for the new font must keep the one that the driver supplied, and as the same
  // dictionary, since callers may hold on to it.
  EXPECT_EQ(Find("TestType1-BoldIt"), font);
}

TEST_F(TypeManager, TheDriverIsAskedFirstForMenuNames) {
  TestTypeManager& driver = LoadDriver();
  // Windows face names hold 31 characters, so the driver knows only the beginning of this name of
  // 40. The request uses the full name and must still match.
  const std::string menuName(40, 'm');
  driver.menuName = menuName.substr(0, 31);
  driver.style = 1;
  driver.psName = "TestTrueType";
  ASSERT_TRUE(Start());

  char psName[64] = {}, family[64] = {};
  KJFontNamesRequest names{};
  const auto ask = [&](KJStyleRequest style, size_t room, char* familyBuffer) {
    const size_t length = menuName.size();
    names.postScriptName = {psName, room};
    names.familyName = {familyBuffer, 63};
    return KJGetFontNamesFromMenuName(context, menuName.c_str(), &length, &style, &names,
                                      KJPlatformWindows, KJScriptRoman, false);
  };
  const KJStyleRequest italic = {false, true}, bold = {true, false};
  EXPECT_EQ(ask(italic, 5, nullptr), KJStatusTooSmall);
  // The needed length is reported even when the buffer is too small: the 12 letters of
  // TestTrueType, without the closing zero.
  EXPECT_EQ(names.postScriptName.length, 12u);
  EXPECT_EQ(ask(italic, 63, nullptr), KJStatusOk);
  EXPECT_STREQ(psName, "TestTrueType");
  EXPECT_EQ(ask(bold, 63, nullptr), KJStatusBadFont);

  // The driver supplies a PostScript name but no family name. That takes the font itself, so the
  // same request fails until the font is installed and its folder added.
  EXPECT_EQ(ask(italic, 63, family), KJStatusBadFont);
  Install("truetype.ttf");
  ASSERT_TRUE(AddFolder(Fonts()));
  EXPECT_EQ(ask(italic, 63, family), KJStatusOk);
  EXPECT_STREQ(family, "Test TrueType");
}

TEST_F(TypeManager, ADriverThatIsNotUpIsFinishedAndNeverAsked) {
  InNewProcess([&] {
    TestTypeManager& driver = LoadDriver();
    // The driver has a complete answer ready for TestMM, so the failed search shows that it wasn't
    // asked. It must still be finished, exactly once.
    driver.isUp = false;
    driver.name = "TestMM";
    driver.paths[0] = "C:\\psfonts\\masters.pfb";
    ASSERT_TRUE(Start());
    EXPECT_FALSE(AskDriver("TestMM"));
    EXPECT_EQ(driver.finishCalls, 1);
  });
}

TEST_F(TypeManager, OnThe95LineItNamesOpenTypeFilesInShortPaths) {
  InNewProcess([&] {
    SetText(platform::kWindowsVersionKey, "VersionNumber", "4.10");
    TestTypeManager& driver = LoadDriver(DRIVER_ON_95);
    driver.version = 0x13;
    driver.pathSize = 48;
    driver.name = "Test OpenType Bold";
    driver.ntmFlags = 1 << 17;
    driver.paths[0] = "C:\\psfonts\\opentype.otf";
    for (const char* file : {"opentype.otf", "cid.otf"}) Install(file);
    ASSERT_TRUE(Start(0));
    // The same font is also installed in the system's folder, but the path must be the one that
    // the driver named. TestCID, which the driver doesn't name, isn't found although its file is
    // installed too.
    EXPECT_EQ(FilesOf(Find("TestOpenType"))[0], machine.Root() / "C/PSFONTS/opentype.otf");
    EXPECT_FALSE(Find("TestCID"));

    driver.name = "TestType1-BoldIt";
    driver.paths[0] = "C:\\psfonts\\type1.pfb";
    // This driver gives the metrics in the second path, while the one for NT gives them in the
    // third.
    driver.paths[1] = "C:\\psfonts\\type1.pfm";
    EXPECT_EQ(MetricsOf(AskDriver("TestType1-BoldIt")), machine.Root() / "C/PSFONTS/type1.pfm");
  });
}

}  // namespace
