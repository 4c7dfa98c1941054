/*
 * Loads small sample fonts in many formats and checks what the engine makes of them, from
 * recognition and names through outlines, glyph ids and kerning to multiple masters and em boxes.
 * The tests share the TestFonts fixture, whose Load() gives the font dictionary through which the
 * program, tables and measures are then fetched by key. The samples have much in common, such as
 * an A, a V and an em of 1000 units, so that one set of expected numbers can serve several
 * formats.
 */
#include <gmock/gmock.h>

#include "font_measures.h"
#include "kerning.h"
#include "test_fonts.h"

namespace kerjet {
namespace {

using testing::ElementsAre;
using FontFormats = TestFonts;

std::vector<double> Thousandths(KJFontDict& font, Atom key) {
  std::vector<double> numbers;
  // Dividing a 16.16 number by 65.536 gives thousandths: -0.7 is stored as -45875, which comes to
  // -699.997 and is rounded to -700. A key without a value gives an empty vector, which fails the
  // comparison instead of crashing.
  if (const auto value = font.GetDictVal(key))
    for (Fixed number : value->As<Fixed>()) numbers.push_back(std::round(number / 65.536));
  return numbers;
}

TEST_F(FontFormats, EachFormatIsNamedAndCounted) {
  using enum Technology;
  const struct {
    const char* file;
    size_t member;
    Technology technology;
    const char *name, *family, *style;
    int glyphs, weight, script;
  } cases[] = {
      {"truetype.ttf", 0, TrueType, "TestTrueType", "Test TrueType", "Regular", 4, 400, 0},
      {"opentype.otf", 0, Type1, "TestOpenType", "Test OpenType", "Bold", 4, 700, 0},
      {"cid.otf", 0, CID, "TestCID", "Test CID", "Regular", 56, 400, 1},
      {"collection.ttc", 1, Type1, "TestMember-Two", "Test Member", "Two", 4, 400, 0},
      {"bare.cff", 0, Type1, "TestBare", "Test Bare", "Italic", 4, 400, 0},
      {"bare_cid.cff", 0, CID, "TestBareCID", "Test Bare CID", "Light", 56, 300, 1},
      {"type1.pfb", 0, Type1, "TestType1-BoldIt", "Test Type 1", "Bold Italic", 4, 700, 0},
      {"hex.pfa", 0, Type1, "TestHex", "Test (Hex)", "Regular", 4, 400, 0},
      {"cid_type1.ps", 0, CID, "TestCIDType1", "Test CID", "Type1", 56, 400, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.file);
    FontNameRecord names;
    KJFontDict& font = Load(c.file, c.member, &names);
    EXPECT_EQ(font.technology(), c.technology);
    EXPECT_EQ(names.fontName, c.name);
    EXPECT_EQ(names.familyName, c.family);
    EXPECT_EQ(names.styleName, c.style);
    EXPECT_EQ(names.weightClass, c.weight);
    EXPECT_EQ(names.script, c.script);
    EXPECT_EQ(font.GetInt(key::numglyphs), c.glyphs);
    EXPECT_EQ(font.GetInt(key::unitsPerEm), 1000);
    EXPECT_EQ(font.GetAtom(key::ordering).view(), c.technology == CID ? "Japan1" : "");
    // In these values y grows downwards, so the top of the box is at -700 and the underline lies
    // at +100.
    EXPECT_THAT(Thousandths(font, key::fontbbox), ElementsAre(0, -700, 600, 0));
    EXPECT_THAT(Thousandths(font, key::underlineposition), ElementsAre(100, 50));
  }
}

// The family of "TestDrawnOn-Bold" would be the same.
TEST_F(FontFormats, APlainFaceKeepsTheFamilyAndWeightThatItStates) {
  FontNameRecord names;
  Load("drawn_on.pfb", 0, &names);
  EXPECT_EQ(names.familyName, "TestDrawnOn");
  // The weight of 600 has to come from the font's own Weight entry, since the plain style name
  // says nothing of it. A stated 500 would have become regular.
  EXPECT_EQ(names.weightClass, 600);
}

// The V's second contour lies in a subroutine.
TEST_F(FontFormats, AContourWithoutAMoveBeginsWhereTheLastLineEnded) {
  KJFontDict& font = Load("drawn_on.pfb");
  for (const uint32_t glyph : {GlyphA(font), GlyphV(font)}) {
    GlyphJob job;
    job.glyph = glyph;
    // At 1000 units to the em the outline comes out in the font's own units, so the points can be
    // compared with whole numbers.
    job.matrix = {IntToFixed(1000), 0, 0, IntToFixed(1000)};
    GlyphOutline outline;
    ASSERT_TRUE(GetFontProgram(font)->Scaler().GetGlyphJobOutline(job, outline));
    std::vector<std::pair<int, int>> starts;
    for (const OutlinePoint& point : outline) {
      // The shift drops the 16 fraction bits of the coordinates. Collecting just the moves gives
      // one starting point for each contour.
      if (point.kind == OutlinePoint::Kind::Move) starts.emplace_back(point.x >> 16, point.y >> 16);
    }
    // The second pair is the contour that has no move of its own; it must start at the end of the
    // last line and not at the origin.
    EXPECT_THAT(starts, ElementsAre(std::pair(100, 0), std::pair(500, -700))) << glyph;
  }
}

TEST_F(FontFormats, OtherFilesAreToldApart) {
  const auto technologyOf = [](std::string_view text) {
    return DetectFontFormat(platform::ByteView(text)).technology;
  };
  EXPECT_EQ(technologyOf(""), Technology::Invalid);
  // A PostScript file that merely uses a font has neither an encrypted part nor one of the
  // operators looked for, so it is no font.
  EXPECT_EQ(technologyOf("%!PS\n/Helvetica findfont showpage"), Technology::Invalid);
  EXPECT_EQ(technologyOf("%!PS\nbegincmap /CMapName /Mine-H def endcmap"), Technology::CMap);
  // This CMap lacks the "%!" line and is known by its first token, the name CIDInit.
  EXPECT_EQ(
      technologyOf("/CIDInit/ProcSet findresource begin begincmap /CMapName/Mine-H def endcmap"),
      Technology::CMap);
  EXPECT_EQ(technologyOf("%!PS\n/Mix [/One /Two] beginrearrangedfont"), Technology::Rearranged);
  using namespace std::literals;
  // The header claims 0x7FFFFFFF member fonts but ends after a single offset, so it must be
  // refused without reading further. The sv suffix keeps the zero bytes, at the first of which a
  // plain C string would end.
  EXPECT_EQ(technologyOf("ttcf\0\1\0\0\x7F\xFF\xFF\xFF\0\0\0\x10"sv), Technology::Invalid);
  EXPECT_EQ(Load("type1.pfm").technology(), Technology::PFM);
  EXPECT_EQ(Load("hex.afm").FontName().view(), "TestHex");
}

TEST_F(FontFormats, CodesLeadToGlyphsByName) {
  const auto glyphOfA = [&](const char* file) {
    KJFontDict& font = Load(file);
    // The lookup takes two steps, from the character code to a glyph id and from the id to a glyph
    // name. Comparing names keeps the test free of the order of glyphs in the files.
    const int32_t id = font.Get<IntArrayObj>(key::kj_defaulttype1bytemap)->items['A'];
    return font.Get<AtomArrayObj>(key::charstringnames)->items[id].view();
  };
  EXPECT_EQ(glyphOfA("type1.pfb"), "A");
  EXPECT_EQ(glyphOfA("bare.cff"), "A");
  EXPECT_EQ(glyphOfA("hex.pfa"), "V");  // by its own encoding
  EXPECT_THAT(GetFontProgram(Load("truetype.ttf"))->GlyphNames(),
              ElementsAre(".notdef", "space", "A", "V"));
}

TEST_F(FontFormats, CIDsAreMappedAndTheirDataFound) {
  const Ref<FontProgram> cff = GetFontProgram(Load("cid.otf"));
  // The glyph at index 3 has CID 55, the highest, which is why this font of few glyphs counts 56.
  // CID 54 falls into a gap and gives 0, and index 2 leads back to CID 34.
  EXPECT_EQ(cff->IndexOfGlyph(55), 3u);
  EXPECT_EQ(cff->IndexOfGlyph(54), 0u);
  EXPECT_EQ(cff->GlyphOfIndex(2), 34u);

  const Ref<FontProgram> type1 = GetFontProgram(Load("cid_type1.ps"));
  EXPECT_TRUE(type1->CID()->GetCharString(34));
  EXPECT_FALSE(type1->CID()->GetCharString(35));
  EXPECT_EQ(type1->CID()->GetSubrs(0).Size(), 5u);
  EXPECT_EQ(type1->Stems(34, {}).vertical, 80);
}

TEST_F(FontFormats, KerningComesFromTablesAndMetricsFiles) {
  for (auto [file, metrics] : {std::pair{"truetype.ttf", ""}, std::pair{"type1.pfb", "type1.pfm"},
                               std::pair{"hex.pfa", "hex.afm"}}) {
    KJFontDict& font = Load(file);
    // The metrics file must be known before the kerning table is asked for. The TrueType font has
    // its kerning inside and needs no path.
    if (*metrics) font.fontRecord.metricsPath = Path(metrics);
    const auto kerning = font.Get<SFNTKernTable>(key::kj_sfntkerntable);
    ASSERT_TRUE(kerning) << file;
    EXPECT_EQ(kerning->Adjustment(GlyphA(font), GlyphV(font)), FloatToFixed(-0.08)) << file;
    // A pair is ordered: A before V is drawn together by 0.08 em, but V before A is left alone.
    EXPECT_EQ(kerning->Adjustment(GlyphV(font), GlyphA(font)), 0) << file;
  }
  EXPECT_FALSE(Load("opentype.otf").GetDictVal(key::kj_sfntkerntable));
}

TEST_F(FontFormats, MastersAreBlendedAndSolvedFor) {
  KJFontDict& font = Load("masters.pfb");
  EXPECT_EQ(font.axisCount, 2u);
  // The axes run from 200 to 800 and from 300 to 700; they look a thousand times larger here
  // because of Thousandths().
  EXPECT_THAT(Thousandths(font, key::designaxeslimits), ElementsAre(2e5, 8e5, 3e5, 7e5));
  EXPECT_THAT(Thousandths(font, key::defaultdesignvector), ElementsAre(2e5, 3e5));

  const Fixed design[] = {IntToFixed(350), IntToFixed(500)};
  Fixed weights[4];
  ASSERT_TRUE(DesignToWeightVector(font, design, weights));
  // The design 350, 500 lies at (350 - 200) / 600 = 0.25 and (500 - 300) / 400 = 0.5 of the axes.
  // The first master gets 0.75 * 0.5 = 0.375, or 0x6000, and the second 0.25 * 0.5 = 0.125, or
  // 0x2000. The other two repeat this, as the second axis is at its middle.
  EXPECT_THAT(weights, ElementsAre(0x6000, 0x2000, 0x6000, 0x2000));
  Fixed back[kMaxDesignAxes];
  GetFontProgram(font)->GetMMHandler()->WeightVectorToDesign(weights, back);
  EXPECT_EQ(std::pair(back[0], back[1]), std::pair(design[0], design[1]));
  EXPECT_EQ(GetFontProgram(font)->Stems(1, weights).vertical, 105);

  const double stems[] = {80, 160, 90, 170}, boxes[] = {400, 500, 600, 700};
  // Both targets are what the masters give at the same weights: 105 for the stems, and 150 + 62.5
  // + 225 + 87.5 = 525 for the boxes. The solver must therefore return to 0.25 and 0.5, which are
  // parts of the axes and not design units.
  const MMHandler::Target targets[] = {{0, 105, stems}, {1, 525, boxes}};
  const auto solved = GetFontProgram(font)->GetMMHandler()->SolveDesignForTargets(targets);
  ASSERT_TRUE(solved);
  EXPECT_NEAR((*solved)[0], 0.25, 1e-6);
  EXPECT_NEAR((*solved)[1], 0.5, 1e-6);
}

TEST_F(FontFormats, EmBoxesBelongToCJKFonts) {
  // The box is a full em high, from 800 above the baseline to 200 below it.
  EXPECT_THAT(Thousandths(Load("cid.otf"), key::embox), ElementsAre(0, -800, 1000, 200));
  KJFontDict& roman = Load("opentype.otf");
  EXPECT_FALSE(roman.GetDictVal(key::embox));
  EXPECT_EQ(roman.cachedVerticalOrigin, KJFontDict::kNoVerticalOrigin);
  EXPECT_THAT(Thousandths(roman, key::horizontalmetrics), ElementsAre(-800, 200, 100));
}

}  // namespace
}  // namespace kerjet
