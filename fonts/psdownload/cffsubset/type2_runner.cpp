/*
 * Executes Type 2 charstrings, flattening each into a FlatGlyph and recording how its code is cut
 * into segments by subroutine calls. Run passes numbers to calculator_, which shares stack_ with
 * the drawing code. Calls go through CallSubr back into Run, and other operators go to Draw, which
 * adds stems and commands. The glyph, the stack, the current point and the step count are shared
 * by all nested calls.
 */
#include "type2_runner.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "font_limits.h"
#include "type2_path.h"

namespace kerjet {
namespace {

using enum CharOp;
using platform::ByteView;

// The short forms of flex carry no depth; Type 2 sets it to 50 for them.
constexpr double kFlexDepth = 50;

void Require(bool condition) {
  if (!condition) throw platform::DamagedData();
}

// Decides whether the last operand of flex1 is a step in x or in y. Equal distances count as y.
bool IsWide(double dx, double dy) { return std::abs(dx) > std::abs(dy); }

}  // namespace

FlatGlyph Type2Runner::CFFBuilderRunCharstring(ByteView code, SubrSet& localSubrs,
                                               SegmentList* segments) {
  // The set is kept by pointer, so it must outlive the run. `hasComputedCalls` and
  // `globalsCallLocals` are not reset here and add up over the glyphs.
  localSubrs_ = &localSubrs;
  glyph_ = {};
  stack_.clear();
  x_ = y_ = 0;
  steps_ = 0;
  Run(code, segments, false, 0);
  return std::move(glyph_);
}

// True when the glyph has ended.
bool Type2Runner::Run(ByteView code, SegmentList* segments, bool inGlobal, int depth) {
  CharstringReader reader(code);
  constexpr size_t kNone = SIZE_MAX;
  size_t start = 0;
  size_t literal = kNone;  // where the number before this operator begins
  const auto endSegment = [&](size_t end) {
    return segments ? &segments->emplace_back(CodeSegment{code.Slice(start, end - start)})
                    : nullptr;
  };
  for (;;) {
    // Steps count across all subroutines of a glyph, since short nested ones can multiply into a
    // very long run.
    Require(++steps_ <= kMaxCharstringSteps);
    const size_t at = reader.Position();
    if (!reader.AtEnd() && reader.AtType2Number()) {
      calculator_.Push(reader.Type2Number() / double{kFixedOne});
      literal = at;
      continue;
    }
    const CharOp op = reader.AtEnd() ? Return : reader.Operator();
    if (op == Return) {
      endSegment(at);
      return false;
    }
    if (op == CharOp::CallSubr || op == CallGSubr) {
      // Without a number right before the call, the subroutine's number was computed or left on
      // the stack earlier, so it can't be cut out of the code.
      hasComputedCalls |= literal == kNone;
      globalsCallLocals |= inGlobal && op != CallGSubr;
      // The segment ends before the literal number, leaving out both number and operator. With no
      // literal, kNone is the largest size_t and the segment ends at the operator.
      if (CallSubr(op == CallGSubr, endSegment(std::min(literal, at)), depth)) return true;
      start = reader.Position();
    } else {
      Draw(op, reader);
    }
    literal = kNone;
    if (op == EndChar) {
      endSegment(reader.Position());
      return true;
    }
  }
}

bool Type2Runner::CallSubr(bool global, CodeSegment* segment, int depth) {
  Require(depth < kMaxSubroutineDepth);
  SubrSet& set = global ? globalSubrs_ : *localSubrs_;
  // Type 2 stores subroutine numbers less a bias: with a bias of 107, operand -107 calls
  // subroutine 0.
  calculator_.Push(calculator_.Pop() + set.source.Bias());
  const auto number = static_cast<uint32_t>(calculator_.PopBelow(set.source.Count()));
  if (segment) segment->callee = &set.used[number];
  // Later calls still run in order to draw, but record nothing. `calls` thus counts the places in
  // recorded segments, not the executions.
  if (!segment || segment->callee->calls++ != 0)
    return Run(set.source[number], nullptr, global, depth + 1);
  UsedSubr& subr = *segment->callee;
  subr.global = global;
  subr.returns = !Run(set.source[number], &subr.segments, global, depth + 1);
  // The segments of a subroutine are those of its first call. A later call may run differently, so
  // the nesting is checked in the segments themselves.
  int below = 0;
  for (const CodeSegment& part : subr.segments) {
    if (!part.callee) continue;
    // `levels` is set once a subroutine's first run is over, so 0 here means one that is still
    // open and calls itself through its own segments.
    Require(part.callee->levels != 0 && part.callee->levels < kMaxSubroutineDepth);
    below = std::max(below, part.callee->levels);
  }
  // A subroutine that calls no other has level 1, its caller at least 2.
  subr.levels = below + 1;
  return !subr.returns;
}

void Type2Runner::TakeWidth(bool present) {
  // A width can precede just the first operator that adds a stem or a command. The caller tells
  // from the operand count whether there is one, as with 3 operands of hstem.
  if (!present || glyph_.width || !glyph_.stems.empty() || !glyph_.commands.empty()) return;
  glyph_.width = stack_[0];
  stack_.erase(stack_.begin());
}

void Type2Runner::AddStems(bool vertical) {
  TakeWidth(stack_.size() % 2 != 0);
  double edge = 0;
  for (size_t i = 0; i + 1 < stack_.size(); i += 2) {
    const double from = edge + stack_[i];
    edge = from + stack_[i + 1];
    glyph_.stems.push_back({vertical, from, edge});
  }
  // The masks have kMaxStems bits, so this must hold before Draw sets them by stem index.
  Require(glyph_.stems.size() <= FlatGlyph::kMaxStems);
}

void Type2Runner::AddPath(CharOp op) {
  if (IsFlex(op)) {
    // Done first because IsStepInX doesn't know the short forms. All forms leave here as Flex,
    // with the depth last.
    const auto operands = FullFlex<double>(std::exchange(op, Flex), stack_, kFlexDepth, IsWide);
    stack_.assign(operands.begin(), operands.end());
  }
  const size_t steps = stack_.size() - (op == Flex);
  // Keeps the current point up to date, from which the next move gets its absolute target.
  for (size_t i = 0; i < steps; ++i) (IsStepInX(op, i, steps) ? x_ : y_) += stack_[i];
  glyph_.commands.push_back({op, stack_});
}

void Type2Runner::Draw(CharOp op, CharstringReader& reader) {
  switch (op) {
    case HStem:
    case HStemHM:
    case VStem:
    case VStemHM:
      AddStems(op == VStem || op == VStemHM);
      break;
    case HintMask:
    case CntrMask: {
      // Operands before a mask are vertical stems without an operator of their own. They must be
      // added first, as the stem count gives the mask's length: 9 stems take 2 bytes.
      AddStems(true);
      const ByteView bytes = reader.Take((glyph_.stems.size() + 7) / 8);
      glyph_.commands.push_back({op});
      for (size_t i = 0; i < glyph_.stems.size(); ++i)
        glyph_.commands.back().mask[i] = bytes.U8(i / 8) & 0x80 >> i % 8;
      break;
    }
    case RMoveTo:
    case HMoveTo:
    case VMoveTo:
      TakeWidth(stack_.size() > (op == RMoveTo ? 2 : 1));
      // y is on top of the stack, so it is popped before x.
      if (op != HMoveTo) y_ += calculator_.Pop();
      if (op != VMoveTo) x_ += calculator_.Pop();
      glyph_.commands.push_back({RMoveTo, {x_, y_}});
      break;
    case EndChar:
      TakeWidth(stack_.size() % 2 != 0);
      // Four operands make an accented glyph: dx, dy, base code, accent code. Both codes are
      // popped from the top, which leaves the shift in the first two places.
      if (stack_.size() == 4) {
        const auto accent = static_cast<uint32_t>(calculator_.PopBelow(256));
        const auto base = static_cast<uint32_t>(calculator_.PopBelow(256));
        glyph_.accented = {stack_[0], stack_[1], base, accent};
      }
      break;
    case DotSection:
      break;
    default:
      // Arithmetic returns before the stack is cleared, because its results are operands of later
      // operators.
      if (!DrawsLinesOrCurves(op) && !IsFlex(op)) return calculator_.Compute(op);
      AddPath(op);
  }
  stack_.clear();
}

}  // namespace kerjet
