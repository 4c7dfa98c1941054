// The formats are described in fonts/tables/cff_font_set.cpp.

#include "cff_glyph_tables.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "standard_strings.h"

namespace kerjet {
namespace {

// The high bit of the format byte. The low bits hold the format itself, 0 for a list of codes and
// 1 for ranges.
constexpr uint8_t kHasSupplements = 0x80;
// Both the number of codes and the number of supplements are written in a single byte.
constexpr size_t kMaxEncodedGlyphs = 255;

struct EncodingSupplement {
  uint8_t code;
  uint16_t sid;
};

// Runs of consecutive values, each as its first value and how many more follow.
template <typename T>
Bytes Ranges(std::span<const T> values, int moreSize) {
  Bytes ranges;
  for (size_t i = 0, more; i < values.size(); i += more + 1) {
    // A run also ends when its count would no longer fit in `moreSize` bytes: with one byte,
    // `more` stops at 255, so a run covers at most 256 values. The values 5, 6, 7, 9 give the
    // pairs (5, 2) and (9, 0).
    for (more = 0; i + more + 1 < values.size() && values[i + more + 1] == values[i + more] + 1 &&
                   (more + 1) >> 8 * moreSize == 0;)
      ++more;
    PutOffset(ranges, values[i], sizeof(T));
    PutOffset(ranges, more, moreSize);
  }
  return ranges;
}

Bytes EncodeCodes(std::span<const uint8_t> codes, std::span<const EncodingSupplement> supplements) {
  const Bytes ranges = Ranges(codes, 1);
  // A range takes two bytes and a listed code one, so a tie keeps the list: 5, 6, 7, 9 need four
  // bytes either way.
  const bool inRanges = ranges.size() < codes.size();
  Bytes row;
  PutOffset(row, inRanges | (supplements.empty() ? 0 : kHasSupplements), 1);
  PutOffset(row, inRanges ? ranges.size() / 2 : codes.size(), 1);
  PutBytes(row, inRanges ? ranges : codes);
  if (!supplements.empty()) PutOffset(row, supplements.size(), 1);
  for (const auto& [code, sid] : supplements) {
    row.push_back(code);
    PutCard16(row, sid);
  }
  return row;
}

}  // namespace

std::optional<uint32_t> MatchPredefinedCharset(std::span<const uint16_t> sids) {
  for (uint32_t id = 0; id < kPredefinedCharsetCount; ++id) {
    // The whole of `sids` must match, while the predefined charset may go on after it. An empty
    // list therefore matches the first charset.
    if (std::ranges::mismatch(sids, PredefinedCharset(id)).in1 == sids.end()) return id;
  }
  return std::nullopt;
}

Bytes EncodeCharset(std::span<const uint16_t> sids) {
  uint8_t best = 0;
  Bytes row;
  for (uint16_t sid : sids) PutCard16(row, sid);
  for (uint8_t format : {1, 2}) {
    Bytes ranges = Ranges(sids, format);
    // Format 0 takes two bytes per glyph, format 1 three per range and format 2 four. For 300
    // consecutive SIDs that is 600, 6 (two ranges) and 4 bytes, so format 2 wins. Without glyphs
    // all sizes are 0, and the first test keeps format 0.
    if (!sids.empty() && ranges.size() <= row.size())
      std::tie(best, row) = std::pair(format, std::move(ranges));
  }
  row.insert(row.begin(), best);
  return row;
}

Bytes EncodeEncoding(const std::array<uint16_t, 256>& sidByCode, std::span<const uint16_t> sids) {
  // A code is set to 0 here once a glyph has taken it, so what remains are the candidates for
  // supplements.
  std::array<uint16_t, 256> left = sidByCode;
  Bytes codes;
  for (uint16_t sid : sids.first(std::min(sids.size(), kMaxEncodedGlyphs))) {
    const auto code = std::ranges::find(left, sid);
    // Codes belong to glyphs by position, so a glyph without a code can't be skipped: the later
    // ones would shift. Their codes become supplements instead.
    if (code == left.end()) break;
    codes.push_back(static_cast<uint8_t>(code - left.begin()));
    *code = 0;
  }
  Vector<EncodingSupplement> supplements;
  for (size_t code = 0; code < left.size() && supplements.size() < kMaxEncodedGlyphs; ++code) {
    // A code whose SID isn't in the font is dropped. With `sids` 34, 35 and the codes 65 and 97
    // for 34, 66 for 35, the list is 65, 66 and the supplement is 97 with SID 34.
    if (left[code] != 0 && std::ranges::count(sids, left[code]) != 0)
      supplements.push_back({static_cast<uint8_t>(code), left[code]});
  }
  return EncodeCodes(codes, supplements);
}

Bytes EncodeFDSelect(std::span<const uint8_t> dicts) {
  Bytes ranges;
  for (size_t glyph = 0; glyph < dicts.size(); ++glyph) {
    if (glyph > 0 && dicts[glyph] == dicts[glyph - 1]) continue;
    PutCard16(ranges, glyph);
    ranges.push_back(dicts[glyph]);
  }
  // Beside its three bytes per range, format 3 has a range count and a closing glyph number, two
  // bytes each. Ten glyphs of one dictionary take 7 bytes rather than 10; with seven glyphs it is
  // a tie, and format 0 stays.
  const bool inRanges = ranges.size() + 4 < dicts.size();
  Bytes row(1, inRanges ? 3 : 0);
  if (inRanges) PutCard16(row, ranges.size() / 3);
  PutBytes(row, inRanges ? ranges : dicts);
  // The glyph count closes the last range, as the first glyph of a next range would.
  if (inRanges) PutCard16(row, dicts.size());
  return row;
}

}  // namespace kerjet
