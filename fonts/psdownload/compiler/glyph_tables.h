// The charsets, encodings and FDSelects of a font set. Fonts share the rows that they can, and each
// row is written in its shortest format.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "charstring_code.h"

namespace kerjet {

// A row of a table, or a predefined charset or encoding.
struct TableRow {
  // The operand of the Top DICT, for a table that begins at `start`.
  size_t Operand(size_t start) const { return predefined ? value : start + value; }

  bool predefined = true;
  size_t value = 0;  // else the offset in the table
};

class GlyphTables {
 public:
  // `sids` are those of the glyphs after .notdef, or their CIDs.
  TableRow CharsetTableFind(std::span<const uint16_t> sids, bool cidKeyed);
  // `sidByCode` has 0 for unused codes; `sids` as above.
  TableRow EncodingTableFind(const std::array<uint16_t, 256>& sidByCode,
                             std::span<const uint16_t> sids);
  TableRow FDSelectTableFind(std::span<const uint8_t> dicts);

  const Bytes& Charsets() const { return charsets_; }
  const Bytes& Encodings() const { return encodings_; }
  const Bytes& FDSelects() const { return fdSelects_; }

 private:
  template <typename T>
  using Rows = Vector<std::pair<Vector<T>, size_t>>;  // each with its offset

  Bytes charsets_;
  Bytes encodings_;
  Bytes fdSelects_;
  Rows<uint16_t> charsetRows_;
  Rows<uint8_t> encodingRows_;
  Rows<uint8_t> fdSelectRows_;
};

}  // namespace kerjet
