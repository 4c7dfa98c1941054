/*
 * Keeps every row sorted and free of overlaps, so that Lookup can bisect it. AddRange cuts a
 * rectangle into rows, and AddToRow makes room for each. Both, like Lookup, use Advanced to get
 * the value of a code further on.
 */
#include "range_tree.h"

#include <algorithm>

namespace kerjet {

void RangeTree::AddRange(uint16_t firstCode, uint16_t lastCode, RangeValue value) {
  const uint8_t first = firstCode & 0xFF;
  const uint8_t last = lastCode & 0xFF;
  if (first > last) return;
  for (int lead = firstCode >> 8; lead <= lastCode >> 8; ++lead) {
    AddToRow({static_cast<uint8_t>(lead), first, last, value});
    // For <8140> <84fc> a row has 189 codes, so with CID 100 at 8140, 8240 gets 289.
    value = Advanced(value, last - first + 1);
  }
}

void RangeTree::AddToRow(const RangeNode& range) {
  if (rows_.size() <= range.lead) rows_.resize(range.lead + 1);
  Vector<RangeNode>& row = rows_[range.lead];
  // From `begin` up to `end` lie just the ranges that overlap the new one; none if it fits a gap.
  const auto begin = std::ranges::lower_bound(row, range.first, {}, &RangeNode::last);
  const auto end = std::ranges::upper_bound(row, range.last, {}, &RangeNode::first);

  // The overlapped ranges give way to the new one and to their own ends that reach past it.
  RangeNode pieces[3];
  size_t count = 0;
  if (begin != end && begin->first < range.first) {
    pieces[count] = *begin;
    pieces[count++].last = range.first - 1;
  }
  pieces[count++] = range;
  if (begin != end && end[-1].last > range.last) {
    RangeNode& tail = pieces[count++] = end[-1];
    // With 10 to 1F from CID 100 and a new range 14 to 17, the tail starts at 18 with CID 108. The
    // value must advance before `first` changes.
    tail.value = Advanced(tail.value, range.last + 1 - tail.first);
    tail.first = range.last + 1;
  }
  row.insert(row.erase(begin, end), pieces, pieces + count);
}

std::optional<RangeValue> RangeTree::Lookup(uint16_t code) const {
  if (size_t{code} >> 8 >= rows_.size()) return std::nullopt;
  const Vector<RangeNode>& row = rows_[code >> 8];
  const uint8_t byte = code & 0xFF;
  const auto range = std::ranges::lower_bound(row, byte, {}, &RangeNode::last);
  if (range == row.end() || range->first > byte) return std::nullopt;
  return Advanced(range->value, byte - range->first);
}

RangeValue RangeTree::Advanced(RangeValue value, unsigned codes) const {
  // A glyph name has no successor, so its whole range shares it.
  if (numbering_ == Numbering::Consecutive && !value.glyphName) value.number += codes;
  return value;
}

}  // namespace kerjet
