/*
 * Tests the width and ink of scaled glyphs and the count of a composite glyph's parts. All but one
 * of the tests load a font into a string and overwrite a few bytes of its tables before anything
 * opens it. Each replacement has the length of what it replaces, so the offsets in the table
 * directory stay right. The scaler and FreeType work on a view of these bytes, so the string has
 * to outlive them.
 */
#include "glyph_scaler.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <iterator>

#include "composite_glyph.h"
#include "scaler_library.h"

namespace kerjet {
namespace {

constexpr uint32_t kA = 2;  // a box from (100, 0) to (500, 700)

// A TrueType font without programs, to be changed in place.
struct FontFile {
  size_t Number(size_t at, size_t size) const {
    size_t number = 0;
    // Font files are big-endian. The cast keeps bytes from 0x80 up from being sign-extended where
    // char is signed.
    for (size_t i = 0; i < size; ++i) number = number << 8 | uint8_t(bytes[at + i]);
    return number;
  }
  // A directory record holds the tag, a checksum and then the offset, 4 bytes each, so the offset
  // starts 8 bytes after the tag.
  size_t Table(const char* tag) const { return Number(bytes.find(tag) + 8, 4); }

  std::string bytes = [] {
    std::ifstream file(TEST_FONTS_FOLDER "/truetype.ttf", std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
  }();
};

TEST(GlyphScalers, StrokesThinnerThanAPixelDontVanish) {
  FontFile font;
  // With 8000 units, the box's 400 units are 400 / 8000 * 5 = 0.25 pixels wide, and its 700 are
  // 8.75 pixels high.
  font.bytes.replace(font.Table("head") + 18, 2, "\x1F\x40");  // 8000 units an em
  GlyphScaler scaler(platform::ByteView(font.bytes), 0);
  GlyphJob job;
  job.glyph = kA;
  job.matrix.a = 5 * kFixedOne;
  job.matrix.d = 100 * kFixedOne;
  for (Hinting hinting : {Hinting::BiLevel, Hinting::Grey}) {
    job.hinting = hinting;
    GlyphBitmap bitmap;
    ASSERT_TRUE(scaler.RenderGlyphJob(job, bitmap));
    EXPECT_TRUE(std::ranges::any_of(bitmap.bits, [](uint8_t bits) { return bits != 0; }));
  }
}

TEST(GlyphScalers, FontsForWholeSizesFillTheirWidthAtOthers) {
  FontFile font;
  // Sets bit 3 of the flags, which asks for whole sizes only.
  font.bytes[font.Table("head") + 17] = 8;
  GlyphScaler scaler(platform::ByteView(font.bytes), 0);
  GlyphJob job;
  job.glyph = kA;
  job.matrix.a = job.matrix.d = FloatToFixed(9.5);
  job.hinting = Hinting::Grey;
  GlyphOutline outline;
  ASSERT_TRUE(scaler.GetGlyphJobOutline(job, outline));
  const OutlinePoint right = std::ranges::max(outline, {}, &OutlinePoint::x);
  // The right edge is at 500 of 1000 units, thus at 4.75. A size rounded to 9 or 10 would put it
  // at 4.5 or 5, far outside the tolerance.
  EXPECT_NEAR(FixedToDouble(right.x), 0.5 * 9.5, 0.03);
}

// FreeType turns the parts of a glyph after it has scaled them.
TEST(GlyphScalers, TurnedPartsKeepTheirShapeInCondensedText) {
  FontFile font;
  const size_t head = font.Table("head"), loca = font.Table("loca");
  // Long entries of 'loca' are offsets in 4 bytes, short ones are half the offset in 2.
  const bool isLong = font.Number(head + 50, 2);
  const size_t glyph = font.Table("glyf") +
                       (isLong ? font.Number(loca + 4 * 3, 4) : 2 * font.Number(loca + 2 * 3, 2));
  // V becomes A, turned by a quarter: 700 units broad and 400 high.
  font.bytes.replace(glyph, 2, "\xFF\xFF");
  // One component: flags 0x82 (a two by two matrix, offsets as positions), glyph 2, position (0,
  // 0), and the matrix 0, 1, -1, 0 in 2.14 numbers. The length is explicit because the literal
  // contains zeros.
  font.bytes.replace(glyph + 10, 14, std::string("\0\x82\0\2\0\0\0\0\x40\0\xC0\0\0\0", 14));
  GlyphScaler scaler(platform::ByteView(font.bytes), 0);
  GlyphJob job;
  job.glyph = 3;
  job.matrix.a = IntToFixed(20);
  job.matrix.d = IntToFixed(40);
  for (Hinting hinting : {Hinting::None, Hinting::Grey}) {
    job.hinting = hinting;
    GlyphOutline outline;
    ASSERT_TRUE(scaler.GetGlyphJobOutline(job, outline));
    const auto [left, right] = std::ranges::minmax(outline, {}, &OutlinePoint::x);
    // Scaling before the turn would stretch the 700 units by the vertical 40 and give 28 pixels,
    // not 14.
    EXPECT_NEAR(FixedToDouble(right.x - left.x), 0.7 * 20, 0.1);
  }
}

// The programs of some fonts fail where an em is narrower than high.
TEST(GlyphScalers, HintsThatThrowPointsFarAwayDontCount) {
  std::ifstream file(TEST_FONTS_FOLDER "/../coded_fonts/Unsteady.ttf", std::ios::binary);
  const std::string bytes(std::istreambuf_iterator<char>(file), {});
  GlyphScaler scaler(platform::ByteView(bytes), 0);
  GlyphJob job;
  job.glyph = kA;
  job.matrix.a = 10 * kFixedOne;
  job.matrix.d = 20 * kFixedOne;
  job.hinting = Hinting::BiLevel;
  GlyphBitmap bitmap;
  ASSERT_TRUE(scaler.RenderGlyphJob(job, bitmap));
  // A box of 400 by 700 units gives 0.4 * 10 by 0.7 * 20 pixels.
  EXPECT_EQ(bitmap.width, 4);
  EXPECT_EQ(bitmap.rows, 14);
}

TEST(GlyphScalers, ComposedGlyphsInACircleAreFound) {
  FontFile font;
  const size_t head = font.Table("head"), loca = font.Table("loca");
  const size_t offset =
      font.Number(head + 50, 2) ? font.Number(loca + 4 * kA, 4) : 2 * font.Number(loca + 2 * kA, 2);
  // Opens a new face and starts with no known parts each time, so that no earlier count hides a
  // change to the bytes.
  const auto hasFewParts = [&] {
    FT_Face face;
    EXPECT_EQ(
        FT_New_Memory_Face(ScalerLibrary(), reinterpret_cast<const FT_Byte*>(font.bytes.data()),
                           FT_Long(font.bytes.size()), 0, &face),
        0);
    KnownGlyphParts known;
    const bool few = FindParts(face, kA, known).AreFew();
    FT_Done_Face(face);
    return few;
  };
  EXPECT_TRUE(hasFewParts());
  const size_t glyph = font.Table("glyf") + offset;
  font.bytes.replace(glyph, 2, "\xFF\xFF");
  // The only component, with flags 0, is glyph 2 itself, so following the parts never ends.
  font.bytes.replace(glyph + 10, 6, std::string("\0\0\0\2\0\0", 6));
  EXPECT_FALSE(hasFewParts());
  // The empty glyph before it has the same offset, and is no circle.
  font.bytes[glyph + 13] = 1;
  EXPECT_TRUE(hasFewParts());
}

}  // namespace
}  // namespace kerjet
