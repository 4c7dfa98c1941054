/*
 * Checks AddGlyph on single rows, for the pairings of glyph kind and mask depth and for glyphs
 * that reach over the mask's edges.
 */
#include "glyph_masks.h"

#include <gtest/gtest.h>

#include <vector>

namespace olm {
namespace {

using Bytes = std::vector<uint8_t>;

// The glyph and the mask have one row each; the mask begins at column 10.
Bytes Add(GlyphKind kind, int x, const Bytes& bitmap, uint16_t maskBits, Bytes mask) {
  // The mask is as wide as its bytes allow: 2 bytes of 1 bit a pixel span columns 10 to 25.
  const auto right = static_cast<int16_t>(10 + mask.size() * 8 / maskBits);
  AddGlyph(
      {kind, static_cast<int16_t>(x), 5, static_cast<int16_t>(bitmap.size()), 1, bitmap.data()},
      {{.bitsPerPixel = maskBits}, {10, 5, right, 6}, mask.data(), mask.size()});
  return mask;
}

TEST(GlyphMasks, EveryKindOfBitmap) {
  EXPECT_EQ(Add(GlyphKind::Bits, 13, {0xFF}, 1, Bytes(2)), (Bytes{0x1F, 0xE0}));
  EXPECT_EQ(Add(GlyphKind::Bits, 18, {0x0F}, 1, Bytes(2, 0x80)), (Bytes{0x80, 0x8F}));
  EXPECT_EQ(Add(GlyphKind::Gray4, 11, {0x3F}, 8, {1, 1, 1, 1}), (Bytes{1, 51, 255, 1}));
  EXPECT_EQ(Add(GlyphKind::Gray8, 12, {0x0F, 0x80}, 8, {0, 0, 0xF0, 0}), (Bytes{0, 0, 0xFF, 0x80}));

  const Bytes ink = {200, 100, 50, 255};
  EXPECT_EQ(Add(GlyphKind::Color32, 10, ink, 32, Bytes(4)), ink);
  // The mask's first byte stays 7, and the others are multiplied: 50 * 100 / 255 = 19.
  EXPECT_EQ(Add(GlyphKind::Color32, 10, ink, 32, {7, 255, 100, 0}), (Bytes{7, 100, 19, 0}));
  EXPECT_EQ(Add(GlyphKind::Color32, 11, ink, 8, Bytes(2)), (Bytes{0, 131}));
}

TEST(GlyphMasks, GlyphsAreCutToTheMask) {
  // Three bits are cut off on the left and five on the right.
  EXPECT_EQ(Add(GlyphKind::Bits, 7, {0xF5, 0xAF}, 1, Bytes(1)), Bytes{0xAD});
  EXPECT_EQ(Add(GlyphKind::Bits, 7, {0xF5}, 8, Bytes(4)), (Bytes{255, 0, 255, 0}));
  // Starts in a low half and ends in a high one, so the pair loop and both single steps run.
  EXPECT_EQ(Add(GlyphKind::Gray4, 9, {0x12, 0x34, 0x56}, 8, Bytes(4)), (Bytes{34, 51, 68, 85}));
  EXPECT_EQ(Add(GlyphKind::Gray8, 14, {9}, 8, Bytes(4)), Bytes(4));
}

}  // namespace
}  // namespace olm
