/*
 * Gives each font either the id of a predefined table or an offset into one of three growing
 * tables. Charsets and encodings are first compared with the predefined ones. Otherwise the rows
 * kept so far are searched, and a new row is encoded at the end of the table only if none fits.
 * Offsets count from the start of the table, so they hold as it grows.
 */
#include "glyph_tables.h"

#include <algorithm>
#include <optional>

#include "cff_glyph_tables.h"
#include "standard_strings.h"

namespace kerjet {
namespace {

template <typename T>
bool StartsWith(std::span<const T> row, std::span<const T> start) {
  return row.size() >= start.size() && std::ranges::equal(row.first(start.size()), start);
}

std::optional<uint32_t> MatchPredefinedEncoding(const std::array<uint16_t, 256>& sidByCode) {
  for (uint32_t id = 0; id < kPredefinedEncodingCount; ++id) {
    const auto agrees = [](uint16_t sid, uint16_t predefined) {
      // An unused code agrees with whatever the predefined encoding has there.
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
    // After {1, 2, 3}, the values {1, 2} get the same offset, but {1, 2, 3} after {1, 2} gets a
    // row of its own.
    if (StartsWith<T>(row, values)) return {false, offset};
  }
  rows.emplace_back(Vector<T>(values.begin(), values.end()), table.size());
  PutBytes(table, encode(values));
  return {false, rows.back().second};
}

}  // namespace

TableRow GlyphTables::CharsetTableFind(std::span<const uint16_t> sids, bool cidKeyed) {
  // CIDs aren't SIDs, so equal numbers wouldn't mean the same glyphs.
  if (const auto id = MatchPredefinedCharset(sids); id && !cidKeyed) return {true, *id};
  return FindOrAdd(charsetRows_, charsets_, sids, EncodeCharset);
}

TableRow GlyphTables::EncodingTableFind(const std::array<uint16_t, 256>& sidByCode,
                                        std::span<const uint16_t> sids) {
  if (const auto id = MatchPredefinedEncoding(sidByCode)) return {true, *id};
  // An encoding says where it ends, so no other one starts with it.
  const Bytes row = EncodeEncoding(sidByCode, sids);
  return FindOrAdd<uint8_t>(encodingRows_, encodings_, row, std::identity());
}

TableRow GlyphTables::FDSelectTableFind(std::span<const uint8_t> dicts) {
  return FindOrAdd(fdSelectRows_, fdSelects_, dicts, EncodeFDSelect);
}

}  // namespace kerjet
