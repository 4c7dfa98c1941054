// Properties of the drawing operators, for all interpreters of Type 2 charstrings.
#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "cff_fault.h"
#include "charstring_code.h"

namespace kerjet {

constexpr bool DrawsLinesOrCurves(CharOp op) {
  using enum CharOp;
  return (op >= RLineTo && op <= RRCurveTo) || (op >= RCurveLine && op <= HHCurveTo) ||
         op == VHCurveTo || op == HVCurveTo;
}

constexpr bool IsFlex(CharOp op) { return op >= CharOp::HFlex && op <= CharOp::Flex1; }

// The six steps of the two curves, each as dx and dy, then the depth.
template <typename Number>
using FlexOperands = std::array<Number, 13>;

// The operands with which flex draws what `op` draws with `s`. `isWide(dx, dy)` tells whether a
// step is longer in x than in y. Throws CffConvError for a wrong number of operands.
template <typename Number, typename IsWide>
FlexOperands<Number> FullFlex(CharOp op, std::span<const Number> s, const Number& standardDepth,
                              IsWide isWide) {
  using enum CharOp;
  if (s.size() != (op == HFlex ? 7u : op == HFlex1 ? 9u : op == Flex1 ? 11u : 13u))
    CffConvFail(CffConvFault::BadCharstring);
  if (op == HFlex)
    return {s[0], 0, s[1], s[2], s[3], 0, s[4], 0, s[5], -s[2], s[6], 0, standardDepth};
  if (op == HFlex1) {
    const Number back = -(s[1] + s[3] + s[7]);
    return {s[0], s[1], s[2], s[3], s[4], 0, s[5], 0, s[6], s[7], s[8], back, standardDepth};
  }
  FlexOperands<Number> full;
  std::ranges::copy(s, full.begin());
  if (op == Flex1) {
    const Number dx = s[0] + s[2] + s[4] + s[6] + s[8], dy = s[1] + s[3] + s[5] + s[7] + s[9];
    const bool wide = isWide(dx, dy);
    full[10] = wide ? s[10] : -dx;
    full[11] = wide ? -dy : s[10];
    full[12] = standardDepth;
  }
  return full;
}

}  // namespace kerjet
