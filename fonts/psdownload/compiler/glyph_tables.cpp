// fonts/tables/cff_font_set.cpp draws the formats.

#include "glyph_tables.h"

#include <algorithm>
#include <optional>

#include "standard_strings.h"

namespace kerjet {
namespace {

constexpr uint8_t kHasSupplements = 0x80;
constexpr size_t kMaxEncodedGlyphs = 255;

template <typename T>
bool StartsWith(std::span<const T> row, std::span<const T> start) {
  return row.size() >= start.size() && std::ranges::equal(row.first(start.size()), start);
}

// Runs of consecutive values, each as its first value and how many more follow.
template <typename T>
Bytes Ranges(std::span<const T> values, int moreSize) {
  Bytes ranges;
  for (size_t i = 0, more; i < values.size(); i += more + 1) {
    for (more = 0; i + more + 1 < values.size() && values[i + more + 1] == values[i + more] + 1 &&
                   (more + 1) >> 8 * moreSize == 0;)
      ++more;
    PutOffset(ranges, values[i], sizeof(T));
    PutOffset(ranges, more, moreSize);
  }
  return ranges;
}

Bytes EncodeCharset(std::span<const uint16_t> sids) {
  uint8_t best = 0;
  Bytes row;
  for (uint16_t sid : sids) PutCard16(row, sid);
  for (uint8_t format : {1, 2}) {
    Bytes ranges = Ranges(sids, format);
    if (!sids.empty() && ranges.size() <= row.size())
      std::tie(best, row) = std::pair(format, std::move(ranges));
  }
  row.insert(row.begin(), best);
  return row;
}

Bytes EncodeEncoding(std::span<const uint8_t> codes,
                     std::span<const EncodingSupplement> supplements) {
  const Bytes ranges = Ranges(codes, 1);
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

Bytes EncodeFDSelect(std::span<const uint8_t> dicts) {
  Bytes ranges;
  for (size_t glyph = 0; glyph < dicts.size(); ++glyph) {
    if (glyph > 0 && dicts[glyph] == dicts[glyph - 1]) continue;
    PutCard16(ranges, glyph);
    ranges.push_back(dicts[glyph]);
  }
  const bool inRanges = ranges.size() + 4 < dicts.size();
  Bytes row(1, inRanges ? 3 : 0);
  if (inRanges) PutCard16(row, ranges.size() / 3);
  PutBytes(row, inRanges ? ranges : dicts);
  if (inRanges) PutCard16(row, dicts.size());
  return row;
}

std::optional<uint32_t> MatchPredefinedEncoding(const std::array<uint16_t, 256>& sidByCode) {
  for (uint32_t id = 0; id < kPredefinedEncodingCount; ++id) {
    const auto agrees = [](uint16_t sid, uint16_t predefined) {
      return sid == 0 || sid == predefined;
    };
    if (std::ranges::equal(sidByCode, PredefinedEncoding(id), agrees)) return id;
  }
  return std::nullopt;
}

// The row that starts with `values`, or a new one.
template <typename T, typename Rows, typename Encode>
TableRow FindOrAdd(Rows& rows, Bytes& table, std::span<const T> values, Encode encode) {
  for (const auto& [row, offset] : rows) {
    if (StartsWith<T>(row, values)) return {false, offset};
  }
  rows.emplace_back(Vector<T>(values.begin(), values.end()), table.size());
  PutBytes(table, encode(values));
  return {false, rows.back().second};
}

}  // namespace

TableRow GlyphTables::CharsetTableFind(std::span<const uint16_t> sids, bool cidKeyed) {
  for (uint32_t id = 0; !cidKeyed && id < kPredefinedCharsetCount; ++id) {
    if (StartsWith(PredefinedCharset(id), sids)) return {true, id};
  }
  return FindOrAdd(charsetRows_, charsets_, sids, EncodeCharset);
}

TableRow GlyphTables::EncodingTableFind(const std::array<uint16_t, 256>& sidByCode,
                                        std::span<const uint16_t> sids) {
  if (const auto id = MatchPredefinedEncoding(sidByCode)) return {true, *id};
  std::array<uint16_t, 256> left = sidByCode;
  Bytes codes;
  for (uint16_t sid : sids.first(std::min(sids.size(), kMaxEncodedGlyphs))) {
    const auto code = std::ranges::find(left, sid);
    if (code == left.end()) break;
    codes.push_back(static_cast<uint8_t>(code - left.begin()));
    *code = 0;
  }
  Vector<EncodingSupplement> supplements;
  for (size_t code = 0; code < left.size() && supplements.size() < kMaxEncodedGlyphs; ++code) {
    if (left[code] != 0 && std::ranges::count(sids, left[code]) != 0)
      supplements.push_back({static_cast<uint8_t>(code), left[code]});
  }
  // An encoding says where it ends, so no other one starts with it.
  const Bytes row = EncodeEncoding(codes, supplements);
  return FindOrAdd<uint8_t>(encodingRows_, encodings_, row, std::identity());
}

TableRow GlyphTables::FDSelectTableFind(std::span<const uint8_t> dicts) {
  return FindOrAdd(fdSelectRows_, fdSelects_, dicts, EncodeFDSelect);
}

}  // namespace kerjet
