#include "glyph_masks.h"

#include <gtest/gtest.h>

#include <vector>

namespace olm {
namespace {

using Bytes = std::vector<uint8_t>;

Bytes Add(GlyphKind kind, int x, int rowBytes, const Bytes& bitmap, Bytes mask,
          const Rect16& bounds) {
  AddGlyph(kind,
           {static_cast<int16_t>(x), bounds.top, static_cast<int16_t>(rowBytes),
            static_cast<int16_t>(bitmap.size() / rowBytes), bitmap.data()},
           mask.data(), bounds);
  return mask;
}

TEST(GlyphMasks, EveryKindOfBitmap) {
  const Rect16 bounds{10, 5, 26, 7};
  EXPECT_EQ(Add(GlyphKind::Bits, 13, 1, {0xFF, 0x81}, Bytes(4), bounds),
            (Bytes{0x1F, 0xE0, 0x10, 0x20}));
  EXPECT_EQ(Add(GlyphKind::Bits, 18, 1, {0x0F, 0xF0}, Bytes(4, 0x80), bounds),
            (Bytes{0x80, 0x8F, 0x80, 0xF0}));

  const Rect16 small{0, 0, 4, 1};
  EXPECT_EQ(Add(GlyphKind::NibbleBits, 0, 1, {0xAF}, Bytes(4), small), (Bytes{255, 0, 255, 0}));
  EXPECT_EQ(Add(GlyphKind::Gray4, 1, 1, {0x3F}, Bytes{1, 1, 1, 1}, small), (Bytes{1, 51, 255, 1}));
  EXPECT_EQ(Add(GlyphKind::Gray8, 2, 2, {0x0F, 0x80}, Bytes{0, 0, 0xF0, 0}, small),
            (Bytes{0, 0, 0xFF, 0x80}));

  const Bytes ink = {200, 100, 50, 255};
  EXPECT_EQ(Add(GlyphKind::Color32, 0, 4, ink, Bytes(4), {0, 0, 1, 1}), ink);
  EXPECT_EQ(Add(GlyphKind::Color32, 0, 4, ink, {7, 255, 100, 0}, {0, 0, 1, 1}),
            (Bytes{7, 100, 19, 0}));
}

}  // namespace
}  // namespace olm
