// Instances of fonts that other rooms supply: faux, rearranged and system fonts.

#include "font_instance_cache.h"

#include <gmock/gmock.h>

#include "downsampling.h"
#include "engine_settings.h"
#include "gamma_tables.h"
#include "test_fonts.h"

namespace kerjet {
namespace {

using testing::ElementsAre;
constexpr Direction kHorizontal = Direction::Horizontal;

FixedMatrix Scale(double x, double y) { return {FloatToFixed(x), 0, 0, FloatToFixed(y)}; }
// One em is 65536 in fixed point, so 65.536 is a thousandth: 32768 gives 500.
int Thousandths(Fixed value) { return static_cast<int>(std::lround(value / 65.536)); }

class Instances : public TestFonts {
 protected:
  Instances() { InitFontInstanceCaches(); }
  // The hook is global, and a face left in it would serve the fonts of later tests.
  ~Instances() override { openSystemFace = nullptr; }

  // The horizontal advance, then the box.
  static std::vector<int> Measures(KJFontDict& font, uint32_t glyph) {
    // Without a matrix the results are in ems, so the numbers in the tests are thousandths of an
    // em.
    const Locked instance = GetFontInst(font);
    std::vector<int> all = {Thousandths(instance->GetGlyphMetrics(glyph, kHorizontal).advance.x)};
    for (Fixed edge : instance->GetGlyphBounds(glyph, kHorizontal))
      all.push_back(Thousandths(edge));
    return all;
  }

  // Left, top, right and bottom of the ink in a bi-level map.
  static std::vector<int> Ink(KJFontDict& font, uint32_t glyph, const FixedMatrix& matrix) {
    const Locked instance = GetFontInst(font, &matrix);
    const KJGlyphMap* map = instance->MakeGlyphMap(glyph, 0, NibbleOrder::LowFirst);
    // The bits follow the map's header directly, rows from the top and the leftmost pixel in the
    // highest bit.
    const auto* bits = reinterpret_cast<const uint8_t*>(map + 1);
    // Starts inside out, so the first inked pixel sets all four edges. A map without ink returns
    // these values.
    std::vector<int> box = {999, 999, -999, -999};
    for (int i = 0; i < 8 * map->rowBytes * map->rows; ++i) {
      if (!(bits[i / 8] >> (7 - i % 8) & 1)) continue;
      // Subtracting the offsets makes the numbers relative to the glyph's origin, with y growing
      // downwards.
      const int x = i % (8 * map->rowBytes) - map->xOffset,
                y = i / (8 * map->rowBytes) - map->yOffset;
      box = {std::min(box[0], x), std::min(box[1], y), std::max(box[2], x + 1),
             std::max(box[3], y + 1)};
    }
    return box;
  }
};

// The programs of all these fonts round a height of 8.4 pixels to the grid that they get. The fonts count
// as Roman, as do the subsets in documents, but most glyphs of the last two are as wide as an em.
TEST_F(Instances, IdeographsAreHintedOnTheFineGrid) {
  // Whole pixels turn 8.4 into 8 rows. On a grid of quarter pixels it becomes 34 quarters, or 8.5
  // pixels, which touch 9 rows.
  const FixedMatrix size = Scale(12, 12);
  const auto rows = [&](const std::string& name) {
    KJFontDict& font = Load("../coded_fonts/" + name + ".ttf");
    const Locked instance = GetFontInst(font, &size, nullptr, RasterMode::Grey);
    return instance->MakeGlyphMap(2, 0, NibbleOrder::LowFirst)->rows;
  };
  EXPECT_EQ(rows("HintedLetters"), 8);
  EXPECT_EQ(rows("HintedIdeographs"), 9);
  EXPECT_EQ(rows("WideLetter"), 8);  // a W among ideographs
}

TEST_F(Instances, AreSharedUntilTheyDifferOrArePurged) {
  KJFontDict& font = Load("truetype.ttf");
  const FixedMatrix small = Scale(10, 10), large = Scale(20, 20);
  // The font has no axes, so this design must not lead to an instance of its own.
  const Fixed ignored[] = {1, 2};
  const Locked held = GetFontInst(font, &small);
  EXPECT_NE(GetFontInst(font, &large).get(), held.get());
  EXPECT_NE(GetFontInst(font, &small, nullptr, RasterMode::Grey).get(), held.get());
  EXPECT_EQ(GetFontInst(font, &small, ignored).get(), held.get());
  // The lock ends with the statement, but the instance stays attached and can be found by its
  // address later.
  const FontInstanceCache* inEms = GetFontInst(font).get();
  // Of the three scaled instances only `held` is locked. The one in ems is not scaled and
  // survives.
  EXPECT_EQ(PurgeScaledFontInstances(), 1u);
  EXPECT_EQ(GetFontInst(font).get(), inEms);

  font.Detach();
  EXPECT_TRUE(held->IsDetached());
  // `held` still exists, so a new instance cannot have got its address by chance.
  EXPECT_NE(GetFontInst(font, &small).get(), held.get());
}

TEST_F(Instances, SyntheticStylesWidenGlyphs) {
  KJFontDict& font = Load("opentype.otf");
  font.Set(kFontSyntheticBold);
  // Bold adds 27 to the advance and the right edge, and 12 below the baseline.
  EXPECT_THAT(Measures(font, 2), ElementsAre(627, 100, -700, 527, 12));
  const FixedMatrix matrix = Scale(80, 80);
  // At 80 pixels an em, 0.027 em is 2.16 pixels and 0.012 em nearly 1, hence the 2 more columns
  // and the bottom at 1.
  EXPECT_THAT(Ink(font, 2, matrix), ElementsAre(8, -56, 42, 1));  // 32 pixels and 2 more
  // 0.627 em would be 50.16 pixels; the advance is a whole 50.
  EXPECT_EQ(GetFontInst(font, &matrix)->GetGlyphMetrics(2, kHorizontal).advance.x, IntToFixed(50));

  font.Set(kFontSyntheticBold, false);
  font.Set(kFontSyntheticItalic);
  // The slant moves the top, 700 above the baseline, 123 to the right. The advance and the left
  // edge, which lies on the baseline, stay.
  EXPECT_THAT(Measures(font, 2), ElementsAre(600, 100, -700, 623, 0));
}

TEST_F(Instances, FauxHandlersReplaceSqueezeAndMoveGlyphs) {
  struct Squeezer : FauxHandler {
    uint32_t FauxGlyphMap(uint32_t glyph) override { return glyph == 3 ? 2 : glyph; }
    // Halves the width and moves the glyph 0.1 em to the right. For glyph 0 the horizontal scale
    // is 0, and the test expects empty measures, even for the advance.
    std::optional<GlyphChange> FauxGlyphTransform(uint32_t glyph, const Fixed*) override {
      return GlyphChange{Scale(glyph ? 0.5 : 0, 1), {FloatToFixed(0.1), 0}, std::nullopt};
    }
    FixedPoint FauxGlyphWidth(uint32_t) override { return {width, kFixedOne}; }
    Fixed width = FloatToFixed(0.5);
  };
  KJFontDict& font = Load("opentype.otf");
  const Ref<Squeezer> handler = MakeRef<Squeezer>();
  font.fauxHandler = handler;
  // Glyph 3 is drawn as glyph 2, whose edges 100 and 500 become 100 / 2 + 100 = 150 and 500 / 2 +
  // 100 = 350.
  EXPECT_THAT(Measures(font, 3), ElementsAre(500, 150, -700, 350, 0));
  EXPECT_THAT(Measures(font, 0), ElementsAre(0, 0, 0, 0, 0));
  const FixedMatrix matrix = Scale(20, 20);
  // The same edges at 20 pixels an em: 0.15 gives 3, 0.35 gives 7 and the height of 0.7 gives 14.
  EXPECT_THAT(Ink(font, 3, matrix), ElementsAre(3, -14, 7, 0));
  EXPECT_NEAR(GetFontInst(font, &matrix)->GetGlyphMetrics(3, kHorizontal).advance.x, IntToFixed(10),
              20);

  handler->width = kFixedOne;
  // The handler is still the same object, so the key finds the old instance again; its advance has
  // to be forgotten by hand.
  GetFontInst(font)->ForgetGlyphAdvance(3, kHorizontal);
  EXPECT_EQ(Measures(font, 3)[0], 1000);
}

TEST_F(Instances, RearrangedFontsDelegateToTheirComponents) {
  struct Program : RearrangedComponents {
    std::span<const RearrangedComponent> Components() const override { return components; }
    KJFontDict* FirstFont() const override { return components[0].font; }
    const KJEncoding* FirstEncoding() const override { return nullptr; }
    Decoded MapCode(CodeBytes, bool, KJFontDict&) override { return {}; }
    RearrangedComponent components[3];
  };
  const Ref<Program> program = MakeRef<Program>();
  auto& [plain, raised, centered] = program->components;
  plain.font = raised.font = centered.font = &Load("cid.otf");
  raised.matrix = centered.matrix = Scale(0.5, 0.5);
  raised.offset = {0, FloatToFixed(0.25)};
  centered.horizontal = {.keepsAdvance = true, .centered = true};
  KJFontDict& font = Load("cid.otf");
  font.GetDictVal(key::embox);
  // An ordinary font now passes for a rearranged one. The constructor of the instance then looks
  // for the program under the key set below, and refuses the font without it.
  font.fontRecord.technology = Technology::Rearranged;
  font.DefineVal(key::kj_rearrangedprogram, program, false);

  // An identifier without a component index belongs to component 0, which is unchanged.
  EXPECT_THAT(Measures(font, 34), ElementsAre(600, 100, -700, 500, 0));
  // Half the size gives 50 to 250 and a top of -350; the offset of 0.25 em then raises the glyph,
  // so -350 becomes -600.
  EXPECT_THAT(Measures(font, ComponentGlyphID(1, 34)), ElementsAre(300, 50, -600, 250, -250));
  // Keeps the full advance of 600. Half of the 300 left over, 150, moves the edges 50 and 250 to
  // 200 and 400, and the glyph rises by 150 as well.
  EXPECT_THAT(Measures(font, ComponentGlyphID(2, 34)), ElementsAre(600, 200, -500, 400, -150));
  EXPECT_THAT(Ink(font, ComponentGlyphID(1, 34), Scale(20, 20)), ElementsAre(1, -12, 5, -5));
  // There are only components 0 to 2.
  EXPECT_THROW(Measures(font, ComponentGlyphID(3, 34)), StatusError);
}

TEST_F(Instances, SystemFacesAreTransformed) {
  // Every glyph is a bar, half an em wide and a quarter high.
  struct Bars : SystemFace {
    std::optional<Measures> Measure(uint32_t, Fixed size) override {
      return Measures{size, {0, -size / 4, size / 2, 0}};
    }
    bool Render(uint32_t, Fixed size, GlyphBitmap& bitmap) override {
      const int pixels = size / kFixedOne;
      bitmap.Reset(0, -pixels / 4, pixels / 2, pixels / 4);
      // The bar is pixels / 2 samples wide, that is pixels / 16 bytes, so sizes should be
      // multiples of 16 to fill it exactly.
      for (int y = 0; y < bitmap.rows; ++y) std::fill_n(bitmap.Row(y), pixels / 16, 0xFF);
      return true;
    }
  };
  KJFontDict& font = Load("truetype.ttf");
  font.fontRecord.technology = Technology::System;
  // No hook is set yet, so the instance has no source of glyphs.
  EXPECT_THROW(GetFontInst(font), StatusError);
  openSystemFace = [](KJFontDict&) -> Ref<SystemFace> { return MakeRef<Bars>(); };
  EXPECT_THAT(Measures(font, 'A'), ElementsAre(1000, 0, -250, 500, 0));
  EXPECT_THAT(Ink(font, 'A', Scale(16, 16)), ElementsAre(0, -4, 8, 0));
  EXPECT_THAT(Ink(font, 'A', Scale(128, 128)), ElementsAre(0, -32, 64, 0));
  // A quarter turn: the bar of 16 by 8 pixels becomes 8 wide and 16 high, and now lies below the
  // origin.
  EXPECT_THAT(Ink(font, 'A', {0, IntToFixed(32), IntToFixed(-32), 0}), ElementsAre(0, 0, 8, 16));

  GlyphOutline outline;
  GetFontInst(font)->GetGlyphOutline('A', false, true, outline);
  // The bar is a quarter of an em high, so 16 rows mean that it was rendered at about 64 pixels an
  // em. Each rectangle takes five entries.
  EXPECT_EQ(outline.size(), 16 * 5u);  // a rectangle a row
  EXPECT_THROW(GetFontInst(font)->GetGlyphOutline('A', false, false, outline), StatusError);
}

class Pixels : public testing::Test {
 protected:
  // The settings are global; later tests start from the defaults again.
  ~Pixels() override { rasterSettings = {}; }
};

TEST_F(Pixels, BlocksLieOnAGridThroughTheOrigin) {
  GlyphBitmap samples;
  samples.Reset(-5, -1, 13, 5);  // one sample in the corner, then two full blocks
  samples.Row(0)[0] = 0x80;
  // The samples begin at x = -5, so 0x07 covers x 0 to 2 and 0xF8 covers 3 to 7: together pixels 0
  // and 1, full over four rows.
  for (int y = 1; y < 5; ++y) samples.Row(y)[0] = 0x07, samples.Row(y)[1] = 0xF8;
  const PixelBox box(samples, 4, 0);
  ASSERT_EQ(std::tuple(box.left, box.top, box.width, box.rows), std::tuple(-2, -1, 4, 2));
  uint8_t grey[4];
  DownsampleGrey4(samples, box, 0, NibbleOrder::LowFirst, grey);
  // The single sample is the left pixel of its byte and so goes to the low nibble. Row 12 of the
  // table below turns the count 1 into 4, now in the high nibble.
  EXPECT_THAT(grey, ElementsAre(0x01, 0, 0, 0xFF));
  DownsampleGrey4(samples, box, 12, NibbleOrder::HighFirst, grey);
  EXPECT_THAT(grey, ElementsAre(0x40, 0, 0, 0xFF));

  rasterSettings.colorFilter = 0;
  uint8_t wide[32];
  DownsampleTo32(samples, box, 4, 0, wide);
  // One sample of 16 leaves 255 - 16 = 239 in all three channels; the next pixel has no ink, and
  // its flag is 0.
  EXPECT_THAT(std::vector(wide, wide + 8), ElementsAre(255, 239, 239, 239, 0, 255, 255, 255));
  DownsampleTo32(samples, box, 4, FloatToFixed(0.625), wide);  // half as thick as it should be
  // The ink of 16 is doubled to 32.
  EXPECT_EQ(wide[1], 223);
}

TEST_F(Pixels, SettingsChooseGammaAndPhases) {
  const auto curve = [](int set, int row, int channel) {
    rasterSettings.gammaWorkaround = set;
    rasterSettings.gamma = row;
    const auto& c = CurrentColorGamma()[channel];
    EXPECT_TRUE(std::ranges::is_sorted(c));
    return std::vector<int>{c[0], c[64], c[128], c[192], c[255]};
  };
  EXPECT_THAT(curve(0, 0, 1), ElementsAre(0, 12, 56, 137, 255));
  // In the second set, row 0 is the power 2.2 raised to 1 / 2.2, which gives the input back.
  EXPECT_THAT(curve(1, 0, 1), ElementsAre(0, 64, 128, 192, 255));
  EXPECT_THAT(curve(1, 2, 0), ElementsAre(0, 136, 186, 224, 255));
  // Row 15 passes through its fixed points, here those of the right channel.
  EXPECT_THAT(curve(0, 15, 2), ElementsAre(27, 84, 124, 174, 232));

  // Rule, stem width in pixels and expected row. 1.0625 is 17 sixteenths and 1.5625 is 25, the
  // first widths that the default rule and rule 4 leave at row 0.
  for (auto [rule, width, row] : {std::tuple{0, 1.0, 1},
                                  {0, 0.5, 4},
                                  {0, 1.0625, 0},
                                  {1, 0.5, 0},
                                  {3, 0.5, 6},
                                  {4, 0.5, 9},
                                  {4, 1.0, 3},
                                  {4, 1.5625, 0}}) {
    rasterSettings.grayStemColor = rule;
    EXPECT_EQ(ChooseGammaRow(FloatToFixed(width)), row) << rule << ' ' << width;
  }

  const auto phases = [](RasterMode mode, int size) {
    return RasterParameters(mode, IntToFixed(size)).phaseCount;
  };
  // Grey maps have fewer phases as the size grows: the steps lie at 24 and 32 pixels.
  EXPECT_EQ(std::tuple(phases(RasterMode::Grey, 23), phases(RasterMode::Grey, 24),
                       phases(RasterMode::Grey, 32), phases(RasterMode::Color, 31)),
            std::tuple(4, 2, 1, 3));
  rasterSettings.usePhase = 0;
  EXPECT_EQ(phases(RasterMode::Grey, 12), 1);
}

}  // namespace
}  // namespace kerjet
