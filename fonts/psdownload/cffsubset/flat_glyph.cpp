/*
 * Joins flat glyphs and writes them as Type 2 charstrings. In a FlatGlyph moves are absolute
 * points and all other path operands are relative steps, so AddComponent shifts just the stems and
 * the moves. Masks refer to stems by index in `stems`; Charstring sorts the stems for output and
 * puts the mask bits in the same order. It turns the moves back into steps and can round while it
 * does so.
 */
#include "flat_glyph.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace kerjet {
namespace {

using enum CharOp;

// 23 stems take 46 operands, or 47 with the width before them. One more stem would pass the 48
// that a Type 2 stack holds.
constexpr size_t kStemsPerOperator = 23;
constexpr size_t kFlexSteps = 12;

bool IsMask(const FlatGlyph::Command& command) {
  return command.op == HintMask || command.op == CntrMask;
}

// The negated comparison also refuses NaN. Values must fit the 16 integer bits of a Fixed.
void PutNumber(Bytes& out, double value) {
  if (!(std::abs(value) < 32768)) throw platform::DamagedData();
  CffEncodeFixed(out, FloatToFixed(value));
}

}  // namespace

bool IsStepInX(CharOp op, size_t i, size_t n) {
  // An odd operand of vvcurveto or hhcurveto comes first, that of hvcurveto or vhcurveto last. So
  // 5 operands of vvcurveto step in x, y, x, y, y and 5 of hvcurveto in x, x, y, y, x.
  switch (op) {
    case VLineTo:
      return i % 2 == 1;
    case VVCurveTo:
      return i < n % 2 || (i - n % 2) % 4 == 1;
    case HHCurveTo:
      return i >= n % 2 && (i - n % 2) % 4 != 2;
    case HVCurveTo:
    case VHCurveTo: {
      const bool startsInX = (i / 4 % 2 == 0) == (op == HVCurveTo);
      if (i >= n / 4 * 4) return !startsInX;
      return i % 4 == 0 ? startsInX : i % 4 == 3 ? !startsInX : i % 4 == 1;
    }
    default:
      return i % 2 == 0;
  }
}

void FlatGlyph::AddComponent(const FlatGlyph& component, double dx, double dy) {
  const size_t firstStem = stems.size();
  if (firstStem + component.stems.size() > kMaxStems) throw platform::DamagedData();
  // Turns on the stems of this component alone. It goes before the component's first command
  // unless that is a hintmask itself; otherwise the previous component's mask would stay in force.
  Command ownStems = {HintMask};
  for (const Stem& stem : component.stems) {
    const double shift = stem.vertical ? dx : dy;
    ownStems.mask.set(stems.size());
    stems.push_back({stem.vertical, stem.from + shift, stem.to + shift});
  }
  bool masked = false;
  for (Command command : component.commands) {
    if (command.op == CntrMask) continue;  // counters can't follow another component's path
    if (!std::exchange(masked, true) && command.op != HintMask) commands.push_back(ownStems);
    if (command.op == RMoveTo)
      command.operands = {command.operands[0] + dx, command.operands[1] + dy};
    // The component's bit 1 becomes bit 4 when 3 stems were there before. `ownStems` already has
    // the joined numbers and isn't shifted.
    command.mask <<= firstStem;
    commands.push_back(std::move(command));
  }
}

Bytes FlatGlyph::Charstring(bool round) const {
  // Halves go up for negative values too, so -0.5 becomes 0 and 0.5 becomes 1.
  const auto snapped = [&](double value) { return round ? std::floor(value + 0.5) : value; };
  Bytes out;
  if (width) PutNumber(out, snapped(*width));

  Vector<size_t> order(stems.size());
  std::iota(order.begin(), order.end(), 0);
  // Type 2 wants horizontal stems before vertical ones and rising edges. Stem compares `vertical`
  // first, and false sorts before true.
  std::ranges::sort(order, {}, [&](size_t i) { return stems[i]; });
  const bool masked = std::ranges::any_of(commands, IsMask);
  for (size_t i = 0; i < order.size();) {
    const bool vertical = stems[order[i]].vertical;
    // Edges are written as differences, starting from 0 again for each operator: stems 10 to 30
    // and 50 to 60 become 10 20 20 10.
    double edge = 0;
    for (size_t count = 0;
         i < order.size() && count < kStemsPerOperator && stems[order[i]].vertical == vertical;
         ++i, ++count) {
      for (double next : {snapped(stems[order[i]].from), snapped(stems[order[i]].to)})
        PutNumber(out, next - std::exchange(edge, next));
    }
    PutOperator(out, vertical ? (masked ? VStemHM : VStem) : (masked ? HStemHM : HStem));
  }

  // Rounding the position rather than each step keeps errors from adding up: two steps of 0.4
  // reach 0.4 and 0.8, and are written as 0 and 1.
  double exact[2] = {}, written[2] = {};
  for (const Command& command : commands) {
    if (IsMask(command)) {
      if (stems.empty()) continue;
      PutOperator(out, command.op);
      // Bits follow the sorted stems from the high bit down; the ninth stem opens a second byte.
      for (size_t i = 0; i < order.size(); ++i) {
        if (i % 8 == 0) out.push_back(0);
        if (command.mask[order[i]]) out.back() |= 0x80 >> i % 8;
      }
      continue;
    }
    for (size_t i = 0; i < command.operands.size(); ++i) {
      // The last operand of flex is its depth, not a step, so it is neither rounded nor added to
      // the position.
      if (command.op == Flex && i == kFlexSteps) {
        PutNumber(out, command.operands[i]);
        continue;
      }
      const size_t axis = !IsStepInX(command.op, i, command.operands.size());
      exact[axis] = command.operands[i] + (command.op == RMoveTo ? 0 : exact[axis]);
      PutNumber(out, snapped(exact[axis]) - written[axis]);
      written[axis] = snapped(exact[axis]);
    }
    PutOperator(out, command.op);
  }
  PutOperator(out, EndChar);
  return out;
}

}  // namespace kerjet
