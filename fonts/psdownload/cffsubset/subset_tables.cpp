/*
 * Packs per-glyph arrays into the charset, Encoding and FDSelect tables of a CFF font. The arrays
 * are indexed by the new glyph number, with .notdef at 0. Where formats compete, the candidates
 * are built in full and the shortest is returned.
 */
#include "subset_tables.h"

#include <algorithm>

namespace kerjet {

Bytes MakeCharset(std::span<const uint16_t> ids) {
  // A format's number is also the size of its ranges' counts.
  Bytes best;
  for (uint8_t format : {2, 1, 0}) {
    Bytes table = {format};
    // Ids 0, 5, 6, 7, 20 make the ranges 5 with 2 left and 20 with 0 left: 7 bytes in format 1,
    // but 9 in formats 0 and 2. In format 0 nothing can be left, so each id stands alone.
    const size_t mostLeft = (size_t{1} << 8 * format) - 1;
    for (size_t i = 1, left; i < ids.size(); i += left + 1) {
      left = 0;
      while (left < mostLeft && i + left + 1 < ids.size() && ids[i + left + 1] == ids[i + left] + 1)
        ++left;
      PutCard16(table, ids[i]);
      PutOffset(table, left, format);
    }
    if (best.empty() || table.size() < best.size()) best = std::move(table);
  }
  return best;
}

// Format 0 lists codes up to the first glyph that has none; all other codes are supplements.
Bytes MakeEncoding(std::span<const uint16_t, 256> encoding, std::span<const uint16_t> oldSIDs,
                   std::span<const uint16_t> newSIDs) {
  constexpr uint8_t kHasSupplements = 0x80;
  Bytes codes, supplements;
  for (size_t glyph = 1; glyph < oldSIDs.size(); ++glyph) {
    for (size_t code = 0; code < encoding.size() && oldSIDs[glyph] != 0; ++code) {
      if (encoding[code] != oldSIDs[glyph]) continue;
      // If glyph 1 has codes 65 and 97, glyph 2 none and glyph 3 has 66, the list holds 65 while
      // 97 and 66 become supplements. Listing 66 would give it to glyph 2.
      if (codes.size() + 1 == glyph && glyph <= UINT8_MAX) {
        codes.push_back(static_cast<uint8_t>(code));
      } else if (supplements.size() / 3 < UINT8_MAX) {
        supplements.push_back(static_cast<uint8_t>(code));
        PutCard16(supplements, newSIDs[glyph]);
      }
    }
  }
  Bytes table = {supplements.empty() ? uint8_t{0} : kHasSupplements,
                 static_cast<uint8_t>(codes.size())};
  PutBytes(table, codes);
  if (!supplements.empty()) PutOffset(table, supplements.size() / 3, 1);
  PutBytes(table, supplements);
  return table;
}

Bytes MakeFDSelect(std::span<const uint8_t> dicts) {
  constexpr uint8_t kListFormat = 0, kRangeFormat = 3;
  Bytes ranges;
  for (size_t glyph = 0; glyph < dicts.size(); ++glyph) {
    if (glyph != 0 && dicts[glyph] == dicts[glyph - 1]) continue;
    PutCard16(ranges, glyph);
    ranges.push_back(dicts[glyph]);
  }
  Bytes list = {kListFormat}, ranged = {kRangeFormat};
  PutBytes(list, dicts);
  PutCard16(ranged, ranges.size() / 3);
  PutBytes(ranged, ranges);
  // The glyph count ends the last range. Ten glyphs of one dictionary take 8 bytes as a range and
  // 11 as a list.
  PutCard16(ranged, dicts.size());
  return list.size() < ranged.size() ? list : ranged;
}

}  // namespace kerjet
