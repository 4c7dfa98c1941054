// Positions, metrics, maps and outlines of glyphs, through the font engine's exports. The fonts'
// A is the box (100, 0) to (500, 700) and 600 wide; their V is 650 wide.

#include <gmock/gmock.h>

#include <array>
#include <sstream>
#include <vector>

#include "glyph_runs.h"
#include "test_font_engine.h"

namespace {

using testing::ElementsAre;
using Numbers = std::vector<double>;

// The test fonts hold the same A in different formats, so one set of expected numbers serves for
// all of these names.
constexpr const char* kOneOfEachFormat[] = {
    "TestTrueType", "TestOpenType",     "TestCID", "TestBare",     "TestBareCID",
    "TestHex",      "TestType1-BoldIt", "TestMM",  "TestCIDType1", "TestMember-Two"};

// The size goes on the diagonal: scaling alone, without slant or turn. At Scale(1000) results read
// as thousandths of an em.
KJMatrix Scale(double size) { return {ToFixed(size), 0, 0, ToFixed(size)}; }

// Fixed-point numbers have 16 bits of fraction and seldom hit a decimal exactly: 0.6 is stored as
// 39321/65536, a little less. Rounding to tenths lets the tests compare with plain decimals.
double Rounded(KJFixed value) { return std::round(FromFixed(value) * 10) / 10; }

// Each test starts with the whole set of test fonts loaded from a folder of its own, and may
// change those files freely.
class Glyphs : public FontEngine {
 protected:
  void SetUp() override {
    for (const auto& file : std::filesystem::directory_iterator(TEST_FONTS_FOLDER))
      if (file.is_regular_file()) Install(file.path());
    ASSERT_TRUE(Start(kCMapsOnly) && AddFolder(Fonts()));
  }

  // The position matters for maps as well as for outlines, since its fraction decides how a glyph
  // falls on the pixels. A text that gives no glyph throws at at(0).
  static KJGlyphEntry Glyph(KJFontDict* font, const char* character, double x = 0) {
    KJGlyphEntry entry = GlyphsOfText(font, character).at(0);
    entry.x = ToFixed(x);
    return entry;
  }

  // Advance x and y, the box, origin x and y, at 1000 units an em.
  static Numbers Metrics(KJFontDict* font, uint32_t options = 0, const KJFixed* design = nullptr) {
    const KJMatrix scale = Scale(1000);
    KJFontInst* instance = KJCreateFontInstance(font, &scale, design, nullptr, options);
    // The eight numbers are filled by one call: advance in 0 and 1, the box in 2 to 5, the origin
    // in 6 and 7. The y axis points down, so the top of the A is at -700.
    KJFixed v[8];
    KJGet1GlyphMetrics(instance, Glyph(font, "A").glyph, v, v + 1, v + 2, v + 6, v + 7);
    KJDeleteFontInstance(instance);
    Numbers numbers;
    for (KJFixed value : v) numbers.push_back(Rounded(value));
    return numbers;
  }

  // A letter for each segment, with the first point of those that have one. Deletes the iterator.
  static std::string Walk(KJOutlineIter* iterator) {
    std::ostringstream path;
    KJFixed x, y;
    // A segment of 0 ends the walk. With a null iterator this happens at once, so the result is
    // empty.
    while (const int32_t segment =
               KJNextOutlineSegment(iterator, &x, &y, nullptr, nullptr, nullptr, nullptr)) {
      // The segment's number picks the letter: 1 is the start of a glyph, 2 a move, 3 a line, 4 a
      // curve, 5 a closed path and 6 the end of a glyph. A lone "(" thus means a glyph that began
      // and never ended.
      path << ".(MLCZ)"[segment];
      // Adding 0.0 turns a negative zero into a plain one, which would otherwise print as "-0". Of
      // a curve just the first point is printed.
      if (segment >= KJSegmentMove && segment <= KJSegmentCurve)
        path << Rounded(x) + 0.0 << ',' << Rounded(y) + 0.0;
    }
    KJDeleteOutlineIter(iterator);
    return path.str();
  }

  // The byte of a pixel, counted from the glyph's origin; for 4-bit maps its half.
  static int Pixel(const KJGlyphEntry& entry, int depth, int x, int y, int channel = 0) {
    // The engine leaves a pointer to the map in the glyph's entry, and the pixels follow directly
    // behind the map's header. The pointer can be used while the map is locked.
    const auto* map = static_cast<const KJGlyphMap*>(entry.spare);
    x += map->xOffset;
    y += map->yOffset;
    // Everything outside the map counts as blank, so callers may ask for pixels around a glyph and
    // for glyphs whose map has no rows.
    if (x < 0 || y < 0 || y >= map->rows || x * depth >= 8 * map->rowBytes) return 0;
    const auto* row = reinterpret_cast<const uint8_t*>(map + 1) + y * map->rowBytes;
    // One-bit maps have their leftmost pixel in the highest bit: x = 2 is shifted down by 5.
    if (depth == 1) return row[x / 8] >> (7 - x % 8) & 1;
    // Four-bit maps have the left pixel in the lower half of the byte: x = 0 is shifted by 0 and x
    // = 1 by 4. Otherwise a pixel takes four bytes, one for each channel.
    return depth == 4 ? row[x / 2] >> (x % 2 * 4) & 15 : row[4 * x + channel];
  }
  static std::vector<int> Row(const KJGlyphEntry& entry, int depth, int y, int width) {
    std::vector<int> row;
    for (int x = 0; x < width; ++x) row.push_back(Pixel(entry, depth, x, y));
    return row;
  }

  // Fills in the entry's map and hands out a lock. The caller reads the pixels first and then
  // releases the lock.
  static KJStatus Maps(KJFontDict* font, KJGlyphEntry& entry, double size, int32_t kind,
                       void** lock) {
    const KJMatrix scale = Scale(size);
    return KJGetGlyphMaps(font, &entry, 1, &scale, nullptr, kind, nullptr, nullptr, nullptr, lock);
  }
};

TEST_F(Glyphs, EveryFormatMeasuresAndDrawsAlike) {
  for (const char* name : kOneOfEachFormat) {
    SCOPED_TRACE(name);
    KJFontDict* font = Find(name);
    ASSERT_TRUE(font);
    EXPECT_THAT(Metrics(font), ElementsAre(600, 0, 100, -700, 500, 0, 0, 0));

    KJGlyphEntry glyphs[] = {Glyph(font, " "), Glyph(font, "A", 30)};
    const KJMatrix scale = Scale(12);
    // At size 12 the A reaches from 1.2 to 6 and up to 8.4. Its position of 30 is added to x,
    // which gives 31.2 and 36. The space has no path, but still its start and end.
    EXPECT_EQ(Walk(KJCreateOutlineIter(font, &scale, nullptr, glyphs, 2, 0)),
              "()(M31.2,0L36,0L36,-8.4L31.2,-8.4Z)");

    void* lock = nullptr;
    ASSERT_EQ(Maps(font, glyphs[1], 10, KJMapsBiLevel, &lock), KJStatusOk);
    // At size 10 the box covers columns 1 to 4 and rows -7 to -1. This is its top row; the next
    // line checks that the rows just above and just below are blank.
    EXPECT_THAT(Row(glyphs[1], 1, -7, 7), ElementsAre(0, 1, 1, 1, 1, 0, 0));
    EXPECT_EQ(Pixel(glyphs[1], 1, 2, -8) + Pixel(glyphs[1], 1, 2, 0), 0);
    KJReleaseGlyphMapLocks(lock);
  }
}

TEST_F(Glyphs, CombiningMarksOfCJKFontsTakeNoRoom) {
  constexpr const char* kFile = "/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc";
  if (!std::filesystem::exists(kFile)) GTEST_SKIP() << "needs fonts-noto-cjk";
  Install(kFile, "noto/regular.ttc");
  ASSERT_TRUE(AddFolder(Fonts() / "noto"));
  KJFontDict* font = Find("NotoSansCJKjp-Regular");
  // The combining voiced sound mark and an ideographic tone mark. Both belong onto the character
  // before them, so the pen must not move.
  for (const char* mark : {"\u3099", "\u302A"}) {
    KJGlyphEntry glyph = Glyph(font, mark);
    KJFixedPoint end = {};
    KJGetGlyphLocations(font, &glyph, 1, nullptr, nullptr, &end, false);
    EXPECT_EQ(end.x, 0);
  }
}

// Tried on fonts that have glyphs for such characters, and on fonts that don't.
TEST_F(Glyphs, CharactersThatNobodyShouldSeeTakeNoRoomAndShowNothing) {
  ASSERT_TRUE(AddFolder(kDejaVuFolder));
  const KJMatrix scale = Scale(20);
  KJEncoding* arabic = KJNewEncoding();
  // In this code page the two bytes below are characters of no width, so the same rule is tried on
  // glyphs that come from an encoding and not from Unicode text.
  KJSetTrueTypeEncodingCodePage(arabic, 1256);
  for (const char* name : {"DejaVuSans", "TestTrueType", "TestOpenType", "TestCID"}) {
    SCOPED_TRACE(name);
    KJFontDict* font = Find(name);
    std::vector<KJGlyphEntry> glyphs =
        GlyphsOfText(font, "\u200C\u200D\u200E\u00AD\uFE0F\uFEFF\U000E0101");
    // One entry for each character, also for the last, which lies beyond the first 65536 code
    // points. The places from index 7 on are then free for the encoded bytes.
    ASSERT_EQ(glyphs.size(), 7u);
    const uint8_t bytes[] = {0x9D, 0xFE};  // no-joiner and right-to-left mark
    int32_t count = 2;
    glyphs.resize(9);
    // A font that cannot be read through this encoding returns a status other than 0, and the two
    // extra entries are dropped again.
    if (KJGetGlyphIDs(font, bytes, 2, arabic, 0, &glyphs[7], &count)) glyphs.resize(7);
    count = int32_t(glyphs.size());

    void* lock = nullptr;
    for (int time = 0; time < 2; ++time) {  // entries can be used again
      KJFixedPoint end = {0, 0};
      KJGetGlyphLocations(font, glyphs.data(), count, &scale, nullptr, &end, false);
      EXPECT_EQ(end.x, 0);
      EXPECT_EQ(KJGetGlyphMaps(font, glyphs.data(), count, &scale, nullptr, KJMapsGrey, nullptr,
                               nullptr, nullptr, &lock),
                KJStatusOk);
      // An invisible glyph still gets a map, one without rows, so a host can follow the pointer
      // without asking first.
      for (const KJGlyphEntry& glyph : glyphs)
        EXPECT_EQ(static_cast<const KJGlyphMap*>(glyph.spare)->rows, 0);
      KJReleaseGlyphMapLocks(lock);
    }
    EXPECT_EQ(Walk(KJCreateOutlineIter(font, &scale, nullptr, glyphs.data(), 2, 0)), "()()");

    glyphs[0].glyph = Glyph(font, "A").glyph;  // a host's own choice shows
    EXPECT_NE(Walk(KJCreateOutlineIter(font, &scale, nullptr, glyphs.data(), 1, 0)), "()");
  }
  KJDeleteEncoding(arabic);
}

TEST_F(Glyphs, SpacesThatAFontLacksHaveTheirOwnWidth) {
  Install("/usr/share/fonts/opentype/urw-base35/NimbusSans-Regular.otf");
  // The folder was added before this font lay in it, so it is added again to have the new file
  // found.
  ASSERT_TRUE(AddFolder(Fonts()));
  KJFontDict* font = Find("NimbusSans-Regular");
  ASSERT_TRUE(font);
  const KJMatrix scale = Scale(1000);
  const auto widthOf = [&](const char* text) {
    std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, text);
    KJFixedPoint end = {0, 0};
    KJGetGlyphLocations(font, glyphs.data(), glyphs.size(), &scale, nullptr, &end, false);
    return Rounded(end.x);
  };
  EXPECT_EQ(widthOf(" "), 278);
  // An em space and an ideographic space are one em wide and a thin space a fifth of an em. The
  // figure space takes the width of a digit and the punctuation space that of a full stop, so
  // those two are compared with the font's own glyphs.
  EXPECT_EQ(widthOf("\u2003"), 1000);
  EXPECT_EQ(widthOf("\u3000"), 1000);
  EXPECT_EQ(widthOf("\u2009"), 200);
  EXPECT_EQ(widthOf("\u2007"), widthOf("0"));
  EXPECT_EQ(widthOf("\u2008"), widthOf("."));
}

TEST_F(Glyphs, EveryFormatTellsItsKind) {
  ASSERT_TRUE(AddFolder(kDejaVuFolder));
  // The types are PostScript's: 42 for TrueType, 1 for Type 1, 2 for CFF and 9 for CID fonts. In
  // the style bits 2 is bold, as in DejaVuSansMono-Bold, and 3 is bold and italic together, as in
  // TestType1-BoldIt.
  const struct {
    const char* font;
    int32_t type, styleBits, isProportional;
  } cases[] = {{"TestTrueType", 42, 0, true},
               {"TestOpenType", 2, 2, true},
               {"TestBare", 2, 1, true},
               {"TestType1-BoldIt", 1, 3, true},
               {"TestCID", 9, 0, true},
               {"TestCIDType1", 9, 0, true},
               {"DejaVuSansMono-Bold", 42, 2, false}};
  for (const auto& [name, type, styleBits, isProportional] : cases) {
    SCOPED_TRACE(name);
    KJFontDict* font = Find(name);
    EXPECT_EQ(ValueOf(font, "fonttype"), type);
    EXPECT_EQ(ValueOf(font, "stylebits"), styleBits);
    EXPECT_EQ(ValueOf(font, "hasproproman"), isProportional);
    EXPECT_EQ(ValueOf(font, "cjkhasprophorizmetrics"), type == 9);
    EXPECT_EQ(ValueOf(font, "haspropvertmetrics"), 0);
    EXPECT_EQ(ValueOf(font, "hasoutlines"), 1);
    EXPECT_EQ(ValueOf(font, "syntheticstyle"), 0);
  }
  EXPECT_EQ(NameOf(Find("TestOpenType"), "kj_OS2VendorID"), "TEST");
  EXPECT_EQ(ValueOf(Find("TestOpenType"), "kj_OS2fsSelection"), 0x20);
  using Three = std::array<KJFixed, 3>;
  const Three underline = ValueOf<Three>(Find("TestCID"), "ideoUnderline").value();
  EXPECT_THAT(underline, ElementsAre(ToFixed(0.2), ToFixed(0.5), ToFixed(0.05)));
}

TEST_F(Glyphs, EveryFormatTellsItsVersion) {
  const Path urw = "/usr/share/fonts/type1/urw-base35/NimbusSans-Regular.t1";
  // The folder lies beside Fonts() and not in it, so adding it brings in this one font without
  // going through the others again.
  ASSERT_TRUE(AddFolder(Install(urw, "../more/nimbus.t1").parent_path()));
  for (const char* name : {"TestTrueType", "TestCIDType1", "NimbusSans-Regular"})
    EXPECT_EQ(ValueOf(Find(name), "version"), ToFixed(1)) << name;
}

TEST_F(Glyphs, KnownFaultsOfJapaneseFontsAreMadeUpFor) {
  for (const char* file : {"NoAdvances.ttf", "Osaka.ttf"})
    Install(Path("../coded_fonts") / file, Path("../more") / file);
  ASSERT_TRUE(AddFolder(Fonts() / "../more"));
  // Glyphs without an advance: one of no character, a narrow, a wide and a half-width one.
  KJGlyphEntry glyphs[] = {
      {0, 0, 9, nullptr}, {0, 0, 2, nullptr}, {0, 0, 3, nullptr}, {0, 0, 4, nullptr}};
  KJFixedPoint end = {};
  ASSERT_EQ(KJGetGlyphLocations(Find("NoAdvances"), glyphs, 4, nullptr, nullptr, &end, false), 0);
  // The first two glyphs get no advance, so the third still stands at 0. The wide one gets a whole
  // em and the half-width one half an em, which makes 1 and then 1.5.
  EXPECT_EQ(std::tuple(glyphs[2].x, glyphs[3].x, end.x), std::tuple(0, ToFixed(1), ToFixed(1.5)));

  // The last of the metrics is the y of the origin. The tolerance is needed because Metrics rounds
  // to tenths, and 9.375 comes back as 9.4.
  EXPECT_NEAR(Metrics(Find("Osaka"), KJInstanceVertical).back(), 150 - 140.625, 0.1);
}

TEST_F(Glyphs, LocationsAdvanceUnderTheMatrix) {
  KJFontDict* font = Find("TestTrueType");
  std::vector<KJGlyphEntry> glyphs = GlyphsOfText(font, "AV");
  KJFixedPoint end = {};
  ASSERT_EQ(KJGetGlyphLocations(font, glyphs.data(), 2, nullptr, nullptr, &end, false), KJStatusOk);
  // 0.6 times 65536 is 39321.6, and the fraction is cut off. Without a matrix an em is 1.
  EXPECT_EQ(glyphs[1].x, 39321);

  // A quarter turn, which sends the advance along y. The two glyphs are 0.6 and 0.65 wide,
  // together 125 at this size. The starting point is added as it is and not turned, so x remains
  // 5.
  const KJMatrix turned = {0, ToFixed(100), ToFixed(-100), 0};
  end = {ToFixed(5), 0};
  KJGetGlyphLocations(font, glyphs.data(), 2, &turned, nullptr, &end, false);
  EXPECT_EQ(std::pair(Rounded(end.x), Rounded(end.y)), std::pair(5.0, 125.0));

  // The point passed in is both start and result, so it is cleared for each call. A failure comes
  // back as a negative number, which no real width here can be mistaken for.
  const auto hintedEnd = [&](double size, int32_t kind) {
    const KJMatrix scale = Scale(size);
    end = {};
    const KJStatus status =
        KJGetHintedGlyphLocations(font, glyphs.data(), 2, &scale, nullptr, &end, false, kind);
    return status ? -status : Rounded(end.x);
  };
  EXPECT_EQ(hintedEnd(6, KJMapsBiLevel), 8);  // 3.6 and 3.9
  // Grey text keeps its fractions: 3.6 and 3.9 add up to 7.5, where two-level text rounds each to
  // 4.
  EXPECT_EQ(hintedEnd(6, KJMapsGrey), 7.5);
  // At this size two-level text is not rounded either. Whole pixels would give 25 and 27, which is
  // 52.
  EXPECT_EQ(hintedEnd(42, KJMapsBiLevel), 52.5);
  EXPECT_EQ(hintedEnd(12, 4), -KJStatusRefused);
}

TEST_F(Glyphs, IdsBeyondTheFontAreRefusedButCIDsAreNotdef) {
  KJGlyphEntry beyond = {0, 0, 60, nullptr};
  KJFixedPoint end = {};
  EXPECT_EQ(KJGetGlyphLocations(Find("TestBare"), &beyond, 1, nullptr, nullptr, &end, false),
            KJStatusNoSuchGlyph);
  EXPECT_EQ(KJGetGlyphLocations(nullptr, &beyond, 1, nullptr, nullptr, &end, false),
            KJStatusBadFont);
  for (const char* name : {"TestCID", "TestBareCID", "TestCIDType1"}) {
    // Neither number has a glyph of its own in these fonts. A CID font then shows its notdef
    // glyph, half an em wide, where the plain font above reports an error.
    for (uint32_t cid : {40, 60}) {
      beyond.glyph = cid;
      end = {};
      EXPECT_EQ(KJGetGlyphLocations(Find(name), &beyond, 1, nullptr, nullptr, &end, false), 0);
      EXPECT_EQ(end.x, ToFixed(0.5)) << name;
    }
  }
}

TEST_F(Glyphs, VerticalOriginsComeFromTablesOrTheEmBox) {
  // In vertical text the origin is above the middle of the glyph. Half the width of 600 is taken
  // from x, so 100 to 500 becomes -200 to 200. This font puts the origin 900 above the baseline,
  // so the box reaches from 200 to 900 below it.
  EXPECT_THAT(Metrics(Find("TestCID"), KJInstanceVertical),
              ElementsAre(0, 1100, -200, 200, 200, 900, 0, 200));
  KJFontDict* roman = Find("TestHex");
  // Without such tables the origin lies 880 above the baseline and the advance is one em.
  EXPECT_THAT(Metrics(roman, KJInstanceVertical),
              ElementsAre(0, 1000, -200, 180, 200, 880, 0, 180));

  KJGlyphEntry glyph = Glyph(roman, "A");
  const KJMatrix scale = Scale(100);
  KJOutlineIter* iterator;
  int32_t count = 1;
  ASSERT_EQ(
      KJNewCreateOutlineIter(roman, &iterator, &scale, nullptr, &glyph, &count, KJOutlinesVertical),
      0);
  // The same box at a tenth of the scale: the baseline is 88 below the origin and the top of the
  // letter 18.
  EXPECT_EQ(Walk(iterator), "(M-20,88L20,88L20,18L-20,18Z)");

  // An em box whose top is 0.9 above the baseline. Once it is set on the font, the origin moves
  // from 880 to 900, so the engine must not go on using the value it worked out before.
  const KJFixed higher[] = {0, ToFixed(-0.9), ToFixed(1), ToFixed(0.1)};
  ASSERT_TRUE(KJDefKeyVal(roman, "embox", higher));
  EXPECT_THAT(Metrics(roman, KJInstanceVertical),
              ElementsAre(0, 1000, -200, 200, 200, 900, 0, 200));
}

TEST_F(Glyphs, MastersBlendByDesignVector) {
  KJFontDict* font = Find("TestMM");
  // A weight of 800 and a width of 500. The A grows to 800 wide and its box to 700; with no vector
  // it stays at 600.
  const KJFixed design[] = {ToFixed(800), ToFixed(500)};
  EXPECT_THAT(Metrics(font, 0, design), ElementsAre(800, 0, 100, -700, 700, 0, 0, 0));
  EXPECT_EQ(Metrics(font)[0], 600);
  KJFixed weights[4];
  ASSERT_TRUE(KJConvertDesignVector(font, design, weights));
  // One share for each master, which together make 1. Here the second and the fourth count half
  // each.
  EXPECT_THAT(weights, ElementsAre(0, 0x8000, 0, 0x8000));
  EXPECT_FALSE(KJConvertDesignVector(Find("TestHex"), design, weights));

  using Axes = std::array<const char*, 2>;
  EXPECT_STREQ(ValueOf<Axes>(font, "designaxes").value()[1], "Width");
  std::string renamed = "Breadth";
  ASSERT_TRUE(KJDefKeyVal(font, "designaxes", Axes{"Weight", renamed.c_str()}.data()));
  // Changes the caller's text after the call. The font still says "Breadth", so it has taken a
  // copy of the strings and not just of the pointers.
  renamed[0] = 'x';
  EXPECT_STREQ(ValueOf<Axes>(font, "designaxes").value()[1], "Breadth");
}

TEST_F(Glyphs, GreyMapsFollowThePhase) {
  KJFontDict* font = Find("TestTrueType");
  // Positions fall on quarters of a pixel, after an eighth is added. 10.125 becomes 10.25, 10.5
  // stays at a half, and 10.875 becomes a full 11, so its row is the same as that for 10.
  const struct {
    double x;
    std::vector<int> row;
  } cases[] = {{10, {0, 15, 15, 15, 15, 0}},
               {10.125, {0, 15, 15, 15, 15, 7}},  // thin stems are darkened
               {10.5, {0, 11, 15, 15, 15, 11}},
               {10.875, {0, 15, 15, 15, 15, 0}}};
  const KJMatrix scale = Scale(10);
  std::vector<KJGlyphEntry> glyphs;
  for (const auto& c : cases) glyphs.push_back(Glyph(font, "A", c.x));
  glyphs.push_back(Glyph(font, " "));
  int32_t depth;
  KJFixed roundX, roundY;
  void* lock;
  ASSERT_EQ(KJGetGlyphMaps(font, glyphs.data(), 5, &scale, nullptr, KJMapsGrey, &depth, &roundX,
                           &roundY, &lock),
            0);
  // What a host has to add to a position before cutting it off: 0x2000 is an eighth, half of a
  // quarter-pixel step in x, and 0x8000 is a half, since y goes by whole pixels.
  EXPECT_EQ(std::tuple(depth, roundX, roundY), std::tuple(4, 0x2000, 0x8000));
  for (size_t i = 0; i < std::size(cases); ++i)
    EXPECT_EQ(Row(glyphs[i], 4, -3, 6), cases[i].row) << i;
  // The same glyph in the same phase shares one map, though the two stand at different positions.
  EXPECT_EQ(glyphs[0].spare, glyphs[3].spare);
  EXPECT_EQ(static_cast<const KJGlyphMap*>(glyphs[4].spare)->rows, 0);
  KJReleaseGlyphMapLocks(lock);
}

TEST_F(Glyphs, ColorMapsAreFilteredAsSet) {
  KJFontDict* font = Find("TestTrueType");
  const auto leftEdge = [&](int32_t filter) {
    EXPECT_EQ(KJRasterDevSetVal("colorFilter", &filter), KJStatusOk);
    // At size 20 the left edge of the A is at 2, and the third of a pixel moves it into the middle
    // of pixel 2. That is the pixel read below, in a row well inside the letter, so just the
    // horizontal filter shows.
    KJGlyphEntry glyph = Glyph(font, "A", 1.0 / 3);
    void* lock = nullptr;
    EXPECT_EQ(Maps(font, glyph, 20, KJMapsColor, &lock), KJStatusOk);
    std::vector<int> pixel;
    for (int channel = 0; channel < 4; ++channel) pixel.push_back(Pixel(glyph, 32, 2, -3, channel));
    KJReleaseGlyphMapLocks(lock);
    return pixel;
  };
  EXPECT_THAT(leftEdge(0), ElementsAre(255, 255, 0, 0));
  EXPECT_THAT(leftEdge(2), ElementsAre(255, 170, 85, 28));
  EXPECT_THAT(leftEdge(1), ElementsAre(255, 170, 85, 0));
}

TEST_F(Glyphs, SyntheticBoldTurnsWithTheText) {
  const int32_t steps[] = {kjSyntheticBold, kjPolicyEnd};
  const KJFontPolicy policy = steps;
  KJSearchParam param = {KJTechnologyAny, KJScriptRoman, KJTechnologyAny, nullptr,
                         nullptr,         nullptr,       "TestTrueType"};
  // There is no font called "Heavy", so the policy's step makes a bold one out of the font that
  // the search parameters name.
  KJFontDict* font = KJFindOrFauxFont(context, "Heavy", &policy, &param, nullptr);
  ASSERT_TRUE(font);
  // The reach is a little more than the size, so that the thickened letter lies within the square
  // that is searched, however it is turned.
  constexpr int kSize = 20, kReach = 24;
  // The ink of a V, as it was before it was turned, and where the next letter stands.
  const auto draw = [&](int a, int b, int c, int d) {
    const KJMatrix matrix = {ToFixed(kSize * a), ToFixed(kSize * b), ToFixed(kSize * c),
                             ToFixed(kSize * d)};
    KJGlyphEntry glyph = Glyph(font, "V");
    KJFixedPoint end{};
    KJGetHintedGlyphLocations(font, &glyph, 1, &matrix, nullptr, &end, false, KJMapsBiLevel);
    void* lock = nullptr;
    EXPECT_EQ(KJGetGlyphMaps(font, &glyph, 1, &matrix, nullptr, KJMapsBiLevel, nullptr, nullptr,
                             nullptr, &lock),
              KJStatusOk);
    std::vector<std::pair<int, int>> ink;
    for (int y = -kReach; y < kReach; ++y) {
      for (int x = -kReach; x < kReach; ++x) {
        // The middles of the pixels, in half pixels.
        const int across = a * (2 * x + 1) + c * (2 * y + 1),
                  up = b * (2 * x + 1) + d * (2 * y + 1);
        // Turning the middles instead of the corners keeps each pixel on a pixel. At half a turn
        // the pixel 0 has its middle at 1, which goes to -1 and so to pixel -1; negating the index
        // would have left it at 0. The sums are odd, so the halving is exact.
        if (Pixel(glyph, 1, (across - 1) / 2, (up - 1) / 2)) ink.emplace_back(x, y);
      }
    }
    KJReleaseGlyphMapLocks(lock);
    return std::pair(ink, std::abs(FromFixed(end.x)));
  };
  const auto upright = draw(1, 0, 0, 1);
  // Without this, maps that are all blank would count as alike.
  ASSERT_FALSE(upright.first.empty());
  EXPECT_EQ(draw(-1, 0, 0, -1), upright) << "by half";
  EXPECT_EQ(draw(-1, 0, 0, 1), upright) << "mirrored";
  // After a quarter turn the advance runs along y, while draw returns its x, so just the ink is
  // compared.
  EXPECT_EQ(draw(0, 1, -1, 0).first, upright.first) << "to the left";
  EXPECT_EQ(draw(0, -1, 1, 0).first, upright.first) << "to the right";
}

TEST_F(Glyphs, ANewShadingHoldsForTextThatIsLocked) {
  KJFontDict* font = Find("TestTrueType");
  const auto edge = [&](KJGlyphEntry& glyph, void** lock) {
    EXPECT_EQ(Maps(font, glyph, 20, KJMapsColor, lock), KJStatusOk);
    return Pixel(glyph, 32, 2, -3, 3);
  };
  // The copy is made before either has a map, so the second entry has to ask the engine for its
  // own.
  KJGlyphEntry first = Glyph(font, "A", 1.0 / 3), second = first;
  void *firstLock = nullptr, *secondLock = nullptr;
  int32_t filter = 1;
  ASSERT_EQ(KJRasterDevSetVal("colorFilter", &filter), KJStatusOk);
  EXPECT_EQ(edge(first, &firstLock), 0);
  filter = 2;
  KJRasterDevSetVal("colorFilter", &filter);
  // The same glyph at the same size and position is asked for while its first map is locked. It
  // must be drawn with the new filter and not be served from the old map, which in turn must stay
  // as it is for its holder.
  EXPECT_EQ(edge(second, &secondLock), 28);
  EXPECT_EQ(Pixel(first, 32, 2, -3, 3), 0) << "still there";
  KJReleaseGlyphMapLocks(firstLock);
  KJReleaseGlyphMapLocks(secondLock);
  // The filter is a setting of the rasterizer and not of a font or a lock, so it is set back.
  filter = 0;
  EXPECT_EQ(KJRasterDevSetVal("colorFilter", &filter), KJStatusOk);
}

TEST_F(Glyphs, MapsAndHandlesOutliveTheirFont) {
  KJFontDict* font = Find("TestOpenType");
  KJGlyphEntry glyph = Glyph(font, "A");
  void* lock;
  ASSERT_EQ(Maps(font, glyph, 10, KJMapsBiLevel, &lock), KJStatusOk);
  KJFontInst* instance = KJCreateFontInstance(font, nullptr, nullptr, nullptr, 0);
  KJOutlineIter* outlines = KJCreateOutlineIter(font, nullptr, nullptr, &glyph, 1, 0);
  // Purged before and after the font is deleted, so that nothing survives merely because it was
  // still in a cache. From here on just the lock, the instance and the iterator hold on to
  // anything.
  PurgeAll();
  KJDeleteFont(context, font);
  PurgeAll();
  // The glyph still begins, but its outline can no longer be fetched, and the walk ends there
  // instead of failing.
  EXPECT_EQ(Walk(outlines), "(");
  EXPECT_EQ(Pixel(glyph, 1, 2, -3), 1);
  // Starts at 1, so that the 0 is seen to come from the call. The handle of a deleted font answers
  // with zeros and still has to be deleted itself.
  KJFixed advance = 1;
  KJGet1GlyphMetrics(instance, glyph.glyph, &advance, nullptr, nullptr, nullptr, nullptr);
  EXPECT_EQ(advance, 0);
  KJDeleteFontInstance(instance);
  KJReleaseGlyphMapLocks(lock);
}

TEST_F(Glyphs, HugeMapsAndEmptyMatricesAreRefused) {
  KJFontDict* font = Find("TestTrueType");
  KJGlyphEntry glyph = Glyph(font, "A");
  // Starts as some address, so the null pointer afterwards shows that a refused call clears the
  // lock and leaves nothing to release.
  void* lock = &glyph;
  // At this size the A would be 12000 by 21000 pixels.
  for (int32_t kind : {KJMapsGrey, KJMapsGreyFineHints})
    EXPECT_EQ(Maps(font, glyph, 30000, kind, &lock), KJStatusRefused);
  EXPECT_EQ(lock, nullptr);
  const KJMatrix zero = {}, large = Scale(4096);
  EXPECT_EQ(KJCreateOutlineIter(font, &zero, nullptr, &glyph, 1, 0), nullptr);
  EXPECT_EQ(Walk(nullptr), "");
  // Just maps have such a limit. An outline at size 4096 is drawn in full: 500 becomes 2048 and
  // 700 becomes 2867.2.
  EXPECT_THAT(Walk(KJCreateOutlineIter(font, &large, nullptr, &glyph, 1, 0)),
              testing::HasSubstr("L2048,-2867.2"));
  EXPECT_THAT(Walk(KJCreateOutlineIter(font, nullptr, nullptr, &glyph, 1, 0)),
              testing::HasSubstr("L0.5,-0.7"));
}

TEST_F(Glyphs, HandlesDecodeAndKern) {
  const KJMatrix scale = Scale(100);
  for (auto [name, kerned] : {std::pair{"TestTrueType", true}, std::pair{"TestType1-BoldIt", true},
                              std::pair{"TestOpenType", false}}) {
    KJFontInst* instance = KJCreateFontInstance(Find(name), &scale, nullptr, nullptr, 0);
    const uint8_t text[] = "AV";
    int32_t used = 0;
    const uint32_t a = KJGet1GlyphID(instance, text, 2, &used);
    // The glyphs are A, V and A again, so there is one pair with kerning and one without.
    const uint32_t glyphs[] = {a, KJGet1GlyphID(instance, text + 1, 1, nullptr), a};
    // Two bytes were offered, but a character of this text takes one.
    EXPECT_EQ(used, 1);
    KJFixed x[2] = {};
    EXPECT_EQ(KJHasKerningTable(instance), kerned) << name;
    EXPECT_EQ(KJGet1Kern(instance, glyphs, 3, x, nullptr), kerned ? 2 : 0);
    // The first pair is moved by -80 thousandths, which is -8 at size 100; the second stays at 0.
    // The font without kerning leaves both as they were.
    EXPECT_EQ(std::pair(Rounded(x[0]), x[1]), std::pair(kerned ? -8.0 : 0, 0));
    KJDeleteFontInstance(instance);
  }
}

TEST_F(Glyphs, BaselinesShiftPoints) {
  KJFontDict* font = Find("TestCID");
  const KJMatrix scale = Scale(10);
  KJFixedPoint first = {}, second = {};
  const auto shift = [&](int32_t from, int32_t to, int32_t direction) {
    return KJTranslateBaseline(font, &first, 1, &second, 1, &scale, from, to, direction);
  };
  EXPECT_EQ(shift(KJBaselineRoman, KJBaselineEmTop, 0), KJStatusOk);
  EXPECT_EQ(shift(KJBaselineEmMiddle, KJBaselineEmTop, 1), KJStatusOk);
  EXPECT_EQ(shift(0, 8, 0), KJStatusAbsent);
  EXPECT_EQ(shift(0, 1, 2), KJStatusAbsent);
  // Direction 0 moves points along y and direction 1 along x. From the roman baseline to the top
  // of the em box is 8 at size 10, and from the middle to the top is half the size. The two calls
  // that were turned down have added nothing.
  EXPECT_EQ(std::pair(Rounded(first.y), Rounded(second.x)), std::pair(8.0, -5.0));
}

// FreeType is never told of a refusal; the engine has to unwind through it.
TEST_F(Glyphs, EveryRefusedAllocationIsSurvived) {
  for (const char* name : {"TestTrueType", "TestCID", "TestMM", "TestCIDType1"}) {
    KJFontDict* font = Find(name);
    KJGlyphEntry glyph = Glyph(font, "A");
    KJStatus status = KJStatusRefused;
    void* lock = nullptr;
    // Each round lets one more allocation through than the last, so the refusal moves on step by
    // step through the whole making of a map until nothing is refused. A status other than a
    // refusal ends the loop and fails the test.
    for (long grants = 0; status == KJStatusRefused; ++grants) {
      // Clears what the round before has left in the caches. Otherwise a later round would need
      // less memory and skip some of the places where a refusal can strike.
      PurgeAll();
      memory.grantsLeft = grants;
      status = Maps(font, glyph, 10, KJMapsGrey, &lock);
      // A negative number lifts the limit.
      memory.grantsLeft = -1;
    }
    ASSERT_EQ(status, KJStatusOk) << name;
    EXPECT_EQ(Pixel(glyph, 4, 2, -3), 15) << name;
    KJReleaseGlyphMapLocks(lock);
  }
}

TEST_F(Glyphs, AnOutlineWalkGoesOnAfterWantOfMemory) {
  KJFontDict* font = Find("TestTrueType");
  const KJGlyphEntry glyphs[] = {Glyph(font, "A"), Glyph(font, " ")};
  for (long grants = 0;; ++grants) {
    PurgeAll();
    KJOutlineIter* iterator = KJCreateOutlineIter(font, nullptr, nullptr, glyphs, 2, 0);
    const auto next = [&] {
      return KJNextOutlineSegment(iterator, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    };
    // The start of the glyph is fetched before memory runs short, so that the refusal strikes
    // while the outline itself is read.
    ASSERT_EQ(next(), KJSegmentGlyphStart);
    memory.grantsLeft = grants;
    const bool refused = next() != KJSegmentMove;
    memory.grantsLeft = -1;
    // Whether or not the step was refused, the rest of the walk must bring the A to its end and
    // then the space. A refusal may not make the iterator skip to the next glyph or stop for good.
    EXPECT_THAT(Walk(iterator), testing::EndsWith("Z)()")) << grants;
    if (!refused) break;
  }
}

TEST_F(Glyphs, AFontCutShortAfterTheScanEndsInAStatus) {
  for (auto [name, file] :
       {std::pair{"TestType1-BoldIt", "type1.pfb"}, std::pair{"TestBare", "bare.cff"},
        std::pair{"TestTrueType", "truetype.ttf"}}) {
    // The file shrinks after the engine has listed it, so the name is still found while most of
    // the data is gone.
    std::filesystem::resize_file(Fonts() / file, 100);
    KJGlyphEntry glyph = {0, 0, 1, nullptr};
    void* lock;
    EXPECT_EQ(Maps(Find(name), glyph, 10, KJMapsGrey, &lock), KJStatusRefused) << name;
  }
}

TEST_F(Glyphs, AnOutlineIteratorGoesOnAfterRefusedMemory) {
  KJFontDict* font = Find("TestTrueType");
  const KJGlyphEntry glyph = Glyph(font, "A");
  for (long grants = 0; grants < 100; ++grants, PurgeAll()) {
    KJOutlineIter* iterator = KJCreateOutlineIter(font, nullptr, nullptr, &glyph, 1, 0);
    // One variable of the lambda's own takes all the coordinates, as just the kinds of segment
    // matter here. It is changed by the calls, which is why the lambda is mutable.
    auto next = [&, x = KJFixed()]() mutable {
      return KJNextOutlineSegment(iterator, &x, &x, &x, &x, &x, &x);
    };
    ASSERT_EQ(next(), KJSegmentGlyphStart);
    memory.grantsLeft = grants;
    const int32_t refused = next();
    memory.grantsLeft = -1;
    // A refused step reports the end, and asking again with memory at hand gives the move that was
    // due. If the step went through, it has already returned that move, and asking again would be
    // one too far.
    EXPECT_EQ(refused == KJSegmentEnd ? next() : refused, KJSegmentMove) << grants;
    KJDeleteOutlineIter(iterator);
  }
}

}  // namespace
