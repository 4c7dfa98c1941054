/*
 * Cuts glyphs out of whole CFF fonts and reads the results back, so that shapes, names and codes
 * are compared rather than bytes. CffGlyphs gives the shapes by glyph name, or by the CID in
 * decimal for a CID-keyed font, and ExpectSameGlyphs compares two such maps for the given number
 * of glyphs. Type 1 sources go through the font compiler first. A request holds views, so the
 * font's string and the arrays must live until CFFBuilderSubset returns.
 */
#include "cff_builder.h"

#include <numeric>
#include <random>

#include "cff_font_set.h"
#include "font_compiler.h"
#include "sfnt.h"
#include "test_printer.h"

namespace kerjet {
namespace {

using platform::ByteView;

std::string Text(const Bytes& bytes) { return {bytes.begin(), bytes.end()}; }

std::string Compiled(const char* file) {
  return Text(FontCompilerCompileFont(ByteView(ReadFontFile(file))).cff);
}

std::vector<uint16_t> FirstGlyphs(size_t count) {
  std::vector<uint16_t> ids(count);
  std::iota(ids.begin(), ids.end(), 0);
  return ids;
}

TEST(CFFBuilder, KeepsOutlinesAndWidths) {
  for (const std::string& cff :
       {ReadFontFile("operators.cff"), ReadFontFile("cid.cff"), Compiled("features.pfa")}) {
    const GlyphShapes expected = CffGlyphs(cff);
    // One id for each glyph of the source, so nothing is cut and every shape must come back.
    const std::vector<uint16_t> ids = FirstGlyphs(expected.size());
    ExpectSameGlyphs(CffGlyphs(Text(CFFBuilderSubset({ByteView(cff), "F", ids}))), expected,
                     ids.size());
  }
}

TEST(CFFBuilder, CutsARealFontAndItsSubroutines) {
  const std::string file =
      ReadFontFile("/usr/share/fonts/opentype/urw-base35/NimbusRoman-Regular.otf");
  const ByteView cff = Sfnt(ByteView(file)).Table("CFF "_tag);
  std::vector<uint16_t> ids = FirstGlyphs(62);
  // The ids run from 34 to 61 * 3 + 34 = 217 with gaps between them, so the glyphs get new numbers
  // and their names must follow.
  for (uint16_t& id : ids) id = static_cast<uint16_t>(id * 3 + 34);
  const Bytes subset = CFFBuilderSubset({cff, "F", ids});
  EXPECT_LT(subset.size(), cff.Size() / 5);
  // 63 is the 62 glyphs asked for and .notdef, which is kept although `ids` doesn't list it.
  ExpectSameGlyphs(CffGlyphs(Text(subset)), CffGlyphs(cff.Text()), 63);
}

TEST(CFFBuilder, MakesCIDsOfNames) {
  const std::string cff = Compiled("features.pfa");
  // With makeCIDKeyed these are the new CIDs and the names choose the glyphs: A becomes CID 700
  // and B becomes CID 5.
  const uint16_t ids[] = {700, 5};
  const char* names[] = {"A", "B"};
  const GlyphShapes source = CffGlyphs(cff);
  ExpectSameGlyphs(CffGlyphs(Text(CFFBuilderSubset({ByteView(cff), "F", ids, true, names}))),
                   {{"0", source.at(".notdef")}, {"700", source.at("A")}, {"5", source.at("B")}},
                   3);
  names[1] = "absent";
  EXPECT_THROW(CFFBuilderSubset({ByteView(cff), "F", ids, true, names}), platform::DamagedData);
  // Without makeCIDKeyed the same ids are glyph numbers, and this font doesn't have them both.
  EXPECT_THROW(CFFBuilderSubset({ByteView(cff), "F", ids}), platform::DamagedData);
}

TEST(CFFBuilder, FindsGlyphsByCID) {
  const std::string cff = ReadFontFile("cid.cff");
  const GlyphShapes source = CffGlyphs(cff);
  // The first CID is taken from the source itself. The second is one that it lacks, which must be
  // left out without an error, so 2 glyphs remain with .notdef.
  const uint16_t cids[] = {static_cast<uint16_t>(std::stoi(source.rbegin()->first)), 60000};
  const Bytes subset = CFFBuilderSubset(
      {.cff = ByteView(cff), .fontName = "F", .glyphs = cids, .glyphsAreCIDs = true});
  ExpectSameGlyphs(CffGlyphs(Text(subset)), source, 2);
}

TEST(CFFBuilder, KeepsTheCodesOfACustomEncoding) {
  const std::string cff = Compiled("/usr/share/fonts/type1/urw-base35/D050000L.t1");
  // fontTools reads the Encoding independently of this library. Codes that lead to .notdef are not
  // printed, so the three lines also show that no other code is left.
  EXPECT_EQ(RunOn("/usr/bin/python3 -c \"import sys; from fontTools.cffLib import CFFFontSet\n"
                  "s = CFFFontSet(); s.decompile(open(sys.argv[1], 'rb'), None)\n"
                  "for c, n in enumerate(s[0].Encoding): n == '.notdef' or print(c, n)\"",
                  Text(CFFBuilderSubset({ByteView(cff), "F", FirstGlyphs(4)}))),
            "32 space\n33 a1\n34 a2\n");
}

TEST(CFFBuilder, MakesAnInstanceOfTheMasters) {
  const std::string cff = Compiled("masters.pfa");
  const std::vector<uint16_t> ids = FirstGlyphs(2);
  const GlyphShapes plain = CffGlyphs(Text(CFFBuilderSubset({ByteView(cff), "F", ids})));
  const std::string source = ReadFontFile("masters.pfa");
  const GlyphShapes printed =
      PrintedGlyphs(source, std::string(CffFontSet(ByteView(cff)).names.Text(0)));
  // The tolerance leaves room for coordinates rounded to whole units, which moves each by at most
  // 0.5.
  for (const auto& [name, shape] : plain) {
    EXPECT_TRUE(std::ranges::equal(shape, printed.at(name),
                                   [](double a, double b) { return std::abs(a - b) < 0.6; }))
        << name << testing::PrintToString(shape) << testing::PrintToString(printed.at(name));
  }
  const Fixed design[] = {600 * kFixedOne, 700 * kFixedOne};
  EXPECT_NE(CffGlyphs(Text(CFFBuilderSubset({ByteView(cff), "F", ids, false, {}, design}))), plain);
}

// The fixed seed repeats the same mutations in each run. A font may be built or refused with
// DamagedData; any other exception leaves the loop and fails the test.
TEST(CFFBuilder, MutatedFontsAreBuiltOrRefused) {
  std::mt19937 random(1);
  const std::vector<uint16_t> ids = FirstGlyphs(3);
  int refused = 0;
  for (const std::string& source : {ReadFontFile("operators.cff"), ReadFontFile("cid.cff"),
                                    Compiled("features.pfa"), Compiled("masters.pfa")}) {
    for (int round = 0; round < 1000; ++round) {
      std::string cff = source;
      for (int i = 0; i < 2; ++i) cff[random() % cff.size()] = static_cast<char>(random());
      try {
        CFFBuilderSubset({ByteView(cff), "F", ids});
      } catch (const platform::DamagedData&) {
        ++refused;
      }
    }
  }
  // At least one refusal shows that the mutations do reach the builder's checks.
  EXPECT_GT(refused, 0);
}

}  // namespace
}  // namespace kerjet
