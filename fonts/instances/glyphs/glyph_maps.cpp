// Glyph maps. A glyph is rendered bi-level, oversampled if it is to be anti-aliased, moved by its
// phase, and reduced straight into the instance's arena, where the map stays until the instance is
// deleted.

#include <algorithm>
#include <cstring>

#include "downsampling.h"
#include "prepared_glyph.h"

namespace kerjet {
namespace {

constexpr size_t kFirstBlockWords = 250, kBlockWords = 1000;

// The pixels start right behind the header, in the same run of arena words that NewGlyphMap sets
// aside for both.
uint8_t* Pixels(KJGlyphMap* map) { return reinterpret_cast<uint8_t*>(map + 1); }

// Rounds halves up. The sum is made in 64 bits so that adding the half can't overflow: 1.5 becomes
// 2, and -1.5 becomes -1.
int64_t RoundToPixel(Fixed value) { return (int64_t{value} + kFixedOne / 2) >> 16; }

}  // namespace

KJGlyphMap* FontInstanceCache::NewGlyphMap(int64_t left, int64_t top, size_t rowBytes,
                                           size_t rows) {
  // The header keeps the negated origin in 16 signed bits, so the limit is the same on both sides
  // of zero.
  if (std::max(std::abs(left), std::abs(top)) > INT16_MAX || std::max(rowBytes, rows) > INT16_MAX)
    throw StatusError(Status::Refused);
  const size_t words = (sizeof(KJGlyphMap) + rowBytes * rows + 3) / 4;
  // A block only ever grows within the capacity it reserved. If it were resized beyond that, its
  // words would move and the pointers in maps_ to earlier glyph maps would dangle.
  if (arena_.empty() || arena_.back().capacity() - arena_.back().size() < words) {
    Vector<uint32_t> block;
    block.reserve(std::max(words, arena_.empty() ? kFirstBlockWords : kBlockWords));
    arena_.push_back(std::move(block));
  }
  Vector<uint32_t>& block = arena_.back();
  block.resize(block.size() + words);
  return new (&*(block.end() - words))
      KJGlyphMap{int16_t(-left), int16_t(-top), uint16_t(rowBytes), uint16_t(rows)};
}

// The width of the glyph's stems in device pixels; 0 in the modes that don't darken thin stems.
Fixed FontInstanceCache::StemWidth(const PreparedGlyph& prepared) const {
  constexpr Fixed kUsualStem = 0x1333;  // 7.5% of an em
  if (key_.mode == RasterMode::GreyFineHints) return 0;
  const Fixed size = LargestEntry(prepared.matrix);
  if (prepared.program) {
    const StemWidths stems = prepared.program->Stems(prepared.glyph, prepared.Weights());
    const double ems =
        std::min(2 * stems.horizontal, stems.vertical) / prepared.program->UnitsPerEm();
    if (const Fixed width = FloatToFixed(ems * FixedToDouble(size)); width > 0) return width;
  }
  return FixedMulSat(size, kUsualStem);
}

const KJGlyphMap* FontInstanceCache::AddGlyphMap(uint32_t glyph, int phase, NibbleOrder order) {
  const uint32_t checked = CheckGlyph(glyph);
  // The entry is a reference into the table and is set only once the map is complete, so a glyph
  // whose rendering throws stays null and is tried again at the next call.
  const KJGlyphMap*& entry = maps_[size_t(order)][MapIndex(checked, phase)];
  if (entry) return entry;

  const PreparedGlyph prepared = PrepareGlyph(checked, key_.matrix);
  GlyphBitmap& samples = *sampleBuffer;
  prepared.Render(raster_, samples);
  // A glyph without ink still gets a map, of no size, so that the non-null entry keeps it from
  // being rendered again.
  if (samples.rows == 0) return entry = NewGlyphMap(0, 0, 0, 0);
  // The phase is counted in samples, so it has to be added before PixelBox reduces the samples to
  // pixels.
  samples.left += raster_.PhaseShift(phase);

  const int64_t x = RoundToPixel(prepared.offset.x), y = RoundToPixel(prepared.offset.y);
  if (raster_.depth == 1) {
    KJGlyphMap* map =
        NewGlyphMap(x + samples.left, y + samples.top, samples.rowBytes, samples.rows);
    std::ranges::copy(samples.bits, Pixels(map));
    return entry = map;
  }

  const bool grey = raster_.depth == 4;
  const PixelBox box(samples, raster_.oversampling, grey ? 0 : ColorFilterMargin());
  const Fixed stemWidth = StemWidth(prepared);
  // Grey packs two pixels into a byte, so a row of 5 pixels takes 3 bytes; otherwise each pixel
  // takes 4 bytes.
  KJGlyphMap* map =
      NewGlyphMap(x + box.left, y + box.top, grey ? (box.width + 1) / 2 : 4 * box.width, box.rows);
  if (grey) {
    DownsampleGrey4(samples, box, stemWidth ? ChooseGammaRow(stemWidth) : 0, order, Pixels(map));
  } else {
    DownsampleTo32(samples, box, raster_.oversampling, stemWidth, Pixels(map));
  }
  return entry = map;
}

}  // namespace kerjet
