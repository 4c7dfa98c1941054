/*
 * Reads fixed-offset fields from the sfnt metric tables, checking sizes first so that short input
 * gives an empty result. AdvanceTable keeps a view of the metrics and a clamped pair count, on
 * which its later lookups rely. The other readers keep no state.
 */
#include "metric_tables.h"

#include <algorithm>

namespace kerjet {

using platform::ByteView;

std::optional<HeadTable> HeadTable::Read(ByteView head) {
  // Refusing zero here lets callers divide by unitsPerEm.
  if (head.Size() < kSize || head.U16(18) == 0) return std::nullopt;
  return HeadTable{.revision = head.I32(4),
                   .unitsPerEm = head.U16(18),
                   .xMin = head.I16(36),
                   .yMin = head.I16(38),
                   .xMax = head.I16(40),
                   .yMax = head.I16(42),
                   .macStyle = head.U16(44)};
}

std::optional<Os2Table> Os2Table::Read(ByteView bytes) {
  if (bytes.Size() < 68) return std::nullopt;
  Os2Table table{};
  table.weightClass = bytes.U16(4);
  table.widthClass = bytes.U16(6);
  std::ranges::copy(bytes.Slice(32, table.panose.size()).Bytes(), table.panose.begin());
  table.vendor = bytes.Slice(58, 4).Text();
  table.selection = bytes.U16(62);
  // Longer tables hold more fields, so each size check guards its own group; the defaults stay
  // otherwise.
  if (bytes.Size() >= 78) table.typographic = {bytes.I16(68), bytes.I16(70), bytes.I16(72)};
  if (bytes.Size() >= 86) table.codePages = bytes.U32(78);
  if (bytes.Size() >= 96) table.capHeight = bytes.I16(88);
  return table;
}

uint16_t SfntGlyphCount(const Sfnt& font) {
  const ByteView maxp = font.Table("maxp"_tag);
  return maxp.Has(4, 2) ? maxp.U16(4) : 0;
}

// The metrics are pairs of advance and bearing, then bearings alone, for glyphs that share the last
// advance. The header's last field counts the pairs.
AdvanceTable::AdvanceTable(ByteView header, ByteView metrics) : metrics_(metrics) {
  if (header.Size() < 36) return;
  line_ = {header.I16(4), header.I16(6), header.I16(8)};
  // Clamped to the pairs really present, so that Advance needs no bounds check. A short header
  // leaves 0, which means empty.
  longCount_ = std::min<size_t>(header.U16(34), metrics.Size() / 4);
}

uint16_t AdvanceTable::Advance(size_t glyph) const {
  // Glyphs past the pairs take the last advance. With a count of 0 the subtraction would wrap,
  // hence the need for a table that isn't empty.
  return metrics_.U16(4 * std::min(glyph, longCount_ - 1));
}

int16_t AdvanceTable::Bearing(size_t glyph) const {
  // With 3 pairs, glyph 5 lies at 2 * (3 + 5) = 16: 12 bytes of pairs, then two bearings.
  const size_t at = glyph < longCount_ ? 4 * glyph + 2 : 2 * (longCount_ + glyph);
  return metrics_.Has(at, 2) ? metrics_.I16(at) : 0;
}

bool AdvanceTable::IsProportional() const {
  uint16_t common = 0;
  // Glyph 0 is left out, and zero advances are ignored: 500, 600, 0, 600 counts as not
  // proportional.
  for (size_t glyph = 1; glyph < longCount_; ++glyph) {
    const uint16_t advance = Advance(glyph);
    if (advance && common && advance != common) return true;
    if (advance) common = advance;
  }
  return false;
}

// 'VORG': a version (4 bytes), the default origin, a count, and sorted pairs of glyph and origin.
std::optional<int16_t> FindVerticalOrigin(ByteView vorg, uint16_t glyph) {
  constexpr size_t kPairs = 8;
  if (vorg.Size() < kPairs) return std::nullopt;
  // The search covers the half-open range from low to high, limited to whole pairs inside the
  // table.
  size_t low = 0, high = std::min<size_t>(vorg.U16(6), (vorg.Size() - kPairs) / 4);
  while (low < high) {
    const size_t middle = (low + high) / 2;
    const uint16_t found = vorg.U16(kPairs + 4 * middle);
    if (found == glyph) return vorg.I16(kPairs + 4 * middle + 2);
    if (found < glyph) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  // Unlisted glyphs share the default origin.
  return vorg.I16(4);
}

}  // namespace kerjet
