// Ordered, non-overlapping ranges of one- or two-byte codes, and the values that they stand for.
// Each range lies within one lead byte (0 for one-byte codes), so each lead byte has a sorted row
// of ranges.
#pragma once

#include <cstdint>
#include <optional>

#include "atom.h"
#include "engine_memory.h"

namespace kerjet {

// The value of a code: a CID, a code of 1 to 4 bytes, or a glyph name.
struct RangeValue {
  uint32_t number = 0;     // the CID, or the code
  uint8_t codeLength = 0;  // 0 unless `number` is a code
  Atom glyphName = {};
  int32_t fontNumber = 0;  // the component of a rearranged font

  bool IsCID() const { return codeLength == 0 && !glyphName; }
};

struct RangeNode {
  uint8_t lead;
  uint8_t first;  // of the second bytes, inclusive
  uint8_t last;
  RangeValue value;  // of the first code

  uint16_t FirstCode() const { return lead << 8 | first; }
  uint16_t LastCode() const { return lead << 8 | last; }
};

class RangeTree {
 public:
  enum class Numbering { Consecutive, OneValuePerRange };

  explicit RangeTree(Numbering numbering = Numbering::Consecutive) : numbering_(numbering) {}

  // Adds a rectangle of codes, as a CMap means it: <8140> <84fc> has the second bytes 40 to fc in
  // four rows, which continue each other's numbering. Earlier ranges are cut, split or replaced
  // where the new one overlaps them.
  void AddRange(uint16_t firstCode, uint16_t lastCode, RangeValue value);

  std::optional<RangeValue> Lookup(uint16_t code) const;

  bool Empty() const { return rows_.empty(); }
  bool HasLead(uint8_t lead) const { return lead < rows_.size() && !rows_[lead].empty(); }

  // Calls `visit(const RangeNode&)` in the order of the codes.
  template <typename Visit>
  void ForEach(Visit visit) const {
    for (const Vector<RangeNode>& row : rows_) {
      for (const RangeNode& range : row) visit(range);
    }
  }

 private:
  void AddToRow(const RangeNode& range);
  RangeValue Advanced(RangeValue value, unsigned codes) const;

  Numbering numbering_;
  Vector<Vector<RangeNode>> rows_;  // by lead byte, up to the highest in use
};

}  // namespace kerjet
