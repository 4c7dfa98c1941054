#include "glyph_masks.h"

#include <cstddef>
#include <cstring>

namespace olm {
namespace {

// Calls add(source, mask) for each row.
template <typename AddRow>
void ForRows(const PlacedGlyph& glyph, uint8_t* mask, ptrdiff_t maskRowBytes, ptrdiff_t firstByte,
             const Rect16& bounds, AddRow add) {
  const uint8_t* source = glyph.bitmap;
  mask += (glyph.y - bounds.top) * maskRowBytes + firstByte;
  for (int y = 0; y < glyph.rows; ++y, source += glyph.rowBytes, mask += maskRowBytes)
    add(source, mask);
}

void OrGlyphBits(const PlacedGlyph& glyph, uint8_t* mask, const Rect16& bounds) {
  const int dx = glyph.x - bounds.left, shift = dx & 7;
  ForRows(glyph, mask, (bounds.right - bounds.left) >> 3, dx >> 3, bounds,
          [&](const uint8_t* source, uint8_t* to) {
            for (int i = 0; i < glyph.rowBytes; ++i) {
              const int spread = source[i] << (8 - shift);
              to[i] |= static_cast<uint8_t>(spread >> 8);
              // What spills over may lie past the mask's end when there is nothing in it.
              if (spread & 0xFF) to[i + 1] |= static_cast<uint8_t>(spread);
            }
          });
}

// Bytes that each expand into kPixels bytes of coverage.
template <int kPixels, typename Expand>
void OrGlyphBytes(const PlacedGlyph& glyph, uint8_t* mask, const Rect16& bounds, Expand expand) {
  ForRows(glyph, mask, bounds.right - bounds.left, glyph.x - bounds.left, bounds,
          [&](const uint8_t* source, uint8_t* to) {
            for (int i = 0; i < glyph.rowBytes; ++i)
              for (int p = 0; p < kPixels; ++p)
                if (const int coverage = expand(source[i], p))
                  to[i * kPixels + p] |= static_cast<uint8_t>(coverage);
          });
}

// Over another glyph the colours multiply.
void CompositeGlyph32(const PlacedGlyph& glyph, uint8_t* mask, const Rect16& bounds) {
  ForRows(glyph, mask, (bounds.right - bounds.left) * 4, (glyph.x - bounds.left) * 4, bounds,
          [&](const uint8_t* source, uint8_t* to) {
            for (int i = 0; i + 4 <= glyph.rowBytes; i += 4, source += 4, to += 4) {
              if (source[0] == 0) continue;
              if (to[0] == 0) {
                std::memcpy(to, source, 4);
                continue;
              }
              for (int c = 1; c < 4; ++c) to[c] = static_cast<uint8_t>(source[c] * to[c] / 255);
            }
          });
}

}  // namespace

void AddGlyph(GlyphKind kind, const PlacedGlyph& glyph, uint8_t* mask, const Rect16& bounds) {
  if (glyph.rowBytes <= 0 || glyph.rows <= 0) return;
  switch (kind) {
    case GlyphKind::Bits:
      return OrGlyphBits(glyph, mask, bounds);
    case GlyphKind::NibbleBits:
      return OrGlyphBytes<4>(glyph, mask, bounds,
                             [](int byte, int p) { return byte & 0x80 >> p ? 255 : 0; });
    case GlyphKind::Gray4:
      return OrGlyphBytes<2>(glyph, mask, bounds,
                             [](int byte, int p) { return (p ? byte & 15 : byte >> 4) * 17; });
    case GlyphKind::Gray8:
      return OrGlyphBytes<1>(glyph, mask, bounds, [](int byte, int) { return byte; });
    case GlyphKind::Color32:
      return CompositeGlyph32(glyph, mask, bounds);
  }
}

}  // namespace olm
