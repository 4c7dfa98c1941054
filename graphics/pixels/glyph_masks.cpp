// Each function adds the pixels first..end-1 of one row of a glyph. `to` is the place of pixel
// `first`.

#include "glyph_masks.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "gray_tone.h"

namespace olm {
namespace {

// `to` is the mask's row, `at` the column of pixel `first` in it.
void OrGlyphBits(const uint8_t* row, int first, int end, uint8_t* to, int at) {
  while (first < end) {
    const int count = std::min(end - first, 8 - (first & 7));
    const unsigned bits = static_cast<uint8_t>(row[first >> 3] << (first & 7)) & 0xFF00u >> count;
    const unsigned spread = bits << (8 - (at & 7));
    to[at >> 3] |= static_cast<uint8_t>(spread >> 8);
    // Write bits that spill into the next byte only if there are any: that byte may lie beyond the
    // mask.
    if (spread & 0xFF) to[(at >> 3) + 1] |= static_cast<uint8_t>(spread);
    first += count;
    at += count;
  }
}

void OrGlyph1Bit(const uint8_t* row, int first, int end, uint8_t* to) {
  for (int x = first; x < end; ++x) *to++ |= row[x >> 3] & 0x80 >> (x & 7) ? 255 : 0;
}

// The two 4-bit coverages of a byte, widened to 8 bits. That of the high half comes first in
// memory.
constexpr auto kWidenedPairs = [] {
  std::array<uint16_t, 256> pairs{};
  for (int byte = 0; byte < 256; ++byte) pairs[byte] = ((byte >> 4) | (byte & 15) << 8) * 17;
  return pairs;
}();

void OrGlyph4Bit(const uint8_t* row, int first, int end, uint8_t* to) {
  const auto widen = [](int nibble) { return static_cast<uint8_t>(nibble * 17); };
  if (first & 1) *to++ |= widen(row[first++ >> 1] & 15);
  for (; first + 1 < end; first += 2, to += 2) {
    uint16_t both;
    std::memcpy(&both, to, sizeof both);
    both |= kWidenedPairs[row[first >> 1]];
    std::memcpy(to, &both, sizeof both);
  }
  if (first < end) *to |= widen(row[first >> 1] >> 4);
}

void OrGlyph8Bit(const uint8_t* row, int first, int end, uint8_t* to) {
  for (int x = first; x < end; ++x) *to++ |= row[x];
}

// The parts of a pixel count as much as their light does in a gray.
void OrGlyph32Bit(const uint8_t* row, int first, int end, uint8_t* to) {
  for (const uint8_t* source = row + 4 * first; first < end; ++first, source += 4) {
    const int light = GrayTone(source[1], source[2], source[3]);
    *to++ |= static_cast<uint8_t>(source[0] * (255 - light) / 255);
  }
}

// Where glyphs overlap, the shares of light that they leave are multiplied.
void CompositeGlyph32(const uint8_t* row, int first, int end, uint8_t* to) {
  for (const uint8_t* source = row + 4 * first; first < end; ++first, source += 4, to += 4) {
    if (source[0] == 0) continue;
    if (to[0] == 0) {
      std::memcpy(to, source, 4);
      continue;
    }
    for (int c = 1; c < 4; ++c) to[c] = static_cast<uint8_t>(source[c] * to[c] / 255);
  }
}

}  // namespace

Rect32 PlacedGlyph::Bounds() const {
  const int width = kind == GlyphKind::Bits    ? rowBytes * 8
                    : kind == GlyphKind::Gray4 ? rowBytes * 2
                    : kind == GlyphKind::Gray8 ? rowBytes
                                               : rowBytes / 4;
  return {x, y, x + width, y + rows};
}

void AddGlyph(const PlacedGlyph& glyph, const PixelRows& mask) {
  Rect32 part;
  if (!IntersectRect(glyph.Bounds(), RectCast<int32_t>(mask.bounds), part)) return;
  const int first = part.left - glyph.x, end = part.right - glyph.x;
  const int at = part.left - mask.bounds.left, bits = mask.format.bitsPerPixel;
  const auto forRows = [&](auto add) {
    const uint8_t* row = glyph.bitmap + (part.top - glyph.y) * glyph.rowBytes;
    uint8_t* to = mask.Row(part.top) + at * (bits / 8);
    const size_t maskRowBytes = mask.rowBytes, rowBytes = static_cast<size_t>(glyph.rowBytes);
    for (int y = part.top; y < part.bottom; ++y, row += rowBytes, to += maskRowBytes)
      add(row, first, end, to);
  };
  if (bits == 1)
    return forRows([at](const uint8_t* row, int from, int to, uint8_t* bytes) {
      OrGlyphBits(row, from, to, bytes, at);
    });
  if (bits == 32) return forRows(CompositeGlyph32);
  switch (glyph.kind) {
    case GlyphKind::Bits:
      return forRows(OrGlyph1Bit);
    case GlyphKind::Gray4:
      return forRows(OrGlyph4Bit);
    case GlyphKind::Gray8:
      return forRows(OrGlyph8Bit);
    case GlyphKind::Color32:
      return forRows(OrGlyph32Bit);
  }
}

}  // namespace olm
