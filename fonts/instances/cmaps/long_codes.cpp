/*
 * Keeps long codes in two flat lists: code spaces, searched in the order they were added, and
 * mappings, which Finish sorts. CIDOf bisects the mappings and so depends on that sort, while
 * CodeOf, which goes the other way, has to walk them.
 */
#include "long_codes.h"

#include <algorithm>
#include <tuple>

namespace kerjet {

void LongCodes::AddSpace(uint32_t first, uint32_t last, size_t length) {
  codeSpace_.push_back({length, first, last, 0});
}

void LongCodes::AddMapping(uint32_t first, uint32_t last, size_t length, uint32_t cid) {
  mappings_.push_back({length, first, last, cid});
}

void LongCodes::Finish() {
  // Of mappings with the same length and first code, the stable sort leaves the one added last at
  // the end, where CIDOf finds it.
  std::ranges::stable_sort(
      mappings_, {}, [](const Range& range) { return std::tuple(range.length, range.first); });
}

size_t LongCodes::LengthOf(CodeBytes text) const {
  for (const Range& space : codeSpace_) {
    // A text too short for this space may still begin with a shorter code.
    if (text.size() < space.length) continue;
    bool isInside = true;
    for (size_t i = 0; i < space.length; ++i) {
      const size_t shift = 8 * (space.length - 1 - i);
      isInside &=
          text[i] >= (space.first >> shift & 0xFF) && text[i] <= (space.last >> shift & 0xFF);
    }
    if (isInside) return space.length;
  }
  return 0;
}

size_t LongCodes::LengthOfLead(uint8_t lead) const {
  size_t shortest = 0;
  for (const Range& space : codeSpace_) {
    // Leaves only the lead byte of each end: with length 4 the shift is 24, and 0x81308130 gives
    // 0x81.
    const size_t shift = 8 * (space.length - 1);
    const bool isInside = lead >= space.first >> shift && lead <= space.last >> shift;
    if (isInside && (!shortest || space.length < shortest)) shortest = space.length;
  }
  return shortest;
}

uint32_t LongCodes::CIDOf(LongCode code) const {
  const auto next = std::ranges::upper_bound(
      mappings_, std::tuple(code.length, code.value), {},
      [](const Range& range) { return std::tuple(range.length, range.first); });
  if (next == mappings_.begin()) return 0;
  const Range& range = next[-1];
  return range.length == code.length && code.value <= range.last
             ? range.cid + code.value - range.first
             : 0;
}

LongCode LongCodes::CodeOf(uint32_t cid) const {
  for (const Range& range : mappings_) {
    // The first test keeps the unsigned subtraction from wrapping.
    if (cid >= range.cid && cid - range.cid <= range.last - range.first)
      return {range.first + cid - range.cid, range.length};
  }
  return {};
}

}  // namespace kerjet
